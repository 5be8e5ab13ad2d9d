import type { ContentType } from '../engine/types.ts'

/** A tap on an option: an answer, or with the feedback on the screen a look at that option. Never fails. */
export async function answerCurrentQuestion(optionId: string, optionType: ContentType = 'word'): Promise<void> {}
