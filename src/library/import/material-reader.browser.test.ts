import { expect, test } from 'vitest'
import { lookupLocalPhonetics, readMaterial } from './material-reader.ts'

test('the page asks for the words of a text and for how a word sounds; a refusal keeps its message', async () => {
  const { candidates } = await readMaterial("We weren't looking after the companies' children.")
  expect(candidates.map(({ inputText, selected }) => [inputText, selected])).toEqual([
    ['look after', true],
    ['company', true],
    ['child', true],
    ['we', false],
    ["weren't", false],
    ['the', false],
  ])
  await expect(readMaterial('你好')).rejects.toMatchObject({ message: '没有识别到英文单词' })
  expect(await lookupLocalPhonetics(' abandon ')).toMatchObject({ ipaUs: 'əˈbændən' })
  for (const [word, ipaUs] of [
    ['us', 'ʌs'],
    ['US', 'ˌjuːˈes'],
  ])
    expect(await lookupLocalPhonetics(word)).toMatchObject({ ipaUs })
  expect(await lookupLocalPhonetics('zyxzyx')).toBeNull()
})
