import type { AiMessage } from './ai-protocol.ts'
import { withoutEmphasis } from './marks.ts'

export interface MeaningHint {
  word: string
  meaning_zh: string
}

const LEVELS: Record<string, string> = {
  beginner: '初中难度，短句为主',
  intermediate: '高中难度，表达自然',
  advanced: '大学及以上难度，语境丰富',
}

/** What a model is asked for a story around these words. */
export function storyMessages(words: readonly string[], level: string, hints: readonly MeaningHint[]): AiMessage[] {
  const meanings = new Map(hints.map(({ word, meaning_zh }) => [word, meaning_zh]))
  const lines = words.map(word => `${word}\t${meanings.get(word) ?? '（按常用义理解）'}`)
  return [
    {
      role: 'system',
      content: '你是英语母语级短篇故事编辑和英语教学内容审校。自然度、搭配准确性和情节连贯性优先于篇幅短小；绝不为了塞入词汇而写生硬句子。',
    },
    {
      role: 'user',
      content: [
        '请使用下列全部英语目标词或词组，写一篇适合学习者记忆、像真实英文作者写出的短故事。',
        `目标词与中文释义：\n${lines.join('\n')}`,
        [
          '要求：',
          `1. 难度为${LEVELS[level] ?? LEVELS.intermediate}，英文必须自然、地道，符合英语母语者常见表达、搭配和语序；`,
          '2. 围绕一个明确的人物、地点和核心事件展开，让情节自然推动词汇出现，不要写成词汇串联、清单或说明文；',
          '3. 尽量让目标词在英文故事中自然出现，优先采用给出的中文义；少量词不适合当前情节时可以遗漏，后续会生成补漏故事；',
          '4. 不要在同一句中堆放多个没有直接关系的目标词；',
          '5. 严格按以下结构输出：“# 英文标题”、“## English Story”、“## 中文译文”、“## 目标词义”；',
          '6. 目标词义按输入顺序列出其在故事中的实际含义；',
          '7. 只输出学习内容，不要解释任务，不要使用代码块。',
        ].join('\n'),
      ].join('\n\n'),
    },
  ]
}

const ENGLISH = '## English Story'
const CHINESE = '## 中文译文'
/** What models call the parts of a story when they don't keep to the headings that they were given. */
const PARTS: [names: string, heading: string][] = [
  ['English(?: Story| Version| Text)?|Story|英文(?:故事|正文|原文|版)?', ENGLISH],
  ['(?:中文)?(?:译文|翻译)|中文(?:版|故事)?|(?:Chinese )?Translation|Chinese(?: Version)?', CHINESE],
  ['目标词义|(?:目标|重点)(?:词汇|单词|词)(?:释义)?|词汇(?:表|释义)|Vocabulary|Target Words', '## 目标词义'],
]
const AROUND = '[ \\t#*_\\d.、【】[\\]:：\\p{Extended_Pictographic}]*'
const HEADINGS = PARTS.map(([names, heading]) => [new RegExp(`^${AROUND}(?:${names})${AROUND}$`, 'gimu'), heading] as const)

/** A heading, or a title in another form: a line in bold, or behind the word itself. Any other line before the first part speaks to whoever has asked. */
const BEGINNING = /^(?:#{1,3}[ \t]|(\*\*|__).+\1[ \t\r]*$|[*_]*title[ \t]*:)/im

/** Models draw lines between the parts, and between scenes. */
const RULE = /^[ \t]*(?:[-*_][ \t]*){3,}$/gm

/** The story itself, with the headings of its parts: some models begin with a greeting, or put all of it into a block of code. */
export function storyOf(answer: string): string {
  const text = HEADINGS.reduce((text, [names, heading]) => text.replace(names, heading), answer.replace(RULE, ''))
  const [story = ''] = text.slice(Math.max(0, text.search(BEGINNING))).split(/^`{3}/m)
  // Behind the title it may begin without one.
  const whole = story.includes(ENGLISH) ? story : story.replace('\n', `\n\n${ENGLISH}\n\n`)
  return withoutEmphasis(whole).trim()
}

/** The English parts of a story's text: from each of their headings to the translation that follows. */
export function aiStoryEnglishSection(text: string): string {
  const translated = text.split(/^##[ \t]*中文译文[ \t]*$/m).slice(0, -1)
  return translated
    .flatMap(part => {
      const heading = /^##[ \t]*English Story[ \t]*$/im.exec(part)
      return heading ? part.slice(heading.index + heading[0].length).trim() : []
    })
    .join('\n\n')
}
