// The engine's one gate for large writes. A write that doesn't fit above its disk's floor, or whose
// folder can't be reached, queues here; the queue is served after every measurement.
import { Emitter, noopLogger } from '@vantoro/core'
import type { Cancel, LogFields, Logger } from '@vantoro/core'
import type { CachePlace } from '../place/index.ts'
import { Admissions } from './admissions.ts'
import { fits, shortfall } from './space-rules.ts'
import type { SpaceWatch, VolumeReading } from './space-watch.ts'
import type { VolumeId } from './volumes.ts'
import { diskWaits, folderWaits, said } from './waits.ts'
import type { DiskWaits, FolderWaits, Reason, Waiting } from './waits.ts'
import { NO_GRANT } from './write-gate.ts'
import type { SpaceGrant, WaitOptions, WriteGate } from './write-gate.ts'

/** A hold that isn't refused again for this long is dropped. */
const HOLD_MS = 180_000
/**
 * Doubles with each time the disk was found full: 2, 4, 8, 16 and 32 s, then 60 s from the sixth
 * time on.
 */
const FULL_PAUSE_MS = 2000
const LONGEST_PAUSE_MS = 60_000

interface Write {
  path: string
  size: number
  kind: string
  /**
   * The order of arrival, which decides between writes of the same rank and size.
   */
  seq: number
  /** It needs no room, only the storage folder. */
  reach?: true
}

interface Waiter extends Write, Waiting {
  /**
   * Monotonic time before which it isn't admitted for room, even if it would fit.
   */
  notBefore: number
  onWait: WaitOptions['onWait']
  admit(grant: SpaceGrant): void
}

/** Work that was refused by `allows` and will ask again. */
interface Hold extends Waiting {
  /**
   * When it was last refused; each new refusal renews it.
   */
  at: number
}

export interface SpaceGateEvents {
  /** What waits, as the person would read it, has changed. */
  waiting: [disks: DiskWaits[]]
  /** Nothing waits for this volume any more. */
  room: [volume: VolumeId]
}

/** Files that a Set needs first, then the smaller, then the earlier. */
const order = (a: Write, b: Write): number =>
  Number(b.kind === 'set') - Number(a.kind === 'set') || a.size - b.size || a.seq - b.seq

const waitsOn = ({ reason }: Waiting, key: string): boolean =>
  reason.for === 'room' && reason.volume.key === key

/**
 * Callers either wait for a grant (whenFits, whenReachable) or ask again by themselves (allows).
 * Waiters sit in the queue and are admitted by pump; refused askers are kept as holds, only to be
 * counted and shown. Room is judged by the last reading less the admitted bytes that it can't show
 * yet, so a grant has to be released once its write is over.
 */
export class SpaceGate extends Emitter<SpaceGateEvents> implements WriteGate {
  readonly place: CachePlace | undefined
  private readonly watch: SpaceWatch
  private readonly log: Logger
  private readonly admissions: Admissions
  private readonly queue = new Set<Waiter>()
  private readonly holds = new Map<string, Hold>()
  private arrivals = 0
  private waitsBegun = 0
  /**
   * Starts as the picture of nothing waiting, so no event goes out until something does.
   */
  private picture = this.pictureOf([], folderWaits([]))
  private pictureIsStale = false
  private endHurry: Cancel | undefined

  constructor(watch: SpaceWatch, { log, place }: { log?: Logger; place?: CachePlace } = {}) {
    super()
    this.watch = watch
    this.log = log ?? noopLogger
    this.place = place
    this.admissions = new Admissions(watch)
    // The order matters: released writes that this reading shows are settled first, otherwise pump
    // would subtract them a second time from the free space. A release at the very moment the
    // measurement began stays counted until the next one.
    watch.on('measured', (began) => {
      this.admissions.settle((releasedAt) => releasedAt < began)
      for (const [id, { at }] of this.holds) if (this.now() - at > HOLD_MS) this.drop(id)
      void this.pump()
    })
    // Pumps at once besides asking for a measurement, since waiters that need only the folder
    // don't depend on free space.
    const placeChanged = (): void => {
      this.wake()
      void this.pump()
    }
    place?.on('change', placeChanged)
    place?.on('usable', (usable) => usable && placeChanged())
  }

  /**
   * Grants at once if the write fits and nobody ahead of it waits for the same volume; otherwise
   * it queues. A caller whose write failed on a full disk passes in full how often that happened,
   * and then it always queues, with a pause. Rejects with the signal's reason when aborted.
   */
  async whenFits(
    path: string,
    size: number,
    kind: string,
    options: WaitOptions & { full?: number } = {},
  ): Promise<SpaceGrant> {
    const { signal, full = 0 } = options
    signal?.throwIfAborted()
    const write = { path, size: Math.max(0, size), kind, seq: ++this.arrivals }
    const asked = this.now()
    // A folder that can't be reached isn't measured. After a full disk the stored reading is no
    // longer believed, so a fresh one is asked for.
    const volume = this.folderReason(path) ? null : await this.watch.volume(path, full > 0)
    signal?.throwIfAborted()
    // Looked at again, since the place may have changed during the measurement.
    const reason = this.folderReason(path)
    if (reason) return this.enqueue(write, reason, options)
    // A write is never held for want of a measurement.
    if (!volume) return NO_GRANT
    const { key, name, free } = volume
    // The fresh reading was taken after the question was asked, so it shows what was released on
    // this volume up to then. Other volumes weren't read and keep their counts.
    if (full > 0) this.admissions.settle((at, onKey) => onKey === key && at <= asked)
    const need = shortfall(this.admissions.projected(volume), size)
    const isAhead = (other: Waiter): boolean => waitsOn(other, key) && order(other, write) < 0
    // Nothing is awaited between the check and the grant, so two callers can't both take the same
    // room. A newcomer may pass a larger write of its own kind, but not one that sorts before it:
    // a render waits behind any Set file queued for the disk, even if the render would fit.
    if (full <= 0 && need === 0 && !this.queue.values().some(isAhead))
      return this.admissions.grant(key, size)

    options.onWait?.({ disk: name, free, need })
    const fields = { disk: name, size, kind, free, need }
    if (full > 0)
      this.logWait('a write found its disk full: it waits for room', { ...fields, full })
    else this.logWait('a write waits for room', fields)
    return this.enqueue(write, { for: 'room', volume: { key, name }, need }, options)
  }

  /**
   * Never looks at free space and yields no grant. The size serves only the order and the counts
   * of what waits.
   */
  async whenReachable(path: string, options: WaitOptions & { size?: number } = {}): Promise<void> {
    options.signal?.throwIfAborted()
    const reason = this.folderReason(path)
    if (!reason) return
    const size = Math.max(0, options.size ?? 0)
    await this.enqueue(
      { path, size, kind: 'set', seq: ++this.arrivals, reach: true },
      reason,
      options,
    )
  }

  /** Reserves nothing. */
  async allows(path: string, size: number, hold?: { id: string; name?: string }): Promise<boolean> {
    // Without a hold the refusal leaves no trace. The same goes for a place that is merely
    // unusable for now, so such work isn't shown as waiting.
    const refuse = (reason: Reason): false => {
      if (!hold || reason.for === 'answer') return false
      this.holds.set(hold.id, { size: Math.max(0, size), name: hold.name, reason, at: this.now() })
      this.changed()
      return false
    }
    const reason = this.folderReason(path)
    if (reason) return refuse(reason)
    const volume = await this.watch.volume(path)
    // Read before the hold is dropped, because the volume is needed afterwards to tell whether
    // anything else still waits for it.
    const held = hold && this.holds.get(hold.id)?.reason
    const need = volume ? shortfall(this.admissions.projected(volume), size) : 0
    // A volume that can't be read refuses nothing, as in whenFits.
    if (!volume || need === 0) {
      if (hold) this.drop(hold.id)
      if (held?.for === 'room') this.through(held.volume)
      return true
    }
    const { key, name, free } = volume
    // Logged when a hold begins to wait for room, not at each repeated question. For take:a the
    // log gets only take.
    if (hold && held?.for !== 'room') {
      const what = hold.id.split(':')[0]
      this.log.info('a file waits for room on its disk', { disk: name, size, free, what })
    }
    return refuse({ for: 'room', volume: { key, name }, need })
  }

  drop(holdId: string): void {
    if (this.holds.delete(holdId)) this.changed()
  }

  /** Has the disks measured now. */
  wake(): void {
    this.watch.soon()
  }

  /**
   * The shortfall is taken for the summed bytes of a volume, so the floor counts once per disk and
   * not once per file. A volume without a reading shows a need of 0.
   */
  disks(): DiskWaits[] {
    return diskWaits(this.waiting(), (key, bytes) => {
      const volume = this.watch.known(key)
      return volume ? shortfall(this.admissions.projected(volume), bytes) : 0
    })
  }

  missingWaits(): FolderWaits {
    return folderWaits(this.waiting())
  }

  private now(): number {
    return this.watch.clock.monotonic()
  }

  private waiting(): Waiting[] {
    return [...[...this.queue].sort(order), ...this.holds.values()]
  }

  /**
   * A missing folder comes before one that is just unusable: the first is shown to the person, the
   * second only delays. Null means that the path can be used now.
   */
  private folderReason(path: string): Reason | null {
    const missing = this.place?.missingFor(path)
    if (missing) return { for: 'folder', missing }
    return this.place?.unusableFor(path) ? { for: 'answer' } : null
  }

  private enqueue(
    write: Write,
    reason: Reason,
    { signal, name, onWait, full = 0 }: WaitOptions & { full?: number },
  ): Promise<SpaceGrant> {
    if (reason.for === 'folder') {
      const { missing } = reason
      const { drive, why } = missing
      onWait?.({ disk: drive, free: 0, need: 0, missing })
      const fields = { drive, why, size: write.size, kind: write.kind }
      this.logWait("a write waits for the folder of Vantoro's files to be reached", fields)
    }
    const { promise, resolve, reject } = Promise.withResolvers<SpaceGrant>()
    // Keeps the disk of this path among the measured ones for as long as the write waits, and asks
    // for a measurement now. Without it a disk that no other folder lies on would not be read in
    // the regular rounds.
    const unwatch = this.watch.watch(write.path, 'other')
    // Both ways out, admission and cancellation, pass through here, so the queue, the watch and
    // the abort listener are cleaned up together before the promise settles.
    const leave = (): void => {
      this.queue.delete(waiter)
      unwatch()
      signal?.removeEventListener('abort', cancel)
      this.changed()
    }
    const cancel = (): void => (leave(), reject(signal?.reason))
    const admit = (grant: SpaceGrant): void => (leave(), resolve(grant))
    const pause = full > 0 ? Math.min(LONGEST_PAUSE_MS, FULL_PAUSE_MS * 2 ** (full - 1)) : 0
    const waiter: Waiter = { ...write, name, reason, onWait, admit, notBefore: this.now() + pause }
    // A signal that has already aborted fires no event, which is why the callers check it before
    // they come here.
    signal?.addEventListener('abort', cancel)
    this.queue.add(waiter)
    this.changed()
    return promise
  }

  /** Passes may overlap, so a waiter is looked up again after every wait. */
  private async pump(): Promise<void> {
    const passed = new Map<string, VolumeId>()
    let [admitted, folderBack] = [0, 0]
    // Works on a sorted copy, since admitting removes waiters from the queue. One that doesn't fit
    // is passed over and doesn't end the pass, so a smaller write behind it can still go.
    for (const waiter of [...this.queue].sort(order)) {
      if (this.waitsForFolder(waiter)) continue
      const volume = waiter.reach ? null : await this.watch.volume(waiter.path)
      // During the measurement the waiter may have been cancelled or admitted by another pass, or
      // its folder may have gone.
      if (!this.queue.has(waiter) || this.waitsForFolder(waiter)) continue
      const { reason } = waiter
      if (reason.for === 'folder') folderBack++
      // A write that needs only the folder, or whose volume can't be read, has no volume here and
      // is admitted without a grant.
      if (volume && !this.hasRoom(waiter, volume)) continue
      // The grant is counted immediately, so the next waiter in this pass is judged by what is
      // left.
      waiter.admit(volume ? this.admissions.grant(volume.key, waiter.size) : NO_GRANT)
      admitted++
      if (reason.for === 'room') passed.set(reason.volume.key, reason.volume)
    }
    if (admitted + folderBack > 0) {
      const fields = { admitted, waiting: this.queue.size, ...(folderBack > 0 && { folderBack }) }
      this.log.info('writes that waited for room go on', fields)
    }
    // Only after the loop, so that a volume is reported once however many of its writes went on.
    for (const volume of passed.values()) this.through(volume)
    this.changed()
  }

  /** Tells the waiter when the reason is news to it. */
  private waitsForFolder(waiter: Waiter): boolean {
    const reason = this.folderReason(waiter.path)
    // While the place is merely unusable the waiter stays put and keeps its old reason; nothing is
    // told.
    if (reason?.for !== 'folder') return reason !== null
    const { missing } = reason
    const known = waiter.reason.for === 'folder' ? waiter.reason.missing : undefined
    waiter.reason = reason
    if (known?.drive !== missing.drive || known.why !== missing.why)
      waiter.onWait?.({ disk: missing.drive, free: 0, need: 0, missing })
    return true
  }

  /** Likewise. */
  private hasRoom(waiter: Waiter, volume: VolumeReading): boolean {
    const left = this.admissions.projected(volume)
    // The pause holds even where there is room, so the need computed below can be 0.
    if (this.now() >= waiter.notBefore && fits(left, waiter.size)) return true
    const { key, name, free } = volume
    const need = shortfall(left, waiter.size)
    const known = waiter.reason
    waiter.reason = { for: 'room', volume: { key, name }, need }
    // Compared as the need would be said, so that small movements of the free space don't call the
    // waiter each time.
    if (known.for !== 'room' || said(known.need) !== said(need))
      waiter.onWait?.({ disk: name, free, need })
    return false
  }

  /**
   * Holds count too: the event stays back while one of them still waits for the volume.
   */
  private through(volume: VolumeId): void {
    if (!this.waiting().some((waiting) => waitsOn(waiting, volume.key))) this.emit('room', volume)
  }

  /** Once for a whole burst: a Set's thousand samples may queue, or be cancelled, at the same moment. */
  private changed(): void {
    if (this.pictureIsStale) return
    this.pictureIsStale = true
    // Runs once the current burst of calls is over. The flag is cleared only there, so further
    // changes until then add no timer.
    this.watch.clock.after(0, () => this.refreshPicture(), true)
  }

  private refreshPicture(): void {
    this.pictureIsStale = false
    const disks = this.disks()
    // The old handle is given back before a new one is taken, so the gate holds at most one, and
    // none when no disk is waited for.
    this.endHurry?.()
    this.endHurry = disks.length > 0 ? this.watch.hurry() : undefined
    const picture = this.pictureOf(disks, this.missingWaits())
    if (picture === this.picture) return
    this.picture = picture
    this.emit('waiting', disks)
  }

  private pictureOf(disks: DiskWaits[], folder: FolderWaits): string {
    // Needs enter as they are said, so a change too small to be seen leaves the text equal and
    // sends no event.
    return JSON.stringify([disks.map((disk) => ({ ...disk, need: said(disk.need) })), folder])
  }

  /** The first 20, then every 100th. */
  private logWait(message: string, fields: LogFields): void {
    if (++this.waitsBegun <= 20 || this.waitsBegun % 100 === 0) this.log.info(message, fields)
  }
}
