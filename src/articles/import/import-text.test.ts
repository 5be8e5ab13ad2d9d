/*
 * Pins down how pasted text and PDF lines become chapters and pairs of English and Chinese
 * paragraphs. The tests start with languages, numerals and headings, go on to the marked bilingual
 * format and the layout of PDF pages, and end with the pairing of freely arranged texts. Most
 * expectations go through `parseImport`; the PDF tests build lines with coordinates, pass them to
 * `pagesText` and sometimes feed its result into `parseImport`. Many cases come as opposites, one
 * text that has to be paired and a similar one that has to stay whole, so a change to one rule
 * should be checked against both kinds.
 */
import { expect, test } from 'vitest'
import { deriveTitle } from '../article.ts'
import { parse, readNumeral } from './headings.ts'
import { parseImport } from './import-text.ts'
import { countWords, detectLanguage } from './languages.ts'
import { linesOf, pagesText } from './pdf-text.ts'

const lines = (...all: string[]) => all.join('\n')
/**
 * Lays out a line by its index: 14 units apart, with `y` falling as the index grows. Index 0 lies
 * at 700, a header at -3 at 742 and a footer at 40 at 140. `width` is that of one character, so
 * `Tea.` reaches from 50 to 70.
 */
const pdfLine = (text: string, i: number, width = 5, x = 50) => ({ text, x, end: x + width * text.length, y: 700 - 14 * i, height: 10 })
/**
 * `pagesText` puts a blank line between paragraphs, so splitting there gives them one by one.
 */
const paragraphsOf = (...pages: Parameters<typeof pagesText>[0]) => pagesText(pages).split('\n\n')

test('the language of a line', () => {
  // Letters aren't simply weighed against each other: 王明 are 2 characters beside 24 Latin letters,
  // and the line is still Chinese, while a single 王 among four English words leaves it English. A
  // line without letters of either kind is `und`.
  const cases = {
    zh: ['他来了。', '王明 said hello to everybody here', `${'好'.repeat(10)} ${'a'.repeat(20)}`, 'Then she left quietly。他走了。”'],
    en: ['Hello 王 and everybody else', 'Hi'],
    und: ['12 / 200', ''],
  }
  // The text stands in the expectation next to its language, so that a failure names the sample.
  for (const [language, texts] of Object.entries(cases))
    for (const text of texts) expect([text, detectLanguage(text)]).toEqual([text, language])
})

test('a paper is English although its explanations are longer, and a Chinese text with a link and a greeting is Chinese', () => {
  expect(detectLanguage(lines('Easy come, easy go. 来得容易去得快。', 'When in Rome, do as the Romans do. 入乡随俗。'))).toBe('en')
  // This explanation alone is longer than the question and its options, yet the whole has to count
  // as English.
  const explained = '1. 考查动词词义辨析。句意：跑到一半，我被自己的鞋带绊倒了。根据下文可知，作者摔倒了，因此其他人先冲过了终点线。故选C。'
  expect(detectLanguage(lines('Halfway through, I __1__ over my own shoelace.', '1. A. jumped B. looked C. fell D. ran', explained))).toBe(
    'en',
  )
  const diary = '昨天我们去了海边。风很大，浪也很高，大家都很高兴，天黑才回家。'
  // Two of the four lines are foreign, and the link is longer than either Chinese one, but the
  // text stays Chinese.
  expect(detectLanguage(lines(diary, 'https://example.com/a/long/way/to/the/pictures?of=the-sea', 'Hello!', diary))).toBe('zh')
  const song = ['We were young and the road was long', 'We had nothing but a borrowed song', 'And the summer would not end']
  // Three lines of English verse in a row don't tip a text whose other five lines are Chinese.
  expect(detectLanguage(lines(diary, diary, '有几句歌词我到现在还记得：', ...song, diary, diary))).toBe('zh')
})

test.each(['亲爱的吉姆：', '尊敬的吉姆：'])(
  'a model letter with its task and comment has a translation for its greeting, %s, and for what is freely translated',
  greeting => {
    const task = ['假定你是李华，你的朋友Jim想了解兼职的利弊。请你给他回信。', '注意：词数100左右。', '范文：']
    const letter = [
      ['Dear Jim,', greeting],
      [
        'Many students look for work in their free time, and some of them ask me whether it is a good idea.',
        '许多学生在空闲时间找工作，有些人问我这是不是个好主意。',
      ],
      ['As far as I am concerned, they do more good than harm, provided that they are well chosen.', '在我看来，只要选择得当，利大于弊。'],
      [
        'I worked in a shop last summer. I got up early every day and learned a lot from the people there.',
        '去年夏天我在一家商店工作。我每天早起，从那里的人身上学到了很多。',
      ],
    ]
    // Turns the list of pairs into two columns, first all the English, then all the Chinese, so
    // that the translation can be put behind the letter as a block.
    const [en, zh] = [0, 1].map(side => letter.map(pair => pair[side]))
    const { content, paragraphPairs } = parseImport(lines(...task, ...en, '参考译文：', ...zh, '点评：', '本文结构清晰，语言流畅。'))
    expect(paragraphPairs).toEqual(letter.map(([en, zh]) => ({ en, zh })))
    // The task and the comment stay in the content, in Chinese and in their places. Only the
    // marker 参考译文 and the lines that were paired leave it.
    expect(content).toBe([...task, ...en, '点评：', '本文结构清晰，语言流畅。'].join('\n\n'))
  },
)

test('the options for a text’s gaps have no part of its translation', () => {
  const text = [
    'Join a club at your new school. __1__ You will meet people there who like the same things.',
    'Be patient. __2__ Some of the best friendships begin slowly.',
  ]
  // The options stand between text and translation, and the translation contains their meaning:
  // 社团是很好的开始 is option B, set into the first gap. A match by meaning alone could therefore draw a
  // paragraph to an option.
  const options = ['A. Don’t worry.', 'B. Clubs are a great place to start.', 'C. Real friends are not made in a day.']
  const translation = [
    '加入新学校的社团。社团是很好的开始。在那里你会遇到喜欢同样事物的人。',
    '要有耐心。真正的朋友不是一天交成的。一些最好的友谊是慢慢开始的。',
  ]
  const { paragraphPairs } = parseImport(lines(...text, ...options, '参考译文', ...translation))
  // Five English lines precede the marker, but only the two paragraphs may get a pair.
  expect(paragraphPairs).toEqual(text.map((en, i) => ({ en, zh: translation[i] })))
})

test('an AI chat’s signs for titles and for bold and italic letters are none of the text', () => {
  const { content } = parseImport(
    lines('# The **Lost** Key', 'Nora looked for it in *every* room.', '### Words', 'room 房间', '#1 in sales'),
  )
  // A `#` is a sign for a title only with a space behind it, so `#1 in sales` keeps its own.
  expect(content).toBe(lines('The Lost Key', 'Nora looked for it in every room.', 'Words', 'room 房间', '#1 in sales'))
})

// Four English words, with `don't` and `well-known` as one each, and two Chinese characters make
// 6.
test('English words and Chinese characters are counted', () => expect(countWords("I don't like well-known 故事")).toBe(6))

test('numbers in digits, words, Roman letters and Chinese', () => {
  // Reading is lenient where the value is plain: `iiii` counts as 4. 一万二千 adds up to 10,000 +
  // 2,000, whereas 二〇二三 is read digit by digit. A mixture such as `1二` gives `NaN`, which
  // `toEqual` accepts as equal to itself.
  const numbers = {
    '12': 12,
    Six: 6,
    'TWENTY ONE': 21,
    'Ninety-nine': 99,
    XIV: 14,
    iiii: 4,
    十二: 12,
    二十: 20,
    一百零五: 105,
    一万二千: 12_000,
    二〇二三: 2023,
    '1二': Number.NaN,
  }
  for (const [numeral, value] of Object.entries(numbers)) expect([numeral, readNumeral(numeral)]).toEqual([numeral, value])
})

test('chapters begin at headings; sentences about chapters are text', () => {
  const chapters = parse(
    lines('Before.', 'Chapter 1: Home', 'Chapter 3 explains the plan.', 'Chapter III. Away', 'Gone.', 'Chapter 5 of the book says why.'),
  )
  // Ids count positions, not the printed numbers: the text before the first heading becomes 前言
  // with `chapter-001`, so Chapter 1 gets `chapter-002`. The lines beginning with Chapter 3 and
  // Chapter 5 go on as sentences and remain content.
  expect(chapters.map(({ id, title, content }) => [id, title, content])).toEqual([
    ['chapter-001', '前言', 'Before.'],
    ['chapter-002', 'Chapter 1: Home', 'Chapter 3 explains the plan.'],
    ['chapter-003', 'Chapter III. Away', 'Gone.\nChapter 5 of the book says why.'],
  ])
  // A text without headings gives an empty list, not one chapter that holds everything.
  expect(parse('No headings here.\nNone.')).toEqual([])
  // Nor are there chapters in a list of them; but a title may stand twice.
  expect(parse(lines('Chapter 1: He leaves.', 'Chapter 2: He is away.', 'Chapter 3: He comes back.'))).toEqual([])
  // The first of the two equal lines becomes the title, the second stays as the first line of the
  // content. No empty chapter arises between them.
  expect(parse(lines('第一章 雪', '', '第一章 雪', '下雪了。', '第二章 冰', '', '第二章 冰', '结冰了。'))).toMatchObject([
    { title: '第一章 雪', content: '第一章 雪\n下雪了。' },
    { title: '第二章 冰' },
  ])
})

test('no text keeps the page waiting, however it is filled', () => {
  // Measures the processor time of this process rather than time on the clock, so waiting for
  // other programs hardly counts. The values are in microseconds; divided by 1000 they are
  // compared with a limit of 5000 milliseconds for all the calls together.
  const begun = process.cpuUsage()
  // Long runs of one sign are what makes a backtracking pattern slow, as its steps can grow with
  // the square of the length. At 200,000 signs that would go far beyond the limit.
  const gap = (sign: string) => sign.repeat(200_000)
  expect(parseImport(`Chapter 1${gap('\n')}Text.`).chapters).toHaveLength(1)
  expect(parseImport(`## A${gap(' ')}B\nText.`).chapters[0]!.title).toMatch(/^A +B$/)
  expect(deriveTitle(`A${gap('_')}B`)).toBe('A')
  const cut = 'There is a word at the end of this line that goes on in the next and is divi-\nded. '
  // The word is cut at the line end as `divi-` and `ded`. With soft wraps the hyphen goes and the
  // next sentence follows after one space, 12,000 times over.
  expect(parseImport(cut.repeat(12_000), '', { softWraps: true }).content).toContain('is divided. There')
  // Eight thousand equal headings in a row make one chapter, not thousands of empty ones.
  expect(parseImport('Chapter 1 A\n'.repeat(8000)).chapters).toHaveLength(1)
  // The marker announces a translation, but only English follows, so none may be found, however
  // long the search.
  expect(parseImport(`It is one text.\n参考译文\n${'nobody says where this ends '.repeat(8000)}`).translation).toBe('')
  expect(process.cpuUsage(begun).user / 1000).toBeLessThan(5000)
})

test('a table of contents is no list of chapters', () => {
  // Each title occurs twice, first in the contents, where it runs on into a second line with dots
  // and a page number, and later above its text. Only the later ones may open a chapter, and what
  // precedes them falls to 前言.
  const titles = ['Chapter 1 Home', 'Chapter 2 Away', 'Chapter 3 Back']
  const book = lines(
    'Contents',
    ...titles.map(title => `${title}\nfor Good .... 7`),
    `A preface. ${'It is long. '.repeat(20)}`,
    ...titles.flatMap(title => [title, '', 'Some text.']),
  )
  expect(parse(book).map(({ title }) => title)).toEqual(['前言', ...titles])
})

test('a book in parts counts its chapters anew in each', () => {
  const text = `${'It was cold. '.repeat(9)}\n`
  const book = ['PART ONE', 'PART TWO'].map(part => [part, 'Chapter 1', text, 'Chapter 2', text])
  // The numbers run 1, 2, 1, 2, which is accepted because a new part begins in between. `PART ONE`
  // stands before the first chapter and so makes a 前言; `PART TWO` gets no entry of its own.
  expect(parse(lines(...book.flat())).map(({ title }) => title)).toEqual(['前言', 'Chapter 1', 'Chapter 2', 'Chapter 1', 'Chapter 2'])
  // Nor do its halves make one chapter two.
  const halves = ['Chapter 1 Summary', text, 'Chapter 1 Analysis', text, 'Chapter 2 Summary', text]
  // Two headings numbered 1 in a row are taken as one chapter, which bears the title of the first.
  expect(parse(lines(...halves)).map(({ title }) => title)).toEqual([halves[0], halves[4]])
})

test('what is wrong with chapters is said', () => {
  // Each case holds the original, its translation and the message. In the second, the step from 1
  // to 3 is not what is reported; the message names Chapter 2, because it comes after 3.
  const cases: [string, string, string][] = [
    ['## ', '', '章节标题不能为空，请在 ## 后填写标题'],
    [lines('Chapter 1: A', 'x', 'Chapter 3: C', 'x', 'Chapter 2: B', 'x'), '', '原文“Chapter 2: B”章号重复或顺序错误，请检查章节标题'],
    [lines('## A', '## B', 'x'), '', '原文“A”没有正文，请补充内容'],
    [lines('## A', 'x'), '译文', '原文分为 1 章，译文分为 0 章，请让两者章节数量一致（含前言）'],
    [
      lines('Chapter 1: A', 'x'),
      lines('第二章 乙', '字'),
      '第 1 个章节的章号不一致：原文“Chapter 1: A”，译文“第二章 乙”，请检查缺章或错序',
    ],
  ]
  // `toThrow` with a string only asks whether the message contains it.
  for (const [text, translation, message] of cases) expect(() => parse(text, translation)).toThrow(message)
})

const HEADER = '#!quillora-bilingual-v1'

test('sentences come in with their translations', () => {
  // The byte order mark before the header and the carriage return behind it must not keep the
  // format from being recognised.
  const file = lines(
    `\ufeff${HEADER}\r`,
    '## Chapter 1: Arrival',
    '[P1]',
    'EN: She arrived.',
    'ZH: 她到了。',
    '',
    'EN: It was late.',
    'ZH: 天晚了。',
    '[P2]',
    'EN: Nobody came.',
    'ZH: 没人来。',
  )
  const { content, translation, chapters, sentencePairs } = parseImport(file)
  // Within a paragraph, English sentences are joined with a space and Chinese ones without.
  // Paragraphs are separated by a blank line, and the heading stands in both texts.
  expect(content).toBe('## Chapter 1: Arrival\nShe arrived. It was late.\n\nNobody came.')
  expect(translation).toBe('## Chapter 1: Arrival\n她到了。天晚了。\n\n没人来。')
  // With chapters, the pairs lie in the chapter and the list at the top stays empty. The chapter
  // has three sentence pairs, while its first paragraph pair combines the two sentences of `[P1]`.
  expect(sentencePairs).toEqual([])
  expect(chapters).toHaveLength(1)
  expect(chapters[0].sentencePairs).toHaveLength(3)
  expect(chapters[0].paragraphPairs[0]).toEqual({ en: 'She arrived. It was late.', zh: '她到了。天晚了。' })
})

test('a fault among sentence pairs is named with its line', () => {
  const cases: [string[], string][] = [
    [['[P2]'], '第 2 行：段落编号须从 [P1] 开始连续递增，每章重新编号'],
    [['[P1]', 'EN: A.', 'EN: B.'], '第 4 行：上一句 EN 原句缺少对应的 ZH 译文'],
    [['[P1]', 'ZH: 甲。'], '第 3 行：ZH 译文前缺少对应的 EN 原句'],
    [['[P1]', 'EN: A.'], '第 3 行：EN 原句缺少对应的 ZH 译文'],
    [['[P1]', '[P2]'], '第 3 行：段落不能为空'],
    [['## One', '## Two'], '第 3 行：“One”没有正文'],
    [['EN: A.'], '第 2 行：请先填写 [P1] 等段落标记'],
    [['[P1]', 'en: A.'], '第 3 行：仅接受 ## 章节标题、[P1] 段落标记及 EN: / ZH: 句对'],
    [[], '没有正文，请填写段落和 EN: / ZH: 句对'],
  ]
  for (const [body, reason] of cases) expect(() => parseImport(lines(HEADER, ...body))).toThrow(`中英对照 TXT ${reason}`)
  // The marked format brings its own translation, so a second one in the other field is refused
  // rather than merged.
  expect(() => parseImport(HEADER, '译文')).toThrow('已含译文')
})

test('signs that nobody sees keep no text from its translation', () => {
  // A form feed after a line break simply goes, while the vertical tab becomes a line break
  // itself. The delete sign inside 第一页 vanishes without leaving a gap.
  expect(parseImport('\ufeffPage one.\n\fPage two.\vEnd.\n\u001a', '第\u007f一页。')).toMatchObject({
    content: 'Page one.\nPage two.\nEnd.\n',
    translation: '第一页。',
  })
  // Joined letters are taken apart, soft hyphens are dropped and full-width letters become
  // ordinary ones, so that words can be compared.
  expect(parseImport('An of\ufb01cer’s dif\u00adfi\u00adcult ｄａｙ').content).toBe('An officer’s difficult day')
  // The escapes are look-alikes of 一, 长 and 见. Unless they are replaced before headings are looked
  // for, the first line would not be read as 第一章.
  expect(parseImport('第\u2f00章 \u2ed3城\n看\u2ec5了。').chapters).toMatchObject([{ title: '第一章 长城', content: '看见了。' }])
})

test('a Chinese sentence on a page goes on without a gap', () => {
  const story = [
    '他终于在天黑以前回到了家，',
    '可是那时候门口没有一个人。',
    '“有人在吗？”他在外面问，',
    '“我回来了。”',
    'Nobody was there.',
  ]
  const page = ['第二章 他终于在天黑以前到了', ...story].map((text, i) => pdfLine(text, i, 10))
  // The heading stays alone and the four Chinese lines are joined without spaces, also across
  // quotation marks and commas. The English line starts a paragraph of its own.
  expect(paragraphsOf(page)).toEqual([page[0].text, story.slice(0, 4).join(''), story[4]])
})

test('a page’s paragraphs, also short ones and those in columns', () => {
  const left = [
    'We waited for the whole after-',
    'noon. At last he came with Dr.',
    'Wood, and all of us had a cup',
    'of tea.',
    'Was it good?',
  ]
  const right = [
    'Oh, yes! It was very good tea.',
    'Everybody said so, and she',
    'smiled.',
    '21. What did they all drink at',
    'home that day?',
    'Tea.',
  ]
  // The right column starts at 250. The longest line on the left has 30 characters and ends at
  // 200, which leaves a gap of 50 between the columns.
  const page = [...left.map((text, i) => pdfLine(text, i)), ...right.map((text, i) => pdfLine(text, i, 5, 250))]
  // The left column is read to its end before the right one. `after-` and `noon` become one word,
  // and the full stop of `Dr.` ends no paragraph. The short lines `Was it good?` and `Tea.` still
  // stand alone, and a question number begins a new paragraph.
  expect(paragraphsOf(page)).toEqual([
    'We waited for the whole afternoon. At last he came with Dr. Wood, and all of us had a cup of tea.',
    'Was it good?',
    'Oh, yes! It was very good tea. Everybody said so, and she smiled.',
    '21. What did they all drink at home that day?',
    'Tea.',
  ])
})

test('both columns of a table stay apart where a page cuts its row', () => {
  // Neither cell ends with a full stop, as the page cuts the row. The lines of each cell still
  // have to join with each other, not with those beside them.
  const [left, right] = [
    ['We waited for him. All that long', 'afternoon he never came, and then'],
    ['我们一直在等他。整整一个下午他', '都没有来，后来我们大家终于就'],
  ]
  const page = [...left.map((text, i) => pdfLine(text, i)), ...right.map((text, i) => pdfLine(text, i, 10, 250))]
  expect(paragraphsOf(page).slice(0, 2)).toEqual([left.join(' '), right.join('')])
})

test('a sentence in a table goes on in its own cell, whatever stands beside its last line', () => {
  // Each cell is text, `x` and `y`. The Chinese of a row is centred between its two English lines,
  // at 693 between 700 and 686, so height alone doesn't tell which line it belongs to.
  const cells: [string, number, number][] = [
    ['We waited for the ferry all that long', 50, 700],
    ['afternoon.', 50, 686],
    ['我们等了渡船整整一个下午。', 300, 693],
    ['In the evening we went back to the', 50, 660],
    ['village.', 50, 646],
    ['晚上我们回村了。', 300, 653],
    ['mend v.', 50, 620],
    ['修补', 300, 620],
  ]
  const pieces = cells.map(([str, x, y], i) => {
    // A piece has no line end when the next one lies in the right column. Thus `afternoon.` and
    // the Chinese beside it arrive as if they were one line, and `linesOf` has to part them.
    const hasEOL = cells[i + 1]?.[1] !== 300
    return { str, hasEOL, transform: [1, 0, 0, 1, x, y], width: 5 * str.length, height: 10 }
  })
  // Only the last row, whose two cells have the same height, becomes one line, `mend v.修补`. The
  // other rows give a paragraph for each cell.
  expect(paragraphsOf(linesOf(pieces))).toEqual([
    'We waited for the ferry all that long afternoon.',
    cells[2][0],
    'In the evening we went back to the village.',
    cells[5][0],
    'mend v.修补',
  ])
})

test('a wide heading or a picture beside the text makes no paragraphs', () => {
  const beside = ['We waited for the whole', 'afternoon. He never came.', 'At last we all went home', 'in the rain. At home it']
  const below = ['was dark and cold, and nobody had thought of', 'the fire.']
  const page = ['The Longest Afternoon of All the Summer Holidays', ...beside, ...below].map((text, i) => pdfLine(text, i))
  // Twice the height of the other lines marks the heading, which is also wider than the text
  // below. The lines of `beside` are shorter than those of `below`, as next to a picture, but this
  // change of width must not end the paragraph.
  page[0].height = 20
  expect(paragraphsOf(page)).toEqual([page[0].text, [...beside, ...below].join(' ')])
})

test('the text behind a scanned page has lines of all heights', () => {
  const lines = ['We waited all that long afternoon for', 'her. In the evening it began to rain and', 'we went home without a word.']
  // Text recognition gives neighbouring lines heights of 12, 9.5 and 11. Such differences are no
  // headings, so the three lines have to remain one paragraph.
  const page = lines.map((text, i) => ({ ...pdfLine(text, i), height: [12, 9.5, 11][i] }))
  expect(paragraphsOf(page)).toEqual([lines.join(' ')])
})

test('a big first letter belongs to its word', () => {
  // The letter ends at 75, just before the two lines that are indented to 80; the third line
  // returns to 50 below it. It comes first in the list, before the title, so its place has to be
  // found from the coordinates.
  const page = (letter: string, text: string) => [
    { ...pdfLine(letter, 3, 25), height: 44 },
    { ...pdfLine('The Boat', 0), height: 20 },
    ...[text, 'evening. Nobody said a word. They', 'looked at it.'].map((part, i) => pdfLine(part, i + 2, 5, i < 2 ? 80 : 50)),
  ]
  const rest = 'evening. Nobody said a word. They looked at it.'
  expect(paragraphsOf(page('I', 't came back on a quiet, cold, dark'))).toEqual(['The Boat', `It came back on a quiet, cold, dark ${rest}`])
  // An `I` before `t came` is glued to it, whereas an `A` before `boat` is a word of its own and
  // gets a space.
  expect(paragraphsOf(page('A', 'boat came back on a cold and dark'))).toEqual(['The Boat', `A boat came back on a cold and dark ${rest}`])
})

test('what a browser prints around a page is no part of the text', () => {
  // The printed header and the address in the footer enclose a sentence that goes on over the page
  // break. Unless both are removed, they would stand in the middle of it.
  const pages = ['We waited all afternoon and then', 'went home.'].map((text, i) => [
    pdfLine(text, 0),
    pdfLine('1/2/27, 1:13 AM The Daily', -2),
    pdfLine(`https://example.com/news ${i + 1}/2`, 40),
  ])
  expect(paragraphsOf(...pages)).toEqual(['We waited all afternoon and then went home.'])
  // Three equal lines in the middle of a page are text and stay three. The small page count far
  // below them goes, although with a single page there is no other footer to compare it with.
  expect(paragraphsOf([...[0, 1, 2].map(i => pdfLine('Nobody came.', i)), { ...pdfLine('第 1 页 共 1 页', 40), height: 8 }])).toHaveLength(
    3,
  )
})

test('a book’s pages tell its chapters above the text, and have them only once', () => {
  // The first string of each row is the running header. Some name the chapter just as a heading
  // would, and the page number stands at their beginning or their end.
  const pages = [
    ['Chapter 1 Who Came?', 'Chapter 1', 'Who Came?', 'We waited all afternoon for her and'],
    ['2 The Long Road', 'then went home without a word and'],
    ['Chapter 1 Who Came?', 'slept.'],
    ['4 The Long Road', 'Nobody had come.'],
    ['Chapter 2: Thaw 5', 'Chapter 2', 'Thaw', 'Chapter 2 was short.'],
    ['6 The Long Road', 'It was over, and we sat there and'],
    ['Chapter 2: Thaw 7', 'said nothing.'],
  ].map(([header, ...text]) => [pdfLine(header, -3), ...text.map((line, i) => pdfLine(line, i))])
  // Each chapter must open once, at the heading in the text; a running header taken for a heading
  // would open it again. `Chapter 2 was short.` stays a sentence, and text continues over the page
  // breaks without the headers.
  expect(parseImport(pagesText(pages), '', { softWraps: true }).chapters).toMatchObject([
    {
      title: 'Chapter 1',
      content: 'Who Came?\n\nWe waited all afternoon for her and then went home without a word and slept.\n\nNobody had come.',
    },
    { title: 'Chapter 2', content: 'Thaw\n\nChapter 2 was short.\n\nIt was over, and we sat there and said nothing.' },
  ])
})

test('the name and the number above a page are no heading, also where no sentence goes on', () => {
  const pages = [
    ['We waited all that long afternoon for', 'the ferry. Nobody came.'],
    ['The captain slept. We looked at the sea.', 'In the evening we ate the bread that the'],
    ['old man had left us.', 'It was good.'],
  ].map((text, page) => {
    // As a scanner leaves them, they lie a little higher or lower.
    const lines = [pdfLine(`The Long Road ${page + 7}`, -3), ...text.map((line, i) => pdfLine(line, i))]
    // Shifts whole pages by 0, 3 and 6 units, so headers can't be recognised by an exactly equal
    // height. Their numbers differ too, from 7 to 9.
    return lines.map(line => ({ ...line, y: line.y + 3 * page }))
  })
  expect(pagesText(pages)).not.toContain('Road')
})

test('a note below a page stands behind the paragraph that goes on on the next one', () => {
  const page = ['We waited all that long afternoon for', 'the ferry. At last the captain came and'].map((text, i) => pdfLine(text, i))
  // The note lies far below the text, at 420, and is smaller, with a height of 8.
  const note = { ...pdfLine('1 ferry: a boat that carries people.', 20, 4), height: 8 }
  const next = ['told us that it had left.', 'Nobody laughed.'].map((text, i) => pdfLine(text, i))
  // The sentence is first completed with the line from the next page. Only then does the note
  // follow, and after it the rest of that page.
  expect(paragraphsOf([...page, note], next)).toEqual([`${page[0].text} ${page[1].text} ${next[0].text}`, note.text, next[1].text])
})

test('no line of a PDF’s text disappears for looking like a page’s number or foot', () => {
  const song = ['The woods are quiet and the road is long,', 'And somebody is singing an old song,', 'And somebody will wait.']
  const page = song.map((text, i) => pdfLine(text, i))
  const number = (text: string) => pdfLine(text, 8)
  // Here the single numbers 1 and 2 below the verses do count as page numbers and go, while the
  // verses stay, although both pages have the same ones.
  expect(paragraphsOf([...page, number('1')], [...page, number('2')])).toEqual([...song, ...song])
  const cake = ['Of the cake that she had left on the table, the dog', 'ate about 1/2']
  // `ate about 1/2` ends like the count of a page, but it completes a sentence and has to remain.
  expect(
    paragraphsOf(
      page,
      cake.map((text, i) => pdfLine(text, i)),
    ).at(-1),
  ).toBe(cake.join(' '))
  // The titles differ only in their number and stand at the top of their pages, as a running
  // header would. They are kept, and so is the verse that both pages share.
  const lessons = ['Lesson 1', 'Lesson 2'].map(title => [pdfLine(title, 0), pdfLine(song[2], 4)])
  expect(paragraphsOf(...lessons)).toEqual(['Lesson 1', song[2], 'Lesson 2', song[2]])
  // The same number stands on each page twice: large at the top, where it is a title and stays,
  // and in ordinary size at the foot, where it goes.
  const numbered = [1, 2].map(number => [{ ...pdfLine(String(number), 0), height: 18 }, pdfLine(song[2], 4), pdfLine(String(number), 40)])
  expect(paragraphsOf(...numbered)).toEqual(['1', song[2], '2', song[2]])
  const words = ['gull: a large bird that lives near the sea', 'net: something for catching fish', 'pier: a long structure in the water']
  // Rotates the words so that each unit starts with another one: unit 2 has net, pier and gull.
  // What recurs on the pages is therefore vocabulary at changing places, not a header.
  const units = [1, 2, 3].map(unit => [`Unit ${unit}`, ...words.slice(unit - 1), ...words.slice(0, unit - 1)])
  // The heading keeps index 0, and the words move to 3, 4 and 5, which leaves a gap below it.
  expect(paragraphsOf(...units.map(unit => unit.map((text, i) => pdfLine(text, i && i + 2))))).toEqual(units.flat())
})

test('a translation that is pasted beside the text of a PDF keeps its paragraphs', () => {
  const trip = [
    { en: 'Tom: Hi, Anna! How was the trip?', zh: '汤姆：嗨，安娜！旅行怎么样？' },
    { en: 'Anna: Long. We lost a wheel near Lyon.', zh: '安娜：路太长了。在里昂附近丢了个轮子。' },
    { en: 'Tom: A wheel? What did you do?', zh: '汤姆：轮子？那你们怎么办？' },
    { en: 'Anna: We had lunch.', zh: '安娜：我们吃了顿午饭。' },
  ]
  const [english, chinese] = [trip.map(({ en }) => en), trip.map(({ zh }) => zh)]
  // Soft wraps apply to the English from the PDF, whose paragraphs are parted by blank lines. The
  // Chinese has only single line breaks; if its four lines were joined, one long paragraph would
  // face four English ones.
  expect(parseImport(english.join('\n\n'), lines(...chinese), { softWraps: true }).paragraphPairs).toEqual(trip)
  // So does a text to which somebody has added lines.
  expect(parseImport(lines(...english), '', { softWraps: true, known: [] }).content).toBe(english.join('\n\n'))
})

test('a Chinese text with a stray foreign line stays one', () => {
  const story = [
    '昨天我们去了海边。',
    '风很大，浪也很高。',
    'https://example.com/sea',
    'Hello!',
    'A. 苹果',
    '大家都很高兴，天黑才回家，第二天还想再去一次。',
  ]
  // `Hello!` stands directly above a Chinese line, which looks like a sentence with its
  // translation. Neither it nor the link may be taken out.
  expect(parseImport(lines(...story))).toMatchObject({ content: lines(...story), translation: '' })
})

test('lines that end at the edge of a page make one paragraph', () => {
  const paragraphs = [
    'It was raining when the letter came, and nobody in the house had expected one. Mr. Hale read it twice at the window.',
    '“Who is it from?” asked his wife, who stood in the kitchen with a cup of tea and looked at him for a long, long while.',
    'He said nothing.',
    'Emma: I know this writing. It is your brother’s!',
    'Hale: Not this time.',
  ]
  // Breaks a paragraph at a space after 40 to 50 characters and then removes that space from the
  // start of the new line. Short paragraphs such as `He said nothing.` stay in one line, so the
  // parser has to tell real ends from wrapped ones.
  const wrapped = paragraphs.map(text => text.replace(/.{40,50}(?= )/g, '$&\n').replace(/\n /g, '\n'))
  expect(parseImport(lines('Chapter 1: The Letter', ...wrapped)).content).toBe(lines('Chapter 1: The Letter', ...paragraphs))
  const poem = lines(
    'The wind came up at evening over the harbour,',
    'And all the boats went home;',
    'The gulls were white as paper on the water',
  )
  const glossary = lines(
    'harbour: a place on the coast where ships are safe',
    'gull: a large white bird that lives near the sea',
    'net: something that is used for catching fish',
  )
  const notes = lines('Things to do on Saturday', 'buy a present for Anna', 'ask Tom about the train', 'Don’t forget the tickets!')
  const sentences = lines(
    'The Lamp',
    '',
    'I lit a lamp for nobody',
    'and set it on the sill;',
    'the moths came in like visitors',
    'who had an hour to kill.',
    '',
    'They did not ask me for my name,',
    'they did not want my tea.',
    'They only turned around the flame',
    'and had no need of me.',
  )
  const code = 'The constructor of a class makes its objects.'
  // None of these may be joined, though their lines often end without a full stop. The poem is
  // tried in small letters too, so capitals at the start of lines can't be the only sign of verse.
  for (const text of [poem, poem.toLowerCase(), sentences, glossary, notes, code]) expect(parseImport(text).content).toBe(text)

  // Nor does a long row of answers run together.
  const answers = ['proud', 'afraid', 'money', 'air', 'clean', 'sell', 'lost', 'broken', 'red', 'fast', 'home', 'away']
  // Letters the answers from A to D three times over: `A. proud` to `D. air`, then `A. clean` and
  // so on. They follow wrapped paragraphs, which must still be joined.
  const options = answers.map((answer, i) => `${'ABCD'[i % 4]}. ${answer}`)
  expect(parseImport(lines(...wrapped.slice(0, 2), ...options)).content).toBe(lines(...paragraphs.slice(0, 2), ...options))

  const sentence = [
    'As is vividly shown in the picture, a teacher and a 21-',
    'year-old student are standing in front of a bookshelf, one',
    'of them reaching for his phone.',
  ]
  // The hyphen of `21-` belongs to the word and stays, unlike the one that cuts `after-` and
  // `noon`. Joining with spaces gives `21- year-old`, so the expectation removes that space.
  expect(parseImport(lines(...sentence)).content).toBe(sentence.join(' ').replace('- ', '-'))
  const winter = [
    '那年冬天来得特别早，村口的池塘十月底就',
    '结了冰。我和弟弟每天放学以后都要绕到池',
    '塘边去看一看。',
    '外婆不许我们下去。',
  ]
  // The first three lines are joined without spaces. The third is short and ends a sentence, so
  // the fourth begins a new paragraph.
  expect(parseImport(lines(...winter)).content).toBe(lines(winter.slice(0, 3).join(''), winter[3]))
})

test('an English text keeps what stands in it in Chinese', () => {
  const passage = [
    'The harbour had been quiet for years. Nobody mended the nets, and children played between the empty boats.',
    'Then a letter came from a company in London.',
  ]
  const paper = ['阅读下列短文，选出最佳选项。', ...passage, '（选自《中国日报》，有删改）', '1. harbour 港口']
  const task = [
    '书面表达',
    '假定你是李华，请给英国朋友Chris写一封邮件，邀请他参加学校的展览。',
    '1. 时间和地点；',
    '2. 期待。',
    '词数80左右。',
  ]
  const letter = [
    'Dear Chris,',
    'I’m writing to invite you to an exhibition at our school next Friday.',
    'You will see a lamp made of a bicycle wheel and a chair that used to be a door.',
    'I hope that you can come.',
    'Li Hua',
  ]
  const said = [
    'M: Good morning. I would like to book a room for two nights.',
    'W: Certainly. A single or a double room?',
    'M: A double, please. How much is it?',
    'W: 80 pounds a night, breakfast included.',
  ]
  const asked = [
    '1. 对话发生在哪里？',
    'A. 餐厅 B. 宾馆',
    '2. 男士要订几晚的房间？',
    'A. 一晚 B. 两晚',
    '3. 一晚多少钱？',
    'A. 60英镑 B. 80英镑',
  ]
  const way = [
    'W: Excuse me, does this bus go to the zoo?',
    'M: No, it doesn’t. You need to take Bus No. 5.',
    'W: How long does it take to get there?',
    'M: About twenty minutes.',
    'W: Thank you.',
  ]
  const summed = ['导读：渔网无人修补，孩子们在空船间玩耍，直到伦敦一家公司来信。', ...passage]
  // Each of these mixes the languages but contains no translation, so it must come back unchanged,
  // line for line. Among them are exam papers, a task with a model letter, dialogues with
  // questions, a summary above its text and a word list.
  for (const text of [
    paper,
    summed,
    ['The Empty Harbour', '空空的港口', ...summed],
    [...task, ...letter],
    [...task, '【参考范文】', ...letter],
    [...said, ...asked],
    [...way, '1. 女士想去哪里？', '2. 她应该坐几路公交车？', '3. 到那里要多长时间？'],
    ['导读：汤姆和安娜在车站等九路公交车。', 'Tom: Is this the stop for bus number nine?', 'Anna: Yes, it is.'],
    [passage[0], paper[3]],
    ['harbour 港口', 'net 网', 'mend v. 修补'],
  ])
    expect(parseImport(lines(...text))).toMatchObject({ content: lines(...text), translation: '', paragraphPairs: [] })
  expect(detectLanguage(lines(...paper))).toBe('en')
  // Nearly the same summary as in `summed`, but now an English note stands above it and the
  // paragraphs below alternate with their translations. Here it does become a pair.
  const both = ['Editor’s note：Nobody mends the nets until a letter comes from London.', '导读：渔网无人修补，直到伦敦来信。']
  const translated = ['港口多年来一直很安静。没有人修补渔网，孩子们在空船之间玩耍。', '后来伦敦一家公司寄来了一封信。']
  const { paragraphPairs } = parseImport(lines(...both, passage[0], translated[0], passage[1], translated[1]))
  expect(paragraphPairs.map(({ zh }) => zh)).toEqual([both[1], ...translated])

  // Who explains a sentence says what it means, too, but speaks of its words.
  const corrected = [
    'Last weekend I went to the park with my friends.',
    '上周末是过去的时间，和朋友去公园要用 went。',
    'We ate a lot of food and played games until evening.',
    '我们吃东西、玩游戏都发生在过去，所以用 ate 和 played。',
  ]
  // The lines alternate as in a translated text, and the explanations even repeat the content.
  // They quote `went`, `ate` and `played` as words to be discussed, though, so nothing is paired.
  expect(parseImport(lines(...corrected))).toMatchObject({ content: lines(...corrected), translation: '' })
  // Latin words and an address inside the Chinese must not make it count as English, nor cut it
  // into pieces.
  const phones = { en: 'Open the app on your iPhone, or write to help@tea.com.', zh: '在iPhone上打开app，或者写信到help@tea.com。' }
  expect(parseImport(lines(phones.en, phones.zh)).paragraphPairs).toEqual([phones])

  // What a reader has noted below each sentence doesn't translate it.
  const noted = [
    'The old man would sit by the window all afternoon.',
    '这里的 would 表示过去的习惯，写作时可以借鉴。',
    'Nobody had ever asked him what he was waiting for.',
    '想一想：他为什么这么做？',
    'Then, one morning, the chair was empty.',
    '长难句，主干是主谓宾结构，后面跟了一个定语从句。',
    'The children noticed it first.',
    '注意 first 的用法。',
    'They stood at the fence and looked up, and for once nobody wanted to play.',
    '写作时可以借鉴这个表达。',
  ]
  // Five sentences and five notes alternate without a gap. The order alone would suggest a
  // translation, so the meaning has to decide against it.
  expect(parseImport(lines(...noted))).toMatchObject({ content: lines(...noted), translation: '' })
})

test('a text that was taken apart and then corrected can be taken in again', () => {
  const book = ['The Long Winter', 'Chapter 1: Snow', 'The snow fell.', '雪下了。', 'Chapter 2: Thaw', 'The ice brok.']
  const { content, translation } = parseImport(lines(...book))
  // The title before Chapter 1 and the whole of Chapter 2 have no Chinese. When the two texts are
  // read again, those translations must stay empty, and 雪下了。 must not move to a neighbouring
  // chapter.
  expect(parseImport(content.replace('brok', 'broke'), translation).chapters).toMatchObject([
    { content: 'The Long Winter', translation: '' },
    { content: 'The snow fell.', translation: '雪下了。' },
    { content: 'The ice broke.', translation: '' },
  ])
})

test('an essay has its translation behind it, and keeps it when it is corrected', () => {
  const pairs = [
    {
      en: 'For two weeks they left their phones in a cupboard. They could use the library’s computers, but nothing else.',
      zh: '两个星期里，他们把手机锁在柜子里。可以用图书馆的电脑，其他什么都不行。',
    },
    { en: 'The first days were the hardest. Many kept reaching for their pockets.', zh: '头几天最难熬。许多人总是忍不住去摸口袋。' },
    { en: 'By the end, however, most of them slept better.', zh: '不过到最后，大多数人睡得更好了。' },
  ]
  // Splits behind the full stop and keeps it, so the first paragraph has two Chinese lines. Four
  // lines of translation then face three paragraphs, and counting lines can't match them.
  const [begun, ended] = pairs[0].zh.split(/(?<=柜子里。)/)
  // What translates nothing stays where it stood.
  const essay = ['【范文】', ...pairs.map(({ en }) => en), '来源：中国日报', 'cupboard 柜子']
  // In `essay`, the label, the source and the word entry have no counterpart in the translation.
  // They are expected to stay in the content, unpaired.
  const found = parseImport(lines(...essay, '【参考译文】', begun, ended, pairs[1].zh, pairs[2].zh))
  expect(found).toMatchObject({ content: essay.join('\n\n'), paragraphPairs: pairs })
  // Changes one English word and reads both texts again, as happens when the fields are edited
  // before saving. All three translations have to stay with their paragraphs.
  expect(parseImport(found.content.replace('hardest', 'worst'), found.translation).paragraphPairs.map(({ zh }) => zh)).toEqual(
    pairs.map(({ zh }) => zh),
  )
})

test('phrases and their meanings in two fields go together line by line', () => {
  const phrases = ['call it a day', 'so far so good', 'hit the road', 'it’s up to you', 'take your time', 'cheer up']
  const meanings = ['收工，今天就到这里', '到目前为止一切顺利', '上路', '由你决定', '慢慢来，不着急', '振作起来']
  const { paragraphPairs } = parseImport(lines(...phrases), lines(...meanings))
  // The meanings are free and hardly share a dictionary sense with the phrases. Equal numbers of
  // lines, six on each side, still have to lead to six pairs.
  expect(paragraphPairs).toEqual(phrases.map((en, i) => ({ en, zh: meanings[i] })))
})

test('a paper has the translation of its text behind many questions and explanations', () => {
  const pairs = [
    {
      en: 'I took the bus to school every morning. The driver never forgot a face.',
      zh: '我每天早上坐公交车上学。司机从不会忘记任何一张面孔。',
    },
    { en: 'One day I had no money. “You can pay me tomorrow,” he said.', zh: '有一天我没带钱。“明天再付也行。”他说。' },
  ]
  const question = ['What can we learn about the driver?', 'A. He was strict.', 'B. He was caring.', 'C. He was forgetful.']
  // Puts twelve lines of questions between the text and its translation, so the two paragraphs
  // that are translated are a small part of the English.
  const paper = [...pairs.map(({ en }) => en), ...question, ...question, ...question]
  const answers = ['【解析】', '细节理解题。根据第一段“The driver never forgot a face.”可知，司机记得每一个人。故选B。']
  const translation = ['【参考译文】', ...pairs.map(({ zh }) => zh)]
  // The explanations may come before the translation or after it. In both orders they end up at
  // the end of the content and are no part of a translation.
  for (const behind of [answers.concat(translation), translation.concat(answers)]) {
    const { content, paragraphPairs } = parseImport(lines(...paper, ...behind))
    expect({ content, paragraphPairs }).toEqual({ content: [...paper, ...answers].join('\n\n'), paragraphPairs: pairs })
  }
  const inOneLine = [`参考译文：${pairs[0].zh}`, pairs[1].zh]
  // The marker may share a line with the first paragraph, or a stray `A` may stand between them.
  // The heading 答案与解析 ends the translation.
  for (const behind of [inOneLine, ['参考译文', 'A', ...translation.slice(1), '答案与解析', '21. B 细节理解题。司机记得每一个人。']])
    expect(parseImport(lines(...paper, ...behind)).paragraphPairs).toEqual(pairs)
  // Who explains an answer speaks of the same things as the question.
  const asked = ['21. How does the writer go to school in the morning?', 'A. By bus.', 'B. By bike.']
  const explained = ['21. A 细节理解题。根据第一段可知，作者早上坐公交车上学。故选A。', '考查介词。句意：作者早上怎么去学校？']
  // The explanations mention the morning, the bus and the school just as the question does. The
  // expected pairs are still only those of the two paragraphs.
  expect(parseImport(lines(...pairs.map(({ en }) => en), ...asked, ...translation, ...explained)).paragraphPairs).toEqual(pairs)
  // Where every paragraph has its translation below it, one that is announced is only one more.
  const more = { en: 'Few people who drive a bus know every passenger.', zh: '很少有公交车司机认识每一位乘客。' }
  const alternating = [...pairs.flatMap(({ en, zh }) => [en, zh]), '【长难句】', more.en, '【译文】', more.zh]
  expect(parseImport(lines(...alternating)).paragraphPairs).toEqual([...pairs, more])
  // 翻译 is the name of an exercise here: the numbered sentences below it are to be translated and
  // don't render the text above. The paper therefore has to stay whole.
  const exercise = [...paper, '翻译', '1. 他太累了，再也走不动了。', '2. 直到半夜雨才停。']
  expect(parseImport(lines(...exercise))).toMatchObject({ content: lines(...exercise), paragraphPairs: [] })
})

test('every paragraph has its own translation, whatever stands between them', () => {
  const said = [
    { en: 'When I was your age,', zh: '我像你这么大的时候' },
    { en: 'I thought that everything would', zh: '以为一切都会' },
    { en: 'somehow work out by itself.', zh: '自己好起来' },
    { en: 'It didn’t.', zh: '并没有' },
  ]
  // Builds subtitles: a number, a line with times, the English, the Chinese and a blank line.
  // Numbers and times must not get between the sentences, and half a sentence per entry is still a
  // pair.
  const subtitles = said.flatMap(({ en, zh }, i) => [String(i + 1), `00:00:0${i},200 --> 00:00:0${i},900`, en, zh, ''])
  expect(parseImport(lines(...subtitles)).paragraphPairs).toEqual(said)

  const shop = [
    ['Green is fine. How much is it?', '绿色也行。多少钱？'],
    ['It was £60, but it’s half price today.', '原价60英镑，今天半价。'],
    ['Great! I’ll take it.', '太好了！我买了。'],
    ['Would you like a bag?', ''],
    ['No, thanks. I’ll wear it now.', '不用了，谢谢。我现在就穿上。'],
  ]
  // Leaves out the question about the bag, which has no Chinese. The sentence after it must keep
  // its own translation instead of lending it to the question.
  const translated = shop.flatMap(([en, zh]) => (zh ? { en, zh } : []))
  const some = parseImport(shop.map(pair => `${pair.join('\n')}\n`).join('\n'))
  expect(some.paragraphPairs).toEqual(translated)
  // Who corrects a word changes nothing else.
  const corrected = some.content.replace('Would', 'Wouldn’t')
  // `known` passes on the pairs found before. The corrected sentence had none, so the same four
  // have to come back.
  expect(parseImport(corrected, some.translation, { known: some.paragraphPairs }).paragraphPairs).toEqual(translated)
  // A translation may have a line for each sentence.
  const cut = translated.flatMap(({ en, zh }) => [en, ...zh.split(/(?<=。)/)])
  // Cuts each translation behind its full stops, so 绿色也行。 and 多少钱？ become two lines. They have to
  // be put together again under the one English paragraph.
  expect(parseImport(lines(...cut)).paragraphPairs).toEqual(translated)
})

test('a title or a closing remark on one side only moves no translation', () => {
  const pairs = [
    { en: 'Why do we yawn when others yawn?', zh: '为什么别人打哈欠，我们也会跟着打？' },
    {
      en: 'Nobody knows for sure. One idea is that a yawn cools the brain; another is that it wakes up the whole group at once.',
      zh: '没有人确切知道。一种说法是打哈欠能给大脑降温，另一种说法是它能让整个群体同时清醒过来。',
    },
    { en: 'Dogs catch yawns from their owners. So do parrots.', zh: '狗会被主人传染哈欠，鹦鹉也会。' },
    { en: 'You have probably yawned while reading this.', zh: '读到这里，你大概已经打过哈欠了。' },
  ]
  const [english, chinese] = [pairs.map(({ en }) => en), pairs.map(({ zh }) => zh)]
  for (const remark of ['以上就是今天的全部内容，我们明天再见！', '如果需要词汇表，请告诉我。', '希望对你有帮助！']) {
    // A title leads the English and a remark closes the Chinese, so both sides have five lines.
    // Pairing by position would shift each translation by one; the four pairs must be found
    // without title and remark.
    expect(parseImport(lines('Catching a Yawn', ...english), lines(...chinese, remark)).paragraphPairs).toEqual(pairs)
    expect(parseImport(lines(...english, ...chinese, remark)).paragraphPairs).toEqual(pairs)
  }
  // Nor do one of each, which make both sides equally long.
  const said = [
    { en: 'Did you sleep well last night?', zh: '你昨晚睡得好吗？' },
    { en: 'Not at all. The dog next door barked until four.', zh: '一点也不好。隔壁的狗一直叫到四点。' },
    { en: 'You could have called me.', zh: '你可以打电话给我啊。' },
    { en: 'At four in the morning?', zh: '凌晨四点？' },
    { en: 'I was awake. I heard it too.', zh: '我醒着呢。我也听见了。' },
    { en: 'Then why did you ask?', zh: '那你还问什么？' },
  ]
  const [speech, speechZh] = [said.map(({ en }) => en), said.map(({ zh }) => zh)]
  expect(parseImport(lines('Neighbours', ...speech), lines(...speechZh, '（王小明 译）')).paragraphPairs).toEqual(said)
  // What stands beside a title translates it, not a line that is as long.
  const title = { en: 'Why We Yawn', zh: '我们为什么会打哈欠' }
  const post = [title.en, title.zh, '文 / 小鹿', '编辑 | 英语角', ...pairs.flatMap(({ en, zh }) => [en, zh])]
  // Asks only that the Chinese title is in the first pair, so the two credit lines below it may be
  // attached or not.
  expect(parseImport(lines(...post)).paragraphPairs[0].zh).toContain(title.zh)
  // Nor does what a teacher says of each paragraph.
  for (const label of ['原文', '原句', '句子1']) {
    // Each paragraph is followed by its translation and two lines of teaching. The labels before
    // the colon have to vanish from the pairs, and the teaching must not be added to the
    // translation.
    const taught = pairs.flatMap(({ en, zh }) => [
      `${label}：${en}`,
      `译文：${zh}`,
      '讲解：这句话的主干很简单，注意时态。',
      '【语法点】一般现在时。',
    ])
    expect(parseImport(lines(...taught)).paragraphPairs).toEqual(pairs)
  }
  // Nor do the words that stand between a sentence and its translation.
  for (const between of [['yawn 打哈欠', 'brain n. 大脑'], ['---'], ['【词汇】yawn 打哈欠']]) {
    // The words between a sentence and its translation contain Chinese themselves and come first,
    // so the nearest Chinese line is not the right one.
    const studied = said.flatMap(({ en, zh }) => [en, ...between, zh])
    expect(parseImport(lines(...studied)).paragraphPairs).toEqual(said)
  }
  for (const count of [1, 2, 3, 6])
    expect(parseImport(lines(...speech.slice(0, count), '', ...speechZh.slice(0, count))).paragraphPairs).toEqual(said.slice(0, count))
  // Some translations have a line for each sentence, however many there are.
  const long = { en: speech.join(' '), zh: speechZh.join('') }
  // Three English paragraphs face eight Chinese lines, because the middle one has a line for each
  // of its six sentences. These have to be joined into one translation, with the neighbours left
  // untouched.
  expect(parseImport(lines(pairs[1].en, long.en, pairs[2].en), lines(pairs[1].zh, ...speechZh, pairs[2].zh)).paragraphPairs).toEqual([
    pairs[1],
    long,
    pairs[2],
  ])
  const numbered = said.map(({ en, zh }, i) => ({ en: `${i + 1}. ${en}`, zh: `${i + 1}. ${zh}` }))
  // Both languages share a line and each begins with the number. The line has to be cut before the
  // second number, which stays with the Chinese.
  expect(parseImport(lines(...numbered.map(({ en, zh }) => `${en} ${zh}`))).paragraphPairs).toEqual(numbered)
  // `Hi!` is far shorter than its Chinese. Such a difference in length must not break up the pair.
  expect(parseImport(lines('Hi!', english[1]), lines('嗨，好久不见，最近过得怎么样？', chinese[1])).paragraphPairs).toHaveLength(2)
  expect(parseImport('"Why?" he asked. / "为什么？"他问。').paragraphPairs).toEqual([{ en: '"Why?" he asked.', zh: '"为什么？"他问。' }])
  // These headings name the languages, not chapters. They are recognised in spite of their signs
  // for titles and bold letters, and leave the list of chapters empty.
  for (const [name, nameZh] of [
    ['## 原文', '## 译文'],
    ['### **英文原文**', '### **中文翻译**'],
    ['**English**', '*中文：*'],
  ])
    expect(parseImport(lines(name, ...english, '', nameZh, ...chinese))).toMatchObject({ chapters: [], paragraphPairs: pairs })
  // Inside a chapter, the heading for the translation opens no new one, even with a picture sign
  // before it. 词汇 is an ordinary heading and does.
  expect(parseImport(lines('## A Yawn', ...english, '## 📖 中文翻译', ...chinese, '## 词汇', 'yawn 打哈欠')).chapters).toMatchObject([
    { title: 'A Yawn', paragraphPairs: pairs },
    { title: '词汇', content: 'yawn 打哈欠' },
  ])
})

test('lines go together by what they say, also where all are as long as each other', () => {
  const song = [
    { en: 'Streetlights blinking one by one', zh: '街灯一盏盏闪烁' },
    { en: 'I’m still walking in my winter coat', zh: '我还穿着冬天的外套走着' },
    { en: 'You said you’d call me when the snow was gone', zh: '你说雪化了就打给我' },
    { en: 'Now it’s April and I’m missing you the most', zh: '如今四月了 我最想你' },
    { en: 'Your old guitar is out of tune', zh: '你的旧吉他走音了' },
    { en: 'I play it badly every night', zh: '我每晚都弹得很糟' },
    { en: 'Somebody’s singing to the moon', zh: '有人在对月亮唱歌' },
  ]
  const [english, chinese] = [song.map(({ en }) => en), song.map(({ zh }) => zh)]
  // The song comes with an English title alone, with a title and a credit that make both sides
  // equally long, and with the Chinese above each line. The lines are so alike in length that only
  // their meaning shows what belongs together.
  const ways = [
    parseImport(lines('Paper Lanterns', ...english), lines(...chinese)),
    parseImport(lines('Paper Lanterns', ...english), lines(...chinese, '（网友翻译）')),
    parseImport(lines('纸灯笼', ...song.flatMap(({ en, zh }) => [zh, en]), '来源：网络')),
  ]
  for (const { paragraphPairs } of ways) {
    // Of a line that may as well belong to the title, nothing is said.
    expect(paragraphPairs.length).toBeGreaterThan(4)
    // The song is the list that has to contain the pairs found. A missing pair is allowed as long
    // as at least five remain, but one with the wrong partner fails.
    expect(song).toEqual(expect.arrayContaining(paragraphPairs))
  }
  // Somebody may have put the Chinese into the field for the English text.
  expect(parseImport(lines(...chinese.slice(4)), lines('Lanterns', ...english.slice(4))).paragraphPairs).toEqual(
    song.slice(4).map(({ en, zh }) => ({ en: zh, zh: en })),
  )
  // Proverbs say it in other words; some of them are enough to tell.
  const proverbs = [
    { en: 'Actions speak louder than words.', zh: '事实胜于雄辩。' },
    { en: 'The early bird catches the worm.', zh: '笨鸟先飞早入林。' },
    { en: 'Where there is a will, there is a way.', zh: '有志者，事竟成。' },
    { en: 'Rome was not built in a day.', zh: '冰冻三尺，非一日之寒。' },
    { en: 'Better late than never.', zh: '亡羊补牢，未为晚也。' },
    { en: 'Birds of a feather flock together.', zh: '物以类聚，人以群分。' },
    { en: 'Practice makes perfect.', zh: '熟能生巧。' },
    { en: 'Out of sight, out of mind.', zh: '眼不见，心不烦。' },
  ]
  // A title stands above eight proverbs that are translated by other sayings. The few that share
  // words have to carry the rest, and the title gets no partner.
  expect(parseImport(lines('Ten Proverbs', ...proverbs.flatMap(({ en, zh }) => [en, zh]))).paragraphPairs).toEqual(proverbs)
  // So are some verses, though the others are translated freely.
  const verses = [
    { en: 'Dust on the dashboard, sand in my shoes', zh: '仪表盘蒙尘，鞋里灌沙' },
    { en: 'Radio’s playing somebody’s blues', zh: '电台唱着谁的忧伤' },
    { en: 'Miles of nothing and nothing to lose', zh: '前路茫茫，孑然一身' },
  ]
  expect(parseImport(lines(...verses.map(({ en }) => en), '', ...verses.map(({ zh }) => zh))).paragraphPairs).toEqual(verses)
  // What says something else is no translation, wherever it stands.
  const others = ['比赛那天下着大雨。', '火车站就在邮局对面。', '请把门关上。', '他终于当上了船长。']
  // Four Chinese lines alternate with the verses but say something else. This is the counterpart
  // to the proverbs: order without any common meaning gives no pairs.
  expect(parseImport(lines(...english.slice(0, 4).flatMap((en, i) => [en, others[i]])))).toMatchObject({
    translation: '',
    paragraphPairs: [],
  })
})

test('a book and its translation, chapter by chapter or one behind the other', () => {
  const chapters = [
    ['Chapter 1 Snow', 'The snow fell all night.', '第一章 雪', '雪下了一整夜。'],
    ['Chapter 2 Thaw', 'The ice broke in March.', '第二章 解冻', '三月里冰裂了。'],
  ]
  // Takes the English half of both chapters first, then the Chinese half, so the translation
  // follows the book as a block with its own headings.
  const behind = [0, 2].flatMap(side => chapters.flatMap(chapter => chapter.slice(side, side + 2)))
  // Below each English heading stands a Chinese one, then the English text, then its translation.
  // The Chinese heading must neither open a chapter nor get into the content.
  const two = chapters.flatMap(([, text, title, translation], i) => [`CHAPTER ${['ONE', 'TWO'][i]}`, title, text, translation])
  expect(parseImport(lines(...two)).chapters).toMatchObject([
    { title: 'CHAPTER ONE', content: chapters[0][1], translation: chapters[0][3] },
    { title: 'CHAPTER TWO', content: chapters[1][1], translation: chapters[1][3] },
  ])
  // A translation without titles is found all the same.
  const untitled = parseImport(lines(...behind.slice(0, 4)), lines(chapters[0][3], chapters[1][3]))
  // Two English chapters face a translation that has none. The division into chapters is given up
  // here, and both paragraphs are still paired.
  expect(untitled).toMatchObject({ chapters: [], paragraphPairs: chapters.map(([, en, , zh]) => ({ en, zh })) })
  for (const book of [chapters.flat(), behind])
    expect(parseImport(lines(...book)).chapters).toMatchObject(
      chapters.map(([title, content, , translation]) => ({ title, content, translation })),
    )
})

test('a text in both languages is taken apart', () => {
  // Shows two ways in one text: the translation below its sentence, and on the same line after two
  // spaces. The label at the top goes.
  const mixed = parseImport(lines('英文原文：', 'She arrived.', '她到了。', 'It was late.  天晚了。'))
  expect(mixed).toMatchObject({ content: 'She arrived.\n\nIt was late.', translation: '她到了。\n\n天晚了。', chapters: [] })
  expect(mixed.paragraphPairs).toEqual([
    { en: 'She arrived.', zh: '她到了。' },
    { en: 'It was late.', zh: '天晚了。' },
  ])

  const pairs = [
    { en: 'It rained.', zh: '下雨了。' },
    { en: 'Only the boy went out again.', zh: '只有那个男孩又出去了。' },
    { en: '“Why?”', zh: '“为什么？”' },
  ]
  const [english, chinese] = [pairs.map(({ en }) => en), pairs.map(({ zh }) => zh)]
  // Different layouts of the same three pairs: Chinese first, a title in one language only, a word
  // list behind, whole blocks, everything in one line, labelled lines and a table. Seven word
  // entries outnumber the pairs in one of them and must not count as further pairs.
  const orders = [
    pairs.flatMap(({ en, zh }) => [zh, en]),
    ['Rain', ...pairs.flatMap(({ en, zh }) => [zh, en])],
    ['雨', ...pairs.flatMap(({ en, zh }) => [en, zh])],
    ['Rain', ...pairs.flatMap(({ en, zh }) => [en, zh])],
    ['雨', ...pairs.flatMap(({ en, zh }) => [en, zh]), '来源：中国日报', '重点词汇', 'rain 雨', 'boy 男孩'],
    [
      ...pairs.flatMap(({ en, zh }) => [en, zh]),
      ...['rain 雨', 'boy 男孩', 'why 为什么', 'only 只有', 'again 再次', 'go out 出去', 'out 外面'],
    ],
    [...chinese, ...english],
    [pairs.map(({ en, zh }) => `${en} ${zh}`).join(' ')],
    [pairs.map(({ en, zh }) => `${zh} ${en}`).join('')],
    pairs.flatMap(({ en, zh }) => [`**English:** ${en}`, `**中文：**${zh}`]),
    ['| | |', '| --- | :-: |', ...pairs.map(({ en, zh }) => `| ${en} | ${zh} |`)],
  ]
  for (const order of orders) expect(parseImport(lines(...order)).paragraphPairs).toEqual(pairs)

  // Blank lines between the paragraphs have to survive the joining of soft wraps; otherwise the
  // two blocks would become two long paragraphs.
  expect(parseImport([...english, ...chinese].join('\n\n'), '', { softWraps: true }).paragraphPairs).toEqual(pairs)

  // The Latin names in the Chinese lines must not make them English. The title, which mixes both
  // languages, belongs to no pair.
  const dialogue = lines('Lesson 1 问好', 'Tom: Hi, Anna!', 'Tom：你好，Anna！', 'Anna: Hi!', 'Anna：你好！')
  expect(parseImport(dialogue).paragraphPairs).toEqual([
    { en: 'Tom: Hi, Anna!', zh: 'Tom：你好，Anna！' },
    { en: 'Anna: Hi!', zh: 'Anna：你好！' },
  ])

  // A number is no translation of what follows it.
  expect(parseImport(lines('1.', '她到了。', 'She arrived.', '她到了。')).paragraphPairs).toEqual([{ en: 'She arrived.', zh: '她到了。' }])

  // What English says politely is often a question in Chinese, and only the Chinese of an exercise may have numbers.
  const polite = ['能请您帮我个忙吗？', 'I wonder if you could help me.', '请问您的房间号是多少？', 'Tell me your room number, please.']
  // Tries the exchange as it is, with numbers before the Chinese lines only (index 0 gets 1, index
  // 2 gets 2), and reversed, which puts the English first. Two pairs are expected each time,
  // although questions are rendered by statements.
  for (const order of [polite, polite.map((text, i) => (i % 2 ? text : `${i / 2 + 1}. ${text}`)), polite.toReversed()])
    expect(parseImport(lines(...order)).paragraphPairs).toHaveLength(2)
  const people = { en: 'Some three and a half million people live in our city today.', zh: '3.5百万人今天住在我们的城市里。' }
  // The Chinese line starts with a figure where the English has words. 3.5 must not be mistaken
  // for the number of an item and cut off.
  expect(parseImport(lines('She arrived.', '她到了。', people.en, people.zh)).paragraphPairs).toContainEqual(people)

  // Nor is the letter of an option.
  const asked = ['“ferry”的意思是：', 'A. 渡船', 'B. 火车']
  // The question and its options are Chinese without English, and they follow two translated
  // sentences. They stay together in the content instead of being added to 天晚了。
  expect(parseImport(lines('She arrived.', '她到了。', 'It was late.', '天晚了。', ...asked)).content).toContain(asked.join('\n\n'))

  // What stands before the first heading has to have a title, or nobody can store the article.
  const begun = parseImport(lines('Before.', '之前。', '## One', 'Then.', '然后。'))
  expect(begun.chapters.map(({ title }) => title)).toEqual(['前言', 'One'])

  const wrapped = lines('She arrived', 'at last.', '', '她终于', '到了。')
  // Each language has its line break removed in its own way, with a space in English and without
  // one in Chinese, before the paragraphs are paired.
  expect(parseImport(wrapped, '', { softWraps: true }).paragraphPairs).toEqual([{ en: 'She arrived at last.', zh: '她终于到了。' }])

  // Two headings in a row, one per language, stand for a single chapter. Its title is the English
  // one, and the Chinese one is kept at the head of the translation, which makes a second reading
  // possible.
  const chaptered = parseImport(lines('## Chapter 1: Arrival', '## 第一章 到达', 'She arrived.', '她到了。'))
  expect(chaptered.translation).toBe('## 第一章 到达\n她到了。')
  expect(chaptered.chapters[0]).toMatchObject({ title: 'Chapter 1: Arrival', content: 'She arrived.', translation: '她到了。' })
  // What was taken apart can be taken in again.
  expect(parseImport(chaptered.content, chaptered.translation).chapters[0]).toMatchObject({
    content: 'She arrived.',
    translation: '她到了。',
  })

  // Without Chinese the text isn't rearranged: the single line break stays single, whereas texts
  // that are taken apart get blank lines.
  expect(parseImport('Only English.\nTwo lines.')).toMatchObject({
    content: 'Only English.\nTwo lines.',
    translation: '',
    paragraphPairs: [],
  })
})

test('a dialogue whose translation keeps the speakers’ names, and has one line less, finds it', () => {
  const text = [
    'Jennifer: Really?',
    'Christopher: Yes.',
    'Jennifer: It is raining again.',
    'Christopher: I have no umbrella.',
    'Jennifer: Take mine.',
  ]
  // The last line holds the words of two speakers, so four lines face five. The names in Latin
  // letters appear on both sides and must not turn the Chinese into English.
  const translation = ['Jennifer: 真的吗？', 'Christopher: 是的。', 'Jennifer: 又下雨了。', 'Christopher: 我没有伞。Jennifer: 用我的吧。']
  const { paragraphPairs } = parseImport(lines(...text), lines(...translation))
  // Checks only the first three pairs and leaves open how the line with two speakers is shared
  // out.
  expect(paragraphPairs.slice(0, 3)).toEqual(text.slice(0, 3).map((en, i) => ({ en, zh: translation[i] })))
})
