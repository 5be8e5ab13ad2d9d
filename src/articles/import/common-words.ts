/** Common English words with the signs that translate them: `npm run content translations` learns them from our examples. */
export const COMMON_WORDS = `
and和 or还 but但却 if如果 becaus因为 although虽然 though虽然 unles非则否 until直 till直收银 whil时 nor也 than比 so所 by边 from从 without没 within内就 into进 about关于
abov方 acros过 after后 against对反抗 along沿着 among中 around围周绕 befor前之 behind后面 below下 besid边 between间之 beyond边本 despit管尽还 down下 dur期间 except除
outsid外面 lik喜欢 near近附 out出 past过点 per百 plu等 round环圆圈 through过穿 throughout整 toward向 under下 up起 concern担忧 consider虑考 includ包括含 follow跟
given讲 min矿山 you你吗 your你 yourself自己 himself自己 she她 her她 herself己 it它 themselv己 thes些 thos些 who谁 whom谁 whos谁 which哪 what么什 whatever无论 when时
wher哪 why为么什 how么怎 whenever就 anyon任何 anyth什么 everyth切 nobody没 non总 noth什么 someth什 els其东 each每 every每 neither也 both都两 all所整 any何任 som些 no没
such么如等 sam同样 other其 another再 much多少 many多许 mor多更 most数 few几少 fewer少 les少 least少至 littl小 several几 enough够足 own自己 half半 not不 been已 do做么吗
doe做什 did做 don完 can能 could能 may可 must必须 shall吗 should应该 will会将 would会 need需要 dar敢 cannot法无 let吧让 zero零度 two两 thre三 four四 fiv五 six六 seven七
eight八 nin九点 ten十 eleven十 twelv二十 fourteen四岁 fifteen五岁 sixteen六岁 eighteen八岁 twenty二十 thirty三十 forty四十 fifty五十 sixty六 seventy七岁 eighty八岁
ninety九岁 hundr百 thousand千万 million万百 billion亿 dozen几 first第 second二第 third三分 fourth四第 fifth五 sixth六 seventh七岁 ninth九 tenth十第 eleventh第
twentieth二 yes意 hello招呼跟 hi嗨 bye再见 goodby别道 pleas请 thank谢感 welcom迎欢 sorry歉 well好也 then后然 fun玩 key钥匙 media媒体 data据数 websit网站 onlin网 email邮件
internet网互联 smartphon智 ap应 instead而 yet却 onc曾次 only只 provid供提 suppos猜 forward向 upward呈升 homework业作 giv给 group组 know知道 mak使做 man男 say说
see看见 tak要坐 get床 com来 use用 find找 go去 seem似乎 tim间次 think想认 feel感觉 tell诉告讲 becom成 now现 work工作 look看 begin始开 show示显表 even连也晚 year年 plac方
leav开离叶 want想 run跑步 play玩弹 way路方式 fac脸面 form表格 also也还 head头 keep保放持 try试图 new新 still仍还 just刚正 stand站立 day天 start开始 hear听见 thing事东西 call话电打
turn变关转 good好 back回背 mean意思 mov搬动 open开打 chang变改 very很常非 stat州国 peopl人 too太 eye眼睛 put放 long长 hand手 study研究习 part部分 appear现 lif生活 liv住活
help帮助 lead通向 right权利右 bring带送 point分指 end结束 present礼物 light灯光 reach达 small小 lin线 never从 last最 writ写 expect料 again又再重 high高 number数码号
clos关闭 believ相信 return回还归 receiv收 figur数字 pas通 set立设定 increas增 develop培养 walk走步 continu续持 pay付费 report报告 result果结 area区 old老旧 meet会议
child孩 lie谎 forc迫 remain终始 hom家回 grow长种 ad加 fight斗打 watch看表 problem题问 foot脚步 boy男孩 caus引因造 question题问 alway总 happen发 stop停止 water水 hous房
sit坐停 field田 wait等 fall倒跌降 cover满盖 remember记想 cas防案 ask问 sid方双 voic音声嗓 driv开驾 requir需 sound声音听 read读阅 body体身 speak说 hop希望 world界世
experienc经验 los失去 plan划计飞 friend友朋 night夜晚 almost乎几 break坏打破 talk谈话 nam名字 fir火 offer提供 program序程目 moment刻 produc产 better好更 answer答回案
interest趣兴 rais高提举 idea意想主 far远 girl女孩 possibl尽 word词 school校 learn学习 important重要 understand懂白 often常经 clear清 allow许允 surfac面
information息信 cut切 early早提 typ类型 ris涨升 build建 contain含 enter进入 effect影响 larg大 drop掉降 action采取 draw画 reduc减少 woman女 support持支 valu视 later后
position置 door门 creat创造 development展 family家庭 level平 complet完全 cost费花失 general军将 stay待 spend花 direct直 lov爱喜欢 material料材 job作工份 death死世亡
hit撞 big大 decid定决 fact实事 next旁 control控制 describ描述 different同 room间房 kind种善良 church教堂 ground地 fear惧恐 design设计 dark黑暗 best最好 order订
explain解释 power电力 country国 young轻年 demand求 record录记 wear穿戴 rat鼠 whol整全 away走掉 view景 kill死杀 reason理原 spirit精神 officer名官警 charg收费 win酒赢葡
catch赶追 accept受接 cell胞细 rather而相 wif妻 arm臂胳膊 rang响 prov证明 feed喂 city市城 attempt试次 system统系供 plant植物种 claim称声 throw扔掉 hour时 sens感 rest息休
low低 shar共同 deal应 fail失及格 wish愿祝 today今 apply申请 join加入 hard难 public公共 recogniz认 land土陆 company司公 list单列清 tre树棵 choos选择 age龄岁 suggest议建
government府政 pictur画图片 history史历 pressur压 cours课程 smil笑微 car车汽 war战争 whit白色 visit参观 week周 remov除 month月 buy买 hors马匹 already已经 busines业商
mother妈母亲 fill满填 really真非 strik罢工 rid骑 sur确 century纪世 wall墙 dead死 measur量测度 prevent防预 step走步阶 gun枪 minut钟分 sell卖售 evidenc证据 law法律 period段
earth球转 listen听 tru真 condition况条件 major主 offic办公室 experiment验实 check查检 social社交 road路 usually常通 society社 agre意同 method方 activity活课 touch碰触
full满 differenc别差区 enjoy欢喜 blu蓝色 alon独 mention提 air气空 street街道 money钱金 gam戏游比 announc宣布 forget忘 function功 bear熊 temperatur温气度 mark分标
attend加参席 discover现 real真实 short短 fil文件 product产品 issu布题 leg腿 morn早 heart心脏 push推 pull拉 teach教 variou样各 stag台舞阶 treat待 prepar准备 sign签牌
father爸父亲 supply供该 subject科目 distanc距离远 national国 tabl桌张 window窗户 community社区 sav救 sleep睡眠觉 enemy敌 finally终于 rul规定 test验试测 black黑色穿 hang挂
left留左 ago前 averag均平 spread传播 easy易容 student生 admit认承 influenc响影 eat吃 town镇城 notic注意 compar较比 member员 normal正常 attention注 attitud态度
finish完 quality质量 improv改善提 slowly慢 pric价格 red红色 march三月 pattern案图 top顶 imagin象想 simpl简单 patient病 reply复答回 common常见 scen让 letter信封 fly飞
fre免费 shap形 troubl惹烦麻 paper纸 proces程 modern代现 attack击攻袭 art术美 sourc源 deep深 dream梦想 strong强壮烈 literatur文习 together起 region区 manner礼 mouth嘴
destroy毁坏屋 succes功成 term期 lack缺乏 drink喝饮料 special特别 corner角拐处 economic济经 theory论理 expression表情 roll滚 religion宗教仰 ready备准 cry哭 cros过马
industry业 degre度 suffer受苦 wid宽 train车火 settl解决 piec块 refus拒绝 book书本 audienc众观 lift电梯 hot热 futur将 south南方 lat晚迟 election选举 sampl样品 gues猜
similar相似 estimat估 film影电 exercis锻炼 animal动物 husband丈夫 firm司公 fit合身穿 exampl例举 item品件购 worry担心 spac空太 mis错 basi基础 encourag鼓 avoid避免 music乐音
natur然 growth长增 repeat复重 especially尤其 inde真您 perform演表 front前 cold冷寒 addres址 affect响影 story事故 floor板楼 strength力 aid助援 basic基本 party会聚
army军队 tend往 heavy重 court法院庭 difficult难 promis诺承 political政治 practic习练需 pound英镑 spr春 board板木 vot票投 tax税 limit限制 hair发头 bed床睡觉 policy策政定
sun阳太 block堵住 travel旅行 treatment疗治 education育教 stor存储 soon就快 spe速度 pain痛疼 spot方 hat帽 replac取代换 rol角色演 vary各 languag语言 production产量
pretty漂亮 summer夏 pres按 ship船艘 final决赛 privat私 bank银行 finger指手 employe员 clean净干清 inch寸英 strang奇怪 mil英 servic服务 aris现 comment评论 season季节赛
collect集收 releas释放 benefit处 match赛比 escap逃 directly接直 certainly当然 river河 publish表版 importanc重性 sery系列 farm农场 research研究 text文课 contact联系
local地当 memory忆记力 propos提议 nearly将近乎 model型模做 straight直接 count数 deliver送 project项目 afternoon午 existenc存命 ball球 wrong错 squar广场 dictionary典词
larger更 progres进步 trial判审 argu争论 team队球 search搜寻找 manager理经 son儿 detail细详 hall厅 column栏 hurry快急 structur结构 titl标题争 inform通知 entir整 length长
sal销量售 skill技 stock库货存 edg边缘 empty空 balanc衡平 lay躺 sight视 styl风格 doubl翻番倍 wash洗 wild野 doubt疑怀 equipment备设 adopt采 argument争执 dry干 seriou重严
north北方 completely完全 purchas买 captain长船 heat热暖 coffe咖啡 natural然 thin薄又 marry婚结 award奖 dog狗 operation术手 sentenc句 nois声噪响 physical育体 colleg院
recent近 surpris惊讶 unit单 respect尊敬 carefully仔细 defin义 display列陈 incom收入 knowledg知识 weight压 author者作 clas班课 warm暖温 flash漆 protect护保 sharp利锋锐
slow慢缓 standard准标 tie带系 rain雨 soft软柔 preserv护保 rush冲 trust信任 brother弟哥兄 chapter章 tooth牙颗掉 brown棕色黑 slip倒滑 intend害 stream溪 fix修 atmospher氛
essential必 oppos反 pair双 teacher师老 glas玻璃杯 bar吧 successful成功 southern南 acquir习 manag设 exchang换想 regular规律 box箱盒 writer作 depth深度 devic装置
ignor理 branch枝树 divid分 professional业职 yellow黄色 wind风吹 disappear失消 quickly快 conclusion论结 coupl夫妇 contract同合 flag旗升 gas气煤 machin机器 quick快
happy高兴快 prefer更欢喜 fast快速 ring戒指 variation变化 official官方 hardly几乎 hid藏躲 protest议抗项 bill账单 jump跳 decision决定 examin查检 hotel店酒 marriag姻婚
gather聚集 chair椅 rac赛比跑 district区 polic警方察 tast尝味 cultur化文 ston石头 afford买 worker工 guid导游向 ordinary普通 lock锁 guard守 pag页 quiet静安 concept概念
construct造建 failur败失 judg官法 communication流交 explanation释解 original原品 green绿色 distant远 facility施设 population口 current目 foreign外 park公园
dat日期 trip行旅 parent母父 solv解决 bright亮又艳 busy忙 hill山 neck脖 content内容 crash撞 known名认 men男 credit信 dollar美元 medical医 ahead前 easily易容 respons反应
secur安 main主要 truth真相 fund金基资 invit邀请加 technical术 fresh新鲜 absenc缺席 afraid怕害 danger险危 surviv存 task项任务 row排连续 correct正 battery池电 saf安全
poor贫穷 upper层 sudden然突 affair事 fully全完 wheel轮 president总统 stick棍 hol洞 messag信息 account述 market市场集 mad做 reader读者 speech讲演 telephon话电
authority权 error误错 wast垃圾浪 club俱部乐 blam怪 quot引 band乐队 bottl瓶 capabl速 steal偷窃 worth值 load满 trac追查 expens差支 link接 fram框色 plot节情
application申请 assumption假误 dinner晚饭吃 sufficient足 attach附 friendly友 wir线 popular迎受欢 food食物 install装安 satisfy满 complain怨抱 citizen民 mistak错误
department部 flat寓公套 ability力 campaign动活 protection护保 flight航班飞 appearanc表 debat论辩 station站 pocket袋口 sheet床单张 warn警告醒 middl中 secret密秘
attract引吸 description描述 duty责任 international际 tomorrow明 freedom由 occasion合 western西 bit咬被 cup杯 pool池泳游 peac和平 radio收 suit西装 translat译语
pick摘采 metal属金 yesterday昨 master主 react反应什 traditional传统 winter冬 damag损坏 rough粗 obviou显 smooth滑 accord据根 agreement协议 relation系关 pil堆
choic选择别 concret具体 competition比赛等 industrial业 advis建议 vacation假度 staf员工 beautiful美丽 hospital院医 tonight今晚 twic两次遍 customer客顾 arrangement安排
signal信号 suggestion建议 uniform服必须 ice冰 elect选 joy兴高 threat胁威 pack收拾 security安 association协 owner主 stuf东西 pur纯 desk桌 powerful强 substantial幅
capital首 advantag势优 economy济经 novel说 practical实 post局邮 float浮 fairly当相 impos实制 label签标 dangerou危险 leader领导 hug巨 lower低 chain链 careful心
garden园花 shut关 tendency易容 king王国 expert专 loan贷款 resourc源资 tight紧 survey查调 environment境环 copy抄制复 financial财务 generation代 delay延误 weather气
articl章文篇 cur治疗 identical相 legal法律 perfect完美 knock敲门 split裂 historical历史 path路 philosophy哲 rapid速快迅 responsibility责任 truck卡 valuabl贵宝
borrow借吗 health健康 seriously重 statu雕像 famou名闻 east东方 qualify资格 leaf叶 constant停 phon手机 wors更让 chemical化品 reduction减价 lost失丢 symbol征象 scan扫
conversation谈 plug插 fish鱼渔 graduat毕业 safety安全 broken坏破 healthy健康 bottom底部 reserv保 cat猫 deeply深 laboratory室实验 everywher处 conventional传统
shop店商 bury埋 medium杯 entranc门 french法语 instruction明说 quietly悄 print印登 angry怒愤 improvement提 fin罚 excus口借 advic议建 str绳系 grav献墓 repair修维
aliv活 honest实 mail邮件 screen屏幕 driver司机 regret悔 restor复修 lesson课节 negativ负 cent分百 committe委员 crisi危 extremely极其段 longer于已 excellent极
surely定 fair平 asid接 opposition反 fan迷球 oil油石 origin源 recover复恢 risk险冒 graph图曲 dirty脏 electric电动 folk民 bridg桥座 awak睡 conferenc议 lend借给
luck运祝 cor份核 anyway正也反 clock钟 desirabl向往 equally样同 useful用 wooden木 rarely少 innocent无罪 jok笑话 sever严 found现找 approval批准 collection藏收 fat胖
objection反 disaster难灾 television视电 net网 trap困 nearby附近 perfectly全完 plain原平 extract提取 boot靴 button钮按 fault错 habit惯习 traffic通交流 reproduc繁殖
boat船 technology技科术 obey守遵 poem诗首 poet诗 brand牌 dump扔 eas轻 loos松 remot偏远 lectur讲座 religiou教宗 rout线偏离 tun曲 engineer工程师 suspicion涉嫌 holiday假期
lunch午饭 advertis广告 effectively效 weekend末周 expensiv贵昂 cycl骑 transport交通 tap龙 quarter四 pen笔钢 suspect疑嫌 nervou紧张 presum测推 speaker者 accident故事
purely纯粹 spell拼写 pip管裂 map图地张 due预计 addition还除 alarm警报响 bor聊无 worst最严 cod鳕捞捕 cheap宜便廉 harm害伤 painful疼伤 clu线索 criticism评批 emergency急紧
loudly声 assistant员 higher高 complicat复杂 mainly主 relevant随 pass过通 fals错持假 grind磨 mix混合 peak峰值 tank箱 log木 rar稀珍 pop流 asleep睡着 ancient古
fortun财富笔 necessarily定 responsibl负责 depend决取 ill病 monitor监测整 fancy想 resident居民 virtu德美 budget算预 insuranc险保 sad难 subtl细 written写 anywher哪
helpful帮助 initially初 port港口 card卡张 document文件 silly傻 mistaken弄错 shelf架 freely由 assembly集晨 library馆图书 packet包 hidden藏隐 amus逗乐 topic题
autumn秋 midnight夜半午 hunt捕猎 channel频 tea茶喝 trunk鼻卷 script剧本 sugar糖 regularly定 reluctant愿 used用 computer脑电 lazy懒 permission许 pron易容 scienc科
shortag缺 safely安全 ban禁止 tin罐头 complaint诉投 strict严格 edition版本 paragraph段 summary摘 embarrass尴尬 invitation邀 mechanic修 miss失踪 annoy恼
forgotten忘 chip薯条 crisp脆 fell摔 discount折 user户 noisy吵闹 built建 currently目 fortunately幸 delivery送货 ticket票张 breach违 plastic塑料 numb麻木
clever聪明 latest最 paid付资 syntax句 album辑专 hopefully但愿 supervisor管主 apologiz歉道 faster快更 illegal违 bus公交 fry炒 continuation延续 going去 video频视
apology歉道 feedback馈反 keyboard键盘台 spok说话 brok断碎 grown种 said说 colour色颜 grey灰白 blank空 invalid效 fallen降倒已 saw看见 rubbish垃圾 practis练习 appl苹果
taken拿 greatest伟 heard听声 held举握 centr心中 defenc御防 judgement断判 van货 favourit喜最欢 felt感 queu排队 accidental偶然 printer印打 won赢 lorry卡 nowaday如今
sent给送 spent花 stuck卡提 rumour传 additional另 ate吃 drew画引 harmful害 kept保 led导致 lying躺 petrol油汽 sat坐 softwar软件 sold卖售 teeth牙齿 soldier兵士 stres压力
wav浪挥 star星 battl战 sing唱歌 smok烟吸 laugh笑 doctor医 wag资工 deny否认 tall高 ton吨 shoulder肩膀 blood血 glanc眼 beat跳败击 percent百 shout喊叫 trad贸易 shot枪
dust尘灰土 stretch伸 lip嘴唇 dres裙条穿 kne膝盖 payment付款 struggl宰 song歌首 threaten威胁 danc舞跳 brush刷毛 burn烧火 loud声 murder谋杀 ear耳朵 paint画幅刷 yard院
crowd群挤 sky空 energy能源 cloud云 camp营 characteristic征特 assign布置 newspaper报纸 muscl肌肉 cool凉爽 smell味香 gras草 schedul提 thick厚 cloth服衣 slid滑
presently目 tradition统传 kitchen房厨 wood木头 climb爬登攀 victory胜 soil土壤 flower花 hurt伤受 sea海 oxygen氧气 throat喉咙 witnes证击目 forest林森 tear泪 nos鼻
femal雌守 roof顶屋 rag掉 shadow影 brain脑 villag村庄 silenc默沉 broad阔宽 tub管 sink沉 chest胸 goal球标目 strip条 coat套外件 snow雪 defeat败 seat座位 fenc栏栅篱
discharg获准 earn挣靠 kick踢 provision供提 career业职 retir休退 moon月球 cook做饭厨 specy种 tal故事 breath呼吸 swear誓 crack破裂 challeng挑战项 rich富 drug药 hero英雄
bird鸟 pour倒 blind失 illusion觉错 wound伤 predict预测 lung肺处 politic政治 instrument器 wet湿 farmer农民 pitch场球 wing翅膀 participat参 arrest捕因被 silent静安
narrow窄狭 detectiv侦探 sho鞋 explod炸爆 rock石岩 literary文 photograph照片张 relax松放 valley谷山 resist住 chicken鸡 sweet甜糖 passag短文 guest客 absorb收吸 grad级
milk奶牛 diseas病种疾 musical乐 strengthen强增 shad阴凉处 belief信 forgiv原谅 hesitat尽管 rural村乡 await待等 cattl牛 blanket毯 anger怒愤 interview试面 player员球
weigh重体 coach教练 stir搅拌 swallow吞 mud泥 independenc独立 jury团陪审 pray祈祷 pretend假装 tool具工 daughter女儿 protein质白含 gold金 queen女王 confidenc信心
northern北 steel钢 chief主 discovery现发 drama剧 shock震惊 squeez挤 flood水洪淹 nest巢筑鸟 accus指被 camera机相台 conviction定 substanc质驱 bedroom室卧 iron铁扇
coast海岸 cow牛头 tongu舌 admir钦佩 ratio例 calm静 stall摊 eg蛋鸡 injury伤受 rub揉 trend势趋 skin皮肤 conced承认 cultural文化 fog雾 meal饭顿 sister姐妹 crim罪犯
specialist专 historian历史 salesman员推销 giant巨 gat门口 sail航帆船 tension氛紧 seed种 comfortabl服舒 crew员船 wander闲逛也 weak弱 height高 nuclear核 slav奴隶
celebrat庆祝 horror惊恐 prais赞称 atom原 sir您先 sick病 sport运动育 professor授教 tiny小 plat盘块剩 bag包袋 mal雄 prevail盛 beg求恳 correspond与 upstair楼 shower浴淋
beauty美 glu胶 journey程旅 violenc暴 nail钉甲指 basement室 hut屋 musician音乐 mystery谜 talent赋 factory厂工 duck鸭 rent租房 baby宝儿婴 jacket夹克 vanish失消
abroad国外 civilization华 silver银 mountain山 wip擦掉 bat蝙蝠 salt盐 polish擦 cheer呼欢 champion冠军 magazin志杂 prid豪 freez结冰 mental理 sweat汗 essay文章
glory光 forbid禁止 shirt衫衬 moderat适度 cigaret香烟 psychologist理 bench凳长 toe趾脚 stamp邮票 chas赶 chart图表 orang橙 cancer癌症 gift礼送 classification类
drunk醉 flam焰火 honey蜜蜂 dig挖 pol极 ceremony幕 invention明发 sheep羊 studio室 bang敲猛 island岛 laughter笑声 legend传 priest牧 stranger陌 compound合
aircraft飞 courag勇气 lawyer师律 stair楼梯 gentl轻 pot锅 wak醒 storm暴风雨 pink粉红色 spher体 smash碎 mous鼠老 fruit果水 tir累疲 lord领 terribl糟 breakfast早餐
divorc婚离 electricity电 garag库 inherit承继 rescu救援 crush压碎 actor员演 beach滩海 fiction幻 lamp灯盏 employer雇主 lawn坪草 belt带系安 scatter撒屑 pat拍 straw吸管
bon骨刺 dawn明黎 minister部长 swim游泳 bunch束 desert漠沙 mirror镜 gently轻 merg并合 politician政 criticiz评批 applicant申 bell铃钟 pump泵筒 border边境 pok捅根 ray光
slic片 rip熟 dish碗菜 dependent依赖 volunteer志者愿 brav敢勇 investment投资 layer层 appreciation感激 bomb炸弹 liver肝脏 bolt闩 bold胆 ceil板 engin动发 knif刀
leagu联赛 sand沙 contest赛比 injur伤受 revolution革命 squad队 exhibition览展 fabric料 guilty疚内 poetry诗 victim者灾民 murderer凶 postpon推迟 prisoner囚犯
punishment惩罚 teenager青少 purpl紫 reward义 boil煮 bos板老 junior初 priz奖获 wrap包 envelop封信 neat整 toast包烤 drip滴 medicin药种 wreck毁坏 adult成 cash金现
mist雾晨 panic慌恐 sor嗓 barely乎几 fee费 theatr剧院 rail杆栏 aloud朗 childhood童 discrimination歧视 football足球 leather皮 lightn闪击 orchestra队乐 furnitur具
policeman警察 fold折 heel跟 tail尾巴 tread故 thread线针 sheer全 bundl捆搬 poison毒 organ器官 rotat旋 tempt引 dealer商销 gang伙入 disput争 piano钢琴 chew咀嚼 coin币硬
opera剧喜 adapt应适 amaz奇惊 beard胡留 frighten惊受 punish罚受惩 reporter记者 salary工资 seldom少 thief偷 draft稿草份 crop稼庄 deposit押金 ruin毁掉 whistl哨响 bay湾海
spiral螺旋 bush灌丛木 fak假披 import口 skirt裙 infection感染 tripl倍增 adher型 colony群 golden金色黄 shed棚 invest资投 ric米稻 admission入 beef牛肉 deaf聪失 dress穿
forecast预报 rabbit兔 resign职辞 soap皂肥 barrier碍障 fraud诈骗 fur毛 refund款退 birthday日 molecul包 patienc耐心 similarity似处相 summariz概 applaus掌 mayor市长
scar疤伤 sword剑 undoubtedly疑 wrist腕手 click击点 hammer锤 drum鼓打 classical古典 pilot员行飞 exhaust竭精疲 explosion炸爆 melt化融 appointment约预 civil内 diet食饮
cotton棉布 motor达马 bak烤 basket篮 monkey猴 templ庙寺古 critic评 curtain帘窗 helples无助 temptation抵惑诱 territory领 climat候气 colleagu同 cooperation合
fever烧体 headach痛头 hungry饿 insect虫昆 miracl迹奇真 ocean洋海 attorney律 controversy争议 cyclist骑 funeral礼葬 grandmother奶 household庭 noon午中 sunlight阳光
thereafter此 visitor客游 jam堵酱果 dim昏暗 bark叫 blad刃 pig猪 temper脾 pan锅 roman罗马 inject射注 lump块 spy谍 steep陡峭 thumb拇指 treasur宝财 unstabl架稳 custom俗习
fuel耗料燃 pencil铅笔 pill片药 platform号台站 specializ专 bath澡洗 continent洲 dialogu话 episod集 tour观参游 tower塔楼 mild温 peasant农 publisher版社 recovery康复
taxi租 underly本根 diagram图 inherent固风 linguistic言 torn破 uncl叔 poverty贫困 restaurant餐馆 scientist科
`
