import { AppError } from '../../cloud/errors.ts'
import { textOf } from '../../engine/loose.ts'

/** Texts of the assistant as people read them, and the names of its conversations. */

/** Without the marks of Markdown. Single asterisks, numbered lists and tables stay. */
export const plainText = (value: unknown) =>
  String(value ?? '')
    .replaceAll('**', '')
    .replace(/(?<!_)__(?!_)/g, '')
    .replace(/^[ \t]*#{1,6}[ \t]+/gm, '')
    .replace(/^[ \t]*[-*][ \t]+/gm, '')
    .replace(/^[ \t]*`{3}.*$/gm, '')
    .replaceAll('`', '')

const MAY_NAME_IDS = /id\b|修订|版本号|revision|[\da-f]{8}-[\da-f]{4}/i

const OWNERS = 'wordbook|book|student|teacher|user|account|assignment|task|object|operation|call|request|revision|draft|article|item|folder'
const SEPARATOR = String.raw`(?:[:：=]|为)[ \t]*["']?`

/** "词书 ID：abc123": with a separator any value, else only what can't be a word of the sentence. */
const ID = new RegExp(
  String.raw`(?:词书|学生|教师|用户|账号|布置|任务|操作|对象|记录|文章|请求|词条|文件|草稿|修订(?:版本)?)?[ \t]*["']?` +
    String.raw`(?:\b|(?<![a-z])(?:${OWNERS})[_ -]?)(?:uu)?id\b["']?[ \t]*` +
    String.raw`(?:${SEPARATOR}[\w.-]+["']?|(?<=[ \t])(?:[\da-f-]{8,}|\d+|\w+[-_][\w-]+)(?![\w-]))`,
  'gi',
)

/** "修订版本 3", "revision: 1f0c…", but neither "IELTS Revision Vocabulary" nor "修订 3 个词条". */
const REVISION = new RegExp(
  String.raw`(?:词书)?["']?(?:修订(?:版本|版)?号?|版本号|revision(?:[_ ]?(?:id|number|no|version))?)["']?[ \t]*` +
    String.raw`(?:${SEPARATOR}(?:[\w-]{8,}|[vr]?\d+(?:\.\d+)*)|["']?(?:(?=[\w-]*\d)[\w-]{8,}|[vr]?\d+(?:\.\d+)*(?!\w|\.\d|[ \t]*[个处条项词次篇本])))版?["']?`,
  'gi',
)

/** Whatever looks for something behind a gap begins anew at each of its signs. */
const LONG_GAP = /[ \t、，,；;|·]{100,}/g

/** A text for the chat: plain, and without the ids and revisions that tools and models put into it. */
export function replyText(value: unknown): string {
  const text = plainText(value)
  if (!MAY_NAME_IDS.test(text)) return text
  return text
    .replace(LONG_GAP, gap => gap.slice(0, 100))
    .replace(ID, '')
    .replace(REVISION, '')
    .replace(/(?:第[ \t]*\d+[ \t]*次修订|修订版本?)(?:[ \t]*[vr]?\d+)?/gi, '')
    .replace(/[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}/gi, '')
    .replace(/[（(【[{][ \t、，,；;|·]*[）)】\]}]/g, '')
    .replace(/[ \t]*[、，,；;|·][ \t、，,；;|·]*(?=[，,；;。！？）)\r\n]|$)/g, '')
    .replace(/^[ \t]*[、，,；;|·][ \t、，,；;|·]*/gm, '')
    .replace(/^[ \t。]+$/gm, '')
    .replace(/\n{3,}/g, '\n\n')
    .trim()
}

/** What a conversation is called after its first instruction. */
export function conversationTitle(instruction: unknown): string {
  const [line] = String(instruction ?? '')
    .trim()
    .split(/[\r\n]/)
  const text = line.replace(/^(?:(?:请你?|帮我|麻烦你?|我想要?)\s*)+/, '').replace(/\s+/g, ' ')
  const characters = [...text]
  return characters.length > 20 ? `${characters.slice(0, 19).join('')}…` : text || '新任务'
}

/** A name that the user gives to a conversation or a folder. */
export function historyName(value: unknown): string {
  const name = textOf(value)
  if (!name || [...name].length > 120) throw new AppError('名称须为1至120个字', { code: 'ASSISTANT_HISTORY_NAME' })
  return name
}
