/** What takes long by nature is done whole by `npm run term`, and by `npm test` in a short form. */
export const whole = Boolean(import.meta.env.WHOLE)
