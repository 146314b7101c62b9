// "sandbox-checks.json": the policy lines that runs of lent plug-ins and of their states gave. While the
// file can't be read everything works from memory, and the file is left as it is.
import { Queue, isPlainObject, messageOf, parseJson } from '@vantoro/core'
import type { Clock, Logger } from '@vantoro/core'
import { replaceFile } from '../../live/index.ts'
import type { Computer } from '../../live/index.ts'

export const LEND_KEPT_VERSION = 2
export const LEND_KEEP_MS = 7 * 24 * 3_600_000
export const LEND_KEEP_BASES = 32
export const LEND_KEEP_STATES = 64

const KINDS = ['bases', 'states'] as const
type Kind = (typeof KINDS)[number]

interface KeptResult {
  at: number
  lines: string[]
}

const isResult = (stored: unknown): stored is KeptResult =>
  isPlainObject(stored) &&
  typeof stored.at === 'number' &&
  Array.isArray(stored.lines) &&
  stored.lines.every((line) => typeof line === 'string')

const newest = (results: Map<string, KeptResult>, count: number): object =>
  Object.fromEntries([...results].sort(([, a], [, b]) => b.at - a.at).slice(0, count))

export class KeptChecks {
  private readonly file: string
  private readonly clock: Clock
  private readonly folders: Computer['folders']
  private readonly log: Logger
  private readonly kept = {
    bases: new Map<string, KeptResult>(),
    states: new Map<string, KeptResult>(),
  }
  private readonly running = new Map<string, Promise<string[]>>()
  private readonly writes = new Queue()
  private loaded = false

  constructor(file: string, { clock, folders }: Pick<Computer, 'clock' | 'folders'>, log: Logger) {
    this.file = file
    this.clock = clock
    this.folders = folders
    this.log = log
  }

  /** The kept lines while they are young; else one run serves everybody who asks meanwhile. */
  async once(kind: Kind, key: string, learn: () => Promise<string[]>): Promise<string[]> {
    this.load()
    const kept = this.kept[kind].get(key)
    if (kept && this.clock.now() - kept.at < LEND_KEEP_MS) return kept.lines

    const name = `${kind} ${key}`
    const learnAndKeep = async (): Promise<string[]> => {
      const lines = await learn()
      this.kept[kind].set(key, { at: this.clock.now(), lines })
      await this.writes.run(() => this.save())
      return lines
    }
    const run = this.running.get(name) ?? learnAndKeep().finally(() => this.running.delete(name))
    this.running.set(name, run)
    return run
  }

  private load(): boolean {
    if (this.loaded) return true
    const text = this.folders.readIndexSync(this.file)
    if (text === undefined) return false
    const stored = parseJson(text ?? '')
    for (const kind of KINDS) {
      const results = isPlainObject(stored) && stored.v === LEND_KEPT_VERSION && stored[kind]
      for (const [key, result] of isPlainObject(results) ? Object.entries(results) : []) {
        if (isResult(result) && !this.kept[kind].has(key)) this.kept[kind].set(key, result)
      }
    }
    return (this.loaded = true)
  }

  private async save(): Promise<void> {
    if (!this.load()) return
    const text = JSON.stringify({
      v: LEND_KEPT_VERSION,
      bases: newest(this.kept.bases, LEND_KEEP_BASES),
      states: newest(this.kept.states, LEND_KEEP_STATES),
    })
    await replaceFile(this.file, text, undefined, { clock: this.clock }).catch((error: unknown) =>
      this.log.debug("the lent plug-ins' checks couldn't be kept", { error: messageOf(error) }),
    )
  }
}
