// What waits at the space gate, summed up for each disk and for the storage folder.
import { totalSize } from '../disk/index.ts'
import type { PlaceMissing } from '../place/index.ts'
import { needText } from './space-texts.ts'
import type { VolumeId } from './volumes.ts'

const NAMES_SHOWN = 3

/** "answer": the storage folder is there, but too slow to be used. */
export type Reason =
  | { for: 'room'; volume: VolumeId; need: number }
  | { for: 'folder'; missing: PlaceMissing }
  | { for: 'answer' }

export interface Waiting {
  size: number
  name: string | undefined
  reason: Reason
}

export interface FolderWaits {
  count: number
  bytes: number
  names: string[]
}

export interface DiskWaits extends FolderWaits {
  key: string
  disk: string
  need: number
}

/** Needs that read the same are the same. */
export const said = (need: number): string => (need > 0 ? needText(need) : '')

const namesOf = (waiting: Waiting[]): string[] => waiting.flatMap(({ name }) => name ?? [])

/** The largest need first. */
export function diskWaits(
  all: Waiting[],
  needOf: (key: string, bytes: number) => number,
): DiskWaits[] {
  const short = all.flatMap((waiting) =>
    waiting.reason.for === 'room' ? [{ ...waiting, volume: waiting.reason.volume }] : [],
  )
  const disks = Array.from(
    Map.groupBy(short, ({ volume }) => volume.key),
    ([key, waiting]): DiskWaits => {
      const bytes = totalSize(waiting)
      const names = namesOf(waiting).slice(0, NAMES_SHOWN)
      const disk = waiting[0]!.volume.name
      return { key, disk, count: waiting.length, bytes, need: needOf(key, bytes), names }
    },
  )
  return disks.sort((a, b) => b.need - a.need || a.disk.localeCompare(b.disk))
}

export function folderWaits(all: Waiting[]): FolderWaits {
  const waiting = all.filter(({ reason }) => reason.for === 'folder')
  const names = [...new Set(namesOf(waiting))].slice(0, NAMES_SHOWN)
  return { count: waiting.length, bytes: totalSize(waiting), names }
}
