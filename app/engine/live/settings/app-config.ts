// The settings file's record. Keys are validated separately: a bad value doesn't affect the others.
import { ID_PATTERN, isPictureHash, isPlainObject } from '@vantoro/core'
import { parseEdition } from '../edition.ts'
import type { LiveEdition } from '../edition.ts'
import { sanitizeHosting } from './hosting.ts'
import type { Hosting } from './hosting.ts'
import {
  finite,
  flag,
  listOf,
  matching,
  notBlank,
  oneOf,
  pick,
  recordOf,
  text,
  whole,
} from './value-rules.ts'
import type { Rule, Rules } from './value-rules.ts'

export const THEMES = ['system', 'dark', 'light'] as const
export const KNOWN_LIVES = 8
export const TOLD_LIVES = 64

/** A Live that was connected once. */
export interface KnownLive {
  program: string
  version?: string
  edition?: LiveEdition
}

export interface FormerPlace {
  path: string
  id?: string
}

export interface KeptPlace extends FormerPlace {
  /** What was set aside when the place changed, until it is merged back. */
  switched?: { from: string; aside?: string; merged?: true; merges?: string[] }
}

export interface StoredStorage {
  cap?: 'auto' | 'none' | number
  keepDays?: number
  auto?: boolean
  location?: string
  id?: string
  serial?: string
  abandoned?: FormerPlace[]
  kept?: KeptPlace[]
}

export interface SessionMoment {
  room: string
  at: number
}

export interface AppConfig {
  server?: string
  name?: string
  color?: string
  peer?: string
  theme?: (typeof THEMES)[number]
  hosting?: Hosting
  setupDone?: boolean
  telemetry?: boolean
  telemetryId?: string
  showSelectedTracks?: boolean
  applyDeviceChanges?: 'pause' | 'now'
  undoMine?: boolean
  undoKeys?: boolean
  hearPlugins?: boolean
  renderPlugins?: boolean
  renderWarm?: boolean
  renderWarmInstances?: number
  renderWarmMemoryMb?: number
  pluginPlayer?: boolean
  addPluginsToLive?: boolean
  captureDevices?: boolean
  pluginFolders?: string[]
  contentFolders?: string[]
  shareFolders?: string[]
  setsFolder?: string
  updates?: { channel: 'stable' | 'beta'; automatic: boolean }
  resumeAfterRestart?: SessionMoment
  privateOffer?: { url: string; private: boolean; at: number }
  sessionRunning?: SessionMoment
  lastLive?: KnownLive
  knownLives?: KnownLive[]
  /** People's Lives of which the person was told that they differ. */
  toldLives?: string[]
  picture?: string | null
  pictureDirty?: boolean
  nameDirty?: boolean
  pictureAccount?: string
  nameAccount?: string
  storage?: StoredStorage
}

const path = text(400, 1)
const placeId = matching(/^[\w-]{8,64}$/)
const folders = (most: number): Rule<string[]> => listOf(notBlank(text()), most)
const moment = recordOf<SessionMoment>({ room: text(), at: finite }, ['room', 'at'])

const trimmed: Rule<string> = (value) => {
  const folder = typeof value === 'string' ? value.trim() : ''
  return text(400, 1)(folder)
}

const cap: Rule<'auto' | 'none' | number> = (value) =>
  value === 'auto' || value === 'none' || (finite(value) ?? 0) >= 1
    ? (value as 'auto' | 'none' | number)
    : undefined

const switched: Rule<NonNullable<KeptPlace['switched']>> = (value) => {
  const place = recordOf<{ from: string; aside?: string; merged?: boolean; merges?: string[] }>(
    { from: path, aside: path, merged: flag, merges: listOf(path, 20) },
    ['from'],
  )(value)
  if (!place) return undefined
  const { from, aside, merged, merges } = place
  return {
    from,
    ...(aside !== undefined && { aside }),
    ...(aside !== undefined && merged && { merged }),
    ...(merges && merges.length > 0 && { merges }),
  }
}

const STORAGE: Rules<StoredStorage> = {
  cap,
  keepDays: whole(1, 3650),
  auto: flag,
  location: text(400),
  id: placeId,
  serial: matching(/^[0-9]{1,40}$/),
  abandoned: listOf(recordOf<FormerPlace>({ path, id: placeId }, ['path']), 5),
  kept: listOf(recordOf<KeptPlace>({ path, id: placeId, switched }, ['path']), 10),
}

const knownLive = recordOf<KnownLive>(
  {
    program: notBlank(text(1000)),
    version: text(40),
    edition: (value) => parseEdition(value) ?? undefined,
  },
  ['program'],
)

const knownLives: Rule<KnownLive[]> = (value) => {
  const programs = new Set<string>()
  const isFirst = ({ program }: KnownLive): boolean =>
    !programs.has(program) && Boolean(programs.add(program))
  return listOf(knownLive, Infinity)(value)?.filter(isFirst).slice(0, KNOWN_LIVES)
}

const RULES: Rules<AppConfig> = {
  server: text(),
  name: text(),
  color: text(),
  peer: matching(ID_PATTERN),
  theme: oneOf(...THEMES),
  hosting: sanitizeHosting,
  setupDone: flag,
  telemetry: flag,
  telemetryId: matching(/^[\w-]{16,64}$/),
  showSelectedTracks: flag,
  applyDeviceChanges: oneOf('pause', 'now'),
  undoMine: flag,
  undoKeys: flag,
  hearPlugins: flag,
  renderPlugins: flag,
  renderWarm: flag,
  renderWarmInstances: whole(1, 16),
  renderWarmMemoryMb: whole(0, 1_048_576),
  pluginPlayer: flag,
  addPluginsToLive: flag,
  captureDevices: flag,
  pluginFolders: folders(32),
  contentFolders: folders(64),
  shareFolders: folders(64),
  setsFolder: trimmed,
  updates: recordOf({ channel: oneOf('stable', 'beta'), automatic: flag }, [
    'channel',
    'automatic',
  ]),
  resumeAfterRestart: moment,
  privateOffer: recordOf({ url: text(), private: flag, at: finite }, ['url', 'private', 'at']),
  sessionRunning: moment,
  lastLive: knownLive,
  knownLives,
  toldLives: listOf(text(), TOLD_LIVES),
  picture: (value) => (value === null || isPictureHash(value) ? value : undefined),
  pictureDirty: flag,
  nameDirty: flag,
  pictureAccount: text(),
  nameAccount: text(),
  storage: recordOf(STORAGE),
}

/** The valid settings in the value; none when it isn't a record. */
export const sanitize = (value: unknown): AppConfig =>
  isPlainObject(value) ? pick(RULES, value) : {}
