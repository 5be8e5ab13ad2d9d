/** An id that is easy to tell from others. */
export const id = (n: number) => `00000000-0000-4000-8000-${String(n).padStart(12, '0')}`
