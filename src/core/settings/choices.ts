/** What learners can choose from, in the order in which it is shown. Pure tables, read by the state's defaults. */

export const GLOBAL_FONT_LEVELS = {
  1: { label: '小', scale: 0.7 },
  2: { label: '标准', scale: 1 },
  3: { label: '大', scale: 1.2 },
} as const
export type FontLevel = 1 | 2 | 3

export const ITEM_STUDY_TABS = ['collocations', 'inflections', 'derivatives', 'synonyms', 'roots', 'notes'] as const
export type ItemStudyTab = (typeof ITEM_STUDY_TABS)[number]

export const DETAIL_READ_ALOUD_MODES = ['none', 'word', 'meaning', 'meaning_examples'] as const
export type DetailReadAloudMode = (typeof DETAIL_READ_ALOUD_MODES)[number]

/** Days of the review-history window; 0 is no limit. */
export const REVIEW_HISTORY_DAYS = [0, 7, 14, 30, 60] as const
export type ReviewHistoryDays = (typeof REVIEW_HISTORY_DAYS)[number]

/** The home shortcuts in their usual order. Accounts keep one order for all their devices. */
export const HOME_SHORTCUT_IDS = [
  'ai-assistant',
  'quick',
  'export',
  'confusion',
  'listening',
  'audio-dictation',
  'ai-story',
  'knowledge-class',
  'grammar-learning',
  'common-appendices',
  'article-library',
] as const
export type HomeShortcutId = (typeof HOME_SHORTCUT_IDS)[number]

export const DEFAULT_WORDBOOK_PROMPT =
  '请根据以下材料提取适合英语学习的词汇和词组，每行输出“英文 + 中文释义”。优先保留高频、易混淆、考试常见和与主题相关的表达；过滤专有名词和过于基础的词。英文使用原形，词组保留自然搭配，中文释义简洁准确。不要添加编号、解释或 Markdown，只输出可直接粘贴到词屿单词本的词条。'
