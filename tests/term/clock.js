// Puts the clock of a page, a process or a thread ahead by `aheadMs`: every `Date` tells the time of the term.
globalThis.aheadMs ??= 0
const { now } = Date
Date.now = () => now() + globalThis.aheadMs
globalThis.Date = new Proxy(Date, {
  construct: (target, words, self) => Reflect.construct(target, words.length > 0 ? words : [Date.now()], self === Date ? target : self),
})
