// The text that tells the render program which plug-ins to load and what to play into them.
import { round6 } from '../../base/numbers.ts'
import { LIVE_BLOCK, LIVE_HOLD_BLOCKS, RATE, RENDER_MAXTAIL } from '../../tempo/song-plan.ts'
import { fieldLine } from '../fields.ts'
import type { Field } from '../fields.ts'
import { roleOf } from './job.ts'
import type {
  JobClipExact,
  JobPlugin,
  JobPoint,
  JobSong,
  PluginRole,
  RenderClip,
  RenderJob,
} from './job.ts'

export const RENDER_RATE = RATE
export const PLAIN_BLOCK = 512
const AUTO_STEP = 200
const CTL_STEP = 200
const AUTO_MIN_CHANGE = 0.001
const SILENCE_DB = -90
const WATCHDOG_S = 60

type Lines = Iterable<Field[]>

const round9 = (value: number): number => Math.round(value * 1e9) / 1e9

const pointFields = ({ beat, value, shape = [] }: JobPoint): Field[] => [
  round6(beat),
  round9(value),
  ...shape.map(round9),
]

/**
 * An absent or empty class id or state path becomes `-`, so the line has six fields in every case
 * and the role stays last.
 */
export function pluginFields(plugin: JobPlugin, role: PluginRole): Field[] {
  const { format, classId, module, statePath } = plugin
  return ['plugin', format, classId || '-', module, statePath || '-', role]
}

/**
 * Being present is enough for `exact`: an empty object also selects the exact head and the exact
 * clip lines.
 */
export const jobText = (job: RenderJob): string =>
  job.exact ? exactJobText(job) : textOf(job, plainHead(job), false)

const exactJobText = (job: RenderJob): string =>
  textOf(job, [...exactHead(job), ...songLines(job.exact ?? {})], true)

/**
 * The head comes first, then the plug-ins in chain order, whose index decides the role and is what
 * `auto` lines refer to. With `exact` false, a clip's own `exact` part is left out even if it is
 * filled in.
 */
function textOf(job: RenderJob, head: Lines, exact: boolean): string {
  const lines = [
    ...head,
    ...job.plugins.map((plugin, index) => pluginFields(plugin, roleOf(job, index))),
    ...job.clips.flatMap((clip) => [...clipLines(job, clip, exact ? clip.exact : undefined)]),
  ]
  return lines.map((fields) => `${fieldLine(...fields)}\n`).join('')
}

const plainHead = (job: RenderJob): Lines => [
  ['ktrender 1'],
  ['rate', RENDER_RATE],
  ['block', PLAIN_BLOCK],
  ['tempo', round6(job.tempo)],
  ['sig', job.sigNum, job.sigDen],
  ['preroll', 0.25],
  ['maxtail', RENDER_MAXTAIL],
  ['silence', SILENCE_DB],
  ['watchdog', job.watchdog ?? WATCHDOG_S],
  ['fresh', job.fresh ? 1 : 0],
]

/**
 * `standing` is in seconds: blocks times frames per block, divided by the rate. With 256-frame
 * blocks at 44100, 18 held blocks give 4608 / 44100, about 0.1045.
 */
const exactHead = (job: RenderJob): Lines => [
  ['ktrender 1'],
  ['engine', 'exact'],
  ['rate', RENDER_RATE],
  ['block', LIVE_BLOCK],
  ['tempo', round6(job.tempo)],
  ['sig', job.sigNum, job.sigDen],
  ['preroll', 0],
  ['standing', (LIVE_HOLD_BLOCKS * LIVE_BLOCK) / RENDER_RATE],
  ['maxtail', RENDER_MAXTAIL],
  ['silence', SILENCE_DB],
  ['autostep', AUTO_STEP],
  ['automin', AUTO_MIN_CHANGE],
  ['ctlstep', CTL_STEP],
  ['watchdog', job.watchdog ?? WATCHDOG_S],
  ['fresh', job.fresh ? 1 : 0],
]

/**
 * A missing or null map adds no lines. A loop that is switched off is still written, with 0 as its
 * last field.
 */
function* songLines({ tempoMap, sigMap, loop }: JobSong): Lines {
  for (const point of tempoMap ?? []) yield ['tempomap', ...pointFields(point)]
  for (const { beat, num, den } of sigMap ?? []) yield ['sigmap', round6(beat), num, den]
  if (loop) yield ['cycle', round6(loop.start), round6(loop.end), loop.on ? 1 : 0]
}

function* clipLines(job: RenderJob, clip: RenderClip, exact: JobClipExact | undefined): Lines {
  const { mode, length, notes } = clip.playback
  // A loop is played twice, so that its second round begins with the first one's tail.
  const rounds = mode === 'loop' ? 2 : 1
  // These end the clip line with the length of one round, while its fourth field has the length of
  // all rounds: a 4-beat loop gives 8 there and `4, 1` at the end.
  const loop = mode === 'loop' ? [round6(length), 1] : []
  yield ['clip', clip.id, round6(clip.startBeat), round6(length * rounds), clip.out, ...loop]
  if (exact) yield ['grid', round6(exact.grid)]
  if (exact?.steady) yield ['steady', 1]

  // A job from a sound file names that file in place of any notes. Exact notes are written once,
  // as listed; only plain ones are repeated for a loop, so with length 4 a note at 1/3 is written
  // at 0.333333 and again at 4.333333.
  if (job.fromSource) yield ['source', clip.source || '-']
  else if (exact) yield* exactNoteLines(exact)
  else {
    for (let round = 0; round < rounds; round++) {
      for (const { pitch, start, duration, velocity } of notes) {
        yield ['note', pitch, round6(start + round * length), round6(duration), velocity]
      }
    }
  }

  for (const { plug, id, kind, points } of exact?.params ?? []) {
    for (const point of points) yield ['auto', plug, id, kind, ...pointFields(point)]
  }
  // The curves above are kept for a job from a sound file, but controllers and pulses are left out
  // together with the notes.
  if (exact && !job.fromSource) yield* controllerLines(exact)
  yield ['endclip']
}

function* exactNoteLines({ notes, mpe }: JobClipExact): Lines {
  for (const { pitch, start, duration, velocity, channel, release } of notes) {
    yield [
      'note',
      pitch,
      round6(start),
      round6(duration),
      round9(velocity),
      channel,
      round9(release),
    ]
    if (mpe) yield ['ctlnote', channel, round6(start)]
  }
}

function* controllerLines({ ctls, pulses = [] }: JobClipExact): Lines {
  for (const { ch, ctl, points } of ctls) {
    for (const point of points) yield ['ctl', ch, ctl, ...pointFields(point)]
  }
  for (const { ch, ctl, beat, value } of pulses) yield ['ctlpulse', ch, ctl, round6(beat), value]
}

// The "m" flag is no use here: it also takes U+2028 in a path for the end of a line.
export const jobClipIds = (text: string): Set<string> =>
  new Set(Array.from(text.matchAll(/(?:^|\n)clip\t([^\t\n]*)/g), ([, id]) => id!))

/** The rest of the first line that begins with the key. */
export function jobValue(text: string, key: string): string | undefined {
  // The tab after the key keeps `ctl` from matching a `ctlnote` line. The result is undefined when
  // no line has the key followed by a tab.
  return new RegExp(`(?:^|\\n)${key}\\t([^\\n]*)`).exec(text)?.[1]
}
