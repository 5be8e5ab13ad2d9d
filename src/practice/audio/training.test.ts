/*
 * Checks the rules of training without a page: how saved settings are read, what is spoken for a
 * word, which spellings count as right and how a spelling run proceeds. The first three go through
 * tables or short lists of cases. The last carries one run from step to step, since checking,
 * going on and restoring each take a run and give back the next state or null.
 */
import { expect, test } from 'vitest'
import { beginSpelling, checkSpelling, nextSpelling, restoreSpelling, type SpellingProgress } from './spelling.ts'
import { normalizeSettings, segmentsFor, type TrainingSettings } from './training.ts'

test('reads settings of any age', () => {
  // What comes out when nothing usable was saved. The cases below name only their differences from
  // it.
  const usual = { mode: 'basic', repeats: 2, rate: 1, accent: 'en-US', dictationMode: 'pronunciation', interval: 2, autoNext: true }
  const cases: [saved: object | null, kind: 'listening' | 'dictation', differing: Partial<TrainingSettings>][] = [
    [null, 'listening', {}],
    [{ mode: 'x', repeats: 2.5, rate: 3, accent: 'uk', interval: 3, scope: 'book' }, 'listening', {}],
    [
      { mode: 'rapid', repeats: '12', rate: 1.4, accent: 'en-GB', autoNext: false },
      'listening',
      { mode: 'rapid', repeats: 12, rate: 1.5, accent: 'en-GB', autoNext: false },
    ],
    [{ repeats: 0, dictationMode: 'meaning' }, 'listening', { repeats: 0, dictationMode: 'meaning' }],
    [{ repeats: 0 }, 'dictation', {}],
  ]
  // A value that doesn't fit falls back: rate 3 becomes 1 and 2.5 repeats become 2. A near one is
  // fitted, as 1.4 becomes 1.5, and "12" is read as a number. Zero repeats hold for listening, but
  // dictation returns to 2. The saved object is the message, so a failure shows its case.
  for (const [saved, kind, differing] of cases)
    expect(normalizeSettings(saved, kind), JSON.stringify(saved)).toEqual({ ...usual, ...differing })
})

test('says word, meanings or example, Chinese never fast', () => {
  // Gives each segment as one line of text, language and rate. The usual word holds the hard parts
  // at once: abbreviations, two meanings in one group, and a radical that must become the ordinary
  // character 长.
  const said = (item: object, how: Partial<TrainingSettings>) =>
    segmentsFor(
      { word: 'sb / sth', meaning: 'n. 苹果；苹果树, adj. ⻓的', ...item },
      { mode: 'basic', rate: 1, accent: 'en-GB', ...how },
    ).map(({ text, lang, rate }) => `${text} ${lang} ${rate}`)
  const word = 'somebody, something en-GB'
  // Chinese is held to at most 0.9: at 1.5 it is spoken with 0.9, while 0.8 stays as it is. The
  // word itself keeps the chosen rate.
  expect(said({}, { rate: 1.5 })).toEqual([`${word} 1.5`, '苹果 zh-CN 0.9', '苹果树 zh-CN 0.9', '长的 zh-CN 0.9'])
  expect(said({}, { rate: 0.8 })[1]).toBe('苹果 zh-CN 0.8')
  expect(said({ exampleEn: 'Go.' }, { mode: 'advanced' })).toEqual([`${word} 1`, 'Go. en-GB 1'])
  // Without an example the advanced mode says only the word and doesn't fall back to the meanings.
  expect(said({}, { mode: 'advanced' })).toEqual([`${word} 1`])
  expect(said({ exampleEn: 'Go.' }, { mode: 'rapid' })).toEqual([`${word} 1`])
})

test('takes what a Chinese keyboard writes, and nothing else that differs', () => {
  // One run serves all cases, because the word is passed to the check by itself and each answer
  // starts from this same state.
  const run = beginSpelling(['a'], true)
  // The wrong answers mark the borders of a rule. Brackets may add a word, as in "worth doing", or
  // hold another form that isn't enough alone: "feet" is wrong for "foot (feet)", though "yogurt"
  // is right for "yoghurt (yogurt)".
  const cases: [word: string, right: string[], wrong: string[]][] = [
    ['apple', ['Apple', ' APPLE ', 'ａｐｐｌｅ', 'ａｐｐｌｅ　'], ['apples', '', ' ']],
    ['well-known', ['well–known', 'well−known', 'ｗｅｌｌ－known'], ['wellknown', 'well known']],
    ["don't", ['don’t', 'don‘t', 'don＇t'], ['dont']],
    ['look after', ['look  after', 'look　after'], ['lookafter']],
    // As they are heard.
    ['take … into account', ['take into account', 'take … into account'], ['take account']],
    ['the more..., the more', ['the more, the more', 'the more …, the more …'], ['the more']],
    ['be allergic to sth.', ['be allergic to sth', 'be allergic to something'], ['be allergic sth']],
    ['yoghurt (yogurt)', ['yoghurt', 'yogurt', 'yoghurt (yogurt)'], ['()', 'yogurts']],
    ['foot (feet)', ['foot', 'foot (feet)'], ['feet']],
    ['worth (doing)', ['worth', 'worth doing'], ['doing', '']],
    ['even if / even though', ['even if', 'even though', 'even if / even though'], ['even', 'though', 'even if even though']],
    ['colo(u)r', ['colour', 'color'], ['colo', 'colo r']],
    ['(be) worth doing', ['worth doing', 'be worth doing'], ['be worth', 'be']],
    ['be good at(doing)sth.', ['be good at sth', 'be good at doing sth'], ['be good doing sth']],
    ['be/get used to', ['be used to', 'get used to', 'be/get used to'], ['used to', 'be get used to']],
    ['be / get used to', ['be used to', 'get used to'], ['used to', 'be get used to']],
    ['a.m.', ['a.m.', 'a.m', 'am'], ['am.m']],
    ['Nice to meet you, too.', ['nice to meet you too', 'Nice to meet you,too。'], ['nice to meet you to']],
    ['café', ['cafe', 'café'], ['caf']],
    ['w/o', ['w/o'], ['w', 'o']],
    ['black/white', ['black/white'], ['black', 'white']],
    ['math/maths', ['math', 'maths'], ['mat']],
    // British and American.
    ['centre', ['center'], ['centr']],
    ['in favour of', ['in favor of'], ['in favur of']],
    ['organize', ['organise'], ['organice']],
    ['humorous', ['humorous'], ['humourous']],
    ['thermometer', ['thermometer'], ['thermometre']],
    ['seize', ['seize'], ['seise']],
    ['exercise', ['exercise'], ['exercize']],
    ['cheque', ['check'], ['chek']],
    ['check', ['check'], ['cheque']],
    ['storeys', ['stories'], ['storys']],
    ['axes', ['axes'], ['axs']],
    ['license', ['licence'], ['lisence']],
    ['sceptical', ['skeptical'], ['skepticall']],
    ["make up one's mind", ["make up one's mind", "make up someone's mind"], ['make up my mind']],
  ]
  for (const [word, right, wrong] of cases) {
    // Both lists run through the same check, and an answer must be right exactly when it stands in
    // the first one.
    for (const answer of [...right, ...wrong]) {
      expect(checkSpelling(run, word, answer).result?.correct, `${word}: ${answer}`).toBe(right.includes(answer))
    }
  }
})

test('asks every word once, misspelt ones once more, and goes on after a break', () => {
  let run: SpellingProgress = beginSpelling(['a', 'b', 'c'], true)
  // Only whether the answer matches counts here, so a fixed word stands in for the current key.
  const answer = (right: boolean) => {
    run = checkSpelling(run, 'x', right ? 'x' : 'y')
  }
  // Kept because the order is not assumed: whichever word comes first is misspelt and must come
  // back.
  const first = run.currentKey
  // At each step the run must survive being written as JSON, and a word that has joined since goes
  // to the end of the queue.
  for (const right of [false, true, true]) {
    answer(right)
    expect(restoreSpelling(JSON.parse(JSON.stringify(run)), ['a', 'b', 'c'])).toEqual(run)
    expect(restoreSpelling(run, ['a', 'b', 'c', 'd'])?.queue).toEqual([...run.queue, 'd'])
    run = nextSpelling(run)
  }
  // Two of three were right, and the misspelt one alone makes up the second round.
  expect(run).toMatchObject({ reviewing: true, queue: [first], currentKey: first, answer: '', result: null, correct: 2, answered: 3 })
  answer(false)
  run = nextSpelling(run)
  // The second round has its own counts, so 2 of 3 stays. A word missed again isn't asked a third
  // time.
  expect(run).toMatchObject({ finished: true, correct: 2, answered: 3, reviewCorrect: 0, reviewAnswered: 1 })
  // A word is gone, the place fits no more, or nobody has begun.
  expect(restoreSpelling(run, ['a', 'b'])).toBeNull()
  // The current key must be among the words, or there is no place to go on from.
  expect(restoreSpelling({ ...run, currentKey: 'x' }, ['a', 'b', 'c'])).toBeNull()
  expect(restoreSpelling(beginSpelling(['a']), ['a'])).toBeNull()
})
