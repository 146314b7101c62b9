// The options of a virtual Live: all have defaults, and the command line uses the same names.
import type { Clock, Json, Logger, NewId } from '@vantoro/core'
import type { HabitName } from './habits/index.ts'
import { PRODUCTS, type Product } from './rig.ts'
import { FEATURES, SERVICES, STATES, type Service, type ServiceState } from './script/features.ts'

export interface Fill {
  tracks: number
  clips: number
  notes: number
}

export interface LiveOptions {
  /** Where the script listens; 0 takes a free port. */
  port?: number
  /** False: no port is opened, and connections come through `script.accept`. */
  listens?: boolean
  token?: string
  /** Where the script says how it is reached. Without one only those who are told of this Live reach it. */
  discoveryFile?: string
  /** Where the native helper says whether a dialog is open; it isn't written without one. */
  devicesFile?: string
  /** Time between two batches of changes. */
  tickMs?: number

  /** The Set: the file to open, which is made when it isn't there; tracks full of music, a number of empty tracks, or a new Set. */
  setFile?: string
  demo?: boolean
  tracks?: number
  returns?: number
  /** A Set of this size, to see what it costs. */
  fill?: Fill
  /** The file has no track ids, mark or point: a Set that no Vantoro has seen. */
  olderSet?: boolean
  songLengthLimit?: number

  liveVersion?: string
  /** The system that Live runs on, as Node names it: on "win32" the lines of its files end in CRLF. */
  platform?: string
  /** Live's program; without one a folder is made that holds what the app looks for beside it. */
  liveProgram?: string
  edition?: Product
  maxTracks?: number
  linksLimited?: boolean
  /** The classes of Live's devices that this edition doesn't include. */
  devicesOff?: readonly string[]
  plugins?: readonly string[]
  /** Plug-ins that Live lists but can't load. */
  deadPlugins?: readonly string[]
  /** Live's plug-in database, which is made when it isn't there. */
  pluginList?: string
  /** Formats whose switches are all off: "vst2", "vst3". */
  pluginFormatsOff?: readonly string[]
  /** Packs that are installed from the start, by their ids. A folder that is no pack yet becomes one. */
  packs?: Readonly<Record<string, readonly [folder: string, name: string]>>
  noMax?: boolean
  /** How many seconds a Max device takes to load. */
  maxLoadSeconds?: number
  /** The app's Player is installed, and the folder through which it is reached. */
  player?: boolean
  playerDir?: string
  playerVersion?: string

  /** Habits that are other than usual from the start. */
  habits?: Partial<Record<HabitName, Json>>
  /** The parts of the script that run inside Live; all of them are ready unless named here. */
  services?: Partial<Record<Service, ServiceState>>
  /** Features that this script doesn't have. */
  lacks?: readonly string[]
  /** What the script says of its native helper, where that isn't what the services' states say. */
  nativeHelper?: string
  /** The generation of the native helper. */
  nativeGen?: number
  /** How long fades take to be read after the other settings. */
  nativeFadesDelay?: number
  /** How many objects' texts are read at a tick. */
  nativeTextsPerStep?: number
  /** How many ticks a batch of commands takes. */
  slowApplyTicks?: number
  /** So much later than clips, of which it tells after `tickMs`, it tells of automation. */
  lanesDelayMs?: number
  /** How long freezing a track takes. */
  freezeMs?: number
  localView?: boolean

  /** What Live is told to show is also written here, a line of JSON each. */
  flashFile?: string
  peersFile?: string

  /** For a Live on a simulated computer: its process id, its environment, and where it is installed. */
  pid?: number
  env?: Readonly<Record<string, string | undefined>>
  installDir?: string
  /** `installDir` outlasts this Live, and the program in it starts a new one when none runs. */
  installed?: boolean
  /** Windows can start its program, for which it needs a copy of Node; other systems always can. */
  startable?: boolean
  /** Under it Live lists its packs. */
  homeDir?: string
  newId?: NewId
  clock?: Clock
  log?: Logger
}

/** A misspelt word would have no effect, and a test would pass without what it was written for. */
export function oneOf(what: string, given: unknown, known: readonly unknown[]): void {
  if (known.includes(given)) return
  throw new Error(`${what} can't be ${JSON.stringify(given)}, only ${known.join(', ')}`)
}

export function checkOptions({ edition, lacks, pluginFormatsOff, services }: LiveOptions): void {
  if (edition !== undefined) oneOf('the edition', edition, PRODUCTS)
  for (const feature of lacks ?? []) oneOf('a feature', feature, FEATURES)
  for (const format of pluginFormatsOff ?? []) oneOf('a format', format, ['vst2', 'vst3'])
  for (const [service, state] of Object.entries(services ?? {})) checkService(service, state)
}

export function checkService(service: string, state: string): void {
  oneOf('a service', service, SERVICES)
  oneOf("a service's state", state, STATES)
}
