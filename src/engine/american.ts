/** How words are written in Britain and in America. */

const pairs = (text: string) => text.split(/[;\n]/).map(pair => pair.split(' ') as [british: string, american: string])

/** Pairs that follow no rule. */
export const OWN_WAYS = pairs(`grey gray;plough plow;pyjamas pajamas;jewellery jewelry;aluminium aluminum;sceptical skeptical;mould mold
cosy cozy;moustache mustache;aeroplane airplane;artefact artifact;manoeuvre maneuver;omelette omelet
whisky whiskey;towards toward;enquire inquire;enquiry inquiry
ageing aging;judgement judgment;acknowledgement acknowledgment;woollen woolen;sulphur sulfur;disc disk;axe ax;yoghurt yogurt`)

/** Here the American word is another one as well. */
export const ALSO_OTHERS = pairs('tyre tire;programme program;draught draft;practise practice;licence license')

const american = new Map([
  ...OWN_WAYS,
  ...pairs(`mum mom;fulfil fulfill;fulfilment fulfillment;skilful skillful;wilful willful;enrol enroll;enrolment enrollment
distil distill;instil instill;instalment installment;encyclopaedia encyclopedia;defence defense;offence offense;pretence pretense`),
])
const ambiguous = new Map([...ALSO_OTHERS, ...pairs('cheque check;storey story')])

/** What ends with “-ise” everywhere: noise, advise, sunrise. */
const ALWAYS_S =
  '[a-z]*(?:[aouvw]|advert|chast|(?:circum|con|er|ex|in|pre)c|expert|franch|merchand|parad|pr|pract|treat)|(?:a|high|moon|sun|up)?r|(?:de|(?:un)?(?:com)?pro|pre|sur)?m|an|desp|val'
const RULES: [british: RegExp, american: string][] = [
  [new RegExp(`^(?!(?:${ALWAYS_S})is(?:e|ing|ation))([a-z]{2,})is(?=e[dr]?$|ing$|ation)`), '$1iz'],
  [/(ana|cata|para)lys(?=e[dr]?$|ing$)/, '$1lyz'],
  [
    /(ar[bdm]|behavi|cand|clam|col|demean|endeav|fav|ferv|flav|harb|hon|hum|lab|neighb|od|parl|ranc|rig|rum|savi?|splend|succ|tum|val|vap|vig)our/,
    '$1or',
  ],
  [/(calib|cent|fib|lit|lust|meag|met|sab|scept|somb|spect|theat)re(?=s?$|piece)/, '$1er'],
  [/(ana|cata|dia|epi|mono|pro)logue/, '$1log'],
  [/^(cancel|channel|counsel|dial|fuel|gruel|jewel|label|level|marvel|model|quarrel|signal|tranquil|travel|tunnel)l(?=[eio])/, '$1'],
  [/^archae/, 'arche'],
]

const inAmerican = (text: string) =>
  text.replace(/[a-z]+/g, word => american.get(word) ?? RULES.reduce((known, [british, instead]) => known.replace(british, instead), word))

/** Whether a text is written as another one, be it British or American. Both are in small letters. */
export const isWrittenAs = (text: string, known: string): boolean =>
  text === known ||
  inAmerican(text) === inAmerican(known) ||
  inAmerican(text) === inAmerican(known.replace(/[a-z]+/g, word => ambiguous.get(word) ?? word))
