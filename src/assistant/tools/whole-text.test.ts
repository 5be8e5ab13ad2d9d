import { expect, test } from 'vitest'
import { wholeText } from './whole-text.ts'

const ARTICLE = 'Every autumn they meet by the old mill.\n\nSam said, "Well... I grew it."\n\nThey cooked soup for the whole street.'
const chat = ['好的', `${ARTICLE}\n\n帮我存到文章库`, '你好']

test.each([
  ['Every autumn they meet by the old mill.\n\n……\n\nThey cooked soup for the whole street.', ARTICLE],
  ['Every autumn they…for the whole street.', ARTICLE],
  ['Every autumn they meet by the old mill.\n（中间略）\nfor the whole street.', ARTICLE],
  ['Every spring they meet by the old mill.\n……\nThey cooked soup for the whole street.', ARTICLE.replace('autumn', 'spring')],
  ['Every autumn they……for the whole street.\n\nIt was good.', `${ARTICLE}\n\nIt was good.`],
  ['Every autumn they…grew it."\n\nIt rained.\n\nThey cooked……whole street.', ARTICLE.replace('They', 'It rained.\n\nThey')],
  [ARTICLE, ARTICLE],
])('%s', (written, whole) => expect(wholeText(written, chat)).toBe(whole))

test('dots that the source has itself leave nothing out', () => {
  const story = 'Well, Tom came home late.\nHis mother was waiting.\nWell... I missed the bus, he said.'
  expect(wholeText(`${story}\nShe smiled.`, [story])).toBe(`${story}\nShe smiled.`)
  const changed = 'Oh no. It was very late... and cold.'
  expect(wholeText(changed, [], { present: 'Oh yes. It was very late... but warm.' })).toBe(changed)
})

test('a text that the chat has in short, too, is filled in, and a strategy is no gap', () => {
  const short = 'Every autumn they meet by the old mill.\n[……]\nThey cooked soup for the whole street.'
  expect(wholeText(short, [ARTICLE, `好的：\n${short}`])).toBe(ARTICLE)
  expect(wholeText('计划很好（战略）并且可行。', ['计划很好（方案）并且可行。'])).toBe('计划很好（战略）并且可行。')
})

test('a sentence beside the gap can be new', () => {
  const essay = '我最好的朋友是李华。她很善良，总是帮我学英语。我们会永远是朋友。'
  const written = '这是我的故事。我最好的朋友是李华。……我们会永远是朋友。希望你能见到她。'
  expect(wholeText(written, [], { present: essay })).toBe(`这是我的故事。${essay}希望你能见到她。`)
})

test('a hasty model writes only what is new, and a good one may add dots', () => {
  for (const start of ['……\n\n', '（前文不变）', '[...rest of the text unchanged...]\n', '...(existing text)...\n']) {
    expect(() => wholeText(`${start}It was good.`, [], { present: ARTICLE })).toThrow('正文不完整')
  }
  const more = 'It was good... and warm.'
  expect(wholeText(`Every autumn they……whole street.\n\n${more}`, [], { present: ARTICLE })).toBe(`${ARTICLE}\n\n${more}`)
})

test('dots beside what was copied leave something out', () => {
  const letter = 'I am very happy to recieve your letter. People clean there houses. Children get lucky money.'
  const corrected = letter.replace('am', 'was').replace('recieve', 'receive').replace('there', 'their')
  const short = 'I was very happy to receive your letter……Children get lucky money.'
  expect(() => wholeText(short, [letter])).toThrow('正文不完整')
  expect(() => wholeText('妈妈……爱她。', [], { present: '妈妈很忙。我爱妈妈，也爱她。' })).toThrow('正文不完整')
  expect(wholeText(short, [letter, `改好了：\n${corrected}`])).toBe(corrected)
})

test('grammar speaks of what is left out, too', () => {
  const told =
    '关系代词 that 指人或物，作宾语时可以省略。\nwhich 指物，也可以省略。\nwhom 作宾语，口语里常用 who 代替。\nsheep、deer 的复数形式不变。'
  const notes = '关系代词 that 指人或物（作宾语时可省略）\n（which 也可省略）\nsheep、deer（单复数不变）'
  expect(wholeText(notes, [told])).toBe(notes)
  expect(wholeText(notes.replace('时可', '时常'), [], { present: notes })).toBe(notes.replace('时可', '时常'))
})

test('of an essay and its correction nobody knows which is meant, unless one of them is changed', () => {
  const essay = 'My hobby is reading.\nI was very moving by his courage.\nI hope to write a book.'
  const corrected = essay.replace('moving', '**moved**')
  const chat = [`帮我批改：\n${essay}`, `改好了：\n${corrected}\n\n开头 My hobby is 和结尾 write a book. 都很好。`]
  const short = 'My hobby is reading.……I hope to write a book.'
  expect(() => wholeText(short, chat)).toThrow('不止一个版本')
  expect(wholeText(short, chat, { present: essay })).toBe(essay)
  expect(wholeText('My hobby is reading.\nI was very moving……I hope to……a book.', chat)).toBe(essay)
  expect(() => wholeText('My hobby is……write a book.', chat.slice(1))).toThrow('正文不完整')
})

test('a correction goes into its article whole, or is asked for', () => {
  const essay = 'Last year I go to Guilin with my parents. We can see many fishes in the river. I will never forget it.'
  const corrected = essay.replace('go', 'went').replace('can', 'could').replace('fishes', 'fish')
  const short = 'Last year I went to Guilin with my parents.……I will never forget it.'
  expect(() => wholeText(short, [`改好了：\n${corrected}`], { present: essay })).toThrow('不止一个版本')
})

test('what the model has shown in short beside the call leaves something out all the same', () => {
  const letter = 'Dear Mike, thank you for your letter. Our school will hold a book fair. Please write soon. Yours, Li Hua'
  const short = 'Dear Lucy, thank you for your letter.……Yours, Li Hua'
  expect(() => wholeText(short, [letter, `改好了：${short}`])).toThrow('正文不完整')
  expect(wholeText(short, [`改好了：${short}`], { present: letter })).toBe(letter.replace('Mike', 'Lucy'))
})

test('a model that was asked can say that dots are those of the text', () => {
  const told = 'not...until... 表示“直到……才……”，例如：I did not sleep until midnight.'
  const notes = 'not…until…：直到……才……\nI did not sleep until midnight.'
  expect(() => wholeText(notes, [told])).toThrow('省略号写成⋯')
  expect(wholeText(notes.replaceAll('…', '⋯'), [told])).toBe(notes)
  expect(() => wholeText('Every autumn they meet⋯whole street.', chat)).toThrow('正文不完整')
})

test('of a copy with another name in it, no one gets only the ends', () => {
  const letter = 'Dear Peter,\n\nI am glad that you are coming. West Lake is a must.\n\nYours,\nLi Hua'
  for (const short of ['Dear Anna,……Li Hua', 'Dear Anna, I am glad……Li Hua', 'Dear Anna,……Yours,\nWang Fang']) {
    expect(() => wholeText(short, [letter])).toThrow('正文不完整')
  }
})

test('notes on a phrase can be saved also where an essay has it in a long sentence', () => {
  const essay = 'I love books. Reading not only broadens our horizons and our minds but also makes us happy.'
  const notes = 'not only … but also …\nShe is not only kind but also clever.'
  expect(() => wholeText(notes, [essay])).toThrow('省略号写成⋯')
  expect(wholeText(notes.replaceAll('…', '⋯'), [essay])).toBe(notes)
})

test('dots in a list of words are those of a phrase, but for a line of them', () => {
  const told = '**take sth. for granted**：把某事视为理所当然。\nHe takes it for granted that she will pay for the dinner again.'
  const list = 'so...that 如此……以至于\ntake … for granted 认为……理所当然\nkeep ... from 阻止……做某事'
  expect(wholeText(list, [told], { isList: true })).toBe(list)
  expect(wholeText('so...that 如此……以至于\n……\nkeep ... from 阻止……做某事', [told, list], { isList: true })).toBe(list)
})

test('a line that a song has twice tells no place', () => {
  const star = 'Twinkle, twinkle, little star,\nHow I wonder what you are!'
  const song = `${star}\nUp above the world so high,\nLike a diamond in the sky.\n${star}`
  expect(wholeText(`${star}\nUp above the world……\n${star}`, [`${song}\n\n帮我存到文章库`])).toBe(song)
  expect(() => wholeText('Twinkle, twinkle, little star,\n……\nHow I wonder what you are!', [song])).toThrow('正文不完整')
})

test('models write plain quotes for curved ones, and break lines elsewhere', () => {
  const page = 'It’s hard to say when\nthe habit began. By spring there were ten... or more.\nShe’s there every morning. Don’t ask her why.'
  expect(wholeText("It's hard to say when the habit began……Don't ask her why.", [page])).toBe(
    page.replace('It’s', "It's").replace('when\n', 'when ').replace('Don’t', "Don't"),
  )
  // Its end was altered: saved like this, the article would have lost nearly all.
  expect(() => wholeText('It’s hard to say when the habit began……Do not ask her why.', [page])).toThrow('正文不完整')
})

test('target words that stand in bold in the chat are plain in what is stored', () => {
  const story = 'Our class began a **campaign** to clean the river.\nIt felt like a **burden**.\nThen came the **benefit**.'
  const whole = story.replaceAll('**', '')
  expect(wholeText(story, [story])).toBe(whole)
  expect(wholeText('Our class began a campaign to clean the river.……Then came the **benefit**.', [story])).toBe(whole)
})

test('what was written anew stays, and half a text is none', () => {
  for (const own of [ARTICLE.replace('meet by', 'gather at').replace('grew', 'raised'), 'Once... there was a cat.']) {
    expect(wholeText(own, chat)).toBe(own)
  }
  expect(() => wholeText('Every autumn they meet by the old mill.\n……', chat)).toThrow('正文不完整')
})
