/** The forms of words that follow no rule, and the way back from any form to its word. */

/** Verb, past, participle; other spellings or forms after a slash. */
export const irregularVerbs = table(`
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
shave shaved shaved/shaven;slay slew slain;forsake forsook forsaken;slit slit slit;sling slung slung;stink stank stunk;partake partook partaken
understand understood understood;beset beset beset;behold beheld beheld;shear sheared shorn/sheared;wed wedded/wed wedded/wed;relay relayed relayed;bust busted/bust busted/bust
wet wetted/wet wetted/wet;babysit babysat babysat
can could -;may might -;will would -;shall should -;must - -;ought - -`)

/**
 * Singular, then its plurals, the alternatives after a slash. A row whose plural equals the
 * singular, as for sheep, adds nothing to the way back, but still tells that the plural has no
 * form of its own.
 */
export const irregularPlurals = table(`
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
passer-by passers-by;passerby passersby;penny pennies/pence;horsepower horsepower;larva larvae;cattle cattle;shrimp shrimps/shrimp;squid squid/squids
trout trout;embargo embargoes;motto mottoes/mottos;dwarf dwarfs/dwarves;elf elves;police police;livestock livestock;poultry poultry;tuna tuna
antelope antelope/antelopes;millennium millennia/millenniums;metamorphosis metamorphoses;crisis crises;synopsis synopses;neurosis neuroses
consortium consortia/consortiums;referendum referendums/referenda;honorarium honorariums;plateau plateaus/plateaux;domino dominoes
innuendo innuendoes;halo haloes/halos;flamingo flamingos/flamingoes;nebula nebulae;antithesis antitheses;cod cod;squash squashes/squash
counsel counsel;kin kin;corps corps;percent percent;chassis chassis;bison bison;swine swine;dice dice;prey prey`)

/**
 * Positive, comparative, superlative. One form may belong to several rows: “better” leads back to
 * both “good” and “well”, in the order of the rows.
 */
export const irregularDegrees = table(`
good better best;well better best;bad worse worst;badly worse worst;ill worse worst;far farther/further farthest/furthest;little less least
many more most;much more most;old older/elder oldest/eldest;late later/latter latest/last`)

/** A verb with one of these has its own forms: understand, overcome. */
export const prefixes = /^(?:fore|inter|mis|out|over|re|under|un|up|with|off)(?=..)/

/**
 * Turns the text of a table into a map from each word to its columns of forms, where a column is a
 * list of alternatives: `be was/were been` becomes `be` with [[was, were], [been]]. The tables
 * above call it before this line runs, which works because a function declaration is hoisted; an
 * arrow function in a constant would throw there.
 */
function table(text: string): Map<string, string[][]> {
  const rows = text.trim().split(/[;\n]/)
  // A word that has two rows in one table keeps only the later one, so all its forms have to stand
  // in a single row.
  return new Map(
    rows.map(row => {
      // Exactly one space separates columns: a second one would add an empty form and shift those
      // after it.
      const [word, ...forms] = row.split(' ')
      // A dash becomes an empty list, not a missing column, so the position still tells which form
      // it is: `can could -` gives [[could], []].
      return [word, forms.map(form => (form === '-' ? [] : form.split('/')))]
    }),
  )
}

// From a form back to its word

/** Forms that follow no table above and are too short for the rules below. */
const others = table(`
be am/are/is/being;have has/having;do doing;go going;die died/dying;lie lying;tie tied/tying;use used/using;owe owed/owing`)

/**
 * From a form to the words it may belong to, filled once when the module loads. Keys are lower
 * case with a straight apostrophe, so a word has to be normalized before it is looked up.
 */
const lemmas = new Map<string, string[]>()
// The rows are strung together as a list, not merged into one map, since “be” and “have” stand in
// two tables: merged, the later row would replace the first and “was” would lose its way back.
for (const [word, forms] of [irregularVerbs, irregularPlurals, irregularDegrees, others].flatMap(rows => [...rows])) {
  // Adds to what is there, because tables share forms: “worse” comes from bad, badly and ill. A
  // form equal to its word is skipped, so “read” gets no entry. Where past and participle agree,
  // the word is entered twice, as “lay” for “laid”; `exampleLookupVariants` drops the repetition.
  for (const form of forms.flat()) if (form !== word) lemmas.set(form, [...(lemmas.get(form) ?? []), word])
}

/** What goes before such a part keeps its own spelling: understood, policemen. */
const COMPOUND = /^(.{2,}?)(men|women|children|feet|teeth|shelves|wives)$/

/**
 * Looks the whole word up first and, only if that finds nothing, the part after a prefix or the
 * first half of a compound, which is then put back before each result. Gives an empty list when
 * neither is known.
 */
function irregularLemmas(word: string): string[] {
  // A compound is tried only when no prefix matches. With neither, the empty string makes the
  // second lookup repeat the first, which has already failed.
  const prefix = prefixes.exec(word)?.[0] ?? COMPOUND.exec(word)?.[1] ?? ''
  // “overcame” isn't in the tables: “over” is cut off, “came” leads to “come”, and the result is
  // “overcome”. In the same way “policemen” is split into “police” and “men” and becomes
  // “policeman”.
  return lemmas.get(word) ?? lemmas.get(word.slice(prefix.length))?.map(lemma => prefix + lemma) ?? []
}

/**
 * “studies” loses its ending, which leaves “stud”, and becomes “study”.
 */
const withY = (stem: string) => [`${stem}y`]
/** stopped, wanted, liked */
const withoutEnding = (stem: string) => [stem, ...(stem.at(-1) === stem.at(-2) ? [stem.slice(0, -1)] : []), `${stem}e`]

/** Regular endings, how long a word with each has to be, and what it may have been without. */
const ENDINGS: [ending: string, length: number, words: (stem: string) => string[]][] = [
  ['ies', 5, withY],
  ['ied', 5, withY],
  ['ing', 6, withoutEnding],
  ['ed', 5, withoutEnding],
  ['es', 4, stem => [stem, `${stem}e`]],
  ['s', 4, stem => [stem]],
]

/** That of a person or thing, not a shortened “is” or “has”. */
const POSSESSIVE = /^(?!(?:it|s?he|that|there|here|let|how|wh[a-z]+)'s$)(.+)'s$/

/** A word from a text as dictionaries have it. */
export const normalizeExampleWord = (value: unknown): string =>
  String(value ?? '')
    .normalize('NFC')
    .trim()
    .toLocaleLowerCase('en-US')
    .replaceAll('’', "'")

/** The words that a word from a text may stand for, itself first; a dictionary tells which of them there are. */
export function exampleLookupVariants(value: unknown): string[] {
  // Composed accents, lower case and straight apostrophes are what the tables and patterns below
  // expect. Null and undefined become the empty string.
  const word = normalizeExampleWord(value)
  // “naïve”
  const plain = word.normalize('NFD').replace(/\p{M}/gu, '')
  // The order is that of the result: the word as written, without accents, its irregular origins,
  // then the owner in a possessive. Repetitions and the empty string of a word that is no
  // possessive stay in until the end.
  const variants = [word, plain, ...irregularLemmas(word), POSSESSIVE.exec(word)?.[1] ?? '']
  // Regular endings are cut only from a word of plain letters; otherwise “teacher's” would lose
  // its s and leave “teacher'”. The form without accents is used, so “résumés” gives “resume”, but
  // not “résumé”.
  if (/^[a-z]+$/.test(plain)) {
    // No ending stops the search, as several may fit: “studies” gives “study” by the first,
    // “studi” and “studie” by “es”, and “studie” again by “s”.
    for (const [ending, length, words] of ENDINGS) {
      // The least length keeps short words whole: “bring” has 5 letters, under the 6 for “ing”,
      // and isn't cut to “br”. “stopped” has 7, leaves “stopp” and yields stopp, stop and stoppe.
      if (plain.length >= length && plain.endsWith(ending)) variants.push(...words(plain.slice(0, -ending.length)))
    }
  }
  // A set keeps the order of first insertion, so the word itself stays in front. Blank input ends
  // as an empty list.
  return [...new Set(variants)].filter(Boolean)
}
