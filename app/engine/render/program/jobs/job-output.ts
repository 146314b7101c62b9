// What a job printed. Plug-ins write to the same pipes, often without ending their line, so a result
// may stand glued behind anything.
import { LineReader } from '../line-reader.ts'
import { WHOLE_JOB } from './job.ts'
import type { ClipOutcome, RenderResult } from './job.ts'

const TAIL = 500
/** A plug-in that prints "ok" lines in a loop must not fill the memory with their ids. */
const MOST_UNKNOWN_IDS = 4096

const OK = /ok (\S+) (\d+) ([\d.eE+-]+)/y
const ERR = /err (\S+) ?(.*)/sy
const WORD = /\S*/y
const ENDS_A_WORD = /[A-Za-z\s]/

function matchAt(pattern: RegExp, line: string, at: number): RegExpExecArray | null {
  pattern.lastIndex = at
  return pattern.exec(line)
}

export class JobOutput {
  readonly clips = new Map<string, ClipOutcome>()
  done = false
  sandboxOn = false
  /** The text of the first failure of the whole job. */
  firstJobError: string | undefined
  tail = ''
  private readonly ids: ReadonlySet<string>
  private readonly lines = new LineReader((line, terminated) => this.read(line, terminated))

  constructor(ids: ReadonlySet<string> = new Set()) {
    this.ids = ids
  }

  push(text: string): void {
    this.tail = (this.tail + text).slice(-TAIL)
    this.lines.push(text)
  }

  end(): void {
    this.lines.end()
  }

  private read(whole: string, terminated: boolean): void {
    if (whole === 'sandbox on' && terminated) this.sandboxOn = true
    if (whole.startsWith('err - ')) this.firstJobError ??= whole.slice('err - '.length)

    const line = whole.trimEnd()
    if (line === 'done') this.done = true
    else if (line.startsWith('ok ')) this.takeOk(line, 0)
    else if (line.startsWith('err ')) this.takeErr(line, 0)
    else this.readGlued(line)
  }

  private readGlued(line: string): void {
    for (const at of this.gluedPlaces(line, 'ok ')) if (this.takeOk(line, at)) return
    for (const at of this.gluedPlaces(line, 'err ')) if (this.takeErr(line, at)) return
    if (line.endsWith('done') && !ENDS_A_WORD.test(line.at(-5)!)) this.done = true
  }

  /** Behind a letter or a blank it may be prose ("took 3 s"), unless a clip's id follows. */
  private *gluedPlaces(line: string, word: string): Iterable<number> {
    for (let at = line.indexOf(word, 1); at > 0; at = line.indexOf(word, at + 1)) {
      const next = matchAt(WORD, line, at + word.length)![0]
      if (!ENDS_A_WORD.test(line[at - 1]!) || this.ids.has(next)) yield at
    }
  }

  private takeOk(line: string, at: number): boolean {
    const match = matchAt(OK, line, at)
    if (match) this.keep(match[1]!, { ok: true, frames: Number(match[2]), peak: Number(match[3]) })
    return match !== null
  }

  private takeErr(line: string, at: number): boolean {
    const match = matchAt(ERR, line, at)
    if (match) this.keep(match[1]!, { ok: false, error: match[2] || 'the render failed' })
    return match !== null
  }

  private keep(id: string, outcome: ClipOutcome): void {
    const known = id === WHOLE_JOB || this.ids.has(id) || this.clips.has(id)
    if (known || this.clips.size < this.ids.size + MOST_UNKNOWN_IDS) this.clips.set(id, outcome)
  }
}

export function parseOutput(
  text: string,
  ids?: ReadonlySet<string>,
): Pick<RenderResult, 'clips' | 'done'> {
  const output = new JobOutput(ids)
  output.push(text)
  output.end()
  return { clips: output.clips, done: output.done }
}
