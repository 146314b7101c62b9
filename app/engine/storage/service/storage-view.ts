// The disks and the storage folder's place, as the window shows them. Made from memory alone: it is
// taken for every published state.
import { samePath } from '../../live/index.ts'
import type { StorageManager } from '../manager/index.ts'
import type { PlaceMissing } from '../place/index.ts'
import { roundNeed } from '../space/index.ts'
import type { DiskWaits, Role, VolumeReading } from '../space/index.ts'

const LEVELS = ['missing', 'full', 'short', 'ok'] as const

const ROLE_WORDS: Record<Role, string> = {
  cache: "Vantoro's files",
  data: "Vantoro's settings and sessions",
  set: 'your Live Set',
  recordings: "Live's recordings",
  player: 'captured sound',
  other: "Vantoro's files",
}

interface Waiting {
  count: number
  bytes: number
}

export interface VolumeView {
  name: string
  free: number
  total: number
  level: (typeof LEVELS)[number]
  waiting: Waiting & { need: number }
  /** What lies on it, in words. */
  holds: string
}

export interface OldCopyView {
  path: string
  drive: string
  /** Of the app's own files; null until measured. */
  bytes: number | null
  /** Files that aren't the app's. */
  others?: number
  removing?: true
}

export interface StorageView {
  volumes: VolumeView[]
  /** For room, on any disk. */
  waiting: Waiting
  location: {
    path: string
    custom: boolean
    missing?: Omit<PlaceMissing, 'code'> & {
      waiting: Waiting
      /** The disk of the data folder, where the files could go instead. */
      home?: { drive: string; free: number }
      /** It is the home folder itself. */
      own?: true
    }
  }
  moving?: { copied: number; total: number }
  oldCopy?: OldCopyView
}

function volumeView(reading: VolumeReading, waits: DiskWaits | undefined): VolumeView {
  const { name, free, total, roles } = reading
  const { count = 0, bytes = 0, need = 0 } = waits ?? {}
  const level = reading.level === 'ok' && count > 0 ? 'short' : reading.level
  const holds = [...new Set(roles.map((role) => ROLE_WORDS[role]))].join(', ')
  return { name, free, total, level, waiting: { count, bytes, need: roundNeed(need) }, holds }
}

export function storageView({ place, watch, gate, ctx }: StorageManager): StorageView {
  const readings = watch.view()
  const disks = gate.disks()
  const waitsOn = ({ key }: VolumeReading) => disks.find((disk) => disk.key === key)
  const view: StorageView = {
    volumes: readings.map((reading) => volumeView(reading, waitsOn(reading))),
    waiting: {
      count: disks.reduce((sum, { count }) => sum + count, 0),
      bytes: disks.reduce((sum, { bytes }) => sum + bytes, 0),
    },
    location: { path: place.state.path, custom: place.state.linked },
  }
  if (place.missing) {
    const { why, drive, path } = place.missing
    const { count, bytes } = gate.missingWaits()
    const data = readings.find(({ roles }) => roles.includes('data'))
    const home = data && { home: { drive: data.name, free: data.free } }
    const own = samePath(path, ctx.cache, ctx.platform) && { own: true as const }
    const missing = { why, drive, path, waiting: { count, bytes }, ...home, ...own }
    view.location = { path, custom: true, missing }
    const waiting = { count, bytes, need: 0 }
    const holds = ROLE_WORDS.cache
    if (why === 'drive')
      view.volumes.push({ name: drive, free: 0, total: 0, level: 'missing', waiting, holds })
  }
  view.volumes.sort((a, b) => LEVELS.indexOf(a.level) - LEVELS.indexOf(b.level) || a.free - b.free)
  return view
}
