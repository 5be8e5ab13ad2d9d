/**
 * What a strict model says: it answers from what it was given, and asks for what it wasn't. So whoever tries or tests a conversation sees whether
 * the exercises, lists and files that it speaks of went along.
 */

interface Given {
  /** What was said, the newest last. */
  conversation: readonly string[]
  materials: readonly { name: string; text: string }[]
}

const ANSWERS = /^\s{0,9}(?:我选|答案是?)?\s{0,9}\d{1,2}\s{0,9}[.、:：]?\s{0,9}[A-Za-z]/
const ANSWER = /(\d{1,2})\s{0,9}[.、:：]?\s{0,9}([A-D](?![A-Za-z])|[A-Za-z][A-Za-z' -]*[A-Za-z])/g
const EXERCISE = /第\s*(\d{1,2})\s*[题道]/
const LISTED = /(?:这些|它们|上面的?|前面的?)(?:单|错)?词|每个词/
const FILE = /第[一二三四五\d]段|最后一句|润色|翻译|译成|生词|错在|作文|文章|批改|打几分|几分/

/** `1. C. helping（…）`, as the application gives the answers to what it has shown. */
function keyIn(conversation: readonly string[]): Map<number, string> {
  const shown = conversation.findLast(text => text.includes('（答案'))?.split('（答案')[1] ?? ''
  return new Map(Array.from(shown.matchAll(/^(\d{1,2})\. (.+)$/gm), ([, number, answer]) => [Number(number), answer!]))
}

function corrected(text: string, key: ReadonlyMap<number, string>): string {
  const answers = Array.from(text.matchAll(ANSWER), ([, number, answer]) => ({ number: Number(number), answer: answer!.toLowerCase() }))
  return answers
    .map(({ number, answer }) => {
      const right = key.get(number)
      if (!right) return `第 ${number} 题没有看到。`
      const [bare] = right.toLowerCase().split('（')
      const isRight = /^[a-d]$/.test(answer) ? bare!.startsWith(`${answer}.`) : bare!.replace(/^[a-d]\. /, '') === answer
      return isRight ? `第 ${number} 题对。` : `第 ${number} 题不对，应为 ${right}`
    })
    .join('\n')
}

/** The part of the text that is asked about. */
function partOf(text: string, asked: string): string {
  if (asked.includes('最后一句')) return /[^.!?]+[.!?]?$/.exec(text.trimEnd().slice(-1000))?.[0] ?? text
  const [, at] = /第([一二三四五\d])段/.exec(asked) ?? []
  const number = at ? '一二三四五'.indexOf(at) + 1 || Number(at) : 0
  return (number && text.split(/\n+/)[number - 1]) || text.slice(0, 300)
}

/** Null: the text asks about nothing of that kind. */
export function answerFrom(asked: string, { conversation, materials }: Given): string | null {
  const key = keyIn(conversation)
  if (ANSWERS.test(asked)) return key.size > 0 ? corrected(asked, key) : '没有看到题目，请把题目发给我。'
  const [, number] = EXERCISE.exec(asked) ?? []
  if (number) return key.has(Number(number)) ? `第 ${number} 题：${key.get(Number(number))}` : '没有看到题目，请把题目发给我。'
  if (LISTED.test(asked)) {
    const shown = conversation.findLast(text => text.includes(' · ')) ?? ''
    const words = Array.from(shown.matchAll(/^([A-Za-z][A-Za-z' -]*?) · /gm), ([, word]) => word!)
    return words.length > 0 ? words.map(word => `${word}: I use the word “${word}”.`).join('\n') : '没有看到这些词，请把它们发给我。'
  }
  if (!FILE.test(asked)) return null
  if (materials.length === 0) return '没有看到文章，请把它发给我。'
  return materials.map(({ name, text }) => `“${name}”：${partOf(text, asked)}`).join('\n')
}
