// One open Set. Every change, by hand or through the Remote Script, is made in an edit: Live's habits
// react to it, the history gets its step, and the script gets the changes to report. An edit that Live
// refuses leaves nothing behind.
import { type Cancel, type Clock, type NewId, valuesEqual } from '@vantoro/core'
import type { Habits } from '../habits/index.ts'
import type { Player } from '../script/add-ons.ts'
import type { Rig } from '../rig.ts'
import type { Act } from './acts.ts'
import { Reverser } from './reverser.ts'
import { History, type Step, type Which } from './history.ts'
import { familyOf, keySpec, type Family } from './keys.ts'
import { PendingChanges } from './pending-changes.ts'
import { asText, missing } from './objects.ts'
import type { By, Change, LiveObject, ObjectType, Props } from './objects.ts'
import { UiState } from './ui-state.ts'
import { returnOfKey } from './references.ts'
import { Tree } from './tree.ts'

/** What the script says of the open Set. */
export interface SetRecord {
  path?: string
  name?: string
  room?: string
  point?: string
}

export interface SetOptions {
  clock: Clock
  newId: NewId
  habits: Habits
  /** What this computer's Live has installed and supports. */
  rig: Rig
  /** Whether the script can write this property. */
  reaches: (object: LiveObject, key: string) => boolean
  /** Whether the script can arrange tracks, scenes and take lanes. */
  arranges: () => boolean
  /** Something was changed: the script reports it at the next tick. */
  changed: () => void
  /** An edit is complete; automation is reported change by change. */
  edited(changes: readonly Change[], by: By): void
  /** A step of the undo history came, went or grew. */
  stepped(): void
  songLengthLimit: number
  localView: boolean
  reading: { fadesDelay: number; textsPerStep: number; tickMs: number }
}

interface Edit {
  by: By
  changes: Change[]
}

const ROUNDS = 50
const LOOP_ENDS = new Set(['loopStart', 'loopEnd'])
const loopEndsAfterStart = ({ loopStart, loopEnd }: Props): boolean =>
  typeof loopStart !== 'number' || typeof loopEnd !== 'number' || loopStart < loopEnd
/** The song's keys that affect how the playhead moves. */
const RETIMES = new Set(['tempo', 'loop', 'loopStart', 'loopLength'])

export class OpenSet {
  readonly tree: Tree
  readonly history: History
  /** What the person changed, and what Live did by itself; reported at each tick. */
  readonly pending = new PendingChanges()
  /** What the commands of the request in progress changed; reported in its answer. */
  scriptPending: PendingChanges | null = null
  readonly ui: UiState
  /** What the script hasn't read yet, by object, with the keys that a hand touched meanwhile. */
  readonly unread = new Map<string, Map<Family, Set<string>>>()
  record: SetRecord = {}
  /** The app's Players that the Set's file held. */
  readonly savedPlayers: Player[] = []
  server: string | null = null
  /** The Set is about to change: what it has played so far, it played as it is now. */
  beforeEdit = (): void => {}
  /** Whether Live would ask before it closes the Set. */
  dirty = false
  readonly options: SetOptions
  private current: Edit | null = null
  /** The script's steps of one request are one step for the person. */
  private scriptStep = false
  private readonly timers = new Set<Cancel>()
  private deferred: (() => void)[] | null = null

  constructor(options: SetOptions) {
    this.history = new History(options.newId)
    this.options = options
    const { clock, changed, localView } = options
    this.ui = new UiState({ clock, changed, localView, song: () => this.song })
    this.tree = new Tree((change) => {
      // Outside an edit only a new Set is laid out, which needn't be reported.
      this.current?.changes.push(change)
    })
  }

  get habits(): Habits {
    return this.options.habits
  }

  /** Who changes the Set right now. */
  get by(): By {
    return this.current?.by ?? 'live'
  }

  edit<T>(by: By, text: string, work: () => T, goesOn: boolean | LiveObject = false): T {
    if (this.current) return work()
    this.beforeEdit()
    const edit: Edit = { by, changes: [] }
    this.current = edit
    let result: T
    try {
      result = work()
      this.settle(edit)
    } catch (error) {
      this.current = null
      new Reverser(({ id }) => id).run(edit.changes, this.tree)
      throw error
    } finally {
      this.current = null
    }
    if (edit.changes.length === 0) return result
    if (by !== 'live') {
      this.history.record(by, text, edit.changes, goesOn || (by === 'script' && this.scriptStep))
      if (by === 'script') this.scriptStep = true
      this.dirty = true
      this.options.stepped()
    }
    this.publish(edit)
    return result
  }

  /** An undo step that changes nothing in the tree. */
  stepBeside(by: Step['kind'], text: string, beside: NonNullable<Step['beside']>): void {
    this.history.record(by, text, [], false).beside = beside
    this.dirty = true
    this.options.stepped()
  }

  /** The commands until `endRequest` make one undo step, and their changes go into the response. */
  beginRequest(): void {
    this.scriptPending = new PendingChanges()
    this.scriptStep = false
  }

  endRequest(): void {
    this.scriptPending = null
    this.scriptStep = false
  }

  takeBack(which: Which, by: By = 'person'): string | null {
    this.beforeEdit()
    const edit: Edit = { by, changes: [] }
    this.current = edit
    let text: string | null = null
    try {
      text = this.history.take(which, this.tree, edit.changes)?.text ?? null
      this.countLoopEdits([...edit.changes])
      this.habits.settle(this, [...edit.changes], true)
    } finally {
      this.current = null
    }
    if (text === null) return null
    this.dirty = true
    this.options.stepped()
    this.publish(edit)
    return text
  }

  /** Lays out a Set that nobody has seen yet: whatever Live does later of it is done at once. */
  build(work: () => void): void {
    this.deferred = []
    this.edit('live', '', work)
    for (const run of this.deferred) this.edit('live', '', run)
    this.deferred = null
    this.pending.take(this.tree, () => false)
  }

  /** What Live does by itself after a while. */
  later(ms: number, run: () => void): void {
    if (this.deferred) {
      this.deferred.push(run)
      return
    }
    const cancel = this.options.clock.after(ms, () => {
      this.timers.delete(cancel)
      this.edit('live', '', run)
      this.options.changed()
    })
    this.timers.add(cancel)
  }

  close(): void {
    for (const cancel of this.timers) cancel()
    this.timers.clear()
    this.ui.close()
  }

  /** Throws when Live refuses it. */
  ask(act: Act): void {
    this.habits.refuse(this, act)
  }

  /** Whether the script has read this property of this object. */
  hasRead(object: LiveObject, key: string): boolean {
    const unread = this.unread.get(object.id)
    const family = unread && familyOf(object, key)
    return !family || !unread.has(family)
  }

  get(id: string, type?: ObjectType): LiveObject {
    const object = this.tree.get(id)
    if (!object || (type !== undefined && object.type !== type)) throw missing()
    return object
  }

  get song(): LiveObject {
    return this.tree.get('song')!
  }

  /** A track, or what can stand in its place: a return or the master. */
  owner(id: string): LiveObject {
    const object = this.get(id)
    if (!['track', 'return', 'master'].includes(object.type)) throw missing('track')
    return object
  }

  /** The track, return or master that an object lies in; itself when it is one. */
  trackOf(object: LiveObject): LiveObject | null {
    let at: LiveObject | undefined = object
    while (at && !['track', 'return', 'master'].includes(at.type)) {
      at = at.parent === null ? undefined : this.tree.get(at.parent)
    }
    return at ?? null
  }

  /**
   * Gives an object new values, as far as Live takes them, and says which keys it doesn't know here.
   */
  put(object: LiveObject, props: Props): { written: string[]; skipped: string[] } {
    const written: string[] = []
    const skipped: string[] = []
    const wish = this.habits.wish(this, object, props)
    const isLoop = object.type !== 'clip' || loopEndsAfterStart({ ...object.props, ...wish })
    for (const [key, value] of Object.entries(wish)) {
      if (!isLoop && LOOP_ENDS.has(key)) {
        skipped.push(key)
        continue
      }
      const open = this.by !== 'script' || this.options.reaches(object, key)
      const spec =
        open && !this.namesNoReturn(key) ? keySpec(object.type, key, object.props) : undefined
      const kept = spec && this.habits.keep(this, { object, key, value, spec })
      if (kept === undefined) {
        skipped.push(key)
        continue
      }
      written.push(key)
      if (!valuesEqual(object.props[key], kept)) this.tree.set(object, key, kept)
    }
    return { written, skipped }
  }

  /** Only a loop that the app puts in is no edit: taking one back is, so the count never returns to what it was. */
  private countLoopEdits(takenBack: readonly Change[]): void {
    for (const change of takenBack) {
      if (change.what !== 'set' || change.key !== '_loop') continue
      const [edits, held] = [parseInt(asText(change.before)), asText(change.after).split(':')[1]]
      this.tree.set(change.object, '_loop', `${edits + 1}:${held}`)
    }
  }

  /** A send exists only as long as its return. */
  private namesNoReturn(key: string): boolean {
    const id = returnOfKey(key)
    return id !== undefined && !this.tree.has(id)
  }

  private settle(edit: Edit): void {
    let seen = 0
    for (let round = 0; seen < edit.changes.length; round++) {
      if (round === ROUNDS) throw new Error('the habits of Live never come to rest')
      const fresh = edit.changes.slice(seen)
      seen = edit.changes.length
      this.habits.settle(this, fresh)
    }
  }

  private publish(edit: Edit): void {
    const script = edit.by === 'script' ? this.scriptPending : null
    const pending = script ?? this.pending
    const other = script ? this.pending : this.scriptPending
    for (const change of edit.changes) {
      pending.note(change, change.what === 'removed' && other?.forget(change.object.id))
      if (change.what === 'set' && change.object === this.song && RETIMES.has(change.key)) {
        this.ui.retime()
      }
    }
    this.options.edited(edit.changes, edit.by)
    this.options.changed()
  }
}
