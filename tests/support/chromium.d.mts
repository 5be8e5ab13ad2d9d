/**
 * Gives TypeScript callers the types of the plain JavaScript module beside it.
 */
export function findChromium(): string | undefined
export function ensureChromium(): string | undefined
export function launchOptions(...others: string[]): { executablePath: string | undefined; args: string[] }
