// The words of one device setting: from the table of single settings, or by the pattern of its name.
import { capitalize } from '../base/index.ts'
import {
  DEVICE_SETTING_LABELS,
  IMPULSE_BUTTONS,
  MACRO_SETTINGS,
  MELD_TARGETS,
  ROUTING_SOURCES,
  WAVETABLE_TARGETS,
  ZONE_LABELS,
} from './device-settings.ts'
import { NOTE_NAMES, entry, letter, ordinal } from './phrases.ts'

/**
 * The keys serve twice: joined into a pattern in RULES, and then to look up the words for what
 * matched. With auxenv, slot 1 and amount, that rule says “the Aux envelope's amount 2”.
 */
const MODULATION_SLOTS: Readonly<Record<string, string>> = {
  lfo2: 'LFO 2',
  lfo3: 'LFO 3',
  auxenv: 'the Aux envelope',
}
/**
 * The last part of a matrix name. For example, matrix.filter_freq.lfo1 becomes “the modulation of
 * Filter Freq by LFO 1”.
 */
const MATRIX_SOURCES: Readonly<Record<string, string>> = {
  lfo1: 'LFO 1',
  lfo2: 'LFO 2',
  env: 'the envelope',
  noise: 'the noise',
}

/**
 * Makes the alternatives of a pattern, such as lfo2|lfo3|auxenv. The keys go in unescaped, so a
 * key with a character that is special in a regular expression would change what the pattern
 * matches.
 */
const oneOf = (table: Readonly<Record<string, string>>): string => Object.keys(table).join('|')

/** "lfo2_rate" is "LFO 2 Rate". */
export function words(name: string): string {
  // The order matters. The digits are split off first, so lfo2 becomes “lfo 2” and then “Lfo 2”;
  // the last step needs that space, since there is no word boundary inside “Lfo2”. Parts that
  // aren't lowercase letters followed by digits are not split.
  return name
    .split('_')
    .map((part) => part.replace(/^([a-z]+)(\d+)$/, '$1 $2'))
    .map(capitalize)
    .join(' ')
    .replace(/\bLfo\b/g, 'LFO')
}

/**
 * The index arrives as text from a pattern. One beyond the end of the list still gets a wording:
 * index 40 would be “target 41”.
 */
const modulationOf = (targets: readonly string[], index: string): string =>
  `the modulation of ${targets[Number(index)] ?? `target ${ordinal(index)}`}`

/**
 * The pattern lets through only digits or one of the three words tested here. The words have to be
 * dealt with before the last line, where ordinal would make NaN of them. So harmonics.1.4 is
 * “harmonic 5 of oscillator B's user waveform”.
 */
function harmonic(oscillator: string, what: string): string {
  const waveform = `oscillator ${letter(oscillator)}'s user waveform`
  if (what === 'count') return `the harmonics ${waveform} uses`
  if (what === 'expansion') return `${waveform}'s expansion`
  if (what === 'normalize') return `${waveform}'s Normalize`
  return `harmonic ${ordinal(what)} of ${waveform}`
}

/**
 * For audio_inputs.0.routing_type this gives “where audio input 1 comes from”, and for
 * midi_outputs.1.routing_channel “the channel of MIDI output 2”.
 */
function port(kind: string, way: string, index: string, what: string): string {
  const name = `${kind === 'midi' ? 'MIDI' : 'audio'} ${way} ${ordinal(index)}`
  if (what === 'channel') return `the channel of ${name}`
  return way === 'input' ? `where ${name} comes from` : `where ${name} goes`
}

/**
 * The function gets the captured groups in order. A group that took no part in the match arrives
 * as undefined despite the string type, which is how the routing rule tells a named source from a
 * numbered controller.
 */
type Rule = readonly [pattern: RegExp, words: (...parts: string[]) => string]

/** Each pattern takes the whole name; the first that fits gives the words. */
const RULES: readonly Rule[] = [
  [/^note\.(0*(?:\d|1[01]))$/, (n) => `note ${NOTE_NAMES[Number(n)]}`],
  [
    new RegExp(`^(${oneOf(IMPULSE_BUTTONS)})\\.(\\d+)$`),
    (button, n) => `${IMPULSE_BUTTONS[button]} of slot ${ordinal(n)}`,
  ],
  [/^band_level\.(\d+)$/, (n) => `band ${ordinal(n)}'s level`],
  [
    new RegExp(`^(?:(${oneOf(ROUTING_SOURCES)})|ctrl(\\d))\\.(\\d)\\.(target|amount)$`),
    (source, controller, n, what) =>
      `the ${source ? ROUTING_SOURCES[source] : `MIDI controller ${ordinal(controller)}`} ` +
      `routing's ${what === 'target' ? 'destination' : 'amount'} ${ordinal(n)}`,
  ],
  [
    /^harmonics\.(\d)\.(\d+|count|expansion|normalize)$/,
    (oscillator, what) => harmonic(oscillator, what),
  ],
  [
    /^release_level\.(\d)$/,
    (oscillator) => `the level oscillator ${letter(oscillator)}'s release ends at`,
  ],
  [
    /^(attack|decay|release)_slope\.(\d)$/,
    (stage, oscillator) => `the ${stage} curve of oscillator ${letter(oscillator)}'s envelope`,
  ],
  [
    new RegExp(`^(${oneOf(MODULATION_SLOTS)})\\.(\\d)\\.(target|amount)$`),
    (source, n, what) =>
      `${MODULATION_SLOTS[source]}'s ${what === 'target' ? 'destination' : 'amount'} ${ordinal(n)}`,
  ],
  [/^wtmod\.(\d+)$/, (n) => modulationOf(WAVETABLE_TARGETS, n)],
  [/^meldmod\.(\d+)$/, (n) => modulationOf(MELD_TARGETS, n)],
  [/^mxparam\.[0-9a-f]{8}\.(\d+)$/, (n) => `its patch's stored setting ${ordinal(n)}`],
  [
    /^(audio|midi)_(input|output)s\.(\d+)\.routing_(type|channel)$/,
    (kind, way, n, what) => port(kind, way, n, what),
  ],
  [
    /^zone\.[0-9a-f]{8}\.(\d+)\.([a-z_]+)$/,
    (n, field) => `${entry(ZONE_LABELS, field) ?? words(field)} of zone ${ordinal(n)}`,
  ],
  [/^variations$/, () => 'the number of macro variations'],
  [/^variation\.(\d+)\.name$/, (n) => `the name of macro variation ${ordinal(n)}`],
  [/^variation\.(\d+)\.auto$/, (n) => `the number in macro variation ${ordinal(n)}'s name`],
  [
    /^variation\.(\d+)\.(\d+)$/,
    (n, macro) => `Macro ${ordinal(macro)} in macro variation ${ordinal(n)}`,
  ],
  [/^macro_name\.(\d+)$/, (n) => `the name of Macro ${ordinal(n)}`],
  [/^macro_info\.(\d+)$/, (n) => `the info text of Macro ${ordinal(n)}`],
  [/^custom_bool_name$/, () => 'the name of Custom A'],
  // Custom A is the switch; the knobs are lettered from B.
  [/^custom_float_name\.(\d+)$/, (n) => `the name of Custom ${letter(ordinal(n))}`],
  [
    new RegExp(`^(${oneOf(MACRO_SETTINGS)})\\.(\\d+)$`),
    (setting, n) => `Macro ${ordinal(n)} ${MACRO_SETTINGS[setting]}`,
  ],
  [
    new RegExp(`^matrix\\.([a-z0-9_]+)\\.(${oneOf(MATRIX_SOURCES)})$`),
    (target, source) => `the modulation of ${words(target)} by ${MATRIX_SOURCES[source]}`,
  ],
  [/^analyzer\.(.*)$/s, (rest) => `the analyzer's ${settingLabel(rest)}`],
  [/^custom_float_target_(\d+)$/, (n) => `the CC of Custom ${letter(ordinal(n))}`],
]

/** The words of a setting, by its name without "x:", "x." or "e.". */
export function settingLabel(name: string): string {
  // The order of RULES decides when two patterns fit. No pattern has the global flag, so exec
  // keeps no position between calls. The analyzer rule calls this function again with the rest of
  // the name, which is shorter each time, so it ends.
  for (const [pattern, say] of RULES) {
    const match = pattern.exec(name)
    // The first item of a match is the whole name, which the rules don't take.
    if (match) return say(...match.slice(1))
  }
  // Only names that no rule fits reach the table. One that isn't listed there either is shown with
  // its dots and underscores as spaces: filter.env_amt becomes “filter env amt”.
  return entry(DEVICE_SETTING_LABELS, name) ?? name.replace(/[._]/g, ' ')
}
