import type { Page } from 'playwright'
import { button, tab, told } from './people.ts'
import { dateOf, open, type Person, query } from './school.ts'
import type { Student } from './studying.ts'

/** What the teacher does besides reading, and what students do with it. */

/** Gives a student so many new words of the official book a day. */
export async function giveTask(page: Page, { name }: Person, last: number) {
  await tab(page, '教学')
  await page.locator('.roster .row', { hasText: name }).click()
  await button(page, '布置任务').click()
  await page.getByLabel('每日新词').fill('5')
  await page.getByLabel('截止日期').fill(dateOf(last))
  await button(page, '创建任务').click()
  await told(page, '学习任务已创建')
}

const WORDS = [
  'citywalk 城市漫步',
  'reluctant 不情愿的',
  'zhongkao 中考',
  'glimpse 瞥见',
  'xiaolongbao 小笼包',
  'harvest 收获',
  'gaokao 高考',
]

/** Makes a word book of the class's own, and gives it to students. */
export async function giveBook(page: Page, title: string, students: readonly Person[]) {
  await tab(page, '词书')
  await button(page, '＋ 创建').click()
  await page.getByLabel('词书名称').fill(title)
  await page.getByLabel('英文＋中文释义').fill(WORDS.join('\n'))
  await button(page, '预览匹配结果').click()
  await button(page, '确认并保存').click()
  await told(page, '词书已保存')
  await button(page, '布置给学生').click()
  for (const { name } of students) await page.getByLabel(name).check()
  await page.getByLabel('每日新词').fill('3')
  await button(page, '确认布置').click()
  await told(page, `已布置给 ${students.length} 名学生`)
}

/** The student goes on with the book that the teacher gave. */
export async function openGivenBook(page: Page, title: string) {
  await tab(page, '任务')
  await page.locator('.card.task', { hasText: title }).getByRole('button', { name: '继续学习' }).click()
  await button(page, /^(开始|继续)学习$/).click()
}

/** The student goes back to the book of the teacher's task. */
export async function openTask(page: Page) {
  await tab(page, '任务')
  await button(page, '继续完成').click()
  await page.locator('[data-study-phase], .completion').first().waitFor()
}

/** Prints a dictation of today's new words, gives it to students and opens its answers. Gives how many words it asks. */
export async function printDictation(page: Page, students: readonly Person[]): Promise<number> {
  await tab(page, '首页')
  await page.getByText('默写导出').click()
  await page.getByLabel('词汇范围').selectOption('today')
  await page.getByLabel('答案开放').selectOption('manual')
  const count = Number(/\d+/.exec((await page.getByText(/^共 [1-9]\d* 题/).textContent()) ?? ''))
  const printed = page.waitForEvent('download')
  await button(page, '创建试卷并导出 PDF').click()
  await (await printed).path()
  await button(page, '管理试卷').click()
  await button(page, '布置学生').click()
  for (const { name } of students) await page.getByLabel(name).check()
  await button(page, '确认布置').click()
  await told(page, `已布置给 ${students.length} 名学生`)
  await button(page, '立即开放').click()
  await told(page, '答案已开放')
  return count
}

/** The student compares the own paper with the answers: the first words were wrong, so many of them. */
export async function judgeDictation(student: Student, wrong: number) {
  const page = await open(student.phone)
  await tab(page, '任务')
  await button(page, '查看答案').click()
  await button(page, '开始逐题自评').click()
  await page.locator('[data-dictation-choice="correct"]').evaluateAll(all => {
    for (const right of all) (right as HTMLElement).click()
  })
  for (let i = 0; i < wrong; i++) {
    await button(page, '答错了').nth(i).click()
    await button(page, '没想起').last().click()
  }
  await button(page, '提交学生自评').click()
  await page.getByText('以下记录为已提交的学生自评').waitFor()
  const words = (await page.locator('.answers dt + dd b').allTextContents()).slice(0, wrong)
  const rows = await query<{ item: string }>(`select 'word:' || id as item from public.words where lemma = any($1)`, words)
  student.slips = rows.map(({ item }) => item)
}

/** What the teacher reads of everybody's dictation. */
export async function dictationResults(page: Page): Promise<string[]> {
  await tab(page, '教学')
  await page.getByText('默写管理').click()
  await page.getByText('学生完成情况').click()
  return page.locator('[data-key^="students-"] .row small').allTextContents()
}

/** The teacher holds a lesson on video: the students see the card and the teacher. */
export async function holdLesson(desk: Page, students: readonly Student[]) {
  await tab(desk, '带背')
  await desk.getByLabel('单词数量').fill('3')
  await desk.getByText('选择单词').click()
  await button(desk, '视频上课').click()
  for (const { name } of students) await desk.getByLabel(name).check()
  await button(desk, `开始上课（${students.length} 人）`).click()
  const pages = await Promise.all(students.map(({ phone }) => open(phone)))
  await Promise.all(
    pages.map(async page => {
      await tab(page, '任务')
      await button(page, '上课').click()
      await page.locator('.picture > video:not(.unseen)').waitFor()
    }),
  )
  await button(desk, '打开摄像头').click()
  await Promise.all(pages.map(page => page.locator('.tile.pictured', { hasText: '沈老师' }).waitFor()))
  await desk.locator('[data-close-class]').click()
  await Promise.all(pages.map(page => page.locator('.class-dialog').waitFor({ state: 'detached' })))
}

/** The teacher writes into the report that is open: last week's. The student reads it. */
export async function commentOnReport(desk: Page, { phone }: Student, text: string) {
  await desk.getByLabel('教师评语').fill(text)
  await button(desk, '保存教师内容').click()
  await told(desk, '教师内容已保存')
  const page = await open(phone)
  await tab(page, '任务')
  await page.getByText('学习报告').click()
  await page.getByRole('tab', { name: '周报' }).click()
  await button(page, '上一周').click()
  await page.getByText(text).waitFor()
}
