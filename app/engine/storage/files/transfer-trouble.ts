// Why a transfer failed, in words that end a sentence such as "kick.wav couldn't be downloaded: …".
import { capitalize, isAccountFull, errorCode, messageOf } from '@vantoro/core'
import { ApiError } from '../../access/index.ts'
import { PlaceGoneError } from '../place/index.ts'
import { WrongContent } from '../relay/index.ts'

export type TroubleKind =
  | 'folder-missing'
  | 'disk-full'
  | 'blocked'
  | 'not-found'
  | 'missing'
  | 'server-full'
  | 'refused'
  | 'damaged'
  | 'network'

export interface TransferTrouble {
  kind: TroubleKind
  text: string
}

const DISK_FULL: TransferTrouble = { kind: 'disk-full', text: "this computer's disk is full" }
const BLOCKED: TransferTrouble = {
  kind: 'blocked',
  text: "it couldn't be saved on this computer (another program, such as a security program, may be holding it)",
}
const HELD = 'another program, such as a security program, may be holding its file'
const DENIED =
  "macOS doesn't let Vantoro into its folder (see System Settings > Privacy & Security > Files and Folders)"
const NOT_FOUND: TransferTrouble = {
  kind: 'not-found',
  text: "it isn't there on this computer (it may have been moved or deleted, or its drive isn't connected)",
}
const DAMAGED: TransferTrouble = { kind: 'damaged', text: 'it arrived damaged' }
const NETWORK: TransferTrouble = {
  kind: 'network',
  text: 'the connection to the session server failed',
}

const BY_CODE = new Map<unknown, TransferTrouble>([
  ['ENOSPC', DISK_FULL],
  ['EACCES', BLOCKED],
  ['EPERM', BLOCKED],
  ['EBUSY', BLOCKED],
  ['ENOENT', NOT_FOUND],
  ['ENOTDIR', NOT_FOUND],
  ['ECONNRESET', NETWORK],
  ['ECONNREFUSED', NETWORK],
  ['ENOTFOUND', NETWORK],
  ['EPIPE', NETWORK],
  ['ETIMEDOUT', NETWORK],
])

const REFUSED: TransferTrouble = { kind: 'refused', text: 'the session server refused it' }

const BY_STATUS = new Map<number, TransferTrouble>([
  [401, REFUSED],
  [403, REFUSED],
  [
    404,
    {
      kind: 'missing',
      text: "it isn't on the session server yet: the computer that shared it hasn't uploaded it (it may be offline)",
    },
  ],
  [
    507,
    {
      kind: 'server-full',
      text: "the session server is out of disk space (when the session runs on the host's computer: that computer's disk)",
    },
  ],
])

const ACCOUNT_FULL =
  "the session's host has no online storage left: the files of all of their sessions have reached " +
  'what their plan gives (the host can make room in Settings, under Online storage; the file is sent ' +
  'again when the session is next opened)'
const SESSION_FULL =
  'the session has no room left on its server: it holds as many files as the server gives one ' +
  'session (a new session of this Set has room again)'

function tooLarge(message: string): string {
  if (isAccountFull(message)) return ACCOUNT_FULL
  if (message.includes('reached the storage')) return SESSION_FULL
  return "it's larger than the session server takes"
}

export function transferTrouble(error: unknown): TransferTrouble {
  const message = messageOf(error)
  if (error instanceof PlaceGoneError) return { kind: 'folder-missing', text: message }
  const ofSystem = BY_CODE.get(errorCode(error))
  if (ofSystem) return ofSystem
  if (error instanceof ApiError) {
    if (error.status === 413) return { kind: 'refused', text: tooLarge(message) }
    const refusal = BY_STATUS.get(error.status)
    if (refusal) return refusal
  }
  return error instanceof WrongContent ? DAMAGED : NETWORK
}

/** Of a file that was only to be read. */
export function shareTrouble(error: unknown, platform: NodeJS.Platform): TransferTrouble {
  const trouble = transferTrouble(error)
  if (trouble !== BLOCKED) return trouble
  return { ...trouble, text: platform === 'darwin' ? DENIED : HELD }
}

/** Why something couldn't be shared, for a person, to whom the system's own words ("ENOSPC: …") say nothing. */
export function plainReason(error: unknown): string {
  for (let cause = error; cause instanceof Error; cause = cause.cause) {
    const trouble = BY_CODE.get(errorCode(cause))
    // Nothing was to be saved here.
    if (trouble === BLOCKED) return HELD
    if (trouble) return trouble.text
    // Its message names the server's address and the system's code.
    if (cause instanceof ApiError && cause.status === 0) return NETWORK.text
  }
  return messageOf(error)
}

/** The same as a sentence of its own, which says whether anyone has to do something. */
export function troubleDetail(error: unknown): string {
  const { kind, text } = transferTrouble(error)
  const sentence = `${capitalize(text)}.`
  return kind === 'refused' ? sentence : `${sentence} Vantoro tries again by itself.`
}
