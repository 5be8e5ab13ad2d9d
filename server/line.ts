import type { WebSocket } from 'ws'

/** Ends a line that has broken: the other end answers no more. `beat` runs with every question. */
export function watchLine(socket: WebSocket, everyMs: number, beat?: () => void) {
  let answers = true
  const timer = setInterval(() => {
    if (!answers) return socket.terminate()
    answers = false
    socket.ping()
    beat?.()
  }, everyMs)
  socket.on('pong', () => {
    answers = true
  })
  socket.on('close', () => clearInterval(timer))
}
