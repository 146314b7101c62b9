// Reads a job text. It is strict: a line that it doesn't know, or one with the wrong fields, fails the job.
import { pluginLine } from '../plugins/plugin.ts'
import type { PluginLine } from '../plugins/plugin.ts'

/** Beats and values; a curved segment is played as a straight one. */
export type Curve = [beat: number, value: number][]

export interface Clip {
  id: string
  startBeat: number
  length: number
  out: string
  /** Of a loop: the file holds what sounds from this beat to the end, and no tail. */
  loopFrom: number | undefined
  steady: boolean
  source: string | undefined
  notes: { pitch: number; start: number; duration: number; velocity: number }[]
  /** By "plug-in index/parameter id/kind". */
  knobs: Map<string, Curve>
  /** By controller; the channels are not told apart. */
  controllers: Map<string, Curve>
}

export interface Job {
  rate: number
  tempo: number
  watchdog: number
  fresh: boolean
  tempoMap: Curve
  plugins: PluginLine[]
  clips: Clip[]
}

const SHAPE = '(nnnn)?'
/** The fields of each line: "n" is a number, "t" any text. */
const HEAD_LINES = new Map(
  Object.entries({
    engine: 't',
    rate: 'n',
    block: 'n',
    tempo: 'n',
    sig: 'nn',
    preroll: 'n',
    standing: 'n',
    maxtail: 'n',
    silence: 'n',
    autostep: 'n',
    automin: 'n',
    ctlstep: 'n',
    watchdog: 'n',
    fresh: 'n',
    tempomap: `nn${SHAPE}`,
    sigmap: 'nnn',
    cycle: 'nnn',
    plugin: 'ttttt',
    clip: 'tnnt(nn)?',
  }),
)
const CLIP_LINES = new Map(
  Object.entries({
    grid: 'n',
    steady: 'n',
    source: 't',
    note: 'nnnn(nn)?',
    ctlnote: 'nn',
    auto: `nntnn${SHAPE}`,
    ctl: `nnnn${SHAPE}`,
    ctlpulse: 'nnnn',
    endclip: '',
  }),
)

function fits(fields: string[], shape: string | undefined): boolean {
  if (shape === undefined) return false
  const kinds = fields.map((field) => (field !== '' && Number.isFinite(Number(field)) ? 'n' : 't'))
  return new RegExp(`^${shape.replaceAll('t', '.')}$`).test(kinds.join(''))
}

function addPoint(curves: Map<string, Curve>, key: string, beat: number, value: number): void {
  if (!curves.has(key)) curves.set(key, [])
  curves.get(key)!.push([beat, value])
}

export function parseJob(text: string): Job {
  const [first, ...lines] = text.split('\n')
  if (first !== 'ktrender 1' || lines.pop() !== '') throw new Error('this is no job text')
  const job: Job = {
    rate: 44100,
    tempo: 120,
    watchdog: 60,
    fresh: false,
    tempoMap: [],
    plugins: [],
    clips: [],
  }
  let clip: Clip | undefined

  for (const line of lines) {
    const [word = '', ...fields] = line.split('\t')
    if (!fits(fields, (clip ? CLIP_LINES : HEAD_LINES).get(word)))
      throw new Error(`a bad line: ${line}`)
    const [a = 0, b = 0, c = 0, d = 0, e] = fields.map(Number)
    if (word === 'rate' || word === 'tempo' || word === 'watchdog') job[word] = a
    else if (word === 'fresh') job.fresh = a === 1
    else if (word === 'tempomap') job.tempoMap.push([a, b])
    else if (word === 'plugin') job.plugins.push(pluginLine(fields))
    else if (word === 'clip') {
      clip = {
        id: fields[0]!,
        startBeat: b,
        length: c,
        out: fields[3]!,
        loopFrom: e,
        steady: false,
        source: undefined,
        notes: [],
        knobs: new Map(),
        controllers: new Map(),
      }
      job.clips.push(clip)
    } else if (!clip) continue
    else if (word === 'steady') clip.steady = a === 1
    else if (word === 'source') clip.source = fields[0]
    else if (word === 'note') clip.notes.push({ pitch: a, start: b, duration: c, velocity: d })
    else if (word === 'auto') addPoint(clip.knobs, fields.slice(0, 3).join('/'), d, e!)
    else if (word === 'ctl' || word === 'ctlpulse') addPoint(clip.controllers, fields[1]!, c, d)
    else if (word === 'endclip') clip = undefined
  }
  if (clip) throw new Error('the job ends inside a clip')
  return job
}
