/** So many options has a question, unless the material holds fewer. */
export const QUESTION_OPTIONS = 4
