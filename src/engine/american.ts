/** How words are written in Britain and in America, whole words each: “humour” is “humor”, and “humourous” is neither. */

type Spelling = [british: string, american: string]

/** Two spellings, then endings that both have as well. */
const pairs = (text: string) =>
  text.split(/[;\n]/).flatMap(row => {
    // A row is split at each single space: British, American, then the endings. A row that began
    // with a space would have an empty British word, and all its other parts would move by one.
    // Semicolon and line break both end a row, so the last entry of a line needs no semicolon.
    const [british = '', american = '', ...endings] = row.split(' ')
    // The empty ending makes the bare pair: “fulfil fulfill ment” gives fulfil and fulfill, then
    // fulfilment and fulfillment. Where a row has only a stem, as “anaemi anemi a c”, the stem
    // gets a pair of its own beside anaemia and anaemic.
    return ['', ...endings].map((end): Spelling => [british + end, american + end])
  })

/** Words that differ in the middle, each with all endings. */
const families = (british: string, american: string, endings: string[], beginnings: string) =>
  beginnings.split(/\s/).flatMap(begin => endings.map((end): Spelling => [begin + british + end, begin + american + end]))

/**
 * Here the British spelling can be replaced wherever it stands, so both texts of a comparison are
 * turned with these pairs. In `families` every beginning meets every ending: “organ” with “is”,
 * “iz” and “ation” gives organisation and organization. The beginnings are split at each single
 * space or line break, so a doubled one would make an empty beginning, and “our” itself would
 * become “or”. A pair like “axes axes” guards a word from the plural rule in `inAmerican`, which
 * would make “axs” of it, from “axe” and “ax”.
 */
const ALWAYS_THE_SAME: Spelling[] = [
  ...families(
    'is',
    'iz',
    ['e', 'ed', 'er', 'ing', 'ingly', 'able', 'ably', 'ation'],
    `acclimat actual agon alphabet antagon apolog appet author bapt brutal burglar canon capital catech categor central character circular civil
colon commercial compartmental computer conceptual critic crystall custom decarbon decentral decriminal democrat demoral deodor desensit
destabil digit digital disorgan dramat econom empath emphas energ epitom equal eulog factor familiar fantas fertil final formal fossil fratern
galvan general glamor global harmon homogen hospital human hypnot hypothes ideal idol immobil immortal immun individual industrial initial
institutional internal ion italic item jeopard legal legitim liberal lion local magnet marginal material maxim mechan memor mesmer metabol minim
mobil modern moistur monet monopol motor national natural neutral normal notar optim organ ostrac overemphas oxid parenthes pasteur patron penal
personal philosoph photosynthes plagiar polar politic polymer popular pressur priorit privat propagand proselyt public pulver rational real
recogn reorgan revital revolution romantic sanit satir scandal scrutin secular sensit sentimental social special stabil standard steril stigmat
styl subsid summar symbol sympath synchron synthes systemat tantal tender terror theor traumat trivial tyrann unauthor union unrecogn urban util
vandal vapor victim visual vocal western`,
  ),
  ...families('ys', 'yz', ['e', 'ed', 'er', 'ing', 'able'], 'anal catal paral psychoanal'),
  ...families(
    'our',
    'or',
    ['', 'ed', 'er', 'ing', 'able', 'ably', 'ful', 'less'],
    `arb ard arm behavi belab cand clam clang col demean discol disfav dishon enam endeav fav ferv flav glam harb hon hum lab misbehavi misdemean
neighb od parl ranc rig rum sav savi splend succ tricol tum unfav val vap vig watercol`,
  ),
  ...families(
    're',
    'er',
    [''],
    `amphitheat calib cent centimet epicent fib kilomet lacklust lit lust meag met micromet millilit millimet mit och reconnoit sab scept sepulch
somb spect theat`,
  ),
  ...families(
    'l',
    '',
    ['ed', 'er', 'ing', 'ist', 'or', 'ous', 'ously'],
    `apparel barrel bevel bushel cancel carol channel chisel council counsel devil dial dishevel dowel drivel duel enamel equal flannel fuel funnel
gravel grovel gruel imperil initial jewel kennel label level libel marshal marvel medal metal model panel parcel pedal pencil pommel
pummel quarrel ravel refuel remodel revel rival shovel shrivel signal snivel snorkel spiral squirrel stencil swivel tassel teetotal tinsel total
towel trammel travel trial trowel tunnel unequal unlabel unravel unrival weasel yodel`,
  ),
  ...pairs(`abridgement abridgment;acknowledgement acknowledgment;aeon eon;aeroplane airplane;aesthetic esthetic ally;ageing aging;aluminium aluminum
anaemi anemi a c;anaesthesi anesthesi a ologist;anaesthet anesthet ic ist;anaesthetise anesthetize d;anaesthetize anesthetize d;analogue analog
appal appall;archaeolog archeolog ical ist y;armoury armory;artefact artifact;axe ax;axes axes;behavioural behavioral;caesarean cesarean
callisthenics calisthenics;catalogue catalog;centred centered;centrepiece centerpiece;centring centering;chequebook checkbook;chilli chili
cognisan cognizan ce t;cosier cozier;cosiest coziest;cosily cozily;cosiness coziness;cosy cozy;defence defense less;dialogue dialog
diarrhoea diarrhea;disc disk;discolouration discoloration;distil distill;draughtsman draftsman;draughty drafty;encyclopaedia encyclopedia
enquire inquire d r;enquiring inquiring;enquiry inquiry;enrol enroll ment;enthral enthrall;epilogue epilog;faecal fecal;faeces feces
favourit favorit e ism;fibreglass fiberglass;fillet filet;foetal fetal;foetus fetus;fulfil fulfill ment;gonorrhoea gonorrhea;gramme gram
grey gray ed er est ing ish ness;gynaecolog gynecolog ical ist y;haemoglobin hemoglobin;haemophilia hemophilia c;haemorrhage hemorrhage d
haemorrhaging hemorrhaging;haemorrhoid hemorrhoid;homoeopath homeopath ic y;instalment installment;instil instill;jewellery jewelry
judgement judgment al;kilogramme kilogram;leukaemia leukemia;licence license;likeable likable;manoeuvrab maneuverab le ility;manoeuvre maneuver
manoeuvred maneuvered;manoeuvring maneuvering;maths math;mediaeval medieval;milligramme milligram;mollusc mollusk;monologue monolog
mould mold ed er ing y;moult molt ed ing;moustache mustache d;mum mom;neighbour neighbor hood liness ly;oedema edema;oesophagus esophagus
oestrogen estrogen;offence offense;omelette omelet;organisational organizational;orthopaedic orthopedic;paediatric pediatric ian
palaeontolog paleontolog ist y;phoney phony;plough plow ed ing man share;practised practiced;practising practicing;pretence pretense
programme program;prologue prolog;pyjamas pajamas;savoury savory;sceptic skeptic al ally ism;self-defence self-defense;sizeable sizable
skilful skillful ly;smoulder smolder ed ing;snowplough snowplow;sombrely somberly;sulphur sulfur ic;towards toward;tranquillise tranquilize d r
tranquillity tranquility;tranquillize tranquilize d r;travelogue travelog;unsavoury unsavory;whisky whiskey;wilful willful ly;woollen woolen
worshipped worshiped;worshipper worshiper;worshipping worshiping;yoghurt yogurt`),
]

/** Here the American word is another one as well. */
const ALSO_OTHERS = pairs('cheque check;draught draft;kerb curb;practise practice;storey story;storeys stories;tyre tire')

/**
 * British first in each pair, for whoever needs the list itself. It isn't a list of real words
 * only: `families` also makes forms such as “armourably”, `pairs` adds bare stems, and in “axes
 * axes” both sides are the same.
 */
export const SPELLINGS = [...ALWAYS_THE_SAME, ...ALSO_OTHERS]

/**
 * The map for both texts of a comparison. `inAmerican` looks for the whole word first and only
 * then without its last “s”: “humours” isn't here, but “humour” is, so it becomes “humor” and gets
 * its “s” back. “practised” is turned, while “practise” stays, since its pair is only in the wider
 * map.
 */
const always = new Map(ALWAYS_THE_SAME)
/**
 * Used for the known text alone, never for the one compared with it. So “check” is found to be
 * written as a known “cheque”, but “cheque” isn't written as a known “check”, which may be quite
 * another word. “storeys” needs its own pair because “storey” with an “s” put back would give
 * “storys”.
 */
const american = new Map(SPELLINGS)
/** A plural or “he travels” is written as its word is. */
const inAmerican = (text: string, known = always) =>
  text.replace(/([a-z]+?)(s?)\b/g, (word, singular, plural) => known.get(word) ?? (known.get(singular) ?? singular) + plural)

/** Whether a text is written as another one, be it British or American. Both are in small letters. */
export const isWrittenAs = (text: string, known: string): boolean =>
  text === known || [inAmerican(known), inAmerican(known, american)].includes(inAmerican(text))
