/*
 * Pins down how pasted vocabulary lists are split into headwords and meanings, which lines are
 * joined, and which are refused with what message. The first test runs a large table of pastes
 * through the parser, writes the result out with vocabularyText and reads it again. The others
 * cover headings, columns that don't match, example sentences, messages, duplicates, limits and
 * input that would be slow to read. Each paste is parsed on its own, so the tests share no state
 * and need no order.
 */
import { expect, test } from 'vitest'
import { normalizeVocabularyDisplay } from '../../engine/spelling.ts'
import { parsePastedVocabularyPairs, vocabularyText } from './pasted-list.ts'

/**
 * Leaves the errors out, so an expectation built on this alone doesn't notice a line that was
 * refused. Tests that care about refusals call the parser themselves.
 */
const rows = (text: string) => parsePastedVocabularyPairs(text).items.map(item => [item.inputText, item.meaningZh])

// The parser has to recognize the layout of a paste from its text alone, so a change that helps
// one layout can easily break another. Take "record n. 记录；唱片" followed by "v. 录音": the second line
// has no headword, so it continues the first, and the meaning becomes "n. 记录；唱片；v. 录音". Where the
// first line already ends in "；", as in the case of "v. 放弃；" and "n. 放任", no second sign is put
// between them.
test('pasted lists of every usual kind become headwords and meanings, and stay so when they are read again', () => {
  // Each case holds a whole paste and then its entries in the order expected. Lines are kept
  // together because their neighbours decide how they are read: "apple", "banana", "cherry" above
  // "苹果", "香蕉", "樱桃" pair up by position, first with first. Signs are evened out in headwords but
  // not in meanings: "don’t" becomes "don't", while the meaning "话语 keep one’s word 守信" keeps its
  // curly apostrophe. When adding a case, give the meaning exactly as it should come out, part of
  // speech and punctuation included.
  const lists: [pasted: string, ...entries: [headword: string, meaning: string][]][] = [
    ['apple 苹果', ['apple', '苹果']],
    ['March 三月\nmarch 行军\nChina 中国\nchina 瓷器', ['March', '三月'], ['march', '行军'], ['China', '中国'], ['china', '瓷器']],
    ['Word 单词\nPhrasal verb 动词短语', ['Word', '单词'], ['Phrasal verb', '动词短语']],
    ['abandon v. 放弃；抛弃', ['abandon', 'v. 放弃；抛弃']],
    ['record n./v. 记录', ['record', 'n./v. 记录']],
    ['cool a.凉的 vt.使变凉', ['cool', 'a.凉的 vt.使变凉']],
    ['operate v.t. 操作', ['operate', 'v.t. 操作']],
    ['goods n.pl. 货物', ['goods', 'n.pl. 货物']],
    ['ability n 能力', ['ability', 'n 能力']],
    ['do /duː/ aux v. & v. 做；干\ncan modal v. 能', ['do', 'aux v. & v. 做；干'], ['can', 'modal v. 能']],
    ['prep n. 准备', ['prep', 'n. 准备']],
    ['1. able 能够的\n2. prep n. 准备', ['able', '能够的'], ['prep', 'n. 准备']],
    ['feel v. 触摸\nlink v. & n. 连接；联系\nlion n. 狮子', ['feel', 'v. 触摸'], ['link', 'v. & n. 连接；联系'], ['lion', 'n. 狮子']],
    ['change vt/vi 改变', ['change', 'vt/vi 改变']],
    ['leave v. (to go away) 离开', ['leave', 'v. (to go away) 离开']],
    ['at 5 a.m. 早上五点', ['at 5 a.m.', '早上五点']],
    ['Henry V 亨利五世', ['Henry V', '亨利五世']],
    ['abandon (v) 放弃', ['abandon', 'v 放弃']],
    ['hello interj. 你好', ['hello', 'interj. 你好']],
    // The meaning's own numbers and letters
    ['abandon ① 放弃 ② 抛弃', ['abandon', '① 放弃 ② 抛弃']],
    ['abandon 1. 放弃 2. 抛弃', ['abandon', '1. 放弃 2. 抛弃']],
    ['X-ray\tX射线', ['X-ray', 'X射线']],
    ['went go的过去式\nmen man的复数形式', ['went', 'go的过去式'], ['men', 'man的复数形式']],
    // Brackets
    ['apple（苹果）', ['apple', '苹果']],
    ['apple (n. 苹果)', ['apple', 'n. 苹果']],
    ['not only ... but (also) 不仅……而且', ['not only ... but (also)', '不仅……而且']],
    ['abandon (vt.) 放弃', ['abandon', 'vt. 放弃']],
    ['enable （使）能够（做）', ['enable', '（使）能够（做）']],
    ['colour (color) 颜色', ['colour (color)', '颜色']],
    ['give (sth) up 放弃', ['give (sth) up', '放弃']],
    ['advice [U] 建议', ['advice', '[U] 建议']],
    ['tea【茶】', ['tea', '茶']],
    // How a word sounds
    ['abandon [əˈbændən] v. 放弃', ['abandon', 'v. 放弃']],
    ['debt [det] n. 债务', ['debt', 'n. 债务']],
    ['abandon 英 /əˈbændən/ 美 /əˈbændən/ v. 放弃', ['abandon', 'v. 放弃']],
    ['bed /bed/ n. 床', ['bed', 'n. 床']],
    ['and/or 和/或', ['and/or', '和/或']],
    ['its /ɪts/ det. 它的\nUS /ˌjuː ˈes/ n. 美国\nthe UK /ˌjuː ˈkeɪ/ 英国', ['its', 'det. 它的'], ['US', 'n. 美国'], ['the UK', '英国']],
    [
      'abroad UK /əˈbrɔːd/ US /əˈbrɔːd/ adv. 到国外\naccept [英 əkˈsept 美 əkˈsept] v. 接受\nacademic  ækəˈdemɪk  adj. 学术的  P1\ncat (kæt) 猫\ndog 狗 /dɒɡ/',
      ['abroad', 'adv. 到国外'],
      ['accept', 'v. 接受'],
      ['academic', 'adj. 学术的'],
      ['cat', '猫'],
      ['dog', '狗'],
    ],
    ["candid,'kændɪd,坦白的", ['candid', '坦白的']],
    ['let,/let/,v.,让\nsoften,/ˈsɒfn/,v.,（使）变软\nyes int 是的', ['let', 'v. 让'], ['soften', 'v. （使）变软'], ['yes', 'int 是的']],
    ['abandon 英[əˈbændən]美[əˈbændən]\nv. 放弃；\nn. 放任', ['abandon', 'v. 放弃；n. 放任']],
    [
      'debt /det/\tto owe money\tn. 债务\nable\tadj. 能够的\t/ˈeɪbl/\tHe is able to swim.\t他会游泳。',
      ['debt', 'to owe money n. 债务'],
      ['able', 'adj. 能够的 /ˈeɪbl/ He is able to swim. 他会游泳。'],
    ],
    // Signs and tabs
    ['take off：起飞', ['take off', '起飞']],
    ['look–up — 查找', ['look-up', '查找']],
    ['don’t = 不要', ["don't", '不要']],
    ['abandon,放弃', ['abandon', '放弃']],
    ['abandon …… 放弃', ['abandon', '放弃']],
    ['the number of ……的数量\none of...之一', ['the number of', '……的数量'], ['one of', '...之一']],
    ['abandon\tv.\t放弃', ['abandon', 'v. 放弃']],
    ['| abandon | v. | 放弃 |', ['abandon', 'v. 放弃']],
    ['abandon / 放弃', ['abandon', '放弃']],
    ['the Silk Road “一带一路”倡议', ['the Silk Road', '“一带一路”倡议']],
    ['abandon：v. 放弃', ['abandon', 'v. 放弃']],
    ['- **abandon** → 放弃', ['abandon', '放弃']],
    ['ａｐｐｌｅ　苹果', ['apple', '苹果']],
    // Numbers and bullets
    [
      '1. abandon 放弃\r\n2、ability 能力\n(3) able 能够的\n④ about 关于',
      ['abandon', '放弃'],
      ['ability', '能力'],
      ['able', '能够的'],
      ['about', '关于'],
    ],
    ['1 abandon 放弃\n2 ability 能力\n\n3 able 能够的', ['abandon', '放弃'], ['ability', '能力'], ['able', '能够的']],
    ['- abandon 放弃\n• ability 能力', ['abandon', '放弃'], ['ability', '能力']],
    // Patterns
    [
      'be + adj. + of sb. 某人真是……\nadj. + enough to do 足够……\nprogramme（program）n. 节目\ncalm (adj) not excited 平静的',
      ['be + adj. + of sb.', '某人真是……'],
      ['adj. + enough to do', '足够……'],
      ['programme(program)', 'n. 节目'],
      ['calm', 'adj not excited 平静的'],
    ],
    // Columns
    [
      'abandon\t"v. 放弃\n   抛弃"\tP2\nUnit 1\tP2\tname\t名字\n"banana";"香蕉; 芭蕉";"1"\nable,adj.,能够的,12',
      ['abandon', 'v. 放弃；抛弃'],
      ['name', '名字'],
      ['banana', '香蕉; 芭蕉'],
      ['able', 'adj. 能够的'],
    ],
    ['[sound:a.mp3]abandon\t<div>v.&nbsp;放弃<br>抛弃</div>', ['abandon', 'v. 放弃 抛弃']],
    [
      '1 苹果 n. apple\n2\t与……相处\tget along with sb.\n抽象的；摘要 abstract',
      ['apple', 'n. 苹果'],
      ['get along with sb.', '与……相处'],
      ['abstract', '抽象的；摘要'],
    ],
    ['apple 苹果\tbanana 香蕉\tcherry n. 樱桃', ['apple', '苹果'], ['banana', '香蕉'], ['cherry', 'n. 樱桃']],
    ['1. apple 苹果   21. give up 放弃', ['apple', '苹果'], ['give up', '放弃']],
    [
      '1 happy 高兴的\t2 sad 悲伤的\n3 angry 生气的\t4 tired 累的',
      ['happy', '高兴的'],
      ['sad', '悲伤的'],
      ['angry', '生气的'],
      ['tired', '累的'],
    ],
    [
      '1 apple 苹果  26 give up 放弃\n2 pear 梨  27 grow up 长大',
      ['apple', '苹果'],
      ['give up', '放弃'],
      ['pear', '梨'],
      ['grow up', '长大'],
    ],
    ['record n. 记录  v. 录音', ['record', 'n. 记录 v. 录音']],
    ['light adj 轻的  n 光', ['light', 'adj 轻的 n 光']],
    // Textbooks, dictionaries and spreadsheets
    [
      'record n. 记录；唱片\nv. 录音\npresent n. 礼物\nv. 赠送\nadj. 现在的\ncalm adj. 平静的\nv. 使镇定',
      ['record', 'n. 记录；唱片；v. 录音'],
      ['present', 'n. 礼物；v. 赠送；adj. 现在的'],
      ['calm', 'adj. 平静的；v. 使镇定'],
    ],
    ['abandon\t"v. 放弃\nn. 放任"\nability\t能力', ['abandon', 'v. 放弃；n. 放任'], ['ability', '能力']],
    [
      'abandon\nv. 放弃\n\nability [əˈbɪləti]\n能力\nable\n/ˈeɪbl/\nadj. 能够的',
      ['abandon', 'v. 放弃'],
      ['ability', '能力'],
      ['able', 'adj. 能够的'],
    ],
    ['6. *flow vi. 流动\n*glow v. 发光', ['flow', 'vi. 流动'], ['glow', 'v. 发光']],
    ['abandon ［əˈbændən］ v. 放弃', ['abandon', 'v. 放弃']],
    ['abandon ｖ．放弃\napple ｎ．苹果', ['abandon', 'v.放弃'], ['apple', 'n.苹果']],
    ['good Adj. 好的', ['good', 'Adj. 好的']],
    ['two num 二\nseem link v. 似乎\nmuch quant. 许多', ['two', 'num 二'], ['seem', 'link v. 似乎'], ['much', 'quant. 许多']],
    ['modern art 现代艺术\nvitamin A 维生素A', ['modern art', '现代艺术'], ['vitamin A', '维生素A']],
    ['abandon + 放弃', ['abandon', '放弃']],
    ['long \u2ed3的\nbig \u2f24的', ['long', '长的'], ['big', '大的']],
    ['dif\u00adfi\u00adcult 困难的\nlook\u200b after 照顾', ['difficult', '困难的'], ['look after', '照顾']],
    [
      'café 咖啡馆\n(be) able to 能够\nHow are you? 你好吗？\nNo, thanks! 不用了',
      ['café', '咖啡馆'],
      ['(be) able to', '能够'],
      ['How are you?', '你好吗？'],
      ['No, thanks!', '不用了'],
    ],
    ['T-shirt T恤衫\nx-ray X光\nbetween A and B A和B之间', ['T-shirt', 'T恤衫'], ['x-ray', 'X光'], ['between A and B', 'A和B之间']],
    [
      'begin (began, begun) v. 开始\nlie, lay, lain 躺\ngrey (=gray) 灰色\nmum（=mom）妈妈\na lot of = lots of 许多\nlook forward to +doing 盼望',
      ['begin', '(began, begun) v. 开始'],
      ['lie', 'lay, lain 躺'],
      ['grey', '(=gray) 灰色'],
      ['mum', '（=mom）妈妈'],
      ['a lot of', '= lots of 许多'],
      ['look forward to', '+doing 盼望'],
    ],
    ['abandon VT. 放弃\nproper noun 专有名词', ['abandon', 'VT. 放弃'], ['proper noun', '专有名词']],
    ['set 1. v. 放置 2. n. 一套\nrun (1) 跑 (2) 经营', ['set', '1. v. 放置 2. n. 一套'], ['run', '(1) 跑 (2) 经营']],
    [
      'VIP VIP客户\nMP3 player MP3播放器\nUSB U盘\npH value pH值\nwatch TV看电视',
      ['VIP', 'VIP客户'],
      ['MP3 player', 'MP3播放器'],
      ['USB', 'U盘'],
      ['pH value', 'pH值'],
      ['watch TV', '看电视'],
    ],
    [
      'mp3 MP3播放器\nthe 1990s 1990年代\nthe 1980s 20世纪80年代\ndozen 12个\nteenager 13至19岁的人\nApollo 11阿波罗11号',
      ['mp3', 'MP3播放器'],
      ['the 1990s', '1990年代'],
      ['the 1980s', '20世纪80年代'],
      ['dozen', '12个'],
      ['teenager', '13至19岁的人'],
      ['Apollo 11', '阿波罗11号'],
    ],
    ['1 apple 苹果\n2 ？？？\n3 pear 梨', ['apple', '苹果'], ['pear', '梨']],
    ['add up 合计   P12\nupset★ adj. 不安的\nable adj. 能够的 ★★', ['add up', '合计'], ['upset', 'adj. 不安的'], ['able', 'adj. 能够的']],
    ['"give up",放弃\nability,"能力，才能"', ['give up', '放弃'], ['ability', '能力，才能']],
    // One line of a dictionary, or one cell, after the other
    [
      'abandon\n英 [əˈbændən]\n美 [əˈbændən]\nvt. 放弃\nability\nn.\n能力\nrecord /ˈrekɔːd/ n. 记录\n/rɪˈkɔːd/ v. 录音\nart\n艺术',
      ['abandon', 'vt. 放弃'],
      ['ability', 'n. 能力'],
      ['record', 'n. 记录；/rɪˈkɔːd/ v. 录音'],
      ['art', '艺术'],
    ],
    // Messages
    [
      '1️⃣ abandon 放弃\n✅ able 能够的\n> about 关于\nA. above 在上面',
      ['abandon', '放弃'],
      ['able', '能够的'],
      ['about', '关于'],
      ['above', '在上面'],
    ],
    [
      'apple 苹果，green tea：绿茶；pen（钢笔）、cat=猫 dog 狗',
      ['apple', '苹果'],
      ['green tea', '绿茶'],
      ['pen', '钢笔'],
      ['cat', '猫'],
      ['dog', '狗'],
    ],
    ['①give up放弃②ability n.能力(3)able 能够的', ['give up', '放弃'], ['ability', 'n.能力'], ['able', '能够的']],
    [
      'card 卡，IC卡，U盘\nword 话语 keep one’s word 守信\ngood 好的 (better 更好的, best 最好的)\nwent 去，go 的过去式\nhappy 快乐的 opp. sad 悲伤的',
      ['card', '卡，IC卡，U盘'],
      ['word', '话语 keep one’s word 守信'],
      ['good', '好的 (better 更好的, best 最好的)'],
      ['went', '去，go 的过去式'],
      ['happy', '快乐的 opp. sad 悲伤的'],
    ],
    // A textbook's glossary
    [
      'crucial adj. 关键的 (2)\n△ malaria /məˈleəriə/ n. 疟疾 (2)\n\nextract n. 提取物\n/ɪkˈstrækt/ vt. 提取 (2)\nanalyse (NAmE -yze) vt. 分析（3）',
      ['crucial', 'adj. 关键的'],
      ['malaria', 'n. 疟疾'],
      ['extract', 'n. 提取物；/ɪkˈstrækt/ vt. 提取'],
      ['analyse', '(NAmE -yze) vt. 分析'],
    ],
    ['vital\tadj. 重要的\t12\tboil\tv. 煮沸\t12\ndozen\tn. 一打\t13', ['vital', 'adj. 重要的'], ['boil', 'v. 煮沸'], ['dozen', 'n. 一打']],
    // Exported here
    ['1,"able","adj. 能够的","未学习"\r\n2,"book","n. 书\nv. 预订","已掌握"', ['able', 'adj. 能够的'], ['book', 'n. 书；v. 预订']],
    // A cell of two lines, with the row's next cells behind it
    [
      'quit\tv. 停止\tvivid\tadj. 生动的\nrecord\tn. 记录\nv. 录音\ttendency\tn. 趋势\nable\tadj. 能够的',
      ['quit', 'v. 停止'],
      ['vivid', 'adj. 生动的'],
      ['record', 'n. 记录；v. 录音'],
      ['tendency', 'n. 趋势'],
      ['able', 'adj. 能够的'],
    ],
    // Two columns, each with its pages
    [
      'adapt vi. 适应 (P3)     frequent adj. 频繁的 (P9)\nadopt vt. 采用 (P3)     evidence n. 证据 (P10)',
      ['adapt', 'vi. 适应'],
      ['frequent', 'adj. 频繁的'],
      ['adopt', 'vt. 采用'],
      ['evidence', 'n. 证据'],
    ],
    // Page numbers and ruled lines
    [
      '101 abandon 放弃\n102 ability 能力\n- 13 -\n|---|---|\n103 able 能够的',
      ['abandon', '放弃'],
      ['ability', '能力'],
      ['able', '能够的'],
    ],
    ['abandon 放弃  They abandoned the sinking ship. 他们弃船了。', ['abandon', '放弃 They abandoned the sinking ship. 他们弃船了。']],
    // Families, opposites and what looks alike
    [
      'care n. 关心 → careful adj. 小心的\ntall 高的 — short 矮的\nA.adapt 适应 B.adopt 采用\nact v.行动action n.行动actor n.演员\ncontact 用email联系',
      ['care', 'n. 关心'],
      ['careful', 'adj. 小心的'],
      ['tall', '高的'],
      ['short', '矮的'],
      ['adapt', '适应'],
      ['adopt', '采用'],
      ['act', 'v.行动'],
      ['action', 'n.行动'],
      ['actor', 'n.演员'],
      ['contact', '用email联系'],
    ],
    [
      'Monday 星期一，Tuesday 星期二；How are you? 你好吗？，one’s own 某人自己的',
      ['Monday', '星期一'],
      ['Tuesday', '星期二'],
      ['How are you?', '你好吗'],
      ["one's own", '某人自己的'],
    ],
    [
      '1. get up 起床\t2. either … or … 要么……要么……\n3. book书 bag包 comic book漫画书',
      ['get up', '起床'],
      ['either ... or', '要么……要么……'],
      ['book', '书'],
      ['bag', '包'],
      ['comic book', '漫画书'],
    ],
    ['borrow 借入 vs lend 借出\nbring 带来VS. take 带走', ['borrow', '借入'], ['lend', '借出'], ['bring', '带来'], ['take', '带走']],
    ['borrow 借 May I use your pen? 我能用你的笔吗？', ['borrow', '借 May I use your pen? 我能用你的笔吗？']],
    // Any sign separates, and stands before an entry.
    [
      'cow≈奶牛\ncat____猫\nache△ v. 疼痛\n🍎apple🍎苹果\n#acid 酸\ngo Dutch AA制',
      ['cow', '奶牛'],
      ['cat', '猫'],
      ['ache', 'v. 疼痛'],
      ['apple', '苹果'],
      ['acid', '酸'],
      ['go Dutch', 'AA制'],
    ],
    // Meanings that had no room in their line, where each entry ends with its page
    [
      'expression n. 表情；表达\n方式 p.3\ncredit /ˈkredɪt/ card 信用卡 p.S1\nso … that 如此…… p.10',
      ['expression', 'n. 表情；表达方式'],
      ['credit card', '信用卡'],
      ['so ... that', '如此……'],
    ],
    [
      'look up\n（在词典中）查阅；\n抬头看\ncalm adj. 平静的，\n镇定的',
      ['look up', '（在词典中）查阅；抬头看'],
      ['calm', 'adj. 平静的，镇定的'],
    ],
    // Irregular verbs, but no other three words
    [
      'go goes going went gone 去\ncut cut cut 切\nsee saw seen 看见',
      ['go', 'goes going went gone 去'],
      ['cut', 'cut cut 切'],
      ['see', 'saw seen 看见'],
    ],
    [
      'box boxes 盒子\nfoot-feet 脚\ntomato → tomatoes 西红柿\nbest,best,adj. 最好的\nbed /bed/ 床\nsee (saw/seen) 看见\nwolf（wolves）n. 狼\nburn（burnt/burned，burnt/burned）v. 燃烧',
      ['box', 'boxes 盒子'],
      ['foot', 'feet 脚'],
      ['tomato', 'tomatoes 西红柿'],
      ['best', 'best,adj. 最好的'],
      ['bed', '床'],
      ['see', '(saw/seen) 看见'],
      ['wolf', '（wolves）n. 狼'],
      ['burn', '（burnt/burned，burnt/burned）v. 燃烧'],
    ],
    [
      'so-so 一般般\nsee-saw 跷跷板\nBye bye 再见\nmuch more 更多\nmany more 更多的\nso /soʊ/ 如此\nflu /fluː/ 流感\nleaf leaves树叶\nsheep sheep 绵羊\nput put 放\nof\nprep. ……的',
      ['so-so', '一般般'],
      ['see-saw', '跷跷板'],
      ['Bye bye', '再见'],
      ['much more', '更多'],
      ['many more', '更多的'],
      ['so', '如此'],
      ['flu', '流感'],
      ['leaf', 'leaves树叶'],
      ['sheep', 'sheep 绵羊'],
      ['put', 'put 放'],
      ['of', 'prep. ……的'],
    ],
    ['by the way 顺便说一下\nside by side 并肩', ['by the way', '顺便说一下'], ['side by side', '并肩']],
    ['adapt n. 改编\nv.（使）适应\ncalm\nvt.（使）平静', ['adapt', 'n. 改编；v.（使）适应'], ['calm', 'vt.（使）平静']],
    ['“一带一路”倡议 the Silk Road\n高铁 high-speed rail', ['the Silk Road', '“一带一路”倡议'], ['high-speed rail', '高铁']],
    ['1  Monday  星期一    2  Tuesday  星期二', ['Monday', '星期一'], ['Tuesday', '星期二']],
    [
      'catch,抓住\ncatch a cold,感冒\ntake the train,坐火车\nlie, lay, lain 躺',
      ['catch', '抓住'],
      ['catch a cold', '感冒'],
      ['take the train', '坐火车'],
      ['lie', 'lay, lain 躺'],
    ],
    ['play the piano 弹钢琴\nplay the pipa 弹琵琶', ['play the piano', '弹钢琴'], ['play the pipa', '弹琵琶']],
    ['give up 放弃\nprep 准备', ['give up', '放弃'], ['prep', '准备']],
    ['去\ngo\n动词\nverb\n艺术\nart', ['go', '去'], ['verb', '动词'], ['art', '艺术']],
    // An AI chat's answer
    [
      '1. **Abundant** /əˈbʌndənt/\n   - 词性：形容词\n   - **释义：** 丰富的\n2. **Adhere**\n   - 词性：动词 (v.)\n   - 中文意思：坚持',
      ['Abundant', '形容词 丰富的'],
      ['Adhere', '动词 (v.) 坚持'],
    ],
    [
      '1. **Abandon** (verb) – 放弃\n2. **Light** (noun/verb): 光\ncool (adj./v.) 凉的\nability noun 能力\nproper noun 专有名词\nverb 动词\n**calm** /kɑːm/ *adj.* 平静的\n**vow** *(verb)* – 发誓\naim v - 瞄准',
      ['Abandon', 'v. 放弃'],
      ['Light', 'n./v. 光'],
      ['cool', 'adj./v. 凉的'],
      ['ability', 'n. 能力'],
      ['proper noun', '专有名词'],
      ['verb', '动词'],
      ['calm', 'adj. 平静的'],
      ['vow', 'v. 发誓'],
      ['aim', 'v 瞄准'],
    ],
    // The Chinese first, in every form
    [
      'n.重力 gravity\ninterj. 你好 hello\nvt.& vi. 改变 change\n(n.) 轨道 orbit\nn.T恤衫 T-shirt',
      ['gravity', 'n.重力'],
      ['hello', 'interj. 你好'],
      ['change', 'vt.& vi. 改变'],
      ['orbit', 'n. 轨道'],
      ['T-shirt', 'n.T恤衫'],
    ],
    ['n. 记录 v. 录音 record\nadj. 平静的 v. 使平静\tcalm', ['record', 'n. 记录 v. 录音'], ['calm', 'adj. 平静的 v. 使平静']],
    ['狗 dog /dɒɡ/ 猫 cat /kæt/\n老师 /ˈtiːtʃə(r)/ teacher', ['dog', '狗'], ['cat', '猫'], ['teacher', '老师']],
    ['猫\tcat /kæt/\tShe has a cat.\n放弃\tabandon [əˈbændən]\tgive up', ['cat', '猫 She has a cat.'], ['abandon', '放弃 give up']],
    ['1 放弃 abandon 2 能力 ability\n3 狗 dog      4 猫 cat', ['abandon', '放弃'], ['ability', '能力'], ['dog', '狗'], ['cat', '猫']],
    [
      '把A比作B compare A to B\n在 A 和 B 之间\tbetween A and B\nA和B都：both A and B\n维生素C vitamin C\nAI技术 AI technology\n我是我 I am I',
      ['compare A to B', '把A比作B'],
      ['between A and B', '在 A 和 B 之间'],
      ['both A and B', 'A和B都'],
      ['vitamin C', '维生素C'],
      ['AI technology', 'AI技术'],
      ['I am I', '我是我'],
    ],
    [
      'combine A with B 把 A 和 B 结合起来\nprefer A to B 更喜欢A而不是B    give up 放弃',
      ['combine A with B', '把 A 和 B 结合起来'],
      ['prefer A to B', '更喜欢A而不是B'],
      ['give up', '放弃'],
    ],
    ['1.考试 exam 2.起飞：take off\n3.n. 试卷 paper', ['exam', '考试'], ['take off', '起飞'], ['paper', 'n. 试卷']],
    ['家长好，Unit 5 听写单词：apple 苹果，pear梨\n重点短语：give up 放弃', ['apple', '苹果'], ['pear', '梨'], ['give up', '放弃']],
    ['分享→share\n你好吗？How are you?\n保持 = keep', ['share', '分享'], ['How are you?', '你好吗？'], ['keep', '保持']],
    ['苹果\napple\n照顾\nlook after', ['apple', '苹果'], ['look after', '照顾']],
    [
      '维生素C\nvitamin C\n把A比作B\ncompare A to B\n照顾\nlook after',
      ['vitamin C', '维生素C'],
      ['compare A to B', '把A比作B'],
      ['look after', '照顾'],
    ],
    [
      'interest sb. in sth. 使sb.对sth.感兴趣\napologize to sb for sth 因sth向sb道歉\nconvince vt. 使sb相信sth是真的',
      ['interest sb. in sth.', '使sb.对sth.感兴趣'],
      ['apologize to sb for sth', '因sth向sb道歉'],
      ['convince', 'vt. 使sb相信sth是真的'],
    ],
    [
      '使sb对sth感兴趣 interest sb in sth\n对sb/sth满意 be satisfied with sb/sth\n某人忙于做某事 sb be busy doing sth',
      ['interest sb in sth', '使sb对sth感兴趣'],
      ['be satisfied with sb/sth', '对sb/sth满意'],
      ['sb be busy doing sth', '某人忙于做某事'],
    ],
    [
      '阻止sb做sth\nstop sb from doing sth\n照顾\nlook after\n花时间做sth\nspend time doing sth',
      ['stop sb from doing sth', '阻止sb做sth'],
      ['look after', '照顾'],
      ['spend time doing sth', '花时间做sth'],
    ],
    ['compare A to B\n把A比作B\ngive up\n放弃', ['compare A to B', '把A比作B'], ['give up', '放弃']],
    ['建议 advice [U]\n一只猫 A CAT', ['advice', '[U] 建议'], ['A CAT', '一只猫']],
    ['n. 苹果\napple\nn. T恤衫\nT-shirt\n照顾\nlook after', ['apple', 'n. 苹果'], ['T-shirt', 'n. T恤衫'], ['look after', '照顾']],
    ['苹果\nT恤衫\nn. 樱桃\napple\nT-shirt\ncherry', ['apple', '苹果'], ['T-shirt', 'T恤衫'], ['cherry', 'n. 樱桃']],
    ['climate-n. 气候\nsurvey-n./v.调查\nT-shirt-n.T恤衫', ['climate', 'n. 气候'], ['survey', 'n./v.调查'], ['T-shirt', 'n.T恤衫']],
    ['apple\nbanana\ncherry\n苹果\n香蕉\n樱桃', ['apple', '苹果'], ['banana', '香蕉'], ['cherry', '樱桃']],
    [
      'brief\nclimate\nlook after\ndebate\nadopt\nadj. 简短的\nn. 气候\n照顾\nn. 辩论\nvt. 采用',
      ['brief', 'adj. 简短的'],
      ['climate', 'n. 气候'],
      ['look after', '照顾'],
      ['debate', 'n. 辩论'],
      ['adopt', 'vt. 采用'],
    ],
    ['绿色发展 green development\n小康社会 a prosperous society', ['green development', '绿色发展'], ['a prosperous society', '小康社会']],
    ['去\tgo\twent\tgone\n看见\tsee\tsaw\tseen', ['go', '去 went gone'], ['see', '看见 saw seen']],
    ['环境\tenvironment\t重点\n能力\tability\tShe can.\t她能', ['environment', '环境 重点'], ['ability', '能力 She can. 她能']],
    ['碳中和（carbon neutrality）\n扶贫（poverty alleviation）', ['carbon neutrality', '碳中和'], ['poverty alleviation', '扶贫']],
    ['a. m./am n. 上午\nable a. 能够的', ['a. m./am', 'n. 上午'], ['able', 'a. 能够的']],
    ['七上U1\tgood\t好的\n必修一\tUnit 2\tcastle\tn. 城堡', ['good', '好的'], ['castle', 'n. 城堡']],
    ['able\t56\tadj. 能够的\nart\t7\tn. 艺术', ['able', 'adj. 能够的'], ['art', 'n. 艺术']],
    ['abandon [E5bAndEn] vt. 放弃\ncat [kAt] n. 猫\nadvice [U] 建议', ['abandon', 'vt. 放弃'], ['cat', 'n. 猫'], ['advice', '[U] 建议']],
    // More lines tell the sound, which begins in Chinese, than the meaning
    [
      'brief\n英 /briːf/ 美 /briːf/\nadj.\n简短的\nP.E. (缩) = physical education 体育',
      ['brief', 'adj. 简短的'],
      ['P.E.', '(缩) = physical education 体育'],
    ],
  ]
  for (const [pasted, ...entries] of lists) {
    const { items, errors } = parsePastedVocabularyPairs(pasted)
    // The errors are compared too, so a case fails if its entries are right but some line was
    // reported. Things dropped here must therefore be dropped silently: "2 ？？？" between apple and
    // pear, page marks such as "P12", or "七上U1" in the cell before "good". The paste is passed as
    // the message, to tell which case failed.
    expect([items.map(item => [item.inputText, item.meaningZh]), errors], pasted).toEqual([entries, []])
    // What vocabularyText writes must be read back as the same entries, which is harder than it
    // looks when a meaning begins in English. The headword "cut" with the meaning "cut cut 切" must
    // not come back as "cut cut cut", nor "debt" with "to owe money n. 债务" as one long phrase. So
    // a change to either function can fail here while the expectation above still holds.
    expect(rows(vocabularyText(items)), `again: ${pasted}`).toEqual(entries)
  }
  // A dictionary's meaning has a line for each part of speech.
  expect(rows(vocabularyText([{ inputText: 'book', meaningZh: 'n. 书\nv. 预订' }]))).toEqual([['book', 'n. 书；v. 预订']])
})

// A heading is dangerous because it looks like half of an entry. Chinese above English is a layout
// that the first test accepts, as with "苹果" above "apple", so a Chinese title over a list could be
// taken for the first word's meaning.
test('a heading is no entry and takes none', () => {
  // With the title and the closing line there are six lines, which would also pair up completely
  // the wrong way: 单词表 with apple, 苹果 with pear, 梨 with "The end". Nothing would be left over to
  // show the mistake, so the headings have to be known as such.
  expect(rows('单词表\napple\n苹果\npear\n梨\nThe end')).toEqual([
    ['apple', '苹果'],
    ['pear', '梨'],
  ])
  // The last word's meaning wasn't copied.
  expect(rows('单词\n释义\napple\n苹果\npear\n梨\nplum')).toEqual([
    ['apple', '苹果'],
    ['pear', '梨'],
  ])
  // Taken as an entry, the first line would give "get" the meaning 短语.
  expect(rows('get短语：\nget up 起床')).toEqual([['get up', '起床']])
  // "第一课 Food" has the same shape as "苹果 apple" below it, Chinese first and English after. The
  // lesson number tells them apart, and the lines that follow must still be read with the Chinese
  // first.
  expect(parsePastedVocabularyPairs('第一课 Food\n苹果 apple\n梨 pear').items.map(({ inputText }) => inputText)).toEqual(['apple', 'pear'])
  // Several of these could pass for entries: "Unit 4 旅行日记" and "Part One 第一部分" have an English
  // part followed by a Chinese one, just as "Apollo 11阿波罗11号" has, which the first test expects to
  // be a word with its meaning.
  const headings = [
    'Unit 3',
    'PEP六年级下册 Unit 1 单词',
    'Unit 4 旅行日记',
    'Part One 第一部分',
    'II. 短语',
    '第二课 食物',
    'ABB型',
    'KET词汇',
    'U3 单词',
    'Page 12 词汇表',
  ]
  for (const heading of headings) {
    // Each heading stands between a finished entry and a word whose meaning is on the next line,
    // so it could wrongly be added to 能够的 or disturb the pairing of abandon. The last line checks
    // the numbering as well: the leading 2 goes, while "two" within the phrase stays.
    const { items, errors } = parsePastedVocabularyPairs(`able 能够的\n${heading}\n1 abandon\nv. 放弃\n2 book two tickets 订两张票`)
    const read = items.map(({ inputText, meaningZh }) => `${inputText} ${meaningZh}`)
    // The heading must be the one error, with its text unchanged as the source. It isn't dropped
    // in silence, so a reader can see what was left out.
    expect([read, errors.map(({ source }) => source)]).toEqual([['able 能够的', 'abandon v. 放弃', 'book two tickets 订两张票'], [heading]])
  }
})

// A gap in a column can't be located from the text. Pairing by position would be right down to the
// gap and wrong for each word after it, and wrong meanings are harder to notice than refused
// lines.
test('where a meaning is missing in a column of its own, none is given to a word', () => {
  // Four words stand above three meanings. If the meaning of apple were the one left out, pairing
  // from the top would give 苹果 to the wrong word, and nothing in the paste says which one is
  // lacking.
  const { items, errors } = parsePastedVocabularyPairs('able 能够的\napple\nbanana\ncherry\npear\n苹果\n香蕉\n樱桃\nart 艺术')
  // The seven errors are the four words and the three meanings, one for each line. The complete
  // entries before and after the block are still read, so the doubt stays within the block.
  expect([items.map(({ inputText }) => inputText), errors.length]).toEqual([['able', 'art'], 7])
})

// An example with its translation has the same shape as an entry, English followed by Chinese.
// What gives it away is the word above it, often in another form: "abandoned" under abandon, or
// "gave him a hand" under "give sb. a hand", where "him" stands in the place of "sb.".
test('examples below their words are told, and are no entries', () => {
  // The third line is a second meaning that comes after an example. It must yield neither an entry
  // nor an error, so an example may not end the entry to which it belongs.
  const text = 'abandon v. 放弃\nThey abandoned the ship. 他们弃船了。\nn. 放任\ngive sb. a hand 帮忙\n- Give me a hand.\n- 帮帮我。'
  const { items, errors } = parsePastedVocabularyPairs(`${text}\nYou gave him a hand. 你帮了他。\ncalm 平静的`)
  // sourceOrder counts entries, not lines: calm stands on the eighth line of the paste and is
  // third.
  expect(items.map(({ sourceOrder, inputText }) => [sourceOrder, inputText])).toEqual([
    [1, 'abandon'],
    [2, 'give sb. a hand'],
    [3, 'calm'],
  ])
  expect(errors.map(({ lineNumber, message }) => [lineNumber, message])).toEqual([2, 5, 7].map(line => [line, '这是例句']))
  // Irregular forms count as well: "kept" belongs to keep and "left" to leave. Of the four lines
  // two remain.
  expect(rows('keep doing sth. 一直做\nHe kept talking. 他一直说。\nleave 离开\nShe left home. 她离开了家。')).toHaveLength(2)
  // Here they are to be learned.
  expect(rows('Hello 你好\nI’m fine. 我很好。\nThank you 谢谢\nYou’re welcome. 不客气。\nGoodbye 再见\nSee you! 回头见！')).toHaveLength(6)
  // Here "What’s your name?" contains the word name from the first line and is an entry all the
  // same, so the mere presence of a listed word must not turn a sentence into an example. All four
  // lines stay.
  expect(rows('name 名字\nhello 你好\nWhat’s your name? 你叫什么？\nNice to meet you. 很高兴见到你。')).toHaveLength(4)
})

// Errors are meant to lead a reader back to the pasted text, so they carry the number of the line
// and its wording. The second half of the test covers entries that occur twice, the limit on their
// number, and input that takes long if it is read carelessly.
test('what is no entry is told with its line; an entry counts once', () => {
  // For lines that lack one of the two languages or have them in the wrong order.
  const order = '请按“英文 中文释义”填写'
  // For lines in which both parts are found but the English isn't an acceptable headword, for
  // instance because it starts with a digit or a hyphen or has a gap to fill in.
  const format = '英文词或词组格式不正确'
  // The cases are pasted together as one text. That matters for "苹果 apple": a list written with
  // the Chinese first throughout is accepted in the first test, but a reversed line among lines of
  // other kinds is refused. The last case has a headword of 301 letters, and its message is about
  // the length instead of the format.
  const cases: [line: string, message: string][] = [
    ['苹果 apple', order],
    ['1. 苹果 apple', order],
    ['apple', order],
    ['1st 第一', format],
    ['p____n 污染', format],
    ['n. gravity 重力', order],
    ['gravityn.重力', order],
    ['apple\tpear', order],
    ['苹果\t梨', order],
    ['24 hours 二十四小时', format],
    ['-able 能……的', format],
    ['100% 百分之百', format],
    ['the + 比较级, the + 比较级 越……越……', format],
    [`${'a'.repeat(301)} 长`, '词条或释义过长'],
  ]
  // The byte order mark at the start, which some programs put into the text files they save, must
  // not become part of the first line: its source is expected without it.
  const { errors, sourceLineCount } = parsePastedVocabularyPairs(`\ufeff${cases.map(([line]) => line).join('\n\n')}`)
  expect(errors).toEqual(cases.map(([source, message], i) => ({ lineNumber: 2 * i + 1, message, source })))
  // Fourteen cases and the thirteen blank lines between them make 27.
  expect(sourceLineCount).toBe(2 * cases.length - 1)

  // "Apple" and "apple" are one entry here, although the first test keeps "March" and "march"
  // apart, whose meanings differ. The meaning 苹果 is already contained in 苹果果, so the entry stays
  // as it was and the repetition is just counted.
  const twice = parsePastedVocabularyPairs('apple 苹果果\nApple 苹果\ntake  off 起飞')
  expect(twice).toMatchObject({
    items: [
      { sourceOrder: 1, lineNumber: 1, meaningZh: '苹果果', lexicalType: 'word' },
      { sourceOrder: 2, lineNumber: 3, normalizedText: 'take off', lexicalType: 'phrase' },
    ],
    duplicateCount: 1,
  })
  // A later line for the same word adds to the entry that is already there, which keeps its place
  // before bank. The adjective on the last line follows the second record, so it has to go to that
  // entry too, and not to bank, the entry made last.
  expect(rows('record n. 记录\nbank n. 银行\nrecord v. 录音\nadj. 创纪录的')).toEqual([
    ['record', 'n. 记录；v. 录音；adj. 创纪录的'],
    ['bank', 'n. 银行'],
  ])
  // A word, its part of speech and its meaning on three lines are put together before the headword
  // is judged, so the source of the error is the joined text and not a line as it was pasted.
  expect(parsePastedVocabularyPairs('a#b\nn.\n加法').errors).toMatchObject([{ source: 'a#b n. 加法' }])
  const many = parsePastedVocabularyPairs('a 一\nb 二\nc 三', { maxItems: 2 })
  // Beyond the limit the first entries are kept and the rest is left out; nothing is thrown. The
  // message concerns the whole paste, so its line is 0, which no real line has, and its source is
  // empty.
  expect([many.items.length, many.errors]).toEqual([2, [{ lineNumber: 0, message: '一次最多导入 2 个词条', source: '' }]])
  // Each of these could be read in more ways than there is time for.
  for (const line of [`part${'.'.repeat(60)}3 页`, `word (${'adv'.repeat(40)}! 词`, `word (${'modal v '.repeat(40)}! 词`]) {
    // The lines repeat something that looks like an abbreviation or a page mark and then end
    // differently from what a pattern expects. A regular expression with nested repetition would
    // try each way of dividing them before giving up, and the time would grow exponentially with
    // the length. The test demands one entry from each, and in effect that it is found before the
    // time limit of the test.
    expect(rows(line), line).toHaveLength(1)
  }
  // The point is that this finishes at all. If each of the 100,000 lines were compared with those
  // before it, that would be about five thousand million steps. The expectation itself is loose
  // and merely asks that something is reported.
  expect(parsePastedVocabularyPairs(`${'word\n'.repeat(100_000)}学期`).errors).not.toEqual([])
  // Each line has 3,600 characters of signs behind its entry, which is costly for a parser that
  // tries to split at each of them. The text ends with its ninth line break, and the empty line
  // after that counts too, which makes ten.
  expect(parsePastedVocabularyPairs(`苹果 apple\t${'记；'.repeat(900)}${'- '.repeat(900)}\n`.repeat(9)).sourceLineCount).toBe(10)
  // Spaces at the ends go, the full-width letter becomes an ordinary one, and the special hyphen
  // and the curly quote become plain signs. The capital stays, because this is the form that is
  // shown.
  expect(normalizeVocabularyDisplay(' Ｌook‑up‘s  ')).toBe("Look-up's")
})
