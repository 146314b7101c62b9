// The words that notices use for FL's keys.
const KEY_WORDS = new Map(
  Object.entries({
    tempo: 'the tempo',
    arrs: 'the arrangements',
    mainvol: 'the main volume',
    title: "the project's title",
    swing: 'the swing',
    author: "the project's author",
    mainpitch: 'the main pitch',
    genre: "the project's genre",
    timesig: 'the time signature',
    url: "the project's URL",
    mxcount: "the mixer's tracks",
    comments: "the project's comments",
    play: 'play',
    ppq: "the project's PPQ",
    playpos: 'the playhead',
    groups: "the channel rack's groups",
    playgo: 'the playhead',
    panlaw: "the project's pan law",
    loopmode: 'the song or pattern mode',
    cliptrunc: 'clips truncating their notes',
    rec: 'recording',
    autoxfade: 'automatic crossfades',
    perfmode: 'performance mode',
    fastdeclick: 'fast declick for cut groups',
    metro: 'the metronome',
    rack: 'the channel rack',
  }),
)

const PROPERTY_WORDS = new Map(
  Object.entries({
    name: 'name',
    color: 'colour',
    vol: 'volume',
    pan: 'pan',
    pitch: 'pitch',
    mute: 'mute',
    fx: 'mixer track',
    sample: 'sample',
    state: "plugin's sound",
    pts: 'automation points',
    sep: 'stereo separation',
    routes: 'sends',
    eq: 'EQ',
    length: 'length',
    reverse: 'reverse',
    normalize: 'normalize',
    removedc: 'DC offset removal',
    polarity: 'polarity',
    fadestereo: 'stereo fade',
    swapstereo: 'stereo swap',
    fadein: 'fade in',
    fadeout: 'fade out',
    xfade: 'loop crossfade',
    trim: 'trimming',
    boost: 'boost',
    clip: 'clipping',
    tilt: 'frequency balance',
    pogo: 'pogo',
    ringfreq: 'ring modulation',
    ringmix: 'ring modulation mix',
    fcut: 'sample filter',
    fres: 'sample filter resonance',
    stdelay: 'stereo delay',
    reverb: 'reverb',
    revtype: 'reverb type',
    declick: 'declicking',
    maxpoly: 'polyphony',
    polymode: 'mono and porta',
    fullporta: 'full porta',
    cut: 'cut group',
    cutby: 'cut by',
    arpslide: 'arpeggio slide',
    delaymode: 'echo delay mode',
    mainpitch: 'main pitch',
    addtokey: 'add to key',
    loop: 'loop',
    pingpong: 'ping pong loop',
    root: 'root note',
    stretchpitch: 'time stretch pitch',
    stretchmul: 'time stretch multiplier',
    stretchmode: 'time stretch mode',
    pitchrange: 'pitch range',
    lfomul: "LFO's MUL switch",
    lfo: 'LFO',
    layermode: 'layer mode',
    smpstart: 'sample start',
    smpend: 'sample end',
    keepondisk: 'keep on disk',
    resample: 'resample',
    loadregions: 'load regions',
    loadslices: 'load slice markers',
    children: "layer's children",
    looppts: 'sample loop points',
    group: 'filter group',
    grouped: 'group',
    looping: 'loop mode',
    delay: 'delay',
    latency: 'latency',
    separator: 'separator',
    dock: 'docking side',
    icon: 'icon',
    tie: 'instrument or audio track',
    contentlock: 'lock to content',
    loopmode: 'performance loop mode',
    trigmode: 'performance trigger mode',
    trigsnap: 'performance trigger snap',
    possnap: 'performance position snap',
    live: 'the launched clip',
    solo: 'solo',
  }),
)

const SLOT_WORDS = new Map(
  Object.entries({
    mix: 'mix level',
    on: 'switch',
    name: "effect's name",
    color: 'colour',
    icon: 'icon',
  }),
)

function propertyWords(prop: string): string {
  if (/^(fx\d+)?p\d+$/.test(prop)) return 'knob'
  if (/^r\d+$/.test(prop)) return 'settings'
  const [, slot, rest = ''] = /^fx(\d+)(mix|on|name|color|icon)?$/.exec(prop) ?? []
  if (slot) return rest ? `slot ${slot}'s ${SLOT_WORDS.get(rest)}` : `slot ${slot}`
  return PROPERTY_WORDS.get(prop) ?? prop
}

export function describe(key: string, nameOf: (token: string) => string | undefined): string {
  const [kind, index = '', prop = ''] = key.split('.')
  const channel = nameOf(kind === 'ch' ? index : prop) ?? 'a channel'
  const words = propertyWords(prop)
  const n = Number(index)
  switch (kind) {
    case 'ch':
      return `${channel}'s ${words}`
    case 'nt':
      return `${channel}'s notes in pattern ${index}`
    case 'lp':
      return `${channel}'s loop in pattern ${index}`
    case 'pe':
      if (n === 0)
        return prop === 'g'
          ? "the song's initial values"
          : `${channel}'s initial values in the song`
      return `${prop === 'g' ? "the mixer's and the song" : channel}'s events in pattern ${index}`
    case 'mx':
      return `mixer track ${index}'s ${words}`
    case 'pat':
      return `pattern ${index}'s ${words}`
    case 'pl':
      return `${n < 1000 ? '' : `arrangement ${Math.floor(n / 1000) + 1}'s `}playlist track ${n % 1000}'s ${words}`
    case 'cl':
      return `playlist track ${prop.slice(1)}'s clips`
    case 'mk':
      return "the playlist's markers"
    case 'pm':
      return `pattern ${index}'s markers`
    default:
      return KEY_WORDS.get(key) ?? key
  }
}
