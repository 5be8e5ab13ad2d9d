/*
 * Asks the reader through its worker and with the word lists, so the expected values depend on the
 * data of those lists as well as on the code.
 */
import { expect, test } from 'vitest'
import type { MaterialAnalysis } from './material-analysis.ts'
import { lookupLocalPhonetics, readMaterial } from './material-reader.ts'
import type { WordList } from './pasted-list.ts'

test('the page asks for the words of a text and for how a word sounds; a refusal keeps its message', async () => {
  // Each occurs once, so the phrase comes first, then the words in text order, function words last
  // and unselected.
  const analysis = (await readMaterial("We weren't looking after the companies' children.")) as MaterialAnalysis
  expect(analysis.candidates.map(({ inputText, selected }) => [inputText, selected])).toEqual([
    ['look after', true],
    ['company', true],
    ['child', true],
    ['we', false],
    ["weren't", false],
    ['the', false],
  ])
  // The unit heading is the one error; the forms in brackets stay with the meaning.
  const list = (await readMaterial('Unit 1 环境\nbear (bore, borne) v. 容忍\ncitywalk 城市漫步\nlook after 照顾')) as WordList
  expect([list.items.map(({ meaningZh }) => meaningZh), list.errors.length]).toEqual([['(bore, borne) v. 容忍', '城市漫步', '照顾'], 1])
  // Chinese beside English doesn't make a list: these must be analysed as texts.
  for (const article of [
    'Thaw\n雪化了\nThe snow fell.\n雪下了。\nWe went home.\n我们回家了。\nIt was late.\n已经很晚了。',
    'Hello, it’s me\n你好，是我\nI was wondering\n我在想\nYou’d like to meet\n你是否愿意见面',
    'The climate (气候) is changing.\nOur food (食物) is changing.\nWe bear (忍受) the heat.',
  ])
    expect(await readMaterial(article)).toHaveProperty('candidates')
  await expect(readMaterial('你好')).rejects.toMatchObject({ message: '没有识别到英文单词' })
  expect(await lookupLocalPhonetics(' abandon ')).toMatchObject({ ipaUs: 'əˈbændən' })
  // Case is kept in a lookup, unlike in a text, so these are two words.
  for (const [word, ipaUs] of [
    ['us', 'ʌs'],
    ['US', 'ˌjuːˈes'],
  ])
    expect(await lookupLocalPhonetics(word)).toMatchObject({ ipaUs })
  expect(await lookupLocalPhonetics('zyxzyx')).toBeNull()
})
