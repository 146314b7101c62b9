// Live reports an object that it made from the session in steps: the object first, then the keys that
// it can read only after loading it. This tracks how long ago an object was made or reloaded.
import { isObjectSettingKey } from '@vantoro/core'
import type { DocNode } from '@vantoro/core'
import { isMaxClass } from '../../live/index.ts'
import type { LiveNode } from '../../live/index.ts'
import type { CaptureScope } from '../scope.ts'
import { isLateDeviceKey } from './key-families.ts'
import type { PersonActivity } from './person-activity.ts'

export const FIRST_READ_MS = 10_000
/** A first read that comes later than this after the making opens no window. */
export const FIRST_READ_LATEST_MS = 60_000
const LOADED_LATELY_MS = 60_000

/** Props whose presence says that Live has read a part of a device. */
const READ_SIGNS = [
  '_mxread',
  '_nmread',
  '_mpsig',
  '_mvread',
  '_zsig',
  '_pcfg',
  '_blobsig',
  '_pstate',
]

export class FirstReads {
  readonly firstReadMs: number
  private readonly scope: CaptureScope
  private readonly person: PersonActivity
  private readonly readAt = new Map<string, number>()

  constructor(scope: CaptureScope, person: PersonActivity, firstReadMs: number) {
    this.scope = scope
    this.person = person
    this.firstReadMs = firstReadMs
  }

  /** `newKeys`: the document keys that this upsert reports for the first time. */
  noteFirstRead({ id, type, props }: DocNode, up: LiveNode, newKeys: ReadonlySet<string>): void {
    if (this.readAt.has(id) || !this.scope.fromSession(id)) return
    const isMax = isMaxClass(props.className)
    const isRead =
      type === 'device'
        ? READ_SIGNS.some((sign) => sign in up.props) ||
          newKeys.values().some((key) => isLateDeviceKey(key) || (isMax && key.startsWith('p:')))
        : newKeys.values().some((key) => isObjectSettingKey(type, key))
    if (isRead) this.readAt.set(id, this.scope.now())
  }

  /** Milliseconds since this Live made the object from the session; infinite when it didn't. */
  madeAgo(docId: string): number {
    return this.scope.since(this.scope.ctx.clipsFromSession.get(docId))
  }

  /** Milliseconds since the first read, or since the making while there was none. */
  readAgo(docId: string): number {
    return Math.min(this.madeAgo(docId), this.scope.since(this.readAt.get(docId)))
  }

  inFirstRead(docId: string): boolean {
    const madeAt = this.scope.ctx.clipsFromSession.get(docId)
    const readAt = this.readAt.get(docId)
    if (madeAt === undefined || readAt === undefined) return false
    const isFresh =
      this.scope.since(readAt) <= this.firstReadMs && readAt - madeAt <= FIRST_READ_LATEST_MS
    return isFresh || this.person.isAway()
  }

  madeByBuild(docId: string): boolean {
    return this.scope.ctx.building() && this.scope.fromSession(docId)
  }

  /** Whether a reload of the device is still fresh, or was within `graceMs`. */
  reloaded(docId: string, graceMs = 0): boolean {
    return this.scope.since(this.scope.ctx.reloadedDevices.get(docId)) < graceMs
  }

  loadedLately(docId: string): boolean {
    return this.madeAgo(docId) < LOADED_LATELY_MS || this.reloaded(docId, LOADED_LATELY_MS)
  }

  justLoaded(docId: string): boolean {
    return this.inFirstRead(docId) || this.reloaded(docId)
  }

  forget(docId: string): void {
    this.readAt.delete(docId)
  }
}
