// The results of checks, by plug-in version and sound. Those with content are kept in "checks.json",
// with the states that this computer made. The file is never written over while it can't be read.
import { fieldsOf, isPlainObject, textsOf } from '@vantoro/core'
import type { Cancel } from '@vantoro/core'
import { IndexFile } from '../../live/index.ts'
import type { Computer } from '../../live/index.ts'
import { formatOf, needsNothing } from '../../render/index.ts'
import type { ContentResult, FoundPlugin } from '../../render/index.ts'

const CHECKS_KEPT = 4
export const MAX_HELD = 128
/** Beside those of the song: each new sound brings one more. */
const MAX_KEPT = 64
/** Two of each state. Without them, the person's patches with samples of their own are taken out of their Live. */
const MAX_OWN = 8192
const SAVE_MS = 1000

export interface CheckResult {
  sound: string
  stamp: string
  at: number
  content?: ContentResult
  /** Why there is no content. */
  why?: string
  /** The render program couldn't be started or read its files, which says nothing about the sound. */
  noProgram?: true | undefined
  /** The key of the sandbox that it ran in. */
  policy?: string
  /** Of the state that ran in the sandbox. */
  sha?: string
  sandboxFailed?: true
}

export const moduleKey = ({ module, classId = '' }: FoundPlugin, stamp: string): string =>
  [module.toLowerCase(), stamp, classId].join('|')

export const resultKey = (found: FoundPlugin, stamp: string, sound: string): string =>
  `${moduleKey(found, stamp)}|${sound}`

export const lightKey = (pluginId: string, stamp: string): string =>
  `${formatOf(pluginId)}:${pluginId}|${stamp}`

const isContent = (value: unknown): value is ContentResult =>
  isPlainObject(value) &&
  isPlainObject(value.plugin) &&
  [value.libs, value.absentPaths, value.windows, value.dllsMissing, value.refused].every(
    Array.isArray,
  )

function resultIn(stored: unknown): CheckResult | undefined {
  if (!isPlainObject(stored)) return undefined
  const { sound, stamp, at, content, policy, sha } = stored
  if (typeof sound !== 'string' || typeof stamp !== 'string' || !isContent(content))
    return undefined
  return {
    sound,
    stamp,
    at: typeof at === 'number' ? at : 0,
    content,
    ...(typeof policy === 'string' && { policy }),
    ...(typeof sha === 'string' && { sha }),
  }
}

const entriesOf = (value: unknown): [string, unknown][] => Object.entries(fieldsOf(value))

export class CheckCache {
  private readonly file: IndexFile
  private readonly computer: Pick<Computer, 'clock' | 'folders'>
  private readonly inUse: () => ReadonlySet<CheckResult | undefined>
  /** Oldest first. */
  private readonly results = new Map<string, CheckResult>()
  private readonly light = new Map<string, boolean>()
  /** The latest used comes last. */
  private own = new Set<string>()
  private readonly droppedUnread = new Set<string>()
  private cancelSave: Cancel | undefined

  constructor(
    file: string,
    computer: Pick<Computer, 'clock' | 'folders'>,
    inUse: () => ReadonlySet<CheckResult | undefined>,
  ) {
    this.file = new IndexFile(file, computer, (stored) => this.merge(stored))
    this.computer = computer
    this.inUse = inUse
  }

  get(key: string): CheckResult | undefined {
    return this.results.get(key)
  }

  isLight(key: string): boolean {
    return this.light.get(key) === true
  }

  put(key: string, light: string, result: CheckResult): void {
    this.results.delete(key)
    // Nobody uses the new one yet.
    this.trim()
    this.results.set(key, result)
    if (result.content) this.light.set(light, needsNothing(result.content))
    this.saveSoon()
  }

  isOwn(key: string): boolean {
    return this.own.has(key)
  }

  keepOwn(key: string): void {
    const isKnown = this.own.delete(key)
    this.own.add(key)
    if (!isKnown) this.saveSoon()
  }

  /** False while the file can't be read. */
  load(): boolean {
    return this.file.load()
  }

  private merge(stored: Record<string, unknown>): void {
    if (stored.v === CHECKS_KEPT) {
      for (const [key, value] of entriesOf(stored.results).reverse()) {
        const result = resultIn(value)
        if (result && !this.results.has(key) && !this.droppedUnread.has(key))
          this.results.set(key, result)
      }
      for (const [key, value] of entriesOf(stored.light)) {
        if (typeof value === 'boolean' && !this.light.has(key)) this.light.set(key, value)
      }
      this.own = new Set([...textsOf(stored.own), ...this.own])
    }
    this.droppedUnread.clear()
  }

  /** Makes a write that is pending now; never fails. */
  flush(): Promise<void> {
    if (!this.cancelSave) return this.file.written()
    this.cancelSave()
    this.cancelSave = undefined
    // What isn't kept is checked again another day.
    return this.file.save(() => this.contents()).catch(() => {})
  }

  private saveSoon(): void {
    this.cancelSave ??= this.computer.clock.after(SAVE_MS, () => void this.flush(), true)
  }

  private contents(): object {
    const used = this.inUse()
    let others = 0
    const kept = [...this.results]
      .filter(([, { content }]) => content)
      .sort(([, a], [, b]) => b.at - a.at)
      .filter(([, result]) => used.has(result) || ++others <= MAX_KEPT)
    return {
      v: CHECKS_KEPT,
      results: Object.fromEntries(kept),
      light: Object.fromEntries(this.light),
      own: [...this.own].slice(-MAX_OWN),
    }
  }

  private trim(): void {
    if (this.results.size <= MAX_HELD) return
    const used = this.inUse()
    for (const [key, result] of this.results) {
      if (this.results.size <= MAX_HELD) return
      if (used.has(result)) continue
      this.results.delete(key)
      if (!this.file.loaded) this.droppedUnread.add(key)
    }
  }
}
