import type { Call, Reply } from '../http.ts'

// 48 kHz, 32 kbit/s, one channel: a frame has 96 bytes and lasts 24 ms.
const HEADER = [0xff, 0xfb, 0x14, 0xc0]
const FRAME_BYTES = 96
const FRAMES = 20

const bits = (value: number, length: number) => value.toString(2).padStart(length, '0')

/** Ten pairs of silent lines of the spectrum, then one line that sounds. */
const SPECTRUM = `${'1'.repeat(10)}010`
const LOUDNESS = 200

function frame(): Buffer {
  const granule = `${bits(SPECTRUM.length, 12)}${bits(11, 9)}${bits(LOUDNESS, 8)}00000${bits(1, 5).repeat(3)}${bits(0, 10)}`
  const data = `${bits(0, 18)}${granule.repeat(2)}${SPECTRUM.repeat(2)}`.padEnd((FRAME_BYTES - HEADER.length) * 8, '0')
  return Buffer.from([...HEADER, ...data.match(/.{8}/g)!.map(byte => Number.parseInt(byte, 2))])
}

/** Stands in for a speech service, below `/speech`: whatever it is to say, it sounds a short tone. */
export function speech(call: Call): Reply {
  if (call.method !== 'POST') return { status: 405, headers: { Allow: 'POST' } }
  return { status: 200, headers: { 'Content-Type': 'audio/mpeg' }, body: Buffer.concat(Array.from({ length: FRAMES }, frame)) }
}
