// The sessions that this computer hosts and those that it joined: joined.json and hosted.json.
import { join } from 'node:path'
import { isPlainObject } from '@vantoro/core'
import { parseLink } from '../../access/index.ts'
import type { SentInvite } from '../../access/index.ts'
import { sameStamp } from '../../live/index.ts'
import type { Computer, FileStamp } from '../../live/index.ts'
import { UNTITLED, setNameOfPath } from '../../session/index.ts'
import { stampOf } from '../../sets/index.ts'
import { RecordFile } from './record-file.ts'

const MAX_HOSTED = 50
const MAX_JOINED = 30
const KEY_PART = /^[\w-]{43}$/

export interface SessionRecord {
  room: string
  name: string
  server: string
  usedAt: number
  kind?: string
  liveMajor?: number
  /** The path of the session's Set on this computer. */
  set?: string
  /** That file as it was last saved, by which it is known again where it has moved. */
  saved?: FileStamp
  /** The session's version is being taken into a Set made for it, and that first run hasn't finished. */
  fresh?: boolean
  /** What the person has said of other sessions, one of which was made from the other's Set. */
  songs?: { room: string; isSame: boolean }[]
  /** Sets beside this one that were made from it and are other songs, as the person has said. */
  otherSongs?: string[]
}

export interface JoinedRecord extends SessionRecord {
  link: string
  host?: string
}

/** A private session's key pair: `x` is public and names its passage. */
export interface PrivateKey {
  x: string
  d: string
}

export interface BannedAccount {
  /** The ban's id. */
  ban: string
  /** The account's token in the session. */
  token: string
}

export interface HostedRecord extends SessionRecord {
  editorKey: string
  viewerKey: string
  ownerKey?: string
  createdAt: number
  private?: { key: PrivateKey }
  /** The address in the invite links that were given out. */
  inviteUrl?: string
  /** The host has read that the session stays where it began. */
  toldPlace?: boolean
  /** Nobody is invited to a session that won't let them in. */
  banned?: BannedAccount[]
  /** To those who may have yet to answer. */
  invites?: SentInvite[]
  /** Somebody was, since the links were made, whose account isn't known: any of the invites may be theirs. */
  removed?: boolean
  /** The room was made for the Set, and may hold only a part of it: its first start hasn't finished. */
  partial?: boolean
}

export interface AllRecords {
  hosted: HostedRecord[]
  joined: JoinedRecord[]
  /** In place of a missing record: the Set came from another computer, or the app was installed anew. */
  kept?: SessionRecord[]
}

export const allOf = ({ hosted, joined, kept = [] }: AllRecords): SessionRecord[] => [
  ...joined,
  ...hosted,
  ...kept,
]

type FieldTypes = Record<string, 'string' | 'number' | 'boolean' | 'object'>

const REQUIRED: FieldTypes = { room: 'string', name: 'string', server: 'string', usedAt: 'number' }
const OPTIONAL: FieldTypes = {
  kind: 'string',
  liveMajor: 'number',
  set: 'string',
  saved: 'object',
  fresh: 'boolean',
}

function isRecord(
  value: unknown,
  required: FieldTypes,
  optional: FieldTypes,
): value is Record<string, unknown> {
  if (!isPlainObject(value)) return false
  const has = ([field, type]: [string, string]): boolean => typeof value[field] === type
  return (
    Object.entries({ ...REQUIRED, ...required }).every(has) &&
    Object.entries({ ...OPTIONAL, ...optional }).every(
      (rule) => value[rule[0]] === undefined || has(rule),
    )
  )
}

const isJoined = (value: unknown): value is JoinedRecord =>
  isRecord(value, { link: 'string' }, { host: 'string' }) &&
  hasSongs(value) &&
  parseLink(value.link as string) !== null

const isHosted = (value: unknown): value is HostedRecord =>
  isRecord(
    value,
    { editorKey: 'string', viewerKey: 'string', createdAt: 'number' },
    {
      ownerKey: 'string',
      partial: 'boolean',
      removed: 'boolean',
      inviteUrl: 'string',
      toldPlace: 'boolean',
    },
  ) &&
  (value.private === undefined || isPrivateRecord(value.private)) &&
  hasSongs(value) &&
  isListOf(value.banned, ['ban', 'token']) &&
  isListOf(value.invites, ['id', 'account', 'email', 'access'])

const hasSongs = ({ songs, otherSongs = [] }: Record<string, unknown>): boolean =>
  isListOf(songs, ['room']) &&
  Array.isArray(otherSongs) &&
  otherSongs.every((path) => typeof path === 'string')

/** Whether it is absent, or a list of records with these texts. */
const isListOf = (value: unknown, texts: string[]): boolean =>
  value === undefined ||
  (Array.isArray(value) &&
    value.every(
      (one) => isPlainObject(one) && texts.every((name) => typeof one[name] === 'string'),
    ))

function isPrivateRecord(value: unknown): boolean {
  const key = isPlainObject(value) && value.key
  return (
    isPlainObject(key) &&
    [key.x, key.d].every((part) => typeof part === 'string' && KEY_PART.test(part))
  )
}

export class SessionRecords {
  readonly hosted: RecordFile<HostedRecord>
  readonly joined: RecordFile<JoinedRecord>

  constructor(computer: Pick<Computer, 'dataDir' | 'clock'>) {
    const [hosted, joined] = [
      join(computer.dataDir, 'hosted.json'),
      join(computer.dataDir, 'joined.json'),
    ]
    this.hosted = new RecordFile({ path: hosted, most: MAX_HOSTED, isValid: isHosted }, computer)
    this.joined = new RecordFile({ path: joined, most: MAX_JOINED, isValid: isJoined }, computer)
  }

  async load(): Promise<AllRecords> {
    const [hosted, joined] = await Promise.all([this.hosted.load(), this.joined.load()])
    return { hosted, joined }
  }

  /** After a save of the session's Set; gives its stamp, if the file is there. */
  async noteSave(room: string): Promise<FileStamp | undefined> {
    let last: FileStamp | undefined
    for (const file of [this.hosted, this.joined]) {
      const { set, saved } = (await file.find(room)) ?? {}
      const now = set && (await stampOf(set))
      if (now && !(saved && sameStamp(saved, now))) await file.update(room, { saved: now })
      if (now) last = now
    }
    return last
  }

  async forget(room: string): Promise<void> {
    await Promise.all([this.hosted.forget(room), this.joined.forget(room)])
  }
}

/** The session's, as its guests know it. */
export const addressOf = ({ inviteUrl, server }: Partial<HostedRecord> & SessionRecord): string =>
  inviteUrl ?? server

/** A session goes by its Set's name. */
export const projectName = ({ set, name }: SessionRecord): string =>
  (set && setNameOfPath(set).trim()) || name

/** Older versions named a session after its host. */
export const hostedName = (record: HostedRecord): string =>
  !record.set && record.name.endsWith("'s session") ? UNTITLED : projectName(record)
