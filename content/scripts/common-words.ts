import { writeFileSync } from 'node:fs'
import { fileURLToPath } from 'node:url'
import { stemOf } from '../../src/articles/import/likeness.ts'
import { readText, textsIn } from './texts.ts'

const [WORDS, SIGNS] = [1500, 3]

const stemsIn = (text: string) => [...new Set((text.match(/[A-Za-z]+(?:['’][a-z]+)?/g) ?? []).map(stemOf))]
const signsIn = (text: string) => [...new Set(text.match(/\p{Script=Han}/gu))]

/**
 * Learns from our examples with which signs the most common words are translated: `src/articles/import/common-words.ts`. At first every sign
 * of a translation may belong to every word of its sentence; each round gives it to those that it stands beside elsewhere, too.
 */
export default function commonWords() {
  const examples = textsIn('words')
    .flatMap(name => [...readText(name).matchAll(/^> (.+?) \| (.+)$/gm)])
    .map(([, en, zh]) => ({ words: ['', ...stemsIn(en!)], signs: signsIn(zh!) }))
  const often = new Map<string, number>()
  for (const { words, signs } of examples) for (const one of [...words, ...signs]) often.set(one, (often.get(one) ?? 0) + 1)

  let shares = new Map<string, Map<string, number>>()
  for (let round = 0; round < 6; round += 1) {
    const next = new Map<string, Map<string, number>>()
    for (const { words, signs } of examples) {
      for (const sign of signs) {
        const parts = words.map(word => (round === 0 ? 1 : (shares.get(word)?.get(sign) ?? 0)))
        const sum = parts.reduce((all, part) => all + part, 0)
        for (const [i, word] of words.entries()) {
          if (parts[i]! / sum < 0.001) continue
          const own = next.get(word) ?? new Map<string, number>()
          next.set(word, own.set(sign, (own.get(sign) ?? 0) + parts[i]! / sum))
        }
      }
    }
    for (const own of next.values()) {
      const sum = [...own.values()].reduce((all, part) => all + part, 0)
      for (const [sign, part] of own) own.set(sign, part / sum)
    }
    shares = next
  }

  const rows: string[] = []
  // The forms and names that the examples have are as useful as what a dictionary lists: “went”, “Tom”.
  for (const [stem, count] of [...often].toSorted((one, other) => other[1] - one[1])) {
    if (!/^[a-z]+$/.test(stem)) continue
    const signs = [...(shares.get(stem) ?? [])]
      // Of a word that is seldom seen, less is sure.
      .map(([sign, share]) => [sign, (share * count) / (count + 2)] as const)
      .filter(([sign, share]) => share > 0.1 && share > (8 * often.get(sign)!) / examples.length)
      .toSorted((one, other) => other[1] - one[1])
      .slice(0, SIGNS)
    if (signs.length > 0) rows.push(stem + signs.map(([sign]) => sign).join(''))
    if (rows.length === WORDS) break
  }
  const text = rows.join(' ').replace(/(.{1,138})(?: |$)/g, '$1\n')
  const file = fileURLToPath(new URL('../../src/articles/import/common-words.ts', import.meta.url))
  writeFileSync(
    file,
    `/** Common English words with the signs that translate them: \`npm run content translations\` learns them from our examples. */\nexport const COMMON_WORDS = \`\n${text}\`\n`,
  )
}
