// Senses that learners don't expect of words they know, and that examinations like to ask for: the only text of content/ that the page has
// from its first moment. A word, its rare sense, and behind “=” the ordinary senses that it stands in for. One sense a word: a question's
// label shows two lines, and the second belongs to what most learners know. Change only the lines between the two signs “`”.
export default `
abandon: n. 放纵，狂放
abstract: v. 提取，摘录
account: v. 认为，视为
acknowledge: v. 告知收到（信件） = 确认收到
act: n. 法案，法令
address: v. 处理，对付 = 应对；设法解决；解决
admit: v. 容纳，可容
advance: n. 预付款
affect: v. 假装，佯装
agency: n. 能动作用
alien: adj. 陌生的，不相容的
anchor: n. 主持人，支柱 = 精神支柱；（电视）主持人
anticipate: v. 抢在……之前行动
appeal: v. 上诉
appreciate: v. 增值，涨价 = 升值
apprehend: v. 逮捕，拘押 = 逮捕
appropriate: v. 拨（款），挪用 = 拨出；盗用；拨出（款项）
arrest: v. 吸引（注意），阻止 = 吸引
article: n. 条款，物品 = 物件
assume: v. 承担，就任 = 担任
august: adj. 威严的，令人敬畏的
author: v. 撰写，创作
badger: v. 纠缠，烦扰 = 纠缠；烦扰
bark: n. 树皮
base: adj. 卑鄙的，低劣的
battery: n. 一系列，一组
beam: v. 眉开眼笑
bill: n. 法案，议案
blanket: adj. 全面的，总括的
bond: n. 债券
bow: n. 船头
brief: v. 向……介绍情况
brook: v. 容忍，忍受 = 容忍
brush: n. 灌木丛
buckle: v. 屈服，垮掉 = 垮掉
budget: adj. 廉价的
buff: n. 爱好者，……迷
bug: v. 窃听，使烦恼 = 窃听；使烦恼
bumper: adj. 特大的，丰盛的
butt: n. 笑柄
cabinet: n. 内阁
capital: adj. 可处死刑的
cardinal: adj. 首要的，基本的
cast: v. 投（票）
cause: n. 事业，奋斗目标
cell: n. 电池，单人牢房 = 牢房
champion: v. 捍卫，拥护
channel: v. 引导，把……投入
charge: v. 指控，控告
chart: v. 记录，绘制……的图
check: v. 制止，抑制
cite: v. 传讯，嘉奖 = 传唤
civil: adj. 有礼貌的 = 文明的
claim: v. 夺去（生命）
coin: v. 创造（新词） = 创造；杜撰
column: n. 专栏
command: v. 博得，值得（尊敬）
commission: v. 委托（制作）
compact: n. 契约，协定
compass: n. 范围，界限
complex: n. 情结，建筑群
compose: v. 使镇定
compound: v. 使恶化，加重 = 使加重
compromise: v. 危及，损害
concern: n. 公司，企业
concert: n. 协作，一致
conclude: v. 缔结，达成（协议）
conduct: n. 品行，操行
confer: v. 授予（学位） = 授予
confidence: n. 心腹话，秘密
constitution: n. 体质，体格
contain: v. 遏制，抑制 = 控制
contract: v. 感染（疾病），收缩 = 感染
convention: n. 大会，集会
correspond: v. 通信
couch: v. 措辞，表达
counsel: n. 律师，辩护人 = 辩护律师
counter: v. 反驳，对抗
court: v. 招致，讨好
crack: v. 破解
craft: n. 船，飞行器
crane: v. 伸长（脖子）
credit: v. 相信，把……归功于
crush: n. 迷恋
cultivate: v. 结交，拉拢
deck: v. 装饰，打扮
decline: v. 婉拒，谢绝 = 拒绝
default: n. 违约，拖欠
demonstrate: v. 示威
deposit: n. 矿藏，沉积物
depress: v. 按下，压低
desert: v. 抛弃，离弃
develop: v. 患上（疾病），冲洗（胶片）
digest: v. 领会，理解
discipline: n. 学科
discount: v. 不重视，不全信
discriminate: v. 辨别，区分 = 区别
dismiss: v. 不予考虑，驳回
divine: v. 猜测，推断
doctor: v. 篡改，伪造
document: v. 记录，用文件证明
draft: n. 征兵，汇票
drill: n. 操练，训练
dwarf: v. 使相形见绌
eclipse: v. 使黯然失色
edge: n. 优势
embrace: v. 欣然接受，采纳
engage: v. 吸引（注意），与……交战 = 吸引
engineer: v. 策划，密谋
enterprise: n. 进取心，事业心
entertain: v. 怀有（想法），考虑
establish: v. 证实，确定
exact: v. 强求，索取
execute: v. 处决
exercise: v. 行使，运用（权力） = 运用；行使
exhaust: n. 废气
expire: v. 断气，去世
exploit: n. 功绩，英勇行为
extract: n. 选段，提取物 = 摘录
fabric: n. （社会的）结构 = 结构
faculty: n. 才能，官能
fancy: v. 想象，喜欢
fashion: v. 制作，塑造
fault: n. 断层
feature: n. 特写，专题文章
fence: v. 击剑
field: v. 应付（提问） = 应对（问题）
figure: v. 认为，估计
file: v. 提起（诉讼） = 提出（诉讼等）；提出（申请等）
fine: v. 罚款 = 对……处以罚款
finish: n. 末道漆，光洁度
fit: n. （病的）发作，一阵 = 一阵（发作）
flag: v. 衰退，疲乏
fleet: adj. 敏捷的，快速的
flight: n. 逃跑，一段楼梯
floor: v. 难倒，击倒
flourish: v. 挥舞
foil: v. 挫败，阻止
forge: v. 缔造，稳步前进 = 建立
forward: v. 转寄，转交
foster: adj. 寄养的
founder: v. 失败，沉没
frame: v. 陷害，表达 = 诬陷
fuel: v. 加剧，刺激
function: n. 宴会，社交聚会
furnish: v. 提供，供应
gear: v. 使适合
grace: v. 使增光
grant: v. 承认
grave: adj. 严重的，严肃的
gravity: n. 严重性，严肃
grill: v. 盘问，拷问
ground: n. 理由，根据
gulf: n. 分歧，鸿沟
hail: v. 赞扬，欢呼 = 称赞
hamper: n. 有盖的大篮子 = 带盖的大篮子
handsome: adj. 可观的，慷慨的
harbour: v. 怀有（想法），窝藏 = 怀有
harness: v. 利用，治理 = 利用（自然力）
hatch: v. 策划，密谋
haunt: n. 常去的地方
hawk: v. 叫卖，兜售
hedge: v. 避免正面回答，防范（损失）
hike: v. 大幅提高（价格）
honour: v. 兑现，履行（承诺） = 履行（诺言）
humour: v. 迁就，迎合
husband: v. 节俭地使用 = 节俭地使用
illuminate: v. 阐明，启发
import: n. 重要性，意义
incline: n. 斜坡
industry: n. 勤奋，勤勉
initial: n. 首字母 = 姓名的首字母
institute: v. 制定，开始实行 = 实行；制定
interest: n. 利息，股份
intimate: v. 暗示
issue: v. 发布，发行
jar: v. 不一致，刺激（神经） = 刺激
lame: adj. （借口）站不住脚的 = 站不住脚的
lean: adj. 精简的，瘦的
lecture: v. 训斥
legend: n. 图例，说明
level: v. 把（指责）对准，夷平
liberal: adj. 慷慨的，大量的
literature: n. 文献，资料
litter: n. 一窝（幼崽）
loaf: v. 游荡，虚度光阴
lodge: v. 提出（申诉），卡住
magazine: n. 弹仓，军火库
maintain: v. 坚持认为，主张
margin: n. 差额，利润
mature: v. （票据）到期
merit: v. 值得，应得
minister: v. 照料，服侍
minute: adj. 微小的，细致的
moderate: v. 主持（讨论），缓和 = 使缓和
motion: n. 动议，提议 = （会议的）提议
mount: v. 发起，组织
mushroom: v. 迅速增长
needle: v. 刺激，激怒
negotiate: v. 顺利通过（难走的路段）
nerve: n. 勇气，胆量
net: v. 净赚
novel: adj. 新颖的
nurse: v. 怀有（情感）
oblige: v. 帮忙，施恩惠
observe: v. 遵守（规则），庆祝（节日） = 遵守；庆祝
obtain: v. （规则等）通行，存在
occasion: v. 引起，导致
odd: adj. 奇数的，零散的
organ: n. 机构，机关刊物
outstanding: adj. 未偿付的，未解决的
overhead: n. 经常性开支 = 日常开支；（复数）日常开支
overlook: v. 俯瞰
pan: v. 严厉批评
partial: adj. 偏袒的，偏爱的
patent: adj. 显而易见的 = 明显的
peer: v. 凝视，费力地看 = 仔细看
pilot: adj. 试点的，试验性的
plastic: adj. 可塑的
plot: n. 小块土地
pocket: v. 侵吞，攫取
polish: v. 润色，使完善 = 完善
pose: v. 造成（威胁） = 造成；造成（威胁、问题）；提出
positive: adj. 阳性的，确信的 = （检验）阳性的
pound: v. 猛击，（心）怦怦跳 = 连续重击；（心）剧烈跳动
pregnant: adj. 意味深长的
preserve: n. 蜜饯，禁猎区
prime: v. 使准备好
principal: n. 本金
prize: v. 珍视，重视
produce: n. 农产品
project: v. 预计，伸出 = 预测；突出
proof: adj. 能抵挡的，防……的
property: n. 特性，性质
prospect: v. 勘探
province: n. （学问的）范围
provision: n. 条款，规定
pupil: n. 瞳孔
qualify: v. 对（陈述）加以限定
rack: v. 使受折磨 = 使痛苦；折磨
rail: v. 怒斥，抱怨
rank: adj. 极端的，难闻的
rate: v. 认为，评价
rear: v. 抚养，饲养
reason: v. 推理，推断
recall: v. 召回（产品） = 召回
reference: n. 推荐信，推荐人
reflect: v. 沉思，深思
refrain: n. 副歌，老调
refuse: n. 垃圾，废物
register: v. 流露，留下印象
relate: v. 讲述，叙述
relief: n. 浮雕
remote: adj. （可能性）极小的，冷漠的
reservation: n. 保留意见，疑虑
reserve: n. 矜持，含蓄
resolution: n. 分辨率
respect: n. 方面
retire: v. 就寝，撤退
return: n. 收益，申报表
reverse: n. 挫折，失败
rifle: v. 迅速翻找
rival: v. 与……匹敌
rocket: v. 飞涨 = 猛涨
sack: v. 解雇，洗劫 = 解雇
saddle: v. 使承担（重任） = 使负担
sanction: v. 批准，认可
sandwich: v. 把……夹在中间
scale: v. 攀登
score: n. 二十，乐谱
scrap: v. 废弃，取消
screen: v. 筛查，审查
season: v. 给……调味
secure: v. 争取到，获得
sentence: v. 判决，宣判
service: v. 检修，保养
shade: n. 细微差别
shadow: v. 跟踪，尾随
shed: v. 去除，摆脱
signal: adj. 显著的
skirt: v. 绕开，回避
slam: v. 猛烈抨击
slight: v. 轻视，怠慢
slim: adj. （可能性）微小的 = 微小的
smart: v. 感到刺痛，难过
snap: v. 厉声说
soil: v. 弄脏，玷污
sound: adj. 合理的，可靠的 = 健全的
spare: v. 使免受，饶恕
spell: n. 一段时间，咒语
spot: v. 发现，认出
square: v. 与……相符，使一致
stable: n. 马厩
staff: v. 给……配备职员 = 为……配备人员
stage: v. 举行，组织
stall: v. 拖延，熄火
staple: adj. 主要的，基本的
steep: v. 浸泡
stem: v. 遏制，阻止
stern: n. 船尾
stock: adj. 老一套的
stomach: v. 忍受
strain: n. 品种，（病毒的）株
strip: v. 剥夺
stroke: n. 中风
subject: v. 使遭受
subscribe: v. 赞同（观点） = 同意（观点）；同意
succeed: v. 继承，接替
surface: v. 显露，浮出水面
suspect: adj. 可疑的
swamp: v. 使应接不暇，淹没
tailor: v. 使适合，专门定制 = 专门定做；专门制作；使适应
tap: v. 开发，利用
tax: v. 使负重担，耗尽
temper: v. 使缓和
tend: v. 照料，护理
tender: v. 正式提出 = 提出
terminal: adj. （疾病）晚期的
thread: n. 思路，线索
till: v. 耕种
trace: n. 微量
trail: v. 落后
uniform: adj. 一致的，统一的
utter: adj. 完全的，彻底的 = 十足的
vehicle: n. 媒介，手段
vein: n. 风格，方式
vessel: n. 血管，容器
virtual: adj. 实质上的
wage: v. 发动（战争） = 发动；开展；进行（战争）
warrant: v. 使有必要，证明……正当 = 使正当
wax: v. （月亮）渐圆，增强
weather: v. 经受住，渡过（难关）
yield: v. 屈服，让步
`
