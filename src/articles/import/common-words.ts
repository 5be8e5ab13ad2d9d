/** Common English words with the signs that translate them: `npm run content translations` learns them from our examples. */
export const COMMON_WORDS = `
and和 she她 it它 her她 you你吗 from从 two两 old老旧 your你 new新 every每 year年 can能 after后 school校 when时 by边 peopl人 so所 about关于 befor前之 day天 but但却
children孩 small小 not不 work工作 all所整 mad做 up起 water水 only只 out出 thre三 first第 than比 good好 will会将 into进 mor多更 last最 car车汽 ten十 no没 liv住活
pleas请 teacher师老 student生 tak要坐 night夜晚 city市城 som些 becaus因为 took才花 book书本 hom家回 dog狗 villag村庄 country国 hous房 play玩弹 open开打 look看 could能
under下 many多许 littl小 get床 put放 left留左 tre树棵 read读阅 too太 family家庭 help帮助 whol整全 gav给送 walk走步 week周 what么什 hour时 who谁 shop店商 mak使做 leav开离叶
even连也晚 turn变关转 long长 phon手机 need需要 most数 rain雨 river河 bus公交 down下 without没 film影电 see看见 show示显表 still仍还 very很常非 doctor医 job作工份 tim间次
lik喜欢 door门 boy男孩 hand手 six六 town镇城 clos关闭 road路 clas班课 eat吃 found现找 thousand千万 plan划计飞 keep保放持 month月 bird鸟 back回背 how么怎 never从 through过穿
train车火 morn早 pric价格 money钱金 cat猫 fish鱼渔 go去 giv给 nobody没 story事故 sleep睡眠觉 would会 went去 between间之 learn学习 lost失丢 team队球 half半 until直 com来
ask问 young轻年 room间房 cold冷寒 watch看表 do做么吗 question题问 parent母父 own自己 food食物 use用 cut切 letter信封 company司公 each每 cam来 light灯光 window窗户 way路方式
sister姐妹 brother弟哥兄 red红色 sea海 hot热 lak湖 much多少 must必须 study研究习 should应该 other其 hospital院医 well好也 any何任 answer答回案 word词 thes些 fiv五 park公园
winter冬 chang变改 fell摔 often常经 kitchen房厨 cook做饭厨 mountain山 if如果 street街道 away走掉 baby宝儿婴 island岛 sho鞋 hundr百 sun阳太 pay付费 stop停止 swim游泳 fir火
snow雪 find找 dinner晚饭吃 let吧让 minut钟分 against对反抗 wall墙 been已 now现 four四 again又再重 hotel店酒 english英语 nurs护士 driver司机 dur期间 behind后面 alway总
man男 sell卖售 heavy重 boat船 factory厂工 number数码号 friend友朋 run跑步 ran跑 lif生活 bank银行 want想 storm暴风雨 sav救 mov搬动 did做 full满 father爸父亲 caus引因造 wash洗
music乐音 library馆图书 clean净干清 museum博馆物 buy买 next旁 talk谈话 bed床睡觉 worker工 tea茶喝 child孩 end结束 wait等 may可 plant植物种 driv开驾 paint画幅刷 won赢
second二第 photo照片张 stay待 polic警方察 summer夏 bik自行 bridg桥座 heat热暖 hard难 languag语言 law法律 bag包袋 forty四十 onc曾次 box箱盒 build建 neighbour邻居 fre免费
big大 garden园花 reach达 lat晚迟 meet会议 wear穿戴 match赛比 near近附 call话电打 mother妈母亲 hill山 acros过 writ写 ice冰 began开始 flower花 girl女孩 coat套外件 short短
medicin药种 weather气 song歌首 farm农场 try试图 nam名字 tell诉告讲 age龄岁 lov爱喜欢 few几少 exam考试 nin九点 brok断碎 bread包面 today今 wher哪 map图地张 cost费花失 high高
early早提 world界世 million万百 farmer农民 tabl桌张 accident故事 fac脸面 start开始 party会聚 such么如等 smell味香 eg蛋鸡 test验试测 spent花 animal动物 speak说 computer脑电
station站 gam戏游比 mistak错误 fifty五十 soup汤 built建 ticket票张 sid方双 or还 cak糕蛋 appl苹果 uncl叔 whit白色 bought买 problem题问 dark黑暗 tax税 doe做什 drink喝饮料
grandfather爷 ros升瑰玫 finish完 miss失踪 part部分 ship船艘 fresh新鲜 whil时 eye眼睛 hors马匹 offic办公室 trip行旅 almost乎几 sam同样 seat座位 hurt伤受 know知道 cover满盖
becam成变 grow长种 hear听见 lin线 hat帽 gat门口 glas玻璃杯 sent给送 sign签牌 smok烟吸 teach教 forest林森 twenty二十 told讲诉告 around围周绕 birthday日 both都两 milk奶牛
shar共同 key钥匙 lunch午饭 just刚正 grandmother奶 local地当 flood水洪淹 paper纸 airport场机 air气空 floor板楼 past过点 report报告 top顶 fill满填 market市场集 patient病
coffe咖啡 player员球 vot票投 flight航班飞 say说 brought给带 china中国 rac赛比跑 said说 speech讲演 begin始开 famou名闻 lift电梯 climb爬登攀 land土陆 broken坏破 saw看见
travel旅行 enough够足 green绿色 visitor客游 warm暖温 used用 tiny小 nois声噪响 best最好 offer提供 wind风吹 listen听 ate吃 noth什么 traffic通交流 rul规定 burn烧火 break坏打破
les少 kept保 becom成 son儿 homework业作 grandpa爷 classroom教室 power电力 sit坐停 right权利右 better好更 customer客顾 king王国 ric米稻 idea意想主 dres裙条穿 within内就
fail失及格 novel说 railway铁路 form表格 cours课程 asleep睡着 pull拉 stand站立 sport运动育 war战争 beach滩海 roof顶屋 heart心脏 quiet静安 tir累疲 soon就快 star星 spr春 blu蓝色
third三分 ris涨升 surpris惊讶 paid付资 eight八 check查检 twic两次遍 friday五周星 along沿着 bicycl行 cheap宜便廉 sal销量售 hid藏躲 los失去 follow跟 main主要 goe去 pag页 wrot写
jump跳 fridg箱冰 oil油石 outsid外面 thank谢感 diseas病种疾 field田 cloth服衣 judg官法 restaurant餐馆 pain痛疼 grandma奶 sugar糖 everyth切 sing唱歌 newspaper报纸
slow慢缓 slowly慢 together起 chines中国 dad爸 holiday假期 fly飞 aunt姑 hair发头 pick摘采 front前 dry干 decision决定 cousin表哥姐 smil笑微 rid骑 breakfast早餐 chair椅
minister部长 earthquak震地 lay躺 noodl面条 piano钢琴 exercis锻炼 toy具玩 soldier兵士 protect护保 soil土壤 another再 thing事东西 reduc减少 ston石头 taught教 fan迷球 sat坐
kind种善良 kilometr公 pictur画图片 lesson课节 onlin网 bring带送 tomorrow明 club俱部乐 join加入 result果结 firm司公 poor贫穷 guard守 essay文章 thirty三十 sunday星期
important重要 health健康 cry哭 wrong错 cup杯 sky空 head头 feel感觉 interest趣兴 win酒赢葡 fall倒跌降 kill死杀 rich富 machin机器 larg大 order订 scientist科 vegetabl菜蔬
voic音声嗓 lock锁 fruit果水 anyon任何 twelv二十 empty空 round环圆圈 set立设定 deep深 final决赛 fast快速 path路 umbrella伞带 different同 fear惧恐 among中 drop掉降 heard听声
held举握 search搜寻找 region区 bee蜂蜜 cream凌激淇 sold卖售 doubl翻番倍 desert漠沙 spok说话 grandparent祖父母 wet湿 rent租房 simpl简单 flat寓公套 men男 repair修维 damag损坏
step走步阶 choos选择 black黑色穿 hardly几乎 spend花 mayor市长 video频视 plac方 which哪 cannot法无 promis诺承 math数 remember记想 view景 slept睡觉 believ相信 fallen降倒已
draw画 mum妈 monday星期 bear熊 north北方 history史历 glass镜眼 succes功成 tower塔楼 think想认 rais高提举 clear清 court法院庭 guest客 tast尝味 singer手歌 shirt衫衬 hit撞
far远 gold金 himself自己 enter进入 mean意思 easy易容 government府政 wor着穿 wild野 tonight今晚 fight斗打 hall厅 valley谷山 football足球 improv改善提 trad贸易 finally终于
ad加 tv视电 pool池泳游 tall高 common常见 wed婚礼 camera机相台 ball球 remain终始 refus拒绝 whal鲸鱼 seven七 tourist游客 yellow黄色 piec块 rock石岩 happy高兴快 present礼物
sentenc句 cros过马 festival节 contain含 warn警告醒 delay延误 favourit喜最欢 felt感 stood站 visit参观 concert音乐 soft软柔 death死世亡 villager村民 grew长 passenger客乘
several几 abov方 feed喂 strong强壮烈 colour色颜 includ包括含 saf安全 plastic塑料 wast垃圾浪 leg腿 yesterday昨 dream梦想 completely完全 effect影响 medical医 throw扔掉
crowd群挤 meal饭顿 manager理经 dat日期 theatr剧院 midnight夜半午 templ庙寺古 low低 clock钟 fin罚 taxi租 autumn秋 engin动发 hundred百数几 led导致 later后 stranger陌
beautiful美丽 post局邮 coin币硬 coast海岸 election选举 priz奖获 orang橙 thick厚 min矿山 record录记 electric电动 copy抄制复 careful心 anyth什么 goat羊山 kne膝盖 per百
cool凉爽 notic注意 jok笑话 centr心中 quickly快 gras草 teenager青少 ring戒指 strang奇怪 worry担心 dollar美元 coach教练 pilot员行飞 enjoy欢喜 flew飞 pass过通 insect虫昆
besid边 ground地 sofa沙发 desk桌 teeth牙齿 caf咖啡馆 chocolat巧克力 fog雾 usually常通 card卡张 silent静安 knock敲门 difficult难 subject科目 silenc默沉 metr米 laugh笑
temperatur温气度 corner角拐处 faster快更 hol洞 rest息休 women女性 elephant象 tent帐篷 afternoon午 ago前 jun六月 drew画引 poem诗首 ly于谎 lawyer师律 sound声音听 angry怒愤
sudden然突 going去 interview试面 tunnel道隧 century纪世 arm臂胳膊 writer作 weekend末周 knew道知 energy能源 crim罪犯 staf员工 bowl碗 earth球转 band乐队 below下 ill病
wood木头 boot靴 count数 woman女 then后然 mark分标 sailor手水 escap逃 lack缺乏 explain解释 prais赞称 why为么什 internet网互联 painting画 sweet甜糖 perfect完美 stat州国
port港口 bright亮又艳 public公共 cent分百 remov除 goal球标目 ferry渡轮 actor员演 salt盐 drug药 strict严格 disappear失消 strik罢工 hug巨 airlin空司航 figur数字 allow许允
contract同合 wav浪挥 bury埋 ches棋 anger怒愤 forgot忘 honey蜜蜂 bill账单 bakery店包 wooden木 photograph照片张 dish碗菜 block堵住 rang响 bath澡洗 understand懂白
operation术手 runner跑 memory忆记力 group组 social社交 fenc栏栅篱 tomato西柿红 brown棕色黑 sandwich治三明 bookshop店书 bottl瓶 south南方 church教堂 passport照护
season季节赛 cloud云 dictionary典词 touch碰触 meat肉 suitcas箱李 experiment验实 foreign外 harbour港口 dy死 growth长增 receiv收 higher高 safety安全 design设计
demand求 countrysid村乡 yuan元块 foot脚步 fishermen渔民 custom俗习 healthy健康 engineer工程师 servic服务 palac宫殿 saturday六星期 lower低 forget忘 rat鼠 illnes病
spread传播 point分指 education育教 abroad国外 cas防案 eleven十 adult成 degre度 seventy七岁 skill技 reason理原 area区 president总统 twin胞胎双 mix混合 popular迎受欢
skin皮肤 brain脑 body体身 appear现 sixteen六岁 beij京北 real真实 print印登 modern代现 knowledg知识 spe速度 cow牛头 middl中 avoid避免 wok醒吵 panda熊猫 sand沙 lead通向
firefighter防员消 sail航帆船 borrow借吗 collect集收 catch赶追 stag台舞阶 chees酪奶 program序程目 expensiv贵昂 national国 juic汁果 snak蛇 expect料 complet完全 survey查调
officer名官警 emperor帝皇 giant巨 journey程旅 shout喊叫 zoo园物动 picnic野餐 scienc科 finger指手 solv解决 sorry歉 hang挂 seem似乎 quick快 messag信息 alon独 accord据根
colleg院 ocean洋海 yourself自己 eighty八岁 parrot鹦鹉 volunteer志者愿 yet却 basketball篮球 shook握摇 ban禁止 advic议建 enemy敌 rather而相 reporter记者 incom收入
nest巢筑鸟 agre意同 decid定决 argu争论 cycl骑 already已经 french法语 stair楼梯 straight直接 leader领导 evidenc证据 monkey猴 measur量测度 board板木 really真非 border边境
deer鹿 argument争执 army军队 articl章文篇 dead死 reader读者 caught被住抓 support持支 term期 spac空太 electricity电 sheep羊 hungry饿 replac取代换 seriou重严 secret密秘
banana香蕉 trust信任 pair双 instead而 bell铃钟 dumpling饺 bit咬被 calm静 mil英 email邮件 bon骨刺 bos板老 sixty六 surviv存 noon午中 complain怨抱 pip管裂 thin薄又
harvest收 practis练习 danc舞跳 largest最 mous鼠老 suffer受苦 spider蜘蛛 grown种 narrow窄狭 salary工资 sourc源 return回还归 statu雕像 pen笔钢 dirty脏 harm害伤 prov证明
population口 violin琴提 someth什 wolv狼群 threw扔 puppy狗 wheel轮 ready备准 dragon龙条 known名认 vaccin苗疫 gas气煤 squar广场 lend借给 robot器 peac和平 climber者山登
lemon柠檬 blood血 thief偷 voter民选 official官方 alarm警报响 els其东 longer于已 charg收费 bathroom浴室 coupl夫妇 headmaster长校 system统系供 habit惯习 africa洲非 sens感
lion狮 ear耳朵 treat待 moment刻 taken拿 owner主 titl标题争 cav洞穴山 stol偷走 sharp利锋锐 bay湾海 announc宣布 produc产 tail尾巴 document文件 expert专 differenc别差区
pond塘池 volcano火山 don完 spell拼写 push推 averag均平 media媒体 releas释放 balcony阳台 coal煤炭 classmat同 battery池电 fourteen四岁 castl堡城 bedroom室卧 sunris日出
button钮按 toward向 hop希望 biscuit饼干 knif刀 curtain帘窗 futur将 blew吹 terribl糟 roll滚 branch枝树 tenth十第 cheaper便宜 wip擦掉 brush刷毛 camp营 lectur讲座
postman邮递员 jam堵酱果 stadium育体场 captain长船 rabbit兔 daughter女儿 london敦伦 chef厨师 chemical化品 jacket夹克 claim称声 cod鳕捞捕 research研究 project项目 pocket袋口
supermarket超市 respect尊敬 publish表版 petrol油汽 gift礼送 ruin毁掉 moon月球 dancer舞蹈 dam坝 seen见 nervou紧张 excellent极 seed种 europ欧洲 tourism旅游业 throat喉咙
nos鼻 tun曲 mud泥 debat论辩 lamp灯盏 iron铁扇 melt化融 accept受接 wid宽 regular规律 dust尘灰土 accus指被 sang唱歌 describ描述 fund金基资 admit认承 childhood童 stor存储
television视电 useful用 afraid怕害 agreement协议 aid助援 nut坚果 detail细详 sunny晴 invit邀请加 queen女王 sock袜 diet食饮 ancient古 loudly声 october月 attract引吸
witnes证击目 condition况条件 ap应 oxygen氧气 vas瓶花 flour粉面 arrest捕因被 art术美 shy羞害 chapter章 easily易容 danger险危 pressur压 supply供该 timetabl表 attend加参席
guid导游向 doubt疑怀 experienc经验 production产量 loud声 kit筝风 awak睡 fry炒 bamboo竹 ski雪滑 friendship谊友 bean豆煮 zero零度 trouser裤 belt带系安 tom姆汤 bin桶垃圾
stick棍 blanket毯 fought斗与 pres按 blind失 medal牌获奖 brid娘 row排连续 shanghai海 candl烛蜡 capital首 tal故事 shot枪 career业职 carefully仔细 drought旱干 hurry快急
champion冠军 dangerou危险 rubbish垃圾 wish愿祝 truth真相 trial判审 loan贷款 comment评论 printer印打 concern担忧 cough咳嗽 noisy吵闹 thos些 forc迫 waiter服务员 crash撞
solar阳太 explanation释解 wir线 pas通 except除 hut屋 welcom迎欢 mr先 stream溪 tooth牙颗掉 increas增 grey灰白 plain原平 rapid速快迅 recover复恢 special特别 restor复修
spoon勺 thunder雷声 dozen几 injur伤受 limit限制 legal法律 mouth嘴 march三月 screen屏幕 telephon话电 ninety九岁 pound英镑 frozen冰结冻 hidden藏隐 sweater毛件衣 helmet盔头
wag资工 traveller旅 licenc照驾 prefer更欢喜 li李 swam游泳 refere裁判 sur确 punish罚受惩 painter画 building筑建 discovery现发 account述 prevent防预 deny否认 recogniz认
rural村乡 fox狐狸 addres址 attention注 lorry卡 committe委员 websit网站 advertis广告 cigaret香烟 political政治 friendly友 cinema影院 mention提 breath呼吸 album辑专
eighteen八岁 slid滑 aliv活 canal河运 text文课 also也还 laboratory室实验 ankl踝脚 celebrat庆祝 winner者获胜 ant蚂蚁 oven烤箱 apologiz歉道 list单列清 furnitur具
delivery送货 choic选择别 written写 hunt捕猎 attack击攻袭 asia亚洲 bar吧 risk险冒 wolf狼 compar较比 attempt试次 monk僧 depend决取 soap皂肥 dug挖 till直收银 owl鹰猫头 barn仓谷
bat蝙蝠 beat跳败击 sight视 wif妻 provid供提 prison监 beyond边本 str绳系 corn米玉 whos谁 blackboard黑板 blam怪 lie谎 confidenc信心 van货 bottom底部 given讲
permission许 major主 vanish失消 diary日记 shap形 busines业商 link接 queu排队 canada拿加 skat滑冰 crocodil鳄鱼 cash金现 industry业 divid分 retir休退 pour倒 reward义
neck脖 climat候气 kilo斤 cheat作弊 rainy雨 chip薯条 christma诞圣节 younger轻岁 luck运祝 cleaner洁清 frighten惊受 uniform服必须 weight压 though虽然 economic济经
competition比赛等 sheet床单张 tru真 suit西装 rud礼貌别 pollution染污 ray光 pizza萨比 tool具工 cran重鹤 steel钢 styl风格 sank沉 rival手 cur治疗 cyclist骑 defeat败
whenever就 silk绸丝 destroy毁坏屋 treatment疗治 failur败失 spoonful勺 softwar软件 embarrass尴尬 golden金色黄 truck卡 eve夕夜 drawer屉抽 nearly将近乎 duck鸭 tiger虎
fever烧体 net网 invention明发 least少至 happen发 nearest近最 material料材 peach桃 sink沉 hen母鸡 rop绳 victim者灾民 gang伙入 investor投资者 natural然 september九月
model型模做 mic鼠 tor破掀 plat盘块剩 patienc耐心 july七月 injury伤受 valu视 whistl哨响 tie带系 landlord东房 tuesday二星期 mosquito蚊 relax松放 shock震惊 ton吨
lighthous塔灯 member员 beauty美 accent音口 user户 predict预测 ahead前 sleev袖 guitar吉弹 exit口 themselv己 actres演女 korean韩 drama剧 cag笼 fix修 resident居民
cellar窖
`
