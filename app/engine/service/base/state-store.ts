// The one state that flows edit in place, its notices and its pending step, and the publishing of
// copies of it.
import { valuesEqual } from '@vantoro/core'
import type { Cancel, Clock } from '@vantoro/core'
import type { AppState, NewNotice, Notice, Pending } from '../types/index.ts'

const PUBLISH_EVERY_MS = 50
const MAX_NOTICES = 20

export interface StateStoreOptions {
  clock: Clock
  publishEveryMs?: number | undefined
  beforePublish(): void
  publish(state: AppState): void
}

export class StateStore {
  readonly state: AppState
  private readonly options: StateStoreOptions
  private readonly sessionNotices = new Set<string>()
  private copy: AppState
  private isOpen = false
  private cancelPublish: Cancel | undefined
  private noticeCount = 0

  constructor(state: AppState, options: StateStoreOptions) {
    this.state = state
    this.options = options
    this.copy = structuredClone(state)
  }

  /** Shares nothing with `state`, and is never edited. */
  get published(): AppState {
    return this.copy
  }

  /** Changes lead to publishes only between `open` and `close`. */
  open(): void {
    this.isOpen = true
  }

  close(): void {
    this.isOpen = false
    this.clearTimer()
  }

  changed(): void {
    if (this.cancelPublish || !this.isOpen) return
    const { clock, publishEveryMs = PUBLISH_EVERY_MS } = this.options
    this.cancelPublish = clock.after(publishEveryMs, () => this.publishChanges(), true)
  }

  publishNow(): void {
    this.options.beforePublish()
    this.publish()
  }

  /** Much that counts as a change leaves the state as it was. */
  private publishChanges(): void {
    this.clearTimer()
    this.options.beforePublish()
    if (!valuesEqual(this.state, this.copy)) this.publish()
  }

  private publish(): void {
    this.clearTimer()
    this.state.rev++
    this.copy = structuredClone(this.state)
    this.options.publish(this.copy)
  }

  setPending(kind: Pending['kind'], step: string): Pending {
    this.changed()
    return (this.state.pending = { kind, step })
  }

  clearPending(): void {
    this.state.pending = null
    this.changed()
  }

  /** Returns its id, or that of an equal notice that is listed already. A session's notice ends with it. */
  notice(notice: NewNotice, ofSession = false): string {
    const { notices } = this.state
    const same = notices.find(({ title, body }) => title === notice.title && body === notice.body)
    if (same) return same.id
    const id = `n${++this.noticeCount}`
    notices.unshift({ ...notice, id, at: this.options.clock.now() })
    if (notices.length > MAX_NOTICES) this.makeRoom()
    if (ofSession) this.sessionNotices.add(id)
    this.changed()
    return id
  }

  /** The commonest title gives way: a large song may bring a notice for each of dozens of lacking plug-ins. */
  private makeRoom(): void {
    const { notices } = this.state
    const counts = notices.map(
      ({ title }) => notices.filter((other) => other.title === title).length,
    )
    const [dropped] = notices.splice(counts.lastIndexOf(Math.max(...counts)), 1)
    this.sessionNotices.delete(dropped!.id)
  }

  dismiss(id: unknown): void {
    this.removeNotices((notice) => notice.id === id)
  }

  removeNotices(goes: (notice: Notice) => boolean): void {
    const gone = this.state.notices.filter(goes)
    if (gone.length === 0) return
    this.state.notices = this.state.notices.filter((notice) => !gone.includes(notice))
    for (const { id } of gone) this.sessionNotices.delete(id)
    this.changed()
  }

  removeSessionNotices(): void {
    this.removeNotices(({ id }) => this.sessionNotices.has(id))
  }

  private clearTimer(): void {
    this.cancelPublish?.()
    this.cancelPublish = undefined
  }
}
