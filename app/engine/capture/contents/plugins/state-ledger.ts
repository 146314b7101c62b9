// Which state each plug-in holds in this Live. It is kept in a file for each room, so that an engine
// that starts again beside the same Live loads nothing a second time.
import { join } from 'node:path'
import { isPlainObject, parseJson } from '@vantoro/core'
import type { Cancel } from '@vantoro/core'
import { writeJsonAtomic } from '../../../live/index.ts'
import type { ManagerContext } from '../manager-parts.ts'
import { SlotMap } from './slot-map.ts'

const VERSION = 1
const LEDGER_DELAY_MS = 400

export interface HeldState {
  /** The state that the plug-in holds: set from the session, or shared from here. */
  applied: string | undefined
  /** The state from which `applied` was made by knob turns alone, else that one itself. */
  root: string | undefined
  appliedWord: string | undefined
  known: string
  knownAt: number
  /** The last state that this computer shared from its own Live, and the same when a lent plug-in made it. */
  authored: string
  lent: string | undefined
}

interface LedgerFile {
  path: string
  room: string
  instance: string
  read: boolean
}

type LedgerContext = Pick<ManagerContext, 'clock' | 'computer' | 'log'>

export class StateLedger {
  private readonly ctx: LedgerContext
  private readonly folder: string
  private readonly states = new SlotMap<HeldState>()
  private file: LedgerFile | undefined
  private dirty = false
  private cancelFlush: Cancel | undefined
  private writing = Promise.resolve()

  constructor(ctx: LedgerContext, folder: string) {
    this.ctx = ctx
    this.folder = folder
  }

  get(slot: string): Readonly<Partial<HeldState>> {
    return this.states.get(slot) ?? {}
  }

  knownOf(slot: string): string | undefined {
    return this.get(slot).known
  }

  appliedOf(slot: string): string | undefined {
    return this.get(slot).applied
  }

  slots(): Iterable<string> {
    return this.states.keys()
  }

  update(slot: string, facts: Partial<HeldState>): void {
    Object.assign(this.states.of(slot), facts)
    this.changed()
  }

  forget(slot: string): void {
    if (this.states.delete(slot)) this.changed()
  }

  reset(): void {
    this.states.clear()
    // What the file holds belongs to the Live that has gone, too.
    if (this.file) this.file.read = true
    this.changed()
  }

  attach(room: string, instance: string | null | undefined): void {
    const path = join(this.folder, `ledger-${room.replace(/[^A-Za-z0-9_-]/g, '_')}.json`)
    const same = this.file?.path === path && this.file.instance === instance
    // Memory is ahead of a file that was read before: reading again would bring back what was forgotten.
    if (!same) this.file = room && instance ? { path, room, instance, read: false } : undefined
    if (this.file) this.read(this.file)
  }

  /** Never fails: without its ledger, the next run only loads states again. */
  flush(): Promise<void> {
    this.cancelTimer()
    const { file } = this
    if (!file || !this.dirty || !this.read(file)) return this.writing
    this.dirty = false
    const { clock, computer, log } = this.ctx
    const ledger = { v: VERSION, room: file.room, instance: file.instance, entries: this.entries() }
    // One after the other, or an older write could be the one that stays.
    this.writing = this.writing
      .then(() => {
        computer.folders.assertFolderKnownIn(this.folder)
        return writeJsonAtomic(file.path, ledger, { clock })
      })
      .catch((error) => {
        this.dirty = true
        log.debug("the ledger of plug-ins' sounds couldn't be written", { error: String(error) })
      })
    return this.writing
  }

  private cancelTimer(): void {
    this.cancelFlush?.()
    this.cancelFlush = undefined
  }

  private changed(): void {
    if (!this.file) return
    this.dirty = true
    this.cancelFlush ??= this.ctx.clock.after(LEDGER_DELAY_MS, () => void this.flush(), true)
  }

  private entries(): Record<string, object> {
    const entries = [...this.states].flatMap(([slot, { applied, root, known, authored, lent }]) => {
      if ((applied ?? known ?? authored) === undefined) return []
      const otherRoot = applied === undefined || root === applied ? undefined : root
      return [[slot, { applied, root: otherRoot, known, authored, lent }] as const]
    })
    return Object.fromEntries(entries)
  }

  /** False when the file can't be read now. What it says fills only what memory lacks. */
  private read(file: LedgerFile): boolean {
    if (file.read) return true
    const text = this.ctx.computer.folders.readIndexSync(file.path)
    if (text === undefined) return false
    file.read = true
    const ledger = text === null ? null : parseJson(text)
    if (!isPlainObject(ledger) || !isPlainObject(ledger.entries)) return true
    if (ledger.v !== VERSION || ledger.room !== file.room || ledger.instance !== file.instance)
      return true
    for (const [slot, entry] of Object.entries(ledger.entries)) {
      if (isPlainObject(entry)) this.fill(this.states.of(slot), entry)
    }
    return true
  }

  private fill(state: Partial<HeldState>, entry: Record<string, unknown>): void {
    const { applied, root, authored, lent, known } = entry
    if (state.applied === undefined && typeof applied === 'string') {
      state.applied = applied
      state.root = typeof root === 'string' ? root : applied
    }
    if (state.authored === undefined && typeof authored === 'string') {
      state.authored = authored
      if (typeof lent === 'string') state.lent = lent
    }
    if (state.known === undefined && typeof known === 'string') {
      state.known = known
      state.knownAt = this.ctx.clock.monotonic()
    }
  }
}
