/*
 * Builds a small search database from a short dictionary and a book with one entry, through the
 * same packing code as the real one, and opens the exported bytes again. A table of queries then
 * fixes the first hit and its score, and a few more queries fix the order and number of hits.
 */
import initSqlJs from 'sql.js'
import { expect, test } from 'vitest'
import { queryDatabase } from '../../src/dictionary/pack-queries.ts'
import type { Book } from './books.ts'
import { readDictionary } from './dictionary.ts'
import { packDatabase } from './search-pack.ts'
import { contentTables } from './tables.ts'
import { readEntries } from './words.ts'

/**
 * The order of lines is the order of commonness, so moving one can change which hit comes first.
 * packDatabase also runs its own self-tests on this text: “receive”, “the”, “come”, “feel”, “café”
 * and “don't” have to stay.
 */
const DICTIONARY = `
the | ðə | art. 这；那
don't | doʊnt | aux. 不；别
ten | ten | num. 十
us | ʌs | pron. 我们
US | ˌjuːˈes | n. 美国
thought | θɔːt | n. 想法
think | θɪŋk | v. 想；认为
come | kʌm | v. 来；来到
give | ɡɪv | v. 给；送
receive | rɪˈsiːv | v. 收到；接到
leave | liːv | v. 离开；留下 n. 休假
relieve | rɪˈliːv | v. 减轻；缓解
left | left | adj. 左边的 n. 左边
mile | maɪl | n. 英里
Miles | maɪlz | n. 迈尔斯（男子名）
tyre | ˈtaɪər | n. 轮胎
tire | ˈtaɪər | v. 使疲倦 n. 轮胎
work | wɜːrk | v. 工作 n. 著作
works | wɜːrks | n. 工厂；著作
Dr | ˈdɑːktər | n. 医生；博士
feel | fiːl | v. 感觉
felt | felt | v. 感觉（feel的过去式） n. 毛毡
drop | drɑːp | v. 掉下；放弃 n. 滴
beautiful | ˈbjuːtɪfl | adj. 美丽的；极好的；漂亮的
abandon | əˈbændən | v. 放弃；抛弃 n. 放纵
café | kæˈfeɪ | n. 咖啡馆；小餐馆
misunderstanding | ˌmɪsʌndərˈstændɪŋ | n. 误解；误会
well-known | ˌwelˈnoʊn | adj. 著名的；众所周知的
forgo | fɔːrˈɡoʊ | v. 放弃；弃绝
settle | ˈsetl | v. 解决；定居
sort | sɔːrt | v. 分类；整理；解决
solve | sɑːlv | v. 解决；解答
give up | | phr. 放弃；戒除
look forward to | | phr. 期待；盼望
take sth into account | | phr. 考虑到；把……考虑在内
ice cream | | phr. 冰淇淋`
const TAUGHT = `# name: Test
# exam: cet4

ice cream
us ˈaɪs kriːm | uk ˈaɪs kriːm
n. 冰淇淋
> I want an ice cream. | 我想要一个冰淇淋。
+ eat ice cream | 吃冰淇淋`

test('what people type finds the right entry first', async () => {
  const { Database } = await initSqlJs()
  const { entries, names } = readDictionary(DICTIONARY)
  const book: Book = {
    code: 'cet4',
    kind: 'word',
    about: { exam: 'cet4' },
    entries: readEntries('word', TAUGHT).entries,
    examples: new Map(),
  }
  // Each table needs at least one row, because its columns are counted from the first.
  const { bytes, counts } = await packDatabase(contentTables([book]), entries, names)
  const database = new Database(bytes)
  // The dictionary has 32 single words and 4 phrases. The book teaches “ice cream” as a word too,
  // which makes 33, and 33 + 4 = 37 targets.
  expect(counts).toEqual({ targets: 37, words: 33, phrases: 4 })
  // Known spellings and forms score from -1 to 3, beginnings 10 or 11, Chinese 20 to 41, one
  // typing error 80 and two 90. A case with undefined expects no hit at all.
  const cases: [query: string, first: string | undefined, score?: number][] = [
    [' ＴＨＥ ', 'the', 0],
    ['don’t', "don't", 0],
    ['us', 'us', 0],
    ['US', 'US', -1],
    ['thought', 'think', -1],
    ['miles', 'mile', 2],
    ['Miles', 'Miles', -1],
    ['tire', 'tire', 0],
    ['works', 'work', -1],
    ['Dr.', 'Dr', -1],
    ['dont', "don't", 2],
    ['cafe', 'café', 2],
    ['came', 'come', 2],
    ['felt', 'feel', -1],
    ['well known', 'well-known', 2],
    ['look forward to', 'look forward to', 1],
    ['gave up', 'give up', 3],
    ['take into account', 'take sth into account', 3],
    ['take…into account', 'take sth into account', 3],
    ['look forward to doing sth', 'look forward to', 1],
    ['rec', 'receive', 10],
    ['look f', 'look forward to', 11],
    ['放弃', 'abandon', 20],
    ['把…考虑', 'take sth into account', 41],
    ['美丽', 'beautiful', 20],
    ['漂亮', 'beautiful', 20],
    ['冰淇淋', 'ice cream', 20],
    ['留', 'leave', 40],
    ['teh', 'the', 80],
    ['recieve', 'receive', 80],
    ['beautifol', 'beautiful', 80],
    ['beautyfull', 'beautiful', 90],
    ['misundrstandeng', 'misunderstanding', 90],
    ['lok forwrd to', 'look forward to', 90],
    ['giveup', 'give up', 80],
    ['giv upp', 'give up', 90],
    ['give me', undefined],
    ['te', 'ten', 10],
    ['gi%', undefined],
    ['100%', undefined],
    ['  ', undefined],
  ]
  for (const [query, first, score] of cases) {
    const [hit] = queryDatabase(database, query)
    // The query stands on both sides so that a failure shows which case it was.
    expect([query, hit?.display_text, hit?.match_score]).toEqual([query, first, score])
  }
  const found = (query: string, limit?: number) => queryDatabase(database, query, limit).map(hit => hit.display_text)
  expect(found('left')).toEqual(['leave', 'left'])
  // What means it in the second place stands behind, however common it is.
  expect(found('放弃')).toEqual(['abandon', 'forgo', 'give up', 'drop'])
  // “sort” has 解决 as its third sense and costs 600 × 4² = 9600. “solve” is rarer but costs 600,
  // and 12 × 600 = 7200 is still less, so bestTranslations drops “sort” and it comes last.
  expect(found('解决')).toEqual(['settle', 'solve', 'sort'])
  expect(found('', 5)).toEqual([])
  // “relieve” begins with these letters too, but stands later in the dictionary.
  expect(found('re', 1)).toEqual(['receive'])
})
