import { COMPLETE_VOCABULARY_SCHEMA } from '../../engine/items.ts'

const example = { sentence_en: '材料中的英文原句', sentence_zh: '自然的中文翻译', review_note: '需要核对的具体问题，没有则为空' }
/** Shows an AI how a document is built, with a placeholder for every value. */
const TEMPLATE = {
  schema: COMPLETE_VOCABULARY_SCHEMA,
  title: '词书名称',
  entries: [
    {
      lemma: '单词原形或完整词组',
      display: '显示给学习者的写法',
      lexical_type: 'word 或 phrase',
      ipa_uk: '英式音标',
      ipa_us: '美式音标',
      forms_in_material: ['材料中实际出现的词形'],
      senses: [
        {
          part_of_speech: '词性，如 n.',
          meaning_zh: '这一义项的中文释义',
          ipa_uk: '仅当此义项读音不同时填写',
          ipa_us: '仅当此义项读音不同时填写',
          examples: [example],
          review_note: '需要核对的具体问题，没有则为空',
        },
      ],
      phrases: [{ text: '材料中的英文搭配', meaning_zh: '搭配的中文释义', ...example }],
      review_note: '需要核对的具体问题，没有则为空',
    },
  ],
}

/** What a learner gives an AI of their own, with their material, to get a full word book. */
export const DEFAULT_COMPLETE_WORDBOOK_PROMPT = `请严格依据我提供的学习资料，为我制作一本个人英语词汇书，最后只交付一份可以导入的 JSON 文档。

1. 阅读资料：先确认哪些文件、页码、章节或段落可以读取。如果没有可读的资料，请向我索取并停止，不要凭空编写。
2. 提取和整理：选出值得学习的单词、词组和搭配。单词的 lemma 用原形，词组的 lemma 用完整表达；forms_in_material 只写资料中确实出现过的词形；同一个词只建一个词条，多个意思写成多个义项。
3. 标注义项：为每个义项标注词性、中文释义和英式、美式音标，这些都是 AI 标注。不确定的字段留空，并在该词条的 review_note 中写明具体问题；不要对所有音标写同一句笼统的说明。
4. 摘录例句和搭配：从资料中逐字摘录，原文写入 sentence_en，自然的中文翻译写入 sentence_zh。没有合适的例句可以留空；只有在我允许时，才可以补充资料以外的句子。
5. 核对：确认每处摘录都在资料中出现，并且符合所在义项的意思。不要输出来源标记、文件名、页码、章节或段落位置。
6. 检查并交付：只输出 JSON，不要 Markdown 代码框，也不要任何解释。每个文件最多 1000 个词条、最大 5 MiB；内容更多时分成多个文件，不要悄悄删减。

下面的模板只说明结构。请把每个值都换成资料中的真实词汇；缺少的内容写成空文本、null 或空列表：

${JSON.stringify(TEMPLATE, null, 2)}

其他规则：
- lexical_type 只能是 word 或 phrase。
- 多个词性或多个意思写成 senses 中的多个义项。
- 同一义项的多个句子都放进它的 examples。
- 每个例句只放在它所体现的义项下面。`

/** The learner's own wording, or ours. */
export const completeWordbookPrompt = (own: string): string => own.trim() || DEFAULT_COMPLETE_WORDBOOK_PROMPT
