import { isAppleDevice } from '../host.ts'

/** All words sound from one element: an iPhone lets only those begin by themselves that have been started within a tap. */
let player: HTMLAudioElement | undefined

export function voice(): HTMLAudioElement {
  player ??= new Audio()
  return player
}

/** Within a tap: what is said later, by the speech service or by the device, may begin by itself. */
export function allowSpeech() {
  const element = voice()
  element.play().catch(() => {})
  element.pause()
  if (isAppleDevice()) globalThis.speechSynthesis?.speak(new SpeechSynthesisUtterance(''))
}
