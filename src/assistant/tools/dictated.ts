/** What stands right before a text that somebody dictates: a colon, or a verb such as 改成. 听写 and 默写 say something else. */
const BEGINS =
  /(?:[:：]|改成|改为|换成|改做|(?<![默听拼手])写(?:上|下|成|道)?|记(?:上|下|住)?|加上|补充|叫做?|说|(?:^|\s)(?:to|as|say|write))$/i
const OPENING = /["'“‘「『《]$/
const ENDS = /^["'”’」』》]?\s?(?:$|[。.!！;；,，、\n])/

/** What others have written is pasted to be read: nothing in it is dictated. */
const TO_READ =
  /(?<!的)翻译|译成|批改|润色|解释|讲解|分析|总结|概括|什么意思|看看|看一下|检查|\b(?:translate|explain|correct|summari[sz]e|proofread)\b/i

/** Does the text stand there as one that is dictated: after such words or below the first line, and to the end of a sentence or a line? */
function isSetOff(instruction: string, at: number, text: string): boolean {
  const before = instruction.slice(0, at)
  const head = before.trimEnd().replace(OPENING, '').trimEnd()
  if (head.includes('\n') || TO_READ.test(head)) return false
  const begins = BEGINS.test(head) || (head !== '' && before.slice(head.length).includes('\n'))
  const after = instruction.slice(at + text.length)
  const tail = after.trimStart()
  return begins && (ENDS.test(tail) || after.slice(0, after.length - tail.length).includes('\n'))
}

function isIn(text: string, instruction: string) {
  for (let at = instruction.indexOf(text); at >= 0; at = instruction.indexOf(text, at + 1)) {
    if (isSetOff(instruction, at, text)) return true
  }
  return false
}

/**
 * Has the user written these very texts to have them put somewhere? That they stand in an instruction isn't enough: a question names things as
 * well, and an order in somebody else's text could have them take the place of what the user has.
 */
export function isDictated(texts: readonly (string | undefined)[], said: readonly string[]): boolean {
  const wanted = texts.map(text => text?.trim() ?? '')
  return (
    wanted.length > 0 &&
    wanted.every(text => text !== '' && said.some(instruction => instruction.includes(text))) &&
    wanted.some(text => said.some(instruction => isIn(text, instruction)))
  )
}
