/** A PDF whose pages hold `lines` of Latin text, each with its distance from the left and from below, or codes of a Chinese font (`<C4E3>`). */
export function pdfFile(name: string, pages: (readonly [text: string, x: number, y: number, size?: number])[][]): File {
  // Its order is the numbering: `pdfOf` gives the object at index i the number i + 1. Five objects
  // stand before the pages, so page i is object 6 + 2i and its text 7 + 2i. Another object put in
  // front would shift all these references.
  const objects = [
    '<</Type/Catalog/Pages 2 0 R>>',
    `<</Type/Pages/Count ${pages.length}/Kids[${pages.map((_, i) => `${6 + i * 2} 0 R`).join(' ')}]>>`,
    '<</Type/Font/Subtype/Type1/BaseFont/Helvetica/Encoding/WinAnsiEncoding>>',
    '<</Type/Font/Subtype/Type0/BaseFont/STSong-Light/Encoding/GBK-EUC-H/DescendantFonts[5 0 R]>>',
    '<</Type/Font/Subtype/CIDFontType0/BaseFont/STSong-Light/CIDSystemInfo<</Registry(Adobe)/Ordering(GB1)/Supplement 2>>/DW 1000/FontDescriptor<</Type/FontDescriptor/FontName/STSong-Light/Flags 4/FontBBox[0 0 1000 1000]/ItalicAngle 0/Ascent 880/Descent -120/CapHeight 880/StemV 80>>>>',
  ]
  for (const [i, lines] of pages.entries()) {
    const drawn = lines.map(([text, x, y, size = 12]) => {
      // Text that begins with `<` goes out unchanged as a hex string. Other text stands in
      // parentheses, so parentheses and backslashes within it need a backslash.
      const isChinese = text.startsWith('<')
      return `BT /${isChinese ? 'F2' : 'F1'} ${size} Tf ${x} ${y} Td ${isChinese ? text : `(${text.replace(/[()\\]/g, '\\$&')})`} Tj ET`
    })
    const content = drawn.join('\n')
    // Page first, then its text, as the numbers above expect: the second page is object 8 and its
    // text object 9.
    objects.push(
      `<</Type/Page/Parent 2 0 R/MediaBox[0 0 595 842]/Contents ${7 + i * 2} 0 R/Resources<</Font<</F1 3 0 R/F2 4 0 R>>>>>>`,
      `<</Length ${content.length}>>stream\n${content}\nendstream`,
    )
  }
  return pdfOf(name, objects)
}

/** A PDF whose pages are pictures, as a scanner makes it: each is a JPEG, or one black sheet in the coding of fax machines. */
export function scannedPdf(name: string, pages: (Uint8Array | 'black')[]): File {
  // Three objects for each page, after the two at the front: page, drawing and picture. The second
  // page has 6, 7 and 8.
  const kids = pages.map((_, i) => `${3 + i * 3} 0 R`).join(' ')
  const objects = ['<</Type/Catalog/Pages 2 0 R>>', `<</Type/Pages/Count ${pages.length}/Kids[${kids}]>>`]
  for (const [i, page] of pages.entries()) {
    const isFax = page === 'black'
    // Two digits for each byte, so 10 becomes `0a`; without the padding, the digits behind it
    // would shift.
    const data = isFax ? 'FF001001' : [...page].map(byte => byte.toString(16).padStart(2, '0')).join('')
    const coding = isFax
      ? '/Width 8/Height 8/ColorSpace/DeviceGray/BitsPerComponent 1/Filter[/ASCIIHexDecode/CCITTFaxDecode]/DecodeParms[null<</K -1/Columns 8/Rows 8/BlackIs1 true>>]'
      : '/Width 400/Height 200/ColorSpace/DeviceRGB/BitsPerComponent 8/Filter[/ASCIIHexDecode/DCTDecode]'
    // A picture fills a unit square, which this matrix stretches over the whole page of 595 by
    // 842.
    const content = 'q 595 0 0 842 0 0 cm /I Do Q'
    // The length of the picture counts one more than its digits, for the `>` that ends them.
    objects.push(
      `<</Type/Page/Parent 2 0 R/MediaBox[0 0 595 842]/Contents ${4 + i * 3} 0 R/Resources<</XObject<</I ${5 + i * 3} 0 R>>>>>>`,
      `<</Length ${content.length}>>stream\n${content}\nendstream`,
      `<</Type/XObject/Subtype/Image${coding}/Length ${data.length + 1}>>stream\n${data}>\nendstream`,
    )
  }
  return pdfOf(name, objects)
}

function pdfOf(name: string, objects: readonly string[]): File {
  let file = '%PDF-1.4\n'
  // Each place is taken before its object is added: the first is 9, the length of the header.
  // Characters are counted, which are bytes as long as everything is ASCII.
  const places = objects.map((object, i) => {
    const at = file.length
    file += `${i + 1} 0 obj${object}endobj\n`
    return at
  })
  // The format wants 20 bytes for each entry, so the space before the line break has to stay.
  const table = places.map(at => `${String(at).padStart(10, '0')} 00000 n \n`).join('')
  // The entry for object 0 makes the table one longer than the objects. `file` does not hold the
  // table yet, so its length is where the table begins.
  const end = `xref\n0 ${objects.length + 1}\n0000000000 65535 f \n${table}trailer<</Size ${objects.length + 1}/Root 1 0 R>>\nstartxref\n${file.length}\n%%EOF`
  return new File([file + end], name, { type: 'application/pdf' })
}
