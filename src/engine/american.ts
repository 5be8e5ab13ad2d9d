/** How words are written in Britain and in America, whole words each: “humour” is “humor”, and “humourous” is neither. */

type Spelling = [british: string, american: string]

const pairs = (text: string) => text.split(/[;\n]/).map(pair => pair.split(' ') as Spelling)

/** Words that differ in the middle, each with all endings. */
const families = (british: string, american: string, endings: string[], beginnings: string) =>
  beginnings.split(/\s/).flatMap(begin => endings.map((end): Spelling => [begin + british + end, begin + american + end]))

const ALWAYS_THE_SAME: Spelling[] = [
  ...families(
    'is',
    'iz',
    ['e', 'es', 'ed', 'er', 'ing', 'ation'],
    `acclimat actual agon alphabet antagon apolog appet author bapt brutal burglar canon capital categor central character circular civil colon
commercial compartmental computer conceptual critic crystall custom decarbon decentral decriminal democrat demoral deodor desensit destabil digit
digital disorgan dramat econom emphas empath energ epitom equal eulog factor familiar fantas fertil final formal fossil fratern galvan general
glamor global harmon homogen hospital human hypnot hypothes ideal idol immobil immortal immun individual industrial initial institutional internal
ion italic item jeopard legal legitim liberal local magnet marginal material maxim mechan memor mesmer metabol minim mobil modern moistur monet
monopol motor national natural neutral normal notar optim organ ostrac overemphas oxid pasteur patron penal personal philosoph plagiar polar politic
polymer popular pressur priorit privat propagand proselyt public pulver rational real recogn reorgan revital revolution romantic sanit satir scandal
scrutin secular sensit sentimental social special stabil standard steril stigmat styl subsid summar symbol sympath synchron synthes systemat tantal
tender terror theor traumat trivial tyrann unauthor union unrecogn urban util vandal vapor victim visual vocal western`,
  ),
  ...families('ys', 'yz', ['e', 'es', 'ed', 'er', 'ing'], 'anal catal paral psychoanal'),
  ...families(
    'our',
    'or',
    ['', 's', 'ed', 'ing'],
    `arb ard arm behavi belab cand clam col demean discol disfav dishon enam endeav fav ferv flav harb hon hum lab misbehavi misdemean neighb od parl
ranc rig rum sav savi splend succ tum val vap vig watercol`,
  ),
  ...families(
    're',
    'er',
    ['', 's'],
    'amphitheat calib cent centimet epicent fib kilomet lacklust lit lust meag met micromet millilit millimet sab scept sepulch somb spect theat',
  ),
  ...families(
    'l',
    '',
    ['ed', 'er', 'ing'],
    `cancel channel chisel counsel dial dishevel fuel gruel jewel label level marvel model panel pencil quarrel refuel revel shrivel signal tassel
teetotal towel travel tunnel unequal unlabel unrival`,
  ),
  ...pairs(`acknowledgement acknowledgment;aeon eon;aeroplane airplane;ageing aging;aluminium aluminum;anaemia anemia;anaemic anemic
anaesthesia anesthesia;anaesthesiologist anesthesiologist;anaesthetic anesthetic;anaesthetist anesthetist;analogue analog;appal appall
archaeological archeological;archaeologist archeologist;archaeology archeology;armoury armory;artefact artifact;axe ax;behavioural behavioral
catalogue catalog;centred centered;centrepiece centerpiece;chilli chili;colourful colorful;colourless colorless;cosy cozy;counsellor counselor
defence defense;dialogue dialog;diarrhoea diarrhea;disc disk;discolouration discoloration;dishonourable dishonorable;dishonourably dishonorably
distil distill;encyclopaedia encyclopedia;enquire inquire;enquiry inquiry;enrol enroll;enrolment enrollment;enthral enthrall;faecal fecal
faeces feces;favourable favorable;favourably favorably;favourite favorite;favouritism favoritism;fillet filet;fulfil fulfill
fulfilment fulfillment;gonorrhoea gonorrhea;grey gray;gynaecological gynecological;gynaecologist gynecologist;gynaecology gynecology
haemoglobin hemoglobin;haemophilia hemophilia;haemophiliac hemophiliac;haemorrhage hemorrhage;haemorrhoid hemorrhoid;honourable honorable
honourably honorably;instalment installment;instil instill;jewellery jewelry;judgement judgment;labourer laborer;leukaemia leukemia
libellous libelous;manoeuvre maneuver;marvellous marvelous;medallist medalist;monologue monolog;mould mold;moustache mustache;mum mom
neighbourhood neighborhood;neighbourliness neighborliness;neighbourly neighborly;oesophagus esophagus;oestrogen estrogen;offence offense
omelette omelet;organisational organizational;orthopaedics orthopedics;paediatrician pediatrician;paediatrics pediatrics
palaeontologist paleontologist;palaeontology paleontology;panellist panelist;plough plow;pretence pretense;prologue prolog;pyjamas pajamas
savoury savory;sceptical skeptical;self-defence self-defense;skilful skillful;skilfully skillfully;sulphur sulfur;towards toward
tranquillity tranquility;unfavourable unfavorable;unsavoury unsavory;whisky whiskey;wilful willful;wilfully willfully;woollen woolen;yoghurt yogurt`),
]

/** Here the American word is another one as well. */
const ALSO_OTHERS = pairs('cheque check;draught draft;licence license;practise practice;programme program;storey story;tyre tire')

export const SPELLINGS = [...ALWAYS_THE_SAME, ...ALSO_OTHERS]

const american = new Map(ALWAYS_THE_SAME)
const ambiguous = new Map(ALSO_OTHERS)
const inAmerican = (text: string) =>
  text.replace(/([a-z]+?)(s?)\b/g, (word, singular, plural) => american.get(word) ?? (american.get(singular) ?? singular) + plural)

/** Whether a text is written as another one, be it British or American. Both are in small letters. */
export const isWrittenAs = (text: string, known: string): boolean =>
  text === known ||
  inAmerican(text) === inAmerican(known) ||
  inAmerican(text) === inAmerican(known.replace(/[a-z]+/g, word => ambiguous.get(word) ?? word))
