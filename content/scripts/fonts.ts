import { readFile } from 'node:fs/promises'
import { createRequire } from 'node:module'

const require = createRequire(import.meta.url)
/** It brings no types along. */
const subsetFont: (font: Uint8Array, characters: string, options: object) => Promise<Uint8Array> = require('subset-font')

const FONT = '@expo-google-fonts/noto-sans-sc/400Regular/NotoSansSC_400Regular.ttf'

/** The characters of GB 2312: its two bytes name a row and a place in it. Some places are empty. */
function chineseCharacters(): string {
  const decoder = new TextDecoder('gb2312')
  let text = ''
  for (let row = 0xa1; row <= 0xf7; row++)
    for (let place = 0xa1; place <= 0xfe; place++) text += decoder.decode(Uint8Array.of(row, place)).replace('\ufffd', '')
  return text
}

/** Latin letters with their accents, and the punctuation of both languages. */
const signs = (from: number, to: number) => String.fromCharCode(...Array.from({ length: to - from + 1 }, (_, i) => from + i))
const LATIN = signs(0x20, 0x17f) + signs(0x2010, 0x203b)

/** The font of printed papers, cut down to what they need: a device may have no Chinese one. */
export default async function buildFonts() {
  const whole = await readFile(require.resolve(FONT))
  return new Map([
    [
      'QuilloraCJK.woff2',
      await subsetFont(whole, chineseCharacters() + LATIN, { targetFormat: 'woff2', keepFeatures: ['kern'], noHinting: true }),
    ],
  ])
}
