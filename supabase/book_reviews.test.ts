/*
 * Tests the database functions that keep rounds of book reviews and the saved state of audio
 * training. One database and one learner, ann, are set up once and shared, so what a test leaves
 * behind is still there for the next. prepare begins or fetches a round, submit sends answers, and
 * a later prepare tells through item_overrides what the database made of them. The limits on
 * stored answers and rounds are tried with learners of their own.
 */
import { beforeAll, expect, test } from 'vitest'
import { answersOf, REVIEW_CASES } from '../src/engine/book-review.fixture.ts'
import { id } from '../tests/support/ids.ts'
import { openDatabase } from './testing.ts'

let base: Awaited<ReturnType<typeof openDatabase>>
let ann: string
beforeAll(async () => {
  base = await openDatabase()
  ann = await base.person('ann@example.com')
})

/**
 * The id in round is only an offer: without restart, a scope that has a current round gives that
 * one back, as when 2 is offered and round 1 returns. The scope is fixed here, so an empty round
 * takes restart and a new id.
 */
const prepare = (items: string[], round: number, restart = false, who = ann) =>
  base.call(who, 'prepare_book_review_round', {
    p_scope_key: 'word:1',
    p_book_title: 'Book',
    p_items: items,
    p_round_id: id(round),
    p_restart: restart,
  })
const submit = (answers: object[], who = ann) => base.call(who, 'submit_book_review_answers', { p_answers: JSON.stringify(answers) })
/**
 * Dated a second ahead, so that it falls after the start of a round prepared just before. Sending
 * the same object again repeats its event_id.
 */
const answer = (round: number, key: string, correct: boolean, more = {}) => ({
  event_id: crypto.randomUUID(),
  round_id: id(round),
  content_key: key,
  correct,
  occurred_at: new Date(Date.now() + 1000).toISOString(),
  ...more,
})

test('judges an item as devices do', async () => {
  for (const [text, completed, correct_streak, needs_relearn] of REVIEW_CASES) {
    // Reversed, so the SQL function can't rely on the order in which answers come.
    const answers = JSON.stringify(answersOf(text).toReversed())
    const { rows } = await base.db.query('select * from private.judge_review_item($1)', [answers])
    expect(rows[0], text).toMatchObject({ completed, correct_streak, needs_relearn })
  }
})

test('brings the answers of several devices into one round, each once', async () => {
  const first = await prepare(['word:1', 'word:2', 'word:2'], 1)
  expect(first).toMatchObject({ round: { id: id(1), is_current: true }, item_overrides: [] })
  // Another device comes later, and gets the same round.
  expect(await prepare(['word:1', 'word:2'], 2)).toMatchObject({ round: { id: id(1) } })

  // Only the first two can count: word:9 isn't in the round and round 7 was never prepared. The
  // batch is still accepted.
  const sent = [answer(1, 'word:1', true), answer(1, 'word:2', false), answer(1, 'word:9', true), answer(7, 'word:1', true)]
  await submit(sent)
  await submit(sent)
  const { item_overrides } = await prepare(['word:1', 'word:2'], 3)
  // Array lengths are compared too, so the single entry in answer_events shows that the second
  // sending added nothing.
  expect(item_overrides).toMatchObject([
    { content_key: 'word:1', completed: true, answer_events: [{ source: 'book' }] },
    { content_key: 'word:2', completed: false, needs_relearn: true },
  ])
  // Nobody answers for others.
  const ben = await base.person('ben@example.com')
  await submit([answer(1, 'word:2', true, { event_id: 'x' })], ben)
  expect((await prepare(['word:2'], 3)).item_overrides).toMatchObject([{ content_key: 'word:2', correct_streak: 0 }])

  const tooMany = Array.from({ length: 20_001 }, (_, i) => `word:${i}`)
  await expect(prepare(tooMany, 3)).rejects.toMatchObject({ code: '22023' })

  // A restart with a new id begins an empty round. Repeated with the same id it returns round 4
  // with the answer sent in between, so a retry wipes nothing.
  expect(await prepare(['word:1', 'word:2'], 4, true)).toMatchObject({ round: { id: id(4) }, item_overrides: [] })
  await submit([answer(4, 'word:1', true)])
  // The answer to the restart was lost.
  expect(await prepare(['word:1', 'word:2'], 4, true)).toMatchObject({ round: { id: id(4) }, item_overrides: [{ content_key: 'word:1' }] })
})

test('takes the first ordinary review of an item into the round', async () => {
  await base.db.exec(`insert into words (id, lemma, normalized_lemma) values ('${id(5)}', 'pear', 'pear')`)
  const key = `word:${id(5)}`
  await prepare([key], 5, true)
  const reviewed = (event: string, seconds: number, correct: boolean, mode = 'review') =>
    base.db.query(
      `insert into learning_events (event_id, user_id, word_id, mode, first_attempt_correct, created_at) values ($1, $2, $3, $4, $5, now() + make_interval(secs => $6))`,
      [event, ann, id(5), mode, correct, seconds],
    )
  await reviewed('new', 1, true, 'new')
  await reviewed('before', -900, true)
  expect((await prepare([key], 6)).item_overrides).toEqual([])
  await reviewed('second', 900, true)
  // Inserted last but dated first: this mistake at 5 seconds decides over the right answer at 900.
  await reviewed('first', 5, false)
  expect((await prepare([key], 6)).item_overrides).toMatchObject([{ completed: false, needs_relearn: true }])
})

test('keeps where training stands, and refuses to replace what a device does not know', async () => {
  const save = (payload: object, revision: number) =>
    base.call(ann, 'save_audio_training_progress', { p_kind: 'listening', p_payload: payload, p_expected_revision: revision })
  expect(await save({ a: 1, b: 2 }, 0)).toMatchObject({ user_id: ann, kind: 'listening', revision: 1 })
  // Its answer was lost; the order of the fields tells nothing.
  expect(await save({ b: 2, a: 1 }, 0)).toMatchObject({ revision: 1 })
  expect(await save({ a: 2 }, 1)).toMatchObject({ revision: 2 })
  // The stored revision is 2 by now, so a different payload that expects 1 or 0 is a conflict.
  await expect(save({ a: 3 }, 1)).rejects.toMatchObject({ code: 'PT409' })
  await expect(save({ a: 3 }, 0)).rejects.toMatchObject({ code: 'PT409' })
})

test('takes only so much of one item: nobody fills the disk with answers', async () => {
  const cat = await base.person('cat@example.com')
  await prepare(['word:1', 'word:2'], 41, false, cat)
  const long = () => Array.from({ length: 99 }, () => answer(41, 'word:1', false, { event_id: crypto.randomUUID().repeat(20) }))
  await submit([answer(41, 'word:1', false), answer(41, 'word:2', false)], cat)
  await submit([...long(), answer(41, 'word:2', true)], cat)
  // The 99 answers with ids of 720 characters are dropped, while word:2 still gains its second
  // answer from the same batch.
  const { item_overrides } = await prepare(['word:1', 'word:2'], 41, false, cat)
  expect(item_overrides).toMatchObject([{ answer_events: { length: 1 } }, { answer_events: { length: 2 } }])
})

test('keeps only so many rounds of a person: the oldest go, first those that were begun again', async () => {
  const eve = await base.person('eve@example.com')
  const begin = (scope: string, round: number) =>
    base.call(eve, 'prepare_book_review_round', {
      p_scope_key: scope,
      p_book_title: 'Book',
      p_items: ['word:1', 'word:2'],
      p_round_id: id(round),
      p_restart: true,
    })
  for (const [i, scope] of ['one', 'two', 'two', 'three'].entries()) await begin(scope, 51 + i)
  const left = async (most: number) => {
    await base.db.query('select private.forget_review_rounds($1, $2, $3)', [eve, id(51), most])
    return (await base.as(eve, 'select id from book_review_rounds order by id')).map(({ id }) => id)
  }
  // The limit counts items: four rounds of two make 8, so nothing goes. With 7, round 52 goes, as
  // 53 began its scope again. With 4, round 53 goes although 51 is older, because 51 is the round
  // passed to the function to be spared.
  expect(await left(8)).toEqual([51, 52, 53, 54].map(id))
  expect(await left(7)).toEqual([51, 53, 54].map(id))
  expect(await left(4)).toEqual([51, 54].map(id))
})
