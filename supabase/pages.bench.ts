/*
 * Measures how long common page requests take on PostgreSQL, and whether they slow down as more
 * learners share the database. run starts a server; measure fills two databases that differ in
 * their number of learners and sends the same requests to both in turns. Each request yields two
 * figures: its median time in the larger database, and how that compares with the smaller one. A
 * request that touches just one learner's rows should hardly grow, so the second figure shows
 * those whose cost follows the size of the whole database.
 */
import { id } from '../tests/support/ids.ts'
import { within } from '../tests/support/measure.ts'
import { startPostgres } from './postgres.ts'
import { openDatabase } from './testing.ts'

/**
 * Must be at least TIMES, as each round takes another learner. Both sizes are multiples of CLASS,
 * so the classes are full: 200 / 40 = 5 teachers here, 2000 / 40 = 50 with MANY.
 */
const FEW = 200
const MANY = 2000
/** Of each learner. */
const ANSWERS = 200
const CLASS = 40
/** That a class was given in the course of a year. */
const BOOKS = 30
/**
 * Rounds of each request, and also the number of learners picked to make them.
 */
const TIMES = 40

type Base = Awaited<ReturnType<typeof openDatabase>>
/** Somebody who has learned for some months, with their teacher, their own word book, its revision and an entry of it. */
interface Learner {
  id: string
  teacher: string
  entry: string
  revision: string
  book: string
}

/** Classes with a teacher each. Everybody has answered official words, own entries and the class's word book, and keeps favourites. */
async function fill(base: Base, learners: number) {
  // The script below takes word numbers modulo 5000, so the two figures have to change together.
  await base.words(5000)
  // bench numbers the users from 0, students first and teachers after them. Integer division finds
  // the teacher: of 200 learners, student 85 belongs to 200 + 85 / 40 = 202. The words of each
  // learner start 7 further on, so neighbours share many but not all: learner 0 has words 2 to
  // 101, learner 1 has 9 to 108. Two events for each of these 100 words make the ANSWERS.
  await base.db.exec(`
    insert into auth.users (id, email) select gen_random_uuid(), n || '@example.com' from generate_series(1, ${learners + learners / CLASS}) n;
    insert into auth.sessions (id, user_id) select id, id from auth.users;
    create table public.bench as select id, row_number() over (order by id) - 1 as n from auth.users;
    alter table public.bench add primary key (id);
    update profiles set role = case when n < ${learners} then 'student' else 'teacher' end, display_name = '学生 ' || n from bench where bench.id = profiles.id;
    create table public.bench_learners as select student.id, student.n, teacher.id as teacher
      from bench student join bench teacher on teacher.n = ${learners} + student.n / ${CLASS} where student.n < ${learners};
    insert into teacher_student_assignments (student_id, teacher_id) select id, teacher from bench_learners;
    insert into user_settings (user_id) select id from bench_learners;
    insert into learning_tasks (student_id, teacher_id, book_id, daily_new_words, start_date, due_date)
      select id, teacher, '${id(1)}', 20, current_date - 9, current_date + 9 from bench_learners;
    insert into study_daily (user_id, study_date, total_actions) select id, current_date - day, 7 from bench_learners, generate_series(0, 29) day;
    insert into user_word_progress (user_id, word_id, first_studied_at, client_state_updated_at, wrong_count, weakness_score, mastery_stage)
      select id, ('00000000-0000-4000-8000-' || lpad(((n * 7 + word) % 5000 + 1)::text, 12, '0'))::uuid, now() - interval '9 days',
        now() - interval '1 day', word % 5, word % 5, 'learning'
      from bench_learners, generate_series(1, ${ANSWERS / 2}) word;
    insert into learning_events (event_id, user_id, word_id, mode, direction, first_attempt_correct, created_at)
      select gen_random_uuid(), user_id, word_id, 'review', 'en_to_zh', time % 2 = 0 or wrong_count = 0, now() - time * interval '3 days'
      from user_word_progress, generate_series(1, 2) time;
    insert into user_word_marks (user_id, word_id, is_mastered_override, updated_at)
      select user_id, word_id, true, now() from user_word_progress where wrong_count = 4;
    insert into library_favorites (owner_id, content_type, target_key, display_text)
      select id, 'word', 'w' || word, 'W' || word from bench_learners, generate_series(1, 30) word;
    insert into library_notes (owner_id, content_type, target_key, text, version)
      select id, 'word', 'w' || word, 'note', gen_random_uuid() from bench_learners, generate_series(1, 10) word;
    insert into user_wordbooks (owner_id, title, audience) select id, 'Book', case when n < ${learners} then 'personal' else 'teacher' end
      from bench, generate_series(1, case when n < ${learners} then 1 else ${BOOKS} end);
    insert into user_wordbook_revisions (wordbook_id, version_no, item_count, title_snapshot) select id, 1, 50, title from user_wordbooks;
    update user_wordbooks book set current_revision_id = revision.id from user_wordbook_revisions revision where wordbook_id = book.id;
    insert into user_vocabulary_entries (owner_id, input_text, normalized_text)
      select id, 'zyx' || word, 'zyx' || word from bench, generate_series(1, 50) word;
    insert into user_wordbook_revision_items (revision_id, source_order, user_entry_id, display_text, meaning_zh)
      select current_revision_id, row_number() over (partition by owner_id), entry.id, input_text, '义'
      from user_vocabulary_entries entry join user_wordbooks using (owner_id);
    insert into user_wordbook_assignments (revision_id, teacher_id, student_id, start_date, daily_new_words)
      select current_revision_id, teacher, bench_learners.id, current_date, 9 from bench_learners join user_wordbooks on owner_id = teacher;
    insert into user_unmatched_word_progress (user_id, user_entry_id, first_studied_at, client_state_updated_at)
      select bench_learners.id, entry.id, now(), now() from bench_learners join user_vocabulary_entries entry on owner_id in (teacher, bench_learners.id);
  `)
  // VACUUM can't run inside a transaction block, so it gets a call of its own. Without fresh
  // statistics the planner would guess at the tables just filled, and the times would say little.
  await base.db.exec('vacuum analyze')
  // Sorting by a hash spreads the picked learners over the classes. Sorting by id would take those
  // numbered 0 to 39, which is a single class.
  const { rows } = await base.db.query<Learner>(`
    select learner.id, teacher, book.id as book, current_revision_id as revision,
      (select user_entry_id from user_wordbook_revision_items where revision_id = current_revision_id limit 1) as entry
    from bench_learners learner join user_wordbooks book on owner_id = learner.id order by md5(learner.id::text) limit ${TIMES}`)
  return rows
}

/** What the pages read and write most: for learners, then for teachers. */
function requests({ as, call }: Base) {
  // path is an SQL statement that gets the learner's id as $1; the settings use it for an update
  // too.
  const read = (path: string) => (who: Learner) => as(who.id, path, [who.id])
  const now = () => new Date().toISOString()
  // A function, so that each request gets a new id. With a fixed one, a stored answer would be a
  // repeat from the second round on, and its counts would not be added.
  const uuid = () => crypto.randomUUID()
  const word = { content_type: 'word', target_key: 'w1' }
  const learners: Record<string, (who: Learner) => Promise<unknown>> = {
    'who one is': read('select * from profiles where id = $1'),
    'the own settings': read('select * from user_settings where user_id = $1'),
    'all progress': read('select * from user_word_progress where user_id = $1 order by word_id limit 500'),
    'progress since yesterday': read(
      `select * from user_word_progress where user_id = $1 and updated_at > now() - interval '1 day' order by word_id limit 500`,
    ),
    'all answers': read('select * from learning_events where user_id = $1 order by created_at, event_id limit 500'),
    'all days': read('select * from study_daily where user_id = $1 order by study_date desc limit 500'),
    marks: read('select * from user_word_marks where user_id = $1 order by word_id limit 500'),
    tasks: read('select * from learning_tasks where student_id = $1 order by created_at desc, id'),
    'an own word book': who => call(who.id, 'read_user_wordbook_page', { p_wordbook_id: who.book }),
    'a word that is looked up': who => call(who.id, 'search_dictionary', { p_query: 'w4321' }),
    favourites: who => call(who.id, 'library_list_favorites'),
    'weak words': who => call(who.id, 'get_student_weak_items', { p_student_id: who.id }),
    'an answer, stored': who =>
      call(who.id, 'apply_learning_sync_batch', {
        p_progress: [],
        p_events: [{ event_id: uuid(), word_id: id(1), mode: 'new', first_attempt_correct: true, created_at: now() }],
        p_daily: { p_batch_id: uuid(), p_study_date: now().slice(0, 10), p_delta: { total_actions: 1 } },
      }),
    'an answer to an own entry, stored': who =>
      call(who.id, 'submit_user_vocabulary_answer', {
        p_event_id: uuid(),
        p_entry_id: who.entry,
        p_session_id: '',
        p_revision_id: who.revision,
        p_payload: { mode: 'new', first_attempt_correct: true },
      }),
    'a favourite, stored': who => call(who.id, 'library_set_membership', { p_request: { ...word, action: 'add', operation_id: uuid() } }),
    'settings, stored': read('update user_settings set daily_new_words = 20 where user_id = $1'),
  }
  // These get a learner too, and act as the teacher of that learner's class. The labels must
  // differ from the learners' ones, since measure merges both objects and the later would hide the
  // earlier.
  const teachers: typeof learners = {
    'a class': ({ teacher }) => as(teacher, 'select * from get_teaching_relationship_rows()'),
    "a class's books and papers": ({ teacher }) => call(teacher, 'get_teacher_content_dashboard'),
    "a student's weak words": who => call(who.teacher, 'get_student_weak_items', { p_student_id: who.id }),
    "a student's answers": who =>
      as(who.teacher, 'select * from learning_events where user_id = $1 order by created_at, event_id limit 500', [who.id]),
  }
  return { learners, teachers }
}

/** Both at once, in turns: what else the machine does slows down both. */
async function measure() {
  // Both databases are full before the first timing starts. Promise.all keeps the order, so index
  // 0 is FEW and index 1 is MANY, here and in times.
  const sizes = await Promise.all(
    [FEW, MANY].map(async count => {
      const base = await openDatabase()
      return { base, people: await fill(base, count), ...requests(base) }
    }),
  )
  // The first size serves for the labels, which are the same in both.
  const [{ learners, teachers }] = sizes as [(typeof sizes)[0]]
  const figures: { label: string; few: number; many: number; limit: number }[] = []
  for (const label of Object.keys({ ...learners, ...teachers })) {
    const times: number[][] = [[], []]
    // Each round takes another learner, so the median doesn't hang on the data of one.
    for (let i = 0; i < TIMES; i += 1) {
      for (const [size, { people, ...asked }] of sizes.entries()) {
        const started = performance.now()
        // Awaited before the clock is read and before the other database gets its turn, so the
        // timed requests don't overlap.
        await { ...asked.learners, ...asked.teachers }[label]!(people[i]!)
        times[size]!.push(performance.now() - started)
      }
    }
    // The median, which a few slow outliers don't move.
    const [few, many] = times.map(list => within(0.5, list)!) as [number, number]
    // In milliseconds: 200 for what teachers ask for, 50 for what learners do.
    figures.push({ label, few, many, limit: label in teachers ? 200 : 50 })
  }
  // Closed here, before run stops the server.
  await Promise.all(sizes.map(({ base }) => base.db.close()))
  return figures
}

async function run() {
  const postgres = await startPostgres()
  // Set before measure opens its databases, as openDatabase gets no address passed to it.
  process.env.POSTGRES = postgres.url
  try {
    // Two figures for each request. The second takes a millisecond off the larger database's time
    // but doesn't fall below 1: 2 ms against 3.5 ms gives 2.5 / 2 = 1.25, within the limit of 1.5,
    // while 2 ms against 5 ms gives 4 / 2 = 2, beyond it.
    return (await measure()).flatMap(({ label, few, many, limit }) => [
      { label: `${label}, of ${MANY} learners (median)`, value: many, limit, unit: 'ms' },
      // A millisecond more is noise.
      { label: `  against ${FEW} learners`, value: Math.max(many - 1, few) / few, limit: 1.5, unit: 'times' },
    ])
  } finally {
    // Deleted rather than set to undefined, which process.env would store as the text "undefined".
    // This happens after a failure too, so the address doesn't outlive the server.
    delete process.env.POSTGRES
    await postgres.close()
  }
}

/**
 * Importing this starts nothing; the server comes up when run is called.
 */
export const benches = [{ name: 'what pages read and write most, on PostgreSQL', run }]
