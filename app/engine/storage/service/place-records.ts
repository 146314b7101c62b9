// The one writer of what the settings remember of the storage folder's places: the one in use, those
// offered for removal, and those that are kept.
import { samePath } from '../../live/index.ts'
import type { Computer, FormerPlace, KeptPlace, StoredStorage } from '../../live/index.ts'
import { overlaps, timedOut } from '../disk/index.ts'
import { markMerged, placeEntry } from '../moves/index.ts'
import type { PlaceApply, RecoveryRecord } from '../moves/index.ts'
import {
  clearProbeFiles,
  driveOf,
  newMarkerId,
  readMarker,
  volumeSerial,
  writeMarker,
} from '../place/index.ts'
import type { CachePlace } from '../place/index.ts'
import type { StorageHost } from './storage-host.ts'

/**
 * Newer entries stand in front, so the oldest ones fall off the end when the list is full.
 */
const MOST_ABANDONED = 5
const MOST_KEPT = 10
/**
 * Limit for reading a serial while a place is being stored. markPlace passes none and gets the
 * probe's own.
 */
const SERIAL_MS = 2000

/**
 * One change to the records, made in a single write. `leftovers` join the list offered for
 * removal, `keep` joins the kept ones and takes the same paths off the offered list, and `unkeep`
 * takes paths off the kept list.
 */
export interface PlaceUpdate {
  /** The place from now on; without it the stored one stays. */
  apply?: PlaceApply | undefined
  leftovers?: FormerPlace[]
  keep?: KeptPlace[] | undefined
  unkeep?: string[]
  /** No longer offered. */
  unabandon?: string[]
}

export interface PlaceRecordsOptions {
  host: Pick<StorageHost, 'log' | 'settings' | 'stored' | 'save'>
  computer: Pick<Computer, 'clock' | 'platform'>
  place: () => Pick<CachePlace, 'state' | 'probe'>
  /** After a recovery, or giving up kept copies, has changed the records. */
  onSettled: () => void
}

export class PlaceRecords {
  private readonly options: PlaceRecordsOptions

  constructor(options: PlaceRecordsOptions) {
    this.options = options
  }

  stored(): StoredStorage {
    return this.options.host.stored()
  }

  /**
   * The serial is read before the save, because the update function can't wait. The rest is worked
   * out inside it, from the record as it is when the write's turn comes. A move home has no
   * location, so no serial is read.
   */
  async applyPlace(update: PlaceUpdate): Promise<void> {
    const { apply } = update
    const serial = apply?.location ? await this.serialOf(apply.location, SERIAL_MS) : null
    await this.save((stored) => {
      const placed = apply ? withPlace(stored, apply.location, apply.id, serial) : stored
      return withFormerPlaces(placed, update, this.options.computer.platform)
    })
  }

  async applyRecovered({
    outcome,
    journal,
    leftovers,
    kept,
    place,
  }: RecoveryRecord): Promise<void> {
    // A journal without `apply` gets one made from its other fields: with `home` set the location
    // is null, which stands for the home folder, otherwise it is `to`.
    const { home, to, id = null, apply = { location: home ? null : to, id } } = journal
    // Only a finished change switches the place. Any other outcome leaves the stored one, unless
    // the recovery names a `place` itself, which goes before both.
    const finished = outcome === 'finished' ? apply : undefined
    await this.applyPlace({ apply: place ?? finished, leftovers, keep: kept })
    this.options.onSettled()
  }

  async keptMerged(paths: string[]): Promise<void> {
    // Saves a write when no kept copy is marked as switched. The update below reads the list
    // again, as it may have changed by its turn.
    if (!this.stored().kept?.some(({ switched }) => switched)) return
    const { platform } = this.options.computer
    await this.save((stored) => ({
      ...stored,
      kept: markMerged(stored.kept ?? [], paths, platform),
    }))
  }

  /** They are offered for removal from now on. */
  async giveUpKept(entries: KeptPlace[]): Promise<void> {
    const leftovers = entries.map(({ path, id }) => placeEntry(path, id))
    await this.applyPlace({ leftovers, unkeep: entries.map(({ path }) => path) })
    this.options.onSettled()
  }

  /** A folder elsewhere gets a marker and its place is stored, so that it can be found on another drive. */
  async markPlace(): Promise<void> {
    const { host, computer } = this.options
    const place = this.options.place()
    const { path, linked, missing } = place.state
    if (missing) return
    // Done for the home folder too, so it stands before the test for a linked one.
    await place.probe(() => clearProbeFiles(path, computer.clock.now()))
    if (!linked) return
    const marked = await place.probe(() => readMarker(path, computer.platform, true))
    // A read that timed out says nothing about the marker. Taking it for a missing one would write
    // a new id over the one that is there.
    if (timedOut(marked)) return
    const id = marked ?? newMarkerId()
    if (!marked) {
      // Returns before anything is stored, so the settings don't name an id whose marker may never
      // have been written.
      if (timedOut(await place.probe(() => writeMarker(path, id, computer)))) return
      const drive = driveOf(path, computer.platform).name
      host.log.info("the folder of Vantoro's files was marked", { drive })
    }
    const serial = await this.serialOf(path)
    const stored = this.stored()
    // Skips a write that would change nothing. A null serial means it couldn't be read, not that
    // it differs: with 'A1' stored, null or 'A1' ends here, and 'B2' is saved.
    if (stored.id === id && stored.location && (serial === null || serial === stored.serial)) return
    await this.save((now) => withPlace(now, path, id, serial))
  }

  async serialOf(folder: string, ms?: number): Promise<string | null> {
    const serial = await this.options.place().probe(() => volumeSerial(folder), ms)
    return timedOut(serial) ? null : serial
  }

  /**
   * The host replaces the whole record, so the settings are spread in first to survive; what the
   * update returns wins over them.
   */
  private save(update: (stored: StoredStorage) => StoredStorage): Promise<void> {
    const { host } = this.options
    return host.save((stored) => ({ ...host.settings(), ...update(stored) }))
  }
}

/**
 * Location, id and serial are dropped together, so a new place can't keep the id or serial of the
 * one before. Without a location, all three stay away: the files are at home.
 */
function withPlace(
  { location: _location, id: _id, serial: _serial, ...others }: StoredStorage,
  location: string | null,
  id: string | null,
  serial: string | null,
): StoredStorage {
  if (!location) return others
  return { ...others, location, ...(id && { id }), ...(serial && { serial }) }
}

/** Whatever is, or holds, the place in use leaves both lists. */
function withFormerPlaces(
  { abandoned: offered = [], kept: held = [], ...others }: StoredStorage,
  { apply, leftovers = [], keep = [], unkeep = [], unabandon = [] }: PlaceUpdate,
  platform: NodeJS.Platform,
): StoredStorage {
  // Already the new place when the update has one, since withPlace ran before.
  const { location, id } = others
  const among = ({ path }: FormerPlace, paths: (string | undefined)[]): boolean =>
    paths.some((other) => other !== undefined && samePath(other, path, platform))
  // The first entry with a path wins, so the order in which the lists are joined decides which one
  // stays.
  const firstOfEach = <Entry extends FormerPlace>(entries: Entry[]): Entry[] =>
    entries.filter((entry, at) => entries.findIndex((one) => among(one, [entry.path])) === at)
  // A matching id is enough even if the path differs, as when a drive comes back under another
  // letter. Without an id only paths count, or entries that lack one would all match.
  const isTakenUp = (entry: FormerPlace): boolean =>
    (id !== undefined && entry.id === id) || among(entry, [location, ...(apply?.unabandon ?? [])])

  const withdrawn = [...keep.map(({ path }) => path), ...unabandon]
  // Newest first: leftovers [A, B] and offered [C] give B, A, C. A place abandoned just now goes
  // in front of them, and isn't held back by `withdrawn`.
  const earlier = [...leftovers.toReversed(), ...offered].filter((one) => !among(one, withdrawn))
  const abandoned = firstOfEach(apply?.abandon ? [apply.abandon, ...earlier] : earlier)
    .filter((entry) => !isTakenUp(entry) && !(location && overlaps(entry.path, location, platform)))
    .slice(0, MOST_ABANDONED)
  const kept = firstOfEach([...keep, ...held])
    .filter((entry) => !isTakenUp(entry) && !among(entry, unkeep))
    .slice(0, MOST_KEPT)
  // An empty list leaves no key in the record.
  return { ...others, ...(abandoned.length > 0 && { abandoned }), ...(kept.length > 0 && { kept }) }
}
