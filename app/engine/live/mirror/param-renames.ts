// Other names of parameters that were met in another version of Live, on top of those built in. They
// are kept for later sessions on this computer.
import { mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs'
import { dirname } from 'node:path'
import { isPlainObject, noopLogger, systemClock, errorCode } from '@vantoro/core'
import type { Cancel, Clock, Logger } from '@vantoro/core'
import { BUILT_IN_RENAMES } from './built-in-renames.ts'
import type { RenamePair } from './built-in-renames.ts'

const SAVE_MS = 2000
const MOST_PAIRS = 2000
const LONGEST_NAME = 128

export class ParamRenames {
  /** Incremented for every pair learned: older maps may match more now. */
  generation = 0
  private readonly file: string | null
  private readonly log: Logger
  private readonly clock: Clock
  /** Aliases by class and name. Every pair is stored in both directions. */
  private readonly learned = new Map<string, Map<string, Set<string>>>()
  private dirty = false
  private timer: Cancel | null = null

  /** Without a file the pairs live in memory only. */
  constructor(file: string | null = null, log: Logger = noopLogger, clock: Clock = systemClock) {
    this.file = file
    this.log = log
    this.clock = clock
    if (file !== null) this.load(file)
  }

  aliases(deviceClass: string, name: string): string[] {
    const others = new Set<string>()
    for (const [a, b] of builtIn(deviceClass)) {
      if (a === name) others.add(b)
      if (b === name) others.add(a)
    }
    for (const other of this.learned.get(deviceClass)?.get(name) ?? []) others.add(other)
    others.delete(name)
    return [...others]
  }

  /** Every pair of the class once, whichever way round it was learned. */
  pairs(deviceClass: string): RenamePair[] {
    const pairs = new Map<string, RenamePair>()
    for (const pair of [...builtIn(deviceClass), ...this.learnedOf(deviceClass)]) {
      const [a, b] = pair
      const key = JSON.stringify([a, b].toSorted())
      if (a !== b && !pairs.has(key)) pairs.set(key, pair)
    }
    return [...pairs.values()]
  }

  known(deviceClass: string, a: string, b: string): boolean {
    return this.aliases(deviceClass, a).includes(b)
  }

  /** True when the pair is new. */
  learn(deviceClass: string, a: string, b: string): boolean {
    if (!deviceClass || !a || !b || a === b || this.known(deviceClass, a, b)) return false
    this.learnQuietly(deviceClass, a, b)
    this.generation++
    this.log.info("learned a parameter's other name in another version of Live", {
      class: deviceClass,
      a,
      b,
    })
    this.save()
    return true
  }

  learnQuietly(deviceClass: string, a: string, b: string): void {
    if (!deviceClass || !a || !b || a === b) return
    const names = this.learned.get(deviceClass) ?? new Map<string, Set<string>>()
    this.learned.set(deviceClass, names)
    for (const [name, other] of [
      [a, b],
      [b, a],
    ] as const) {
      const others = names.get(name)
      if (others) others.add(other)
      else names.set(name, new Set([other]))
    }
  }

  learnedPairs(): Record<string, RenamePair[]> {
    const classes = Array.from(this.learned.keys(), (name) => [name, this.learnedOf(name)] as const)
    return Object.fromEntries(classes.filter(([, pairs]) => pairs.length > 0))
  }

  load(file: string): void {
    try {
      const stored: unknown = JSON.parse(readFileSync(file, 'utf8'))
      if (!isPlainObject(stored) || !isPlainObject(stored.classes)) return
      for (const [deviceClass, pairs] of Object.entries(stored.classes)) {
        if (!Array.isArray(pairs)) continue
        for (const pair of pairs.slice(0, MOST_PAIRS) as unknown[]) {
          if (!Array.isArray(pair)) continue
          const [a, b] = pair as unknown[]
          if (isName(a) && isName(b)) this.learnQuietly(deviceClass, a, b)
        }
      }
    } catch (error) {
      if (errorCode(error) === 'ENOENT') return
      this.log.warn("couldn't read the learned parameter renames", { file, error: String(error) })
    }
  }

  /** Schedules a write. */
  save(): void {
    if (this.file === null) return
    this.dirty = true
    this.timer ??= this.clock.after(SAVE_MS, () => this.flush(), true)
  }

  /** Flushes the scheduled write. */
  flush(): void {
    this.timer?.()
    this.timer = null
    const { file } = this
    if (file === null || !this.dirty) return
    this.dirty = false
    try {
      mkdirSync(dirname(file), { recursive: true })
      const text = JSON.stringify({ v: 1, classes: this.learnedPairs() }, null, 1) + '\n'
      writeFileSync(`${file}.tmp`, text)
      renameSync(`${file}.tmp`, file)
    } catch (error) {
      this.log.warn("couldn't keep the learned parameter renames", { file, error: String(error) })
    }
  }

  /** Each pair once, sorted. */
  private learnedOf(deviceClass: string): RenamePair[] {
    const pairs: RenamePair[] = []
    for (const [name, others] of this.learned.get(deviceClass) ?? []) {
      for (const other of others) if (name < other) pairs.push([name, other])
    }
    return pairs.toSorted((x, y) => (String(x) < String(y) ? -1 : 1))
  }
}

const builtIn = (deviceClass: string): readonly RenamePair[] =>
  BUILT_IN_RENAMES.get(deviceClass) ?? []

const isName = (value: unknown): value is string =>
  typeof value === 'string' && value.length <= LONGEST_NAME
