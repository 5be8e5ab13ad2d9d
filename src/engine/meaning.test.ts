/*
 * Checks how meaning texts, mostly Chinese senses behind part-of-speech labels, are split into
 * groups, shortened and compared. The comparisons tell whether two meanings conflict, in two
 * degrees of strictness, and whether one covers another. Further tests score likeness in spelling
 * and merge rare meanings into a source text, first with a small list made here and last with the
 * engine's own.
 */
import { describe, expect, it } from 'vitest'
import {
  meaningGroups,
  meaningsConflict,
  meansAllOf,
  normalizedSense,
  partOfSpeech,
  representativeMeaning,
  sensesAreTooSimilar,
  synonymMeaningsConflict,
} from './meaning.ts'
import { create } from './rare-meanings.ts'
import { spellingSimilarity } from './spelling.ts'

describe('a meaning', () => {
  // Groups with the same label are joined and lose repeated senses: 书, then 卷、书 under a second n.,
  // gives n. 书；卷. The part of speech comes from the first group and is empty when that begins with
  // something else, as in (美) n. 汽油.
  it.each([
    ['n. 书；本子，卷\nv. 预订', ['n. 书；本子；卷', 'v. 预订'], 'n'],
    ['n. 书；v. 预订；n. 卷、书', ['n. 书；卷', 'v. 预订'], 'n'],
    ['(美) n. 汽油 v. 加油', ['(美) n. 汽油', 'v. 加油'], ''],
    ['【计】程序 v. 编程', ['【计】程序', 'v. 编程'], ''],
    ['美国的 adj.', ['美国的'], ''],
    ['n. 书 v. 预订 n./v. 罚款', ['n. 书', 'v. 预订', 'n./v. 罚款'], 'n'],
    ['vt./vi. 影响；作用于', ['vt./vi. 影响；作用于'], 'v'],
    ['vt. & vi. 影响', ['vt./vi. 影响'], 'v'],
    ['a./n. 抽象的；ad. 大约；上午 a.m.', ['adj./n. 抽象的', 'adv. 大约；上午 a.m.'], 'adj'],
    ['a. 每年的 (p.a.)；又名 a.k.a.', ['adj. 每年的 (p.a.)；又名 a.k.a.'], 'adj'],
    ['n. 记录；/rɪˈkɔːd/ v. 录音', ['n. 记录', 'v. 录音'], 'n'],
    ['ＡＤＪ． 红的\r\n红色的', ['adj. 红的', '红色的'], 'adj'],
    ['上面\n下面', ['上面', '下面'], ''],
    ['modal v. 会', ['modal. 会'], ''],
    ['v. ① 放弃 ② 抛弃', ['v. ① 放弃 ② 抛弃'], 'v'],
    ['n. NBA联赛；n次方', ['n. NBA联赛；n次方'], 'n'],
    ['喜欢 like doing；喜欢 like to do', ['喜欢 like doing；喜欢 like to do'], ''],
    ['n. 书（大的，厚的……）；卷', ['n. 书（大的，厚的……）；卷'], 'n'],
    ['是的，是的，我起床、洗脸、吃饭，然后上学。', ['是的，是的，我起床、洗脸、吃饭，然后上学。'], ''],
    ['', [], ''],
    ['；，', [], ''],
  ])('%j has its groups', (meaning, groups, part) => {
    expect([meaningGroups({ meaning }), partOfSpeech({ meaning })]).toEqual([groups, part])
  })

  it('has a short label: its first groups, with evenly spread senses', () => {
    expect(representativeMeaning({ meaning: 'n. 书；本子；卷\nv. 预订；登记\nadj. 书面的' })).toBe('n. 书；卷\nv. 预订；登记...')
    // Room for four of six senses keeps the first, third, fourth and sixth; the dots tell that
    // something was left out.
    expect(representativeMeaning({ meaning: 'n. 一；二；三；四；五；六' })).toBe('n. 一；三；四；六...')
    expect(representativeMeaning({ meaning: 'n. 一；二；三\nv. 四' }, 1, 1)).toBe('n. 一...')
    expect([representativeMeaning({ meaning: '……' }), representativeMeaning({})]).toEqual(['……', ''])
  })

  it('is compared by its senses', () => {
    expect(normalizedSense('n. 表示书籍。')).toBe('书籍')
    // The first sign here is a radical that only looks like the ordinary 飞.
    expect(normalizedSense('⻜机')).toBe('飞机')
    const pairs = [
      ['使惊讶', '惊奇的', true],
      ['重要的', '重要性', true],
      ['快速的', '快的', false],
      ['书', '书籍', false],
      ['不可避免', '不可免避的', true],
      ['', '', false],
      // Forms of a verb, and examples, mean nothing.
      ['said said 说', 'spoke spoken 说', true],
      ['caught caught 抓住', 'taught taught 教', false],
      ['大的 a big house', '大的 a large room', true],
      ['T恤', 'X光', false],
    ] as const
    // The pair stands on both sides so that a failure names it.
    for (const [left, right, similar] of pairs) expect([left, right, sensesAreTooSimilar(left, right)]).toEqual([left, right, similar])
  })

  // Each row gives the loose and then the strict verdict. One shared sense out of three on both
  // sides is only a strict conflict; 书；本子 against three senses, one of them shared, is a loose one
  // as well.
  it.each([
    ['书；本子', '书；预订；登记', true, true],
    ['书；一；二', '书；三；四', false, true],
    ['开端；甲甲', '着手；乙乙', true, true],
    ['使某人做某事', '让某人做某事', true, true],
    ['拿取', '放下', false, false],
    // What lists say of a word in English is no meaning.
    ['去，过去式went', '看见，过去式saw', false, false],
    ['去（过去式 went）', '看见（过去式 saw）', false, false],
    ['开心的；同义词 glad', '高的；同义词 high', false, false],
    ['go的过去式', 'see的过去式', false, false],
    ['喜欢，后接doing', '完成，后接doing', false, false],
    ['(said, said) v. 说', 'v. 说', true, true],
    ['和sb.聊天', '和sb.打架', false, false],
    ['说，过去式said', '说，过去式spoke', true, true],
    ["快乐的；高兴的 I'm happy here.", "高兴的 I'm glad to help.", true, true],
    ['照顾；处理 Take care of it. 处理这件事。', '照顾 Look after him. 照顾他。', true, true],
    ['再见，再会！', '再见，拜拜！', true, true],
    ['', '放下', false, false],
  ])('%s conflicts with %s', (left, right, loosely, strictly) => {
    const [a, b] = [{ meaning: left }, { meaning: right }]
    expect([meaningsConflict(a, b), meaningsConflict(b, a), meaningsConflict(a, b, true)]).toEqual([loosely, loosely, strictly])
  })

  // This works in one direction: 照顾；处理 covers 照顾, but not the reverse. An empty text isn't
  // covered.
  it.each([
    ['conj. 尽管；虽然\nadv. 不过', 'conj. 虽然；尽管', true],
    ['照顾；处理', 'v. 照顾', true],
    ['vt. 放弃', 'v. 放弃', true],
    ['照顾', '照顾；处理', false],
    ['v. 训练', 'n. 训练', false],
    ['照顾', '', false],
    // “go” isn't what “went” is asked for.
    ['去', '（go的过去式）去', false],
  ])('%s says all of %s', (meaning, asked, all) => {
    expect(meansAllOf({ meaning }, { meaning: asked })).toBe(all)
  })

  it('conflicts with a synonym’s only in the sense that they share', () => {
    // The listed word is found in spite of its capital letter, and the part of speech has to fit:
    // 巨大 as a noun gives no conflict.
    const groups = [{ meaning: '大的', partOfSpeech: 'adjective', items: [{ word: 'Large', meaning: '巨大的' }] }]
    const big = { word: 'big', meaning: 'adj. 大的；重要的' }
    expect(synonymMeaningsConflict(big, { word: 'large', meaning: 'adj. 巨大的' }, groups)).toBe(true)
    expect(synonymMeaningsConflict(big, { word: 'large', meaning: 'n. 巨大' }, groups)).toBe(false)
    expect(synonymMeaningsConflict(big, { word: 'huge', meaning: 'adj. 巨大的' }, groups)).toBe(false)
    expect(synonymMeaningsConflict(big, { word: 'large', meaning: 'adj. 巨大的' }, null)).toBe(false)
  })
})

// Case makes no difference; two texts without Latin letters score 1, one against an English word
// 0.
it.each([
  ['affect', 'effect', 0.7217],
  ['quiet', 'quite', 0.61],
  ['accept', 'except', 0.5933],
  ['cat', 'dog', 0.1],
  ['Colour', 'colour', 1],
  ['苹果', '梨', 1],
  ['apple', '梨', 0],
])('%s looks like %s to this degree', (left, right, score) => {
  expect(spellingSimilarity(left, right)).toBeCloseTo(score, 4)
})

describe('rare meanings', () => {
  const rare = create({
    kelp: { rare: [{ pos_label: 'n.', meaning: '甲，乙', replaces: ['丙'] }], ignored_sense_keys: ['old'] },
  })

  it('stand before what a meaning says besides them', () => {
    // Only 己 stays of the first n. line: 甲 is in the rare meaning and 丙 is replaced by it. The
    // second adj. line loses the 丁 said before, v. 甲 stays under its other label, and of the lines
    // marked 僻 the n. one goes while 癸 loses its mark.
    const source = ['adj. 丁；戊', 'n. 甲；丙；己', 'adj. 丁，庚', '甲；辛', 'v. 甲', 'n. 僻：壬', '僻：癸'].join('\n')
    const merged = ['n. 僻：甲，乙', 'adj. 丁；戊', 'n. 己', 'adj. 庚', '辛', 'v. 甲', '癸'].join('\n')
    expect(rare.meaningOf({ word: ' Kelp' }, source)).toBe(merged)
    // Merging a merged text again must change nothing.
    expect(rare.meaningOf({ word: 'kelp' }, merged)).toBe(merged)
    expect(rare.merge({ word: 'other' }, ['a', '', 'b'])).toBe('a\nb')
  })

  it('belong to official words only', () => {
    // The first is a name that plain objects inherit; the others are kelp, but not as an official
    // word.
    const others = [
      { word: 'constructor' },
      { word: 'kelp', contentType: 'phrase' },
      { word: 'kelp', sourceMeaningOnly: true },
      { word: 'kelp', userEntryId: 'e' },
    ] as const
    for (const item of others) expect(rare.meaningOf(item, 'n. 甲')).toBe('n. 甲')
  })

  it('supersede some of a word’s detail senses', () => {
    const senses = [{ sense_key: 'old' }, { sense_key: 'new' }]
    expect([rare.detailSenses({ word: 'kelp' }, senses), rare.detailSenses({ word: 'other' }, senses)]).toEqual([[senses[1]], senses])
  })

  it('show in the questions of a listed word', () => {
    const address = { word: 'address', meaning: 'n. 地址\nv. 写地址；致辞；应对' }
    // The rare group goes in front, and 应对 leaves the verb senses.
    expect(meaningGroups(address)).toEqual(['v. 僻：处理；对付', 'n. 地址', 'v. 写地址；致辞'])
    expect(representativeMeaning(address)).toBe('v. 僻：处理；对付\nn. 地址...')
  })
})
