/*
 * Derives the inflected forms of English verbs, nouns and adjectives from a headword and, where
 * given, its transcription. Tables of irregular words are asked first, and spelling rules make the
 * rest. Stress and syllable count, taken from the transcription or estimated from the spelling,
 * decide whether a consonant is doubled and whether an adjective takes -er at all. Each form type
 * maps to a list, since a word may have several accepted forms; a type left out means that the
 * word has no such form.
 */
import { syllables } from './ipa.ts'

export const formTypes = ['third', 'ing', 'past', 'participle', 'plural', 'comparative', 'superlative'] as const
export type FormType = (typeof formTypes)[number]
export type Forms = Partial<Record<FormType, string[]>>

/** Verb, past, participle; other spellings or forms after a slash. */
const irregularVerbs = table(`
arise arose arisen;awake awoke awoken;be was/were been;bear bore borne/born;beat beat beaten;become became become;begin began begun
bend bent bent;bet bet bet;bid bid/bade bid/bidden;bind bound bound;bite bit bitten;bleed bled bled;blow blew blown;break broke broken
breed bred bred;bring brought brought;broadcast broadcast/broadcasted broadcast/broadcasted;build built built;burn burnt/burned burnt/burned
burst burst burst;buy bought bought;cast cast cast;catch caught caught;choose chose chosen;cling clung clung;come came come;cost cost cost
creep crept crept;cut cut cut;deal dealt dealt;dig dug dug;do did done;draw drew drawn;dream dreamt/dreamed dreamt/dreamed;drink drank drunk
drive drove driven;dwell dwelt/dwelled dwelt/dwelled;eat ate eaten;fall fell fallen;feed fed fed;feel felt felt;fight fought fought
find found found;flee fled fled;fling flung flung;fly flew flown;forbid forbade/forbad forbidden;forecast forecast/forecasted forecast/forecasted
forget forgot forgotten;forgive forgave forgiven;freeze froze frozen;get got got/gotten;give gave given;go went gone;grind ground ground
grow grew grown;hang hung/hanged hung/hanged;have had had;hear heard heard;hide hid hidden;hit hit hit;hold held held;hurt hurt hurt
input input/inputted input/inputted;keep kept kept;kneel knelt/kneeled knelt/kneeled;knit knitted/knit knitted/knit;know knew known;lay laid laid
lead led led;lean leant/leaned leant/leaned;leap leapt/leaped leapt/leaped;learn learnt/learned learnt/learned;leave left left;lend lent lent
let let let;lie lay/lied lain/lied;light lit/lighted lit/lighted;lose lost lost;make made made;mean meant meant;meet met met;mow mowed mown/mowed
pay paid paid;plead pleaded/pled pleaded/pled;prove proved proved/proven;put put put;quit quit/quitted quit/quitted;read read read
rid rid/ridded rid/ridded;ride rode ridden;ring rang rung;rise rose risen;run ran run;saw sawed sawn/sawed;say said said;see saw seen
seek sought sought;sell sold sold;send sent sent;set set set;sew sewed sewn/sewed;shake shook shaken;shed shed shed;shine shone/shined shone/shined
shoot shot shot;show showed shown/showed;shrink shrank/shrunk shrunk;shut shut shut;sing sang sung;sink sank/sunk sunk;sit sat sat;sleep slept slept
slide slid slid;smell smelt/smelled smelt/smelled;sow sowed sown/sowed;speak spoke spoken;speed sped/speeded sped/speeded
spell spelt/spelled spelt/spelled;spend spent spent;spill spilt/spilled spilt/spilled;spin spun spun;spit spat/spit spat/spit;split split split
spoil spoilt/spoiled spoilt/spoiled;spread spread spread;spring sprang/sprung sprung;stand stood stood;steal stole stolen;stick stuck stuck
sting stung stung;stride strode stridden;strike struck struck/stricken;string strung strung;strive strove/strived striven/strived
swear swore sworn;sweep swept swept;swell swelled swollen/swelled;swim swam swum;swing swung swung;take took taken;teach taught taught
tear tore torn;tell told told;think thought thought;throw threw thrown;thrust thrust thrust;tread trod trodden/trod;upset upset upset
wake woke/waked woken/waked;wear wore worn;weave wove/weaved woven/weaved;weep wept wept;win won won;wind wound wound
withdraw withdrew withdrawn;withhold withheld withheld;withstand withstood withstood;wring wrung wrung;write wrote written
can could -;may might -;will would -;shall should -;must - -;ought - -`)

/**
 * Singular, then plural. The first of several plurals is not preferred over the others: all are
 * accepted.
 */
const irregularPlurals = table(`
man men;woman women;child children;person people/persons;foot feet;tooth teeth;goose geese;mouse mice/mouses;ox oxen;leaf leaves;life lives;knife knives
wife wives;shelf shelves;half halves;wolf wolves;thief thieves;self selves;loaf loaves;calf calves;scarf scarves/scarfs;wharf wharves/wharfs
hoof hooves/hoofs;potato potatoes;tomato tomatoes;hero heroes;echo echoes;veto vetoes;torpedo torpedoes;mosquito mosquitoes/mosquitos
volcano volcanoes/volcanos;mango mangoes/mangos;cargo cargoes/cargos;buffalo buffaloes/buffalo;tornado tornadoes/tornados
analysis analyses;basis bases;crisis crises;thesis theses;hypothesis hypotheses;emphasis emphases;synthesis syntheses;axis axes;oasis oases
diagnosis diagnoses;parenthesis parentheses;phenomenon phenomena;criterion criteria;medium media/mediums;datum data;bacterium bacteria
curriculum curricula/curriculums;spectrum spectra/spectrums;symposium symposia/symposiums;memorandum memoranda/memorandums;stratum strata
formula formulas/formulae;antenna antennae/antennas;index indexes/indices;appendix appendices/appendixes;matrix matrices;vertex vertices
stimulus stimuli;nucleus nuclei;fungus fungi;alumnus alumni;cactus cacti/cactuses;focus focuses/foci;radius radii/radiuses;syllabus syllabuses/syllabi
terminus termini;genus genera;sheep sheep;deer deer;fish fish/fishes;series series;species species;means means;aircraft aircraft;spacecraft spacecraft
offspring offspring;salmon salmon;crossroads crossroads;headquarters headquarters;barracks barracks;quiz quizzes;bus buses/busses;gas gases/gasses
passer-by passers-by;dice dice;prey prey`)

/**
 * Word, comparative, superlative. Adjectives and adverbs share the rows, so “well” and “good” lead
 * to the same forms.
 */
const irregularDegrees = table(`
good better best;well better best;bad worse worst;badly worse worst;ill worse worst;far farther/further farthest/furthest;little less least
many more most;much more most;old older/elder oldest/eldest;late later/latter latest/last`)

/**
 * Longer prefixes stand before shorter ones that begin them: with “un” before “under”, understand
 * would be cut to “derstand”. At least two letters must follow, which is enough for “undo”.
 */
const prefixes = /^(?:fore|inter|mis|out|over|re|under|un|up|with|off)(?=..)/

/**
 * Must stay a function declaration: the tables above call it while the module loads, before a
 * constant down here would be set. A “-” becomes an empty list, so “can could -” gives could as
 * the past and no participle.
 */
function table(text: string): Map<string, string[][]> {
  const rows = text.trim().split(/[;\n]/)
  return new Map(
    rows.map(row => {
      const [word, ...forms] = row.split(' ')
      return [word!, forms.map(form => (form === '-' ? [] : form.split('/')))]
    }),
  )
}

/**
 * Estimates syllables by runs of vowel letters, without a final e: “make” counts a alone and gives
 * 1, “open” gives 2. Where nothing is left, as in “be”, the count is 1.
 */
const spelledVowelGroups = (word: string) => word.replace(/e$/, '').match(/[aeiouy]+/g)?.length ?? 1

/** Whether the last consonant is doubled before -ed, -ing, -er: stop, prefer, travel, but not open. */
function doubles(word: string, stressedEnd: boolean): boolean {
  // Only a single vowel before a single final consonant qualifies, so “keep” and “help” drop out,
  // as do words in w, x or y. The u of “qu” counts as a consonant, which lets “quit” through.
  if (!/(?:^|[^aeiou]|qu)[aeiouy][^aeiouwxy]$/.test(word)) return false
  // A final l is doubled without stress too: travel gives travelled, the British spelling.
  return stressedEnd || /(?:[^aeiou]|qu)[aeiou]l$/.test(word)
}

/** Whether the main stress is on the last syllable; without a transcription, whether there is only one. */
function stressedEnd(word: string, ipa?: string): boolean {
  if (!ipa) return spelledVowelGroups(word) === 1
  // What follows the stress mark is counted alone: in “prefer” that is just the last syllable, so
  // the r is doubled.
  return syllables('us', ipa) === 1 || syllables('us', ipa.slice(ipa.indexOf('ˈ'))) === 1
}

/**
 * The rule behind both plurals and the third person: box, boxes; city, cities; but day, days,
 * because a vowel stands before the y.
 */
const withS = (word: string) =>
  /(?:s|x|z|ch|sh)$/.test(word) ? `${word}es` : /[^aeiou]y$/.test(word) ? `${word.slice(0, -1)}ies` : `${word}s`

function withEnding(word: string, ending: 'ed' | 'ing' | 'er' | 'est', stressed: boolean): string {
  if (ending === 'ing') {
    // Comes before the rule for a silent e, which would leave the i: lie gives lying.
    if (/ie$/.test(word)) return `${word.slice(0, -2)}ying`
    // The e stays after e, o and y, as in seeing and dyeing. The length keeps “be” whole, for
    // being.
    if (/[^eoy]e$/.test(word) && word.length > 2) return `${word.slice(0, -1)}ing`
  } else {
    // The e of the word serves as the e of the ending: large and “er” give larger.
    if (/e$/.test(word)) return word + ending.slice(1)
    if (/[^aeiou]y$/.test(word)) return `${word.slice(0, -1)}i${ending}`
  }
  // Keeps the hard sound before a vowel: panic gives panicked and panicking.
  if (/ic$/.test(word) && ending !== 'er' && ending !== 'est') return `${word}k${ending}`
  return doubles(word, stressed) ? word + word.at(-1) + ending : word + ending
}

/**
 * The word's own row wins. Otherwise one prefix is taken off, the rest is looked up, and the
 * prefix is put before every form: undergo finds go and gives underwent, undergone. Undefined
 * means that the regular rules apply.
 */
const fromTable = (rows: Map<string, string[][]>, word: string): string[][] | undefined => {
  const own = rows.get(word)
  if (own) return own
  const prefix = prefixes.exec(word)?.[0]
  const base = prefix && rows.get(word.slice(prefix.length))
  return base ? base.map(forms => forms.map(form => prefix + form)) : undefined
}

export const isIrregularVerb = (word: string) => !!fromTable(irregularVerbs, word)

export function verbForms(word: string, ipa?: string): Forms {
  const stressed = stressedEnd(word, ipa)
  const regular = withEnding(word, 'ed', stressed)
  // The table decides the past and the participle only; the other two forms come from rules even
  // for irregular verbs.
  const [past, participle] = fromTable(irregularVerbs, word) ?? [[regular], [regular]]
  // An o after a consonant takes -es, so goes and undoes, but radios.
  const third = word === 'be' ? 'is' : word === 'have' ? 'has' : /(?:^|[^aeiou])o$/.test(word) ? `${word}es` : withS(word)
  // An empty participle marks a modal verb, which has no third person or -ing form either. For
  // “must” even the past is an empty list.
  if (!participle!.length) return { past: past! }
  return { third: [third], ing: [withEnding(word, 'ing', stressed)], past: past!, participle: participle! }
}

export const nounForms = (word: string): Forms => {
  if (uncounted.has(word)) return {}
  // The whole word is looked up before its last part, so that “woman” uses its own row.
  const irregular = irregularPlurals.get(word) ?? lastPart(word)
  return { plural: irregular?.[0] ?? [withS(word)] }
}

/** Nouns that are not counted. */
const uncounted = new Set(
  `advice attention baggage blame courage decay education electricity envy equipment evidence furniture happiness health homework humour
  information knowledge luggage patience peace pollution poverty progress research safety scenery traffic violence wealth worth`.split(
    /\s+/,
  ),
)

/** policeman, grandchild, bookshelf: the plural of the last part. */
function lastPart(word: string): string[][] | undefined {
  // The optional “wo” makes policewoman end in “woman”, which gives policewomen.
  const part = /(?:wo)?man$|child$|shelf$|wife$|tooth$|foot$/.exec(word)?.[0]
  // “human” only looks like a compound of man; it falls through to the regular plural.
  if (!part || part === word || /^(?:hu|ger|ro)man$/.test(word)) return
  return irregularPlurals.get(part)?.map(forms => forms.map(form => word.slice(0, -part.length) + form))
}

/** Short adjectives that are not compared, or only with “more”. */
const ungraded = new Set('main whole dead real right wrong own hurt worth spare blank'.split(' '))

/** Of two syllables, but compared with -er. */
const longGraded = new Set('clever narrow quiet'.split(' '))

/**
 * Guesses nothing for a word without a row. The word lists use it for adverbs, which would
 * otherwise get -er forms.
 */
export function irregularDegreeForms(word: string): Forms {
  const irregular = irregularDegrees.get(word)
  return irregular ? { comparative: irregular[0]!, superlative: irregular[1]! } : {}
}

/** Degrees with -er and -est: those of short words; longer ones take “more”. */
export function degreeForms(word: string, ipa?: string): Forms {
  if (irregularDegrees.has(word)) return irregularDegreeForms(word)
  if (ungraded.has(word)) return {}
  // The syllable count is the main test: one syllable passes, three or more never do.
  const count = ipa ? syllables('us', ipa) : spelledVowelGroups(word)
  // With two syllables, a consonant before y or le is needed, as in happy or simple, or a place in
  // the short list above. So “modern” gets no forms.
  if (count > 2 || (count === 2 && !/[^aeiou](?:y|le)$/.test(word) && !longGraded.has(word))) return {}
  // Only a word of one syllable counts as stressed at the end here: big gives bigger, while clever
  // gives cleverer with a single r.
  return { comparative: [withEnding(word, 'er', count === 1)], superlative: [withEnding(word, 'est', count === 1)] }
}

/** American English leaves the l of travel single. */
export const withSingleL = (form: string) => form.replace(/([aeiou])ll(ed|ing)$/, '$1l$2')
