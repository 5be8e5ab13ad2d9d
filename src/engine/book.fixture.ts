// A made-up book for tests and measurements.
import { seededRandom } from './question.ts'
import type { ContentType, StudyItem } from './types.ts'

const SYLLABLES =
  'ab ac ad al an ap ar as be ble ca cal ce cha ci co com con cy de der di dis ed en er es est ex fa fi for ful ge gra hen ic il im in ing ist ity la le li lo ly ma me men mi mo na ness ni no nt on or ous out pa per pla po pre pro qui ra re ri ro ry sa se si so st sta sub ta te ter ti tion to tra tri tu ty un up ur us va ver vi vo war way wi'.split(
    ' ',
  )
const PARTS = ['n.', 'v.', 'adj.', 'adv.', 'prep.']
const CHARACTERS = [
  ...'山水风云花草树木鸟鱼虫石土火金银铜铁刀弓车船门窗桌椅杯盘碗衣帽鞋书笔纸墨琴棋诗画歌舞喜怒哀乐思念忘记走跑跳飞游坐立卧推拉提举放收开合上下左右前后高低远近快慢冷热明暗新旧强弱轻重软硬粗细',
]

/** Words that look like English, many of them alike, with one to four senses of which some are shared. */
export function sampleBook(size: number, contentType: ContentType = 'word'): StudyItem[] {
  // Seeded by both arguments, so the same call gives the same book again. All draws below share
  // this one stream: adding, dropping or reordering a draw changes the words and meanings that
  // follow.
  const random = seededRandom(`${contentType} ${size}`)
  const pick = <Value>(values: readonly Value[]) => values[Math.floor(random() * values.length)]
  // Both ends are included: with 2 and 4, a draw of 0.5 gives 2 + floor(1.5) = 3 pieces.
  const text = (values: readonly string[], least: number, most: number) =>
    Array.from({ length: least + Math.floor(random() * (most - least + 1)) }, () => pick(values)).join('')
  const texts = new Set<string>()
  // The set swallows repeated texts, so the loop runs until `size` different ones exist; it can't
  // end if the syllables don't yield that many.
  while (texts.size < size)
    texts.add(contentType === 'phrase' ? `${text(SYLLABLES, 1, 2)} ${text(SYLLABLES, 1, 2)}` : text(SYLLABLES, 2, 4))
  return Array.from(texts, (word, index) => {
    const id = `${contentType}-${index}`
    const senses = (part: string) =>
      `${part} ${Array.from({ length: 1 + Math.floor(random() * 3) }, () => text(CHARACTERS, 2, 3)).join('；')}`
    // About three in ten meanings get a second line, with a part of speech drawn anew that may
    // equal the first.
    const meaning = random() < 0.3 ? `${senses(pick(PARTS))}\n${senses(pick(PARTS))}` : senses(pick(PARTS))
    return {
      contentId: id,
      contentType,
      word,
      normalizedLemma: word,
      meaning,
      sourceOrder: index + 1,
      position: index + 1,
    }
  })
}
