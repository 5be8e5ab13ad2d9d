/*
 * Checks multiple-choice questions from the outside: items, made by sampleBook or by hand, go as a
 * list or a joined pool into generateQuestion, and the tests read its options, prompt and
 * distractor ids. Where chance matters, a seeded source of random numbers makes a run repeatable.
 * One test ranks the candidates again in a slow, plain way and expects the same distractors.
 * Others cover the weights of personal confusions, the reuse of joined pools and the hiding of a
 * word in its own meaning.
 */
import { describe, expect, it } from 'vitest'
import { sampleBook } from './book.fixture.ts'
import { personalizedDistractorSignal } from './distractors.ts'
import { meaningsConflict, partOfSpeech } from './meaning.ts'
import { optionPool, type QuestionItem } from './pool.ts'
import { generateQuestion, type QuestionOptions, seededRandom } from './question.ts'
import { spellingSimilarity } from './spelling.ts'
import type { ContentType, StudyItem } from './types.ts'

const book = sampleBook(2000)
const directions = ['en_to_zh', 'zh_to_en'] as const
const item = (contentId: string, word: string, meaning: string, contentType: ContentType = 'word') => ({
  contentType,
  contentId,
  word,
  meaning,
})

describe('every question', () => {
  it.each(['word', 'phrase', 'unmatched'] as const)('about a %s has one right answer and options that can be told apart', type => {
    const items = sampleBook(1500, type)
    // The sources overlap on purpose: the first 50 items come twice, and the shared book may be of
    // another type. Neither may lead to a second right answer or to equal labels.
    const pool = optionPool(type, [items.slice(0, 50), items, book])
    for (const target of items.slice(0, 400)) {
      for (const direction of directions) {
        const { options, prompt } = generateQuestion(target, pool, direction, { random: seededRandom(target.contentId) })
        expect(options.filter(({ correct }) => correct).map(({ content }) => content)).toEqual([target])
        // Four options with four different labels: two items with the same text would shrink the
        // set.
        expect([options.length, new Set(options.map(({ label }) => label)).size, prompt.length > 0]).toEqual([4, 4, true])
        for (const left of options) {
          for (const right of options) {
            // Wrong options are compared with one another too, not just with the right one, so
            // that no two of them can be taken for the same answer.
            if (left !== right) expect(meaningsConflict(left.content, right.content, type === 'word')).toBe(false)
          }
        }
      }
    }
  })

  it('offers no meaning of the word that the asked one is a form of: that is right, too', () => {
    const [provided, provide, proud] = [
      item('a', 'provided', 'conj. 只要'),
      item('b', 'provide', 'v. 提供'),
      item('c', 'proud', 'adj. 自豪的'),
    ]
    const labels = (target: QuestionItem) =>
      generateQuestion(target, [provided, provide, proud], 'en_to_zh').options.map(({ label }) => label)
    // The rule works one way. "provided" can be read as a form of "provide", so 提供 would be right
    // as well and two options are left. Asked about "provide", the meaning 只要 is plainly wrong and
    // may be offered.
    expect(labels(provided).sort()).toEqual(['adj. 自豪的', 'conj. 只要'])
    expect(labels(provide)).toHaveLength(3)
  })

  it('can be asked about “mean 意思是”, though these words only lead to what others mean', () => {
    const list = [item('a', 'mean', '意思是'), item('b', 'answer', '回答'), item('c', 'question', '问题')]
    // Each item is asked in turn, so 意思是 has to work both as the right answer and as a wrong one.
    // Cut off as a mere lead-in, it would leave an empty meaning and fewer than three options.
    for (const target of list) expect(generateQuestion(target, list, 'en_to_zh').options).toHaveLength(3)
  })

  it('marks rare senses only where all options have one', () => {
    const rare = [
      item('a', 'till', 'prep. 直到'),
      item('b', 'bill', 'n. 账单'),
      item('c', 'figure', 'n. 数字'),
      item('d', 'develop', 'v. 发展'),
    ]
    // A pool of four gives four options. As the expected marks are all alike, the shuffled order
    // doesn't matter.
    const labels = (...pool: typeof rare) => generateQuestion(rare[0], pool, 'en_to_zh').options.map(({ label }) => label.includes('僻'))
    expect(labels(...rare)).toEqual([true, true, true, true])
    const ordinary = item('e', 'harvest', 'v. 收获')
    // One ordinary word takes the mark from the other three as well: a mark on some options would
    // set them apart.
    expect(labels(...rare.slice(0, 3), ordinary)).toEqual([false, false, false, false])
    // Nor does the right one have two lines for its verbs.
    const { options } = generateQuestion(rare[3], [rare[3], ordinary], 'en_to_zh')
    // Without the mark, the rare senses and the item's own 发展 share one line under a single "v.".
    expect(options.find(({ correct }) => correct)?.label).toBe('v. 患上（疾病）；冲洗（胶片）；发展')
  })

  it('names parts of speech only where all options have one', () => {
    const own = [item('a', 'effect', 'n. 影响\nv. 影响'), item('b', 'adopt', '采纳'), item('c', 'quite', 'adv. 相当')]
    for (const target of own) {
      // "adopt" has no part of speech, so the others lose theirs, and the two lines of "effect"
      // shrink to one 影响. The order of options is drawn, hence the comparison without order.
      expect(generateQuestion(target, own, 'en_to_zh').options.map(({ label }) => label)).toEqual(
        expect.arrayContaining(['影响', '采纳', '相当']),
      )
    }
  })

  it('asks an own list from itself, phrases among phrases and words among words, whichever of them are official', () => {
    const list = (type: ContentType, lines: string) =>
      lines.split('；').map(line => {
        // The first group is greedy, so the line is cut at its last space: "be good at (doing) 擅长"
        // gives the word "be good at (doing)". A meaning in these lists therefore must not contain
        // a space.
        const [, word = '', meaning = ''] = /(.*) (.*)/.exec(line) ?? []
        return { ...item(line, word, meaning, type), userWordbookId: 'own' }
      })
    const phrases = [
      ...list('unmatched', 'prefer ... to 宁愿；be good at (doing) 擅长；in front of 在前面'),
      ...list('phrase', 'sign up 报名'),
    ]
    // Spaces alone don't make a phrase: a variant in brackets or after a slash still counts as a
    // word. Both lists have four entries, just enough for one question.
    const words = [...list('unmatched', 'colour (color) 颜色；plane / airplane 飞机'), ...list('word', 'prefer 偏爱；movement 动作')]
    const official = [item('o', 'due to', '由于', 'phrase'), item('w', 'harvest', '收获')]
    const own = [...words, ...phrases].map((entry, sourceOrder) => ({ ...entry, sourceOrder: sourceOrder + 10 }))
    const texts = (items: readonly QuestionItem[]) => items.map(({ word }) => word).sort()
    for (const alike of [phrases, words]) {
      for (const { contentId } of alike) {
        const target = own.find(entry => entry.contentId === contentId)!
        for (const direction of directions) {
          const { options } = generateQuestion(target, own, direction)
          // With four alike entries among eight, the options must be exactly those four. A single
          // one of the other kind would show here.
          expect(texts(options.map(({ content }) => content))).toEqual(texts(alike))
        }
      }
    }
    // The only phrase of a list has its words beside it, and its only word the phrases.
    for (const [only, others] of [
      [list('phrase', 'give up 放弃')[0], words],
      [list('word', 'besides 除此之外')[0], phrases],
    ] as const) {
      // The own list goes in whole, with the other kind too, while the official source adds just
      // the item of the asked type: "due to" for the phrase, "harvest" for the word.
      const pool = optionPool(only.contentType, [[only, ...others], official])
      expect(pool).toEqual([only, ...others, official.find(({ contentType }) => contentType === only.contentType)])
    }
  })

  it('is the same for the same seed, on every machine', () => {
    const random = seededRandom('词屿')
    // Fixed numbers pin the generator itself: a change to its arithmetic would alter the questions
    // that existing seeds give.
    expect([random(), random()]).toEqual([0.43629545415751636, 0.886093984125182])
    expect(seededRandom()()).toBe(seededRandom('quillora')())
    const question = generateQuestion(book[7], book, 'en_to_zh', { random: seededRandom('session:item:1') })
    // This pins the order of the options as well, so an added or moved random draw can break it
    // although the question is still fair.
    expect(question.options.map(({ contentId }) => contentId)).toEqual(['word-2', 'word-7', 'word-17', 'word-11'])
  })

  it('has the distractors that a comparison of all candidates finds', () => {
    const all = book.slice(0, 600)
    for (const target of all.slice(100, 160)) {
      const previous = generateQuestion(target, all, 'zh_to_en', { random: () => 0.5 }).distractorIds
      // The second word has a leading space and capitals, yet the ranking below expects it in the
      // first tier: confusion words match regardless of both.
      const confusionWords = [all[3].word, ` ${all[500].word.toUpperCase()}`]
      const excludedDistractorIds = [`word:${all[target.sourceOrder].contentId}`]
      // The same seed as in the options below. The ranking takes one number for each candidate in
      // list order, before any is filtered out; filtering first would shift the numbers and settle
      // ties differently.
      const draw = seededRandom(target.contentId)
      // Lower tiers come first: words known to be confused, similar spelling, the same part of
      // speech, the rest. The first match decides, so a confused word that is also spelled alike
      // stays in tier 0.
      const tier = (candidate: StudyItem) => {
        if (candidate === all[3] || candidate === all[500]) return 0
        if (spellingSimilarity(candidate.word, target.word) >= 0.58) return 1
        return partOfSpeech(candidate) === partOfSpeech(target) ? 2 : 3
      }
      const expected = all
        .map(candidate => ({ candidate, jitter: draw(), tier: tier(candidate), old: previous.includes(candidate.contentId) ? 1 : 0 }))
        .filter(({ candidate }) => candidate !== target && candidate !== all[target.sourceOrder])
        .sort((a, b) => {
          // Similarity counts within tier 1 alone. A distractor from the previous question falls
          // behind the fresh ones of its tier, but stays ahead of the next tier.
          const similarity = ({ candidate }: typeof a) => (a.tier === 1 ? spellingSimilarity(candidate.word, target.word) : 0)
          // Two candidates equally far before and after the target tie here, and the jitter
          // decides between them.
          const distance = ({ candidate }: typeof a) => Math.abs(candidate.sourceOrder - target.sourceOrder)
          return a.tier - b.tier || a.old - b.old || similarity(b) - similarity(a) || distance(a) - distance(b) || a.jitter - b.jitter
        })
        .map(({ candidate }) => candidate)
      // Short words are exempt: "art" inside "article" doesn't count, as it has fewer than four
      // letters, whereas "steer" inside "oversteer" does.
      const contains = (left: string, right: string) =>
        left.length >= 4 && right.length >= 4 && (left.includes(right) || right.includes(left))
      const fair = [target]
      for (const next of expected) {
        // Each candidate is compared with the target and with those already chosen, so an earlier
        // choice can rule out a later one. Four entries are the target and three distractors.
        const clash = fair.some(other => contains(other.word, next.word) || meaningsConflict(other, next, true))
        if (!clash && fair.length < 4) fair.push(next)
      }
      const options = { random: seededRandom(target.contentId), previousDistractorIds: previous, confusionWords, excludedDistractorIds }
      // The order is compared too: distractorIds follow the ranking, not the shuffled places of
      // the options.
      expect(generateQuestion(target, all, 'zh_to_en', options).distractorIds).toEqual(fair.slice(1).map(({ contentId }) => contentId))
    }
  })
})

describe('a wrong option', () => {
  const target = item('t', 'steer', 'v. 带领')
  // An unrelated word that is fair beside the target. It is what remains when the other candidate
  // of a row is refused.
  const far = item('far', 'kelp', 'n. 海带')

  it.each([
    ['means the same', item('x', 'guide', 'v. 带领；引导')],
    ['is another entry of the same word', item('x', 'Steer', 'n. 阉牛')],
    ['has no meaning', item('x', 'steel', '')],
    ['is a phrase', item('x', 'steel up', '装载', 'phrase')],
    ['was found ambiguous', item('bad', 'steel', 'v. 装载')],
  ])('is never an item that %s', (_name, other) => {
    const { options, distractorIds } = generateQuestion(target, [target, other, far], 'en_to_zh', { excludedDistractorIds: ['word:bad'] })
    // Two options are enough for a question: the missing ones are not filled with unfair items.
    expect([options.length, distractorIds]).toEqual([2, ['far']])
  })

  it('is never a longer or shorter form of the right one', () => {
    const options = [item('a', 'steering', 'n. 海带'), item('b', 'oversteer', 'n. 石头'), item('c', 'steed', 'n. 草地')]
    // The target isn't in this list, which the generator allows. "steering" and "oversteer"
    // contain "steer", while "steed" just begins like it.
    expect(generateQuestion(target, options, 'zh_to_en').distractorIds).toEqual(['c'])
  })

  it('must exist', () => {
    // The only other item shares the meaning 带领, so no distractor is left. The two calls below
    // fail for another reason: the text that the right option would show is empty.
    expect(() => generateQuestion(target, [target, item('x', 'guide', 'v. 带领')], 'en_to_zh')).toThrow('当前词暂时无法生成无歧义选项')
    expect(() => generateQuestion(item('t', 'steer', ''), book, 'en_to_zh')).toThrow('当前词缺少可用于出题的内容')
    expect(() => generateQuestion<QuestionItem>(item('p', '', '放弃', 'phrase'), book, 'zh_to_en')).toThrow('当前词组缺少可用于出题的内容')
  })
})

describe('a personal question', () => {
  const NOW = Date.UTC(2026, 8, 1)
  // Two wrong answers' worth of score, 30 days old. The signal below reports 1, half of it, so age
  // has to be counted from the given NOW and not from the real clock.
  const statistic = { recent_wrong_score: 2, updated_at: new Date(NOW - 30 * 86_400_000).toISOString(), cumulative_wrong_count: 3 }

  it('weighs what the learner confused', () => {
    const signal = personalizedDistractorSignal({ base_weight: 0.5, relationType: 'form' }, statistic, 'en_to_zh', NOW)
    expect(signal).toMatchObject({ recentWrongScore: 1, baseWeight: 0.5, relationTypes: ['form'], excluded: false, hasSignal: true })
    // About 1.877: 1.35 for the faded score of 1, and 0.38 × ln 4 ≈ 0.527 with three wrong answers
    // in total.
    expect(signal.personalWeight).toBeCloseTo(1.35 + 0.38 * Math.log(4))
    const recovered = personalizedDistractorSignal(null, { ...statistic, consecutiveCorrectCount: 7 }, 'en_to_zh', NOW)
    // After seven right answers in a row 12 % of the weight is left, about 0.225, not nothing.
    expect(recovered.personalWeight).toBeCloseTo(0.12 * signal.personalWeight)
    const other = { ...statistic, direction: 'zh_to_en', cooldownUntil: NOW + 1 }
    // The statistic belongs to the other direction, so neither its weight nor its running cooldown
    // counts. The base weight comes from the relation and stays.
    expect(personalizedDistractorSignal({ baseWeight: 1 }, other, 'en_to_zh', NOW)).toMatchObject({
      personalWeight: 0,
      inCooldown: false,
      baseWeight: 1,
    })
    expect(personalizedDistractorSignal({ distractor_eligible: false }, null, 'en_to_zh', NOW).excluded).toBe(true)
  })

  it('draws them more often, explores as much as it is told, and leaves out variants', () => {
    const target = book[50]
    const tempting = book[1500]
    // The seeds 0 to 199 give the same 200 questions on each run, so the limits below can't fail
    // by chance. The given options are spread last and may replace the defaults.
    const drawn = (options: QuestionOptions) =>
      Array.from({ length: 200 }, (_, index) =>
        generateQuestion(target, book, 'en_to_zh', { random: seededRandom(index), now: NOW, ...options }),
      )
    const personalConfusionStats = { [tempting.word]: { recentWrongScore: 9, updatedAt: NOW } }
    const share = (questions: ReturnType<typeof drawn>) =>
      questions.filter(({ distractorIds }) => distractorIds.includes(tempting.contentId)).length
    // The comparison without statistics: whatever share the item has below is due to the personal
    // ones.
    expect(share(drawn({}))).toBe(0)
    const personal = drawn({ personalConfusionStats, explorationRate: 0 })
    // More than 60 of 200 is over 30 %, with no exploration to thin it out.
    expect(share(personal)).toBeGreaterThan(60)
    expect(personal[0].optionGeneratorVersion).toBe('personalized-static-v1')
    // Statistics are keyed by the word, relations by the content id. A variant that means the same
    // would be a second right answer, so it stays out however often it was confused.
    expect(share(drawn({ personalConfusionStats, confusionRelations: new Map([[tempting.contentId, { equivalentVariant: true }]]) }))).toBe(
      0,
    )
    expect(drawn({ personalConfusionStats, explorationRate: 1 }).some(({ distractorIds }) => distractorIds[0] === tempting.contentId)).toBe(
      false,
    )
  })
})

it('joins a pool once for the same sources', () => {
  const entry = { ...book[1], meaning: 'n. 另一个' }
  const pool = optionPool('word', [[entry], book])
  // Both have the same id, so the one from the earlier source stands for it: the length doesn't
  // grow, and the book's own item is left out.
  expect([pool.length, pool[0], pool.includes(book[1])]).toEqual([book.length, entry, false])
  // New arrays around the same items still give the very same pool. Replacing one item by another
  // with the same id, as in the next line, does not.
  expect(optionPool('word', [[entry], [...book]])).toBe(pool)
  expect(optionPool('word', [[book[1]], book])).not.toBe(pool)
  expect(optionPool('phrase', [book])).toEqual([])
})

it('never says its word in its own meaning', () => {
  // The last column is both the prompt in one direction and the right label in the other.
  // Inflected and split forms become "~", but the parts must belong together: "turn" and "up" in
  // separate sentences stay. Listed verb forms and spelling variants, such as (began, begun),
  // vanish altogether, and the "a." before 一个 is read as a part of speech, not as the word "a".
  const cases: [word: string, meaning: string, asked: string][] = [
    ['barely', 'adv. 勉强 He could barely read.', 'adv. 勉强 He could ~ read.'],
    ['get rid of', '摆脱 We got rid of it.', '摆脱 We ~ it.'],
    ["make up one's mind", '下定决心 She made up her mind.', '下定决心 She ~ her ~.'],
    ['hang', 'hung hung 悬挂；hanged hanged 绞死', '悬挂；绞死'],
    ['pick up', '捡起 I’ll pick you up.', '捡起 I’ll ~ you ~.'],
    ['prevent sb. from doing sth.', '阻止 Rain prevented us from going out.', '阻止 Rain ~ us ~ going out.'],
    ['be good at', '擅长 I’m good at math.', '擅长 I’m ~ math.'],
    ['use up', '用完 Who used it up?', '用完 Who ~ it ~?'],
    ['play a role in', '起作用 It plays an important role in sport.', '起作用 It ~ an important ~ sport.'],
    ["in sb.'s opinion", '在某人看来 In my opinion he is right.', '在某人看来 ~ my ~ he is right.'],
    ['turn up', '出现 It was her turn. Stand up!', '出现 It was her turn. Stand up!'],
    ['begin', 'v. 开始 (began, begun)', 'v. 开始'],
    ['begin', '(began, begun) 开始', '开始'],
    ['go', 'went gone 去', '去'],
    ['begin', 'began-begun 开始', '开始'],
    ['rise', '(rose; risen) 上升', '上升'],
    ['lie', 'lay, lain 躺', '躺'],
    ['quit', 'vi. & vt. （quit, quit） 离开', 'vi./vt. 离开'],
    ['centimetre', '(美centimeter) n. 公分', 'n. 公分'],
    ['cooperate', '= co-operate vi. 合作', 'vi. 合作'],
    ['art', 'n. 艺术 an article', 'n. 艺术 an article'],
    ['a', 'a. 一个', 'adj. 一个'],
  ]
  for (const [word, meaning, asked] of cases) {
    const target = item('asked', word, meaning)
    // The second argument of expect names the word, so that a failure in this loop shows its case.
    expect(generateQuestion(target, [target, ...book], 'zh_to_en').prompt, word).toBe(asked)
    const { options } = generateQuestion(target, [target, ...book], 'en_to_zh')
    expect(options.find(({ correct }) => correct)?.label, word).toBe(asked)
  }
})
