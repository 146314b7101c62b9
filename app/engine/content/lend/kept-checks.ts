// "sandbox-checks.json": the policy lines that runs of lent plug-ins and of their states gave. While the
// file can't be read everything works from memory, and the file is left as it is.
import { fieldsOf, isPlainObject, messageOf } from '@vantoro/core'
import type { Clock, Logger } from '@vantoro/core'
import { IndexFile } from '../../live/index.ts'
import type { Computer } from '../../live/index.ts'

/**
 * merge() ignores a file with another number here, so a change to the shape of the kept results
 * needs a new number.
 */
const LEND_KEPT_VERSION = 2
const LEND_KEEP_MS = 7 * 24 * 3_600_000
/**
 * These limits apply only when the file is written. The maps in memory are not trimmed.
 */
const LEND_KEEP_BASES = 32
const LEND_KEEP_STATES = 64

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

/**
 * Sorts by age, youngest first, so the cut drops the oldest results.
 */
const newest = (results: Map<string, KeptResult>, count: number): object =>
  Object.fromEntries([...results].sort(([, a], [, b]) => b.at - a.at).slice(0, count))

export class KeptChecks {
  private readonly file: IndexFile
  private readonly clock: Clock
  private readonly log: Logger
  private readonly kept = {
    bases: new Map<string, KeptResult>(),
    states: new Map<string, KeptResult>(),
  }
  /**
   * By kind and key together, because one key could occur in both maps.
   */
  private readonly running = new Map<string, Promise<string[]>>()

  constructor(file: string, computer: Pick<Computer, 'clock' | 'folders'>, log: Logger) {
    this.file = new IndexFile(file, computer, (stored) => this.merge(stored))
    this.clock = computer.clock
    this.log = log
  }

  /** The kept lines while they are young; else one run serves everybody who asks meanwhile. */
  async once(kind: Kind, key: string, learn: () => Promise<string[]>): Promise<string[]> {
    this.file.load()
    const kept = this.kept[kind].get(key)
    // A result that is exactly seven days old is already learned again.
    if (kept && this.clock.now() - kept.at < LEND_KEEP_MS) return kept.lines

    const name = `${kind} ${key}`
    const learnAndKeep = async (): Promise<string[]> => {
      const lines = await learn()
      // Reached only when learn() succeeds. A failure goes to everybody who waits for this run and
      // isn't kept, so the next call tries again. The age counts from the end of the run.
      this.kept[kind].set(key, { at: this.clock.now(), lines })
      await this.save()
      return lines
    }
    // The finally callback runs as a microtask, so the entry is deleted after the line below has
    // set it, even when the run fails at once.
    const run = this.running.get(name) ?? learnAndKeep().finally(() => this.running.delete(name))
    this.running.set(name, run)
    return run
  }

  private merge(stored: Record<string, unknown>): void {
    if (stored.v !== LEND_KEPT_VERSION) return
    for (const kind of KINDS) {
      for (const [key, result] of Object.entries(fieldsOf(stored[kind]))) {
        // What this process learned itself wins over the file.
        if (isResult(result) && !this.kept[kind].has(key)) this.kept[kind].set(key, result)
      }
    }
  }

  private async save(): Promise<void> {
    const contents = () => ({
      v: LEND_KEPT_VERSION,
      bases: newest(this.kept.bases, LEND_KEEP_BASES),
      states: newest(this.kept.states, LEND_KEEP_STATES),
    })
    // A failed write is only logged: the caller still gets its lines, and they stay in memory.
    await this.file
      .save(contents)
      .catch((error: unknown) =>
        this.log.debug("the lent plug-ins' checks couldn't be kept", { error: messageOf(error) }),
      )
  }
}
