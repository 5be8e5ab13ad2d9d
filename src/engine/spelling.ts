/** A word of any language that is written in Latin letters: café, don't, well-known. */
export const WORD = /(\p{Script=Latin}[\p{Script=Latin}\p{M}]*(?:['’][\p{Script=Latin}\p{M}]+)?(?:-[\p{Script=Latin}\p{M}]+)*)/u

/** A headword as it is shown: plain letters, apostrophes and hyphens, single blanks. */
export function normalizeVocabularyDisplay(text: string): string {
  return text
    .normalize('NFKC')
    .replace(/[‘’]/g, "'")
    .replace(/[‐‑‒–—−]/g, '-')
    .trim()
    .replace(/\s+/g, ' ')
}

/** Other words than the same letters without capitals. First names aren't among them: lists that write every word with a capital have “Hope”. */
const WRITTEN_APART = new Set(
  'AD Advent AIDS AM IT LED Lent MA Mar Mars May Mercury Newton PIN Polish Sat SAT Turkey US Wed WHO'.split(' '),
)

export const isOtherInCapitals = (text: string) => WRITTEN_APART.has(text)
/** Of these letters we teach the month and the country, so that it is “march” and “china” that stand apart. */
const TAUGHT_IN_CAPITALS = new Set(['March', 'China'])

/** A headword as it is compared; `private.vocabulary_text` does the same. */
export function normalizeVocabularyText(text: string): string {
  const shown = normalizeVocabularyDisplay(text)
  return isOtherInCapitals(shown) || TAUGHT_IN_CAPITALS.has(shown) ? shown : shown.toLocaleLowerCase('en-US').replace(/\s+/g, ' ')
}

const UNITS = '(?:second|minute|hour|day|week|month|year|metre|meter|mile|foot|page|storey|star|bedroom)'
/** Words that always have a hyphen, by how they begin. */
const COMPOUNDS = [
  new RegExp(`-(?:a|and|by|for|in|of|on|the|to|up|${UNITS})-`),
  new RegExp(
    `^(?:one|two|three|four|five|six|seven|eight|nine|ten|eleven|twelve|[a-z]+teen|[a-z]+ty|hundred)-(?:${UNITS}|thirds|quarters)\\b`,
  ),
  /^(?:twen|thir|for|fif|six|seven|eigh|nine)ty-|^so-called/,
  // “old-fashioned”, but “old-er”
  /^(?:full|old|self|well)-(?!(?:ed|en|er|est|ing|ish|ishly|less|ness)s?\b)/,
  // “hard-working” and “part-time”, but “hard-ware” and “part-ner”
  /^(?:absent|best|cold|deep|far|first|good|half|hard|heart|high|kind|large|left|life|light|long|low|middle|narrow|near|newly|open|part|ready|right|second|short|slow|small|soft|thought|time|warm|world)-(?:[a-z]{3,}(?:ed|ing)|aged|built|class|cost|distance|known|level|made|paid|quality|range|rate|scale|speed|spoken|term|time|won|year)\b/,
]

/** What belongs between two lines where a word is divided: nothing, or the hyphen that it always has. Null where none is divided. */
export function hyphenBetween(line: string, next: string): '' | '-' | null {
  const [, begun, hyphen] = /([A-Za-z\u2010-]*[A-Za-z]{2})([-\u2010\u00ad])$/.exec(line.slice(-30)) ?? []
  const [rest] = /^[a-z]{2}[a-z\u2010-]*/.exec(next) ?? []
  if (!begun || !rest) return null
  const word = `${begun}-${rest}`.replaceAll('\u2010', '-').toLowerCase()
  return hyphen !== '\u00ad' && COMPOUNDS.some(compound => compound.test(word)) ? '-' : ''
}

/** The letters a to z of a text, in lower case. */
const lettersOf = (text: string) => text.toLowerCase().replace(/[^a-z]+/g, '')

// Reused by every comparison: a question compares its word with a whole book.
let row = new Uint16Array(64)
let taken = new Uint8Array(64)

function makeRoom(length: number) {
  if (length < row.length) return
  row = new Uint16Array(2 * length)
  taken = new Uint8Array(2 * length)
}

function levenshteinDistance(left: string, right: string): number {
  for (let j = 0; j <= right.length; j += 1) row[j] = j
  for (let i = 0; i < left.length; i += 1) {
    const letter = left.charCodeAt(i)
    let diagonal = row[0]
    row[0] = i + 1
    for (let j = 1; j <= right.length; j += 1) {
      const above = row[j]
      const replaced = letter === right.charCodeAt(j - 1) ? diagonal : diagonal + 1
      const moved = Math.min(above, row[j - 1]) + 1
      row[j] = Math.min(replaced, moved)
      diagonal = above
    }
  }
  return row[right.length]
}

/** How many letters, or pairs of letters, of one word find an equal one of their own in the other. */
function sharedParts(left: string, right: string, pairs: 0 | 1): number {
  const ends = right.length - pairs
  taken.fill(0, 0, right.length)
  let count = 0
  for (let i = 0; i < left.length - pairs; i += 1) {
    for (let j = 0; j < ends; j += 1) {
      if (taken[j] || left.charCodeAt(i) !== right.charCodeAt(j)) continue
      if (pairs && left.charCodeAt(i + 1) !== right.charCodeAt(j + 1)) continue
      taken[j] = 1
      count += 1
      break
    }
  }
  return count
}

function commonStart(left: string, right: string): number {
  let length = 0
  while (length < left.length && left.charCodeAt(length) === right.charCodeAt(length)) length += 1
  return length
}

function commonEnd(left: string, right: string): number {
  const shorter = Math.min(left.length, right.length)
  let length = 0
  while (length < shorter && left.charCodeAt(left.length - 1 - length) === right.charCodeAt(right.length - 1 - length)) length += 1
  return length
}

/** How alike two words made of letters look, from 0 to 1; 0 also when that can't reach `least`. */
function similarityOf(left: string, right: string, least: number): number {
  if (!left || !right || left === right) return left === right ? 1 : 0
  makeRoom(right.length)
  const longer = Math.max(left.length, right.length)
  const difference = Math.abs(left.length - right.length)
  const letters = sharedParts(left, right, 0) / longer
  const pairs = left.length > 1 && right.length > 1 ? (2 * sharedParts(left, right, 1)) / (left.length + right.length - 2) : 0
  const others =
    0.1 * (1 - difference / longer) +
    0.15 * (commonStart(left, right) / longer) +
    0.1 * (commonEnd(left, right) / longer) +
    0.1 * pairs +
    0.1 * letters
  // Every letter that only one of them has costs an edit.
  if (others + 0.45 * letters + MARGIN < least) return 0
  return others + (difference > 3 ? 0 : 0.45 * (1 - levenshteinDistance(left, right) / longer))
}

export const spellingSimilarity = (left: string, right: string) => similarityOf(lettersOf(left), lettersOf(right), 0)

/** For sums that were added up in another order. */
const MARGIN = 1e-9

/** What can be compared at a glance: length, a bit for each letter that occurs, the first four letters, the last four. */
function writeFeatures(letters: string, features: Int32Array, at: number) {
  const { length } = letters
  let mask = 0
  for (let index = 0; index < length; index += 1) mask |= 1 << (letters.charCodeAt(index) - 97)
  features[at] = length
  features[at + 1] = mask
  for (let index = 0; index < 4 && index < length; index += 1) {
    features[at + 2] |= letters.charCodeAt(index) << (24 - 8 * index)
    features[at + 3] |= letters.charCodeAt(length - 1 - index) << (24 - 8 * index)
  }
}

function bitCount(mask: number): number {
  const pairs = mask - ((mask >>> 1) & 0x55555555)
  const fours = (pairs & 0x33333333) + ((pairs >>> 2) & 0x33333333)
  return Math.imul((fours + (fours >>> 4)) & 0x0f0f0f0f, 0x01010101) >>> 24
}

/**
 * Finds the words of a list that look like another one: their positions and similarities of at least `least`.
 * Most words of a book are out of reach by their length, their letters, their beginning and their end alone.
 */
export function spellingIndex(words: readonly string[]): (word: string, least: number) => Map<number, number> {
  const letters = words.map(lettersOf)
  const features = new Int32Array(4 * letters.length)
  letters.forEach((word, index) => {
    writeFeatures(word, features, 4 * index)
  })

  return (word, least) => {
    const own = lettersOf(word)
    const ownFeatures = new Int32Array(4)
    writeFeatures(own, ownFeatures, 0)
    const [length, mask, start, end] = ownFeatures
    const found = new Map<number, number>()
    for (let index = 0, at = 0; index < letters.length; index += 1, at += 4) {
      const longer = Math.max(length, features[at])
      const shorter = Math.min(length, features[at])
      const shared = Math.min(length - bitCount(mask & ~features[at + 1]), features[at] - bitCount(features[at + 1] & ~mask))
      const sameStart = Math.clz32(start ^ features[at + 2]) >> 3
      const sameEnd = Math.clz32(end ^ features[at + 3]) >> 3
      const reach =
        0.55 * shared +
        0.1 * shorter +
        0.15 * (sameStart < 4 ? sameStart : shorter) +
        0.1 * (sameEnd < 4 ? sameEnd : shorter) +
        (0.2 * shared * longer) / (length + features[at] - 2)
      if (reach + MARGIN < least * longer) continue
      const similarity = similarityOf(own, letters[index], least)
      if (similarity >= least) found.set(index, similarity)
    }
    return found
  }
}
