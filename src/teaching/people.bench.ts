/*
 * Times two presses in a real browser: one that opens the list of a class, and one that opens a
 * word book's list of students. `openPeople` builds the application, starts a server, signs one
 * account up and lets `fill` make it the teacher of a full class. It then makes five visits, each
 * on a new page: `quiet` waits until the start has stopped asking, and `press` times a click and
 * counts its requests. The visits are gathered in two arrays, which `figures` turns into a median
 * time and a highest number of requests, each beside its limit.
 */
import { chromium, type Page } from 'playwright'
import { build } from 'vite'
import { type RunningServer, startServer } from '../../server/server.ts'
import { launchOptions } from '../../tests/support/chromium.mjs'
import { within } from '../../tests/support/measure.ts'

/**
 * `fill` creates this many accounts and both presses wait for this many rows, so the two can't
 * drift apart. With 60, a year of 365 days each comes to 21,900 daily rows.
 */
const STUDENTS = 60
const VISITS = 5
/**
 * An SQL expression, not a value: the query around it must have a column `n`. For 7 it gives an id
 * that ends in 000000000007. The same `n` gives the same id in every table, which is why the word
 * book can take its own id as that of its revision.
 */
const id = "('00000000-0000-4000-8000-' || lpad(n::text, 12, '0'))::uuid"

/** A class in which everybody has learnt every day of a year, and has a word book from the teacher. */
const fill = ({ db }: RunningServer, teacher: string) =>
  db.script(`
    insert into auth.users (id, email, raw_user_meta_data)
      select ${id}, n || '@example.com', jsonb_build_object('display_name', '学生' || n) from generate_series(1, ${STUDENTS}) n;
    update public.profiles set role = case when id = '${teacher}' then 'teacher' else 'student' end;
    insert into public.teacher_student_assignments (teacher_id, student_id) select '${teacher}', id from public.profiles where role = 'student';
    insert into public.study_daily (user_id, study_date, new_words, reviewed_words, total_actions, study_seconds)
      select id, current_date - day, 20, 60, 140, 1500 from public.profiles, generate_series(0, 364) day where role = 'student';
    insert into public.user_word_progress (user_id, word_id, first_studied_at, mastery_stage)
      select id, word, now(), 'learning' from public.profiles, (select id as word from public.words order by id limit 1500) words
      where role = 'student';
    insert into public.user_vocabulary_entries (id, owner_id, input_text, normalized_text, matched_word_id)
      select ${id}, '${teacher}', lemma, normalized_lemma, id
      from (select *, row_number() over (order by id) as n from public.words order by id limit 300) words;
    insert into public.user_wordbooks (id, owner_id, title, audience, current_revision_id)
      select ${id}, '${teacher}', '第三单元', 'teacher', null from (values (1)) v (n);
    insert into public.user_wordbook_revisions (id, wordbook_id, version_no, item_count) select ${id}, ${id}, 1, 300 from (values (1)) v (n);
    update public.user_wordbooks set current_revision_id = id;
    insert into public.user_wordbook_revision_items (revision_id, source_order, user_entry_id, display_text, matched_word_id, match_status)
      select (select id from public.user_wordbook_revisions), row_number() over (order by id), id, input_text, matched_word_id, 'exact'
      from public.user_vocabulary_entries;
    insert into public.user_wordbook_assignments (revision_id, teacher_id, student_id, start_date, daily_new_words)
      select (select id from public.user_wordbook_revisions), '${teacher}', id, current_date, 20 from public.profiles where role = 'student';
    analyze`)

/** From a press to what it shows, in milliseconds, with the requests that it took. */
async function press(page: Page, button: string, shows: string, count: number) {
  const asked: string[] = []
  // Only calls to the data and function endpoints count; the page's own files and the sign-in
  // don't.
  const note = (request: { url(): string }) => /\/(rest|functions)\/v1\//.test(request.url()) && asked.push(request.url())
  page.on('request', note)
  // The clock runs inside the page, so the way between this process and the browser isn't in the
  // time.
  const time = await page.evaluate(
    async ({ button, shows, count }) => {
      const started = performance.now()
      // Without a match nothing is pressed and the loop below goes on waiting, so callers make
      // sure first that the button is there.
      document.querySelector<HTMLElement>(button)?.click()
      // Looks once per frame and is content with `count` or more, so no such rows may be on the
      // page before the press.
      while (document.querySelectorAll(shows).length < count) await new Promise(requestAnimationFrame)
      return performance.now() - started
    },
    { button, shows, count },
  )
  // The time is already taken. This only lets requests that follow the rows be counted too.
  await page.waitForTimeout(300)
  page.off('request', note)
  return { time, requests: asked.length }
}

/** What the start of the application still reads isn't the page's. */
async function quiet(page: Page) {
  // Starts at now, so a page that asks for nothing is still watched for the full 1.5 seconds.
  let last = Date.now()
  page.on('request', () => {
    last = Date.now()
  })
  while (Date.now() - last < 1500) await page.waitForTimeout(100)
}

async function openPeople() {
  // Comes before the server, which is told to serve the built page.
  await build({ logLevel: 'error' })
  const server = await startServer({ port: 0, dataDir: null, page: 'built' })
  const headers = { apikey: server.publishableKey, 'Content-Type': 'application/json' }
  const body = JSON.stringify({ email: 'teacher@example.com', password: 'benchmark' })
  // The answer is used twice: its user id becomes the teacher in `fill`, and the whole of it is
  // the session that each visit starts with.
  const session = await (await fetch(`${server.url}/auth/v1/signup`, { method: 'POST', headers, body })).json()
  await fill(server, session.user.id)
  const browser = await chromium.launch(launchOptions())
  const people: Awaited<ReturnType<typeof press>>[] = []
  const books: typeof people = []
  for (let visit = 0; visit < VISITS; visit++) {
    // A page opened straight from the browser has a context of its own, so no visit finds what an
    // earlier one has stored.
    const page = await browser.newPage({ viewport: { width: 390, height: 844 } })
    // Runs before the page's own scripts, so the application finds the session when it starts.
    await page.addInitScript(text => localStorage.setItem('quillora_supabase_session_v1', text), JSON.stringify(session))
    // Nothing is read ahead.
    let ahead = true
    // `readTeacher` needs this answer, so a read ahead fails as a whole while it is refused. The
    // handler looks at `ahead` on each request, and setting the variable is enough to let the next
    // one through.
    await page.route('**/rpc/get_latest_study_days*', route => (ahead ? route.abort() : route.continue()))
    await page.goto(server.url)
    await page.waitForSelector('#bottomNav [data-route="people"]')
    await quiet(page)
    // Has to stand between `quiet` and `press`: sooner, the page could be read ahead; later, the
    // press itself would be refused.
    ahead = false
    people.push(await press(page, '#bottomNav [data-route="people"]', '.roster .row', STUDENTS))
    await page.click('#bottomNav [data-route="books"]')
    await page.click('[data-wordbook-section="personal"]')
    await page.waitForSelector('[data-open-user-wordbook]')
    // Gives what the books page still asks for time to go out before the next count begins.
    await page.waitForTimeout(300)
    books.push(await press(page, '[data-open-user-wordbook]', '.arrangement .row', STUDENTS))
    await page.close()
  }
  await browser.close()
  await server.close()
  // The time is the middle one of the visits, so a single slow visit doesn't decide. The requests
  // are those of the worst visit: 4, 4, 7, 4 and 4 give 7, above the limit of 6.
  const figures = (what: string, visits: typeof people) => [
    {
      label: `${what} (median)`,
      value: within(
        0.5,
        visits.map(({ time }) => time),
      ),
      limit: 500,
      unit: 'ms',
    },
    { label: 'requests for it', value: Math.max(...visits.map(({ requests }) => requests)), limit: 6, unit: '' },
  ]
  return [...figures(`${STUDENTS} students and when they learnt last`, people), ...figures('how far they are with a word book', books)]
}

export const benches = [{ name: 'teaching: a class with a year of records', run: openPeople }]
