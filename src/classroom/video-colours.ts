/**
 * Browsers film a canvas in a wider range of colours than videos usually have, and note that beside the picture. Media services and many players
 * drop the note: light colours turn white. So pictures get the usual range here, by the standard that is taken for granted where they are seen.
 * The numbers say how much red and blue count for the brightness.
 */
const STANDARDS = {
  /** In calls. */
  smpte170m: [0.299, 0.114],
  /** In large films. */
  bt709: [0.2126, 0.0722],
} as const
type Standard = keyof typeof STANDARDS

/** What red, green and blue add to each plane of a picture, in parts of 65,536. Brightness has 219 steps, the two colours have 224. */
function weightsOf(standard: Standard) {
  const [red, blue] = STANDARDS[standard]
  const green = 1 - red - blue
  const steps = (most: number, ...shares: [number, number, number]) => shares.map(share => Math.round((share * most * 65_536) / 255))
  return [
    steps(219, red, green, blue),
    steps(112 / (1 - blue), -red, -green, 1 - blue),
    steps(112 / (1 - red), 1 - red, -green, -blue),
  ] as [number, number, number][]
}

/** The same picture in the colours of videos. Its sides are even. This takes some milliseconds: workers do it, and no pen has to wait. */
export async function inVideoColours(picture: VideoFrame, standard: Standard): Promise<VideoFrame> {
  const { format, timestamp, codedWidth, codedHeight } = picture
  // One that only the graphics card holds can't be read.
  if (!format) return picture
  const size = codedWidth * codedHeight
  const pixels = new Uint32Array(size)
  await picture.copyTo(pixels)
  picture.close()
  // A pixel's first byte is red or blue.
  const weights = weightsOf(standard).map(one => (format.startsWith('B') ? one.reverse() : one))
  const [[y1, y2, y3], [u1, u2, u3], [v1, v2, v3]] = weights as [
    [number, number, number],
    [number, number, number],
    [number, number, number],
  ]

  const data = new Uint8Array(size * 1.5)
  for (let i = 0; i < size; i++) {
    const pixel = pixels[i]!
    data[i] = ((pixel & 255) * y1 + ((pixel >> 8) & 255) * y2 + ((pixel >> 16) & 255) * y3 + 16.5 * 65_536) >> 16
  }
  // Four pixels share their colour.
  let at = size
  for (let row = 0; row < size; row += 2 * codedWidth) {
    for (let i = row; i < row + codedWidth; i += 2) {
      const [a, b, c, d] = [pixels[i]!, pixels[i + 1]!, pixels[i + codedWidth]!, pixels[i + codedWidth + 1]!]
      const outer = (a & 0xff00ff) + (b & 0xff00ff) + (c & 0xff00ff) + (d & 0xff00ff)
      const [first, third] = [outer & 0xffff, outer >> 16]
      const second = ((a >> 8) & 255) + ((b >> 8) & 255) + ((c >> 8) & 255) + ((d >> 8) & 255)
      data[at] = (first * u1 + second * u2 + third * u3 + 128.5 * 262_144) >> 18
      data[at + size / 4] = (first * v1 + second * v2 + third * v3 + 128.5 * 262_144) >> 18
      at += 1
    }
  }
  const colorSpace: VideoColorSpaceInit = { primaries: standard, transfer: standard, matrix: standard, fullRange: false }
  return new VideoFrame(data, { format: 'I420', codedWidth, codedHeight, timestamp, colorSpace })
}
