/*
 * Checks how words, times and people are turned into what is shown or read aloud, mostly where the
 * input is missing, unusual or not to be used. The functions are called directly and their markup
 * is compared as text, so no page is needed.
 */
import { expect, test } from 'vitest'
import { cloud } from '../../cloud/cloud.ts'
import { meaningMarkup } from '../meanings.ts'
import { spokenMeaningParts, spokenWord } from '../sound/speech.ts'
import { avatarMarkup, formatTime } from './display.ts'

// Text from a meaning is escaped. Where 僻 marks two senses of one part of speech, they share a
// single chip and are joined by ；.
test.each([
  ['v. 漫步；徘徊\nn. 闲逛', '<span><i>v.</i>漫步；徘徊</span><span><i>n.</i>闲逛</span>'],
  ['走散 <b>', '<span>走散 &lt;b&gt;</span>'],
  ['', '<span class="muted">暂无释义</span>'],
  ['n. 银行；v. 僻：倾斜转弯', '<span><i>n.</i>银行</span><span><i>v.</i><span><em class="chip fuzzy">僻</em> 倾斜转弯</span></span>'],
  [
    'n. 银行\nv. 僻：倾斜转弯；僻：堆积',
    '<span><i>n.</i>银行</span><span><i>v.</i><span><em class="chip fuzzy">僻</em> 倾斜转弯；堆积</span></span>',
  ],
])('the meaning %j is shown a line for each part of speech', (meaning, markup) => {
  expect(meaningMarkup(meaning).text).toBe(markup)
})

test('English is read in full words, Chinese in its parts', () => {
  expect(spokenWord('give sb / sth up')).toBe('give somebody, something up')
  expect(spokenWord('make up one’s mind')).toBe("make up someone's mind")
  expect(spokenMeaningParts('vt. ⻓大，成熟；n.　变化')).toEqual(['长大', '成熟', '变化'])
  expect(spokenMeaningParts('a. 能够的；vi. & n. 痛 /peɪn/ ad. 大约')).toEqual(['能够的', '痛 大约'])
})

test('times and people have a form of their own when they are missing', () => {
  // Months count from 0 in `Date`, so 2 is March and gives `3/7`. Both 0 and 'soon' end as an
  // invalid date and give `-`.
  expect([formatTime(new Date(2026, 2, 7, 9, 5).getTime()), formatTime(0), formatTime('soon')]).toEqual(['3/7 09:05', '-', '-'])
  expect(avatarMarkup({ display_name: 'lin' }).text).toContain('>L<')
  expect(avatarMarkup(null).text).toContain('>词<')
})

test('a profile shows its uploaded picture, and asks no other address for one', () => {
  const picture = '/storage/v1/object/public/avatars/1f-2/avatar.jpg?v=3'
  expect(avatarMarkup({ avatar_url: `https://old.example${picture}` }).text).toContain(`src="${cloud.url}${picture}"`)
  // The last address does contain the whole path of a picture, but goes on with `&x`; the pattern
  // must match up to the end, so it yields no picture.
  for (const avatar_url of ['https://evil.example/a.jpg', 'http://127.0.0.1:1/', `https://evil.example/?${picture}&x`]) {
    expect(avatarMarkup({ avatar_url }).text).not.toContain('src=')
  }
})
