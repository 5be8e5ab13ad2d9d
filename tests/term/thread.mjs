// Runs the file of a thread with the time of the term.
import './clock.js'

const [, , file, ahead] = process.argv
globalThis.aheadMs = Number(ahead)
const clocks = new BroadcastChannel('clock')
clocks.onmessage = ({ data }) => {
  globalThis.aheadMs = data
}
clocks.unref()
await import(file)
