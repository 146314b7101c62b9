// The notices that follow a state: the missing folder's, and each short disk's. One that the person
// dismissed comes again only when its text changes.
import type { Cancel } from '@vantoro/core'
import type { StorageManager } from '../manager/index.ts'
import type { PlaceState } from '../place/index.ts'
import type { DiskWaits, VolumeId } from '../space/index.ts'
import { backNotice, missingNotice, roomNotice, waitNotice } from './notice-texts.ts'
import type { StorageHost, StorageNotice } from './storage-host.ts'

/** A drive that is replugged at once is worth no notice. */
const MISSING_NOTICE_MS = 10_000

type Host = Pick<StorageHost, 'notice' | 'dismiss' | 'running'>

/** At most one notice for each key. */
class ShownNotices {
  private readonly host: Host
  /**
   * `said` is the whole notice as JSON, so a change in its action counts as well as one in its
   * text.
   */
  private readonly shown = new Map<string, { id: string; said: string }>()

  constructor(host: Host) {
    this.host = host
  }

  /**
   * A copy, so that waitsChanged can hide entries while it goes through them.
   */
  keys(): string[] {
    return [...this.shown.keys()]
  }

  /**
   * Nothing here learns that the person dismissed a notice: its entry stays, and that is what
   * keeps the same text from coming back.
   */
  show(key: string, notice: StorageNotice): void {
    const said = JSON.stringify(notice)
    if (this.shown.get(key)?.said === said) return
    this.hide(key)
    this.shown.set(key, { id: this.host.notice(notice), said })
  }

  /**
   * Forgets the text too, so the same notice can be shown again the next time its cause arises.
   */
  hide(key: string): void {
    const shown = this.shown.get(key)
    if (shown) this.host.dismiss(shown.id)
    this.shown.delete(key)
  }
}

export class StorageNotices {
  private readonly host: Host
  private readonly manager: Pick<StorageManager, 'place' | 'gate' | 'timers'>
  private readonly folder: ShownNotices
  /** By volume key. */
  private readonly waits: ShownNotices
  private readonly rooms: ShownNotices
  /**
   * Null while the folder is there. Once it is missing, `isTold` stays false until the delay has
   * passed, and the notice is shown only after that.
   */
  private absence: { isTold: boolean; cancel: Cancel } | null = null

  constructor(host: Host, manager: Pick<StorageManager, 'place' | 'gate' | 'timers'>) {
    this.host = host
    this.manager = manager
    this.folder = new ShownNotices(host)
    this.waits = new ShownNotices(host)
    this.rooms = new ShownNotices(host)
  }

  placeChanged(now: PlaceState, before: PlaceState): void {
    // Must come before refreshPlace, which clears `absence`. The folder's return is worth telling
    // only if its absence was told, and only at the same path: another path means that another
    // place was taken up.
    if (now.missing) this.folder.hide('back')
    else if (this.absence?.isTold && before.missing?.path === now.path)
      this.folder.show('back', backNotice(before.missing))
    this.refreshPlace()
  }

  refreshPlace(): void {
    const { place, gate, timers } = this.manager
    if (!place.missing) {
      this.folder.hide('missing')
      this.absence?.cancel()
      this.absence = null
    } else if (!this.absence) {
      const tell = (): void => {
        absence.isTold = true
        this.refreshPlace()
      }
      // The first call only starts the delay. If the folder returns in time, the timer is
      // cancelled and nothing is ever shown.
      const absence = { isTold: false, cancel: timers.after(MISSING_NOTICE_MS, tell, true) }
      this.absence = absence
    } else if (this.absence.isTold) {
      // Worked out on each call, as the text depends on the session and on what waits for the
      // folder. show() drops a repeat.
      const inSession = this.host.running() !== null
      this.folder.show('missing', missingNotice(place.missing, gate.missingWaits(), inSession))
    }
  }

  waitsChanged(disks: DiskWaits[]): void {
    for (const disk of disks) {
      // A disk that is short again takes back the word that it had room.
      this.rooms.hide(disk.key)
      this.waits.show(disk.key, waitNotice(disk))
    }
    for (const key of this.waits.keys())
      if (!disks.some((disk) => disk.key === key)) this.waits.hide(key)
    // The missing folder's notice also tells of waits, so it may need a new text.
    this.refreshPlace()
  }

  roomAgain({ key, name }: VolumeId): void {
    this.waits.hide(key)
    this.rooms.show(key, roomNotice(name))
  }
}
