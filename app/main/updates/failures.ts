// The sentences that a person reads when a check or a download fails.
import { isPlainObject } from '@vantoro/core'

/** The auto-update client's code for an installer whose signature check failed. */
const INVALID_SIGNATURE = 'ERR_UPDATER_INVALID_SIGNATURE'
const LONGEST_SENTENCE = 300

const DISK_FULL =
  "The update couldn't be downloaded: this computer's disk is full. Free some space; Vantoro tries again later."

const BY_MESSAGE: [RegExp, string][] = [
  [/ENOSPC|no space left on device|not enough space on the disk/i, DISK_FULL],
  [
    /ERR_INTERNET_DISCONNECTED|ENOTFOUND|EAI_AGAIN|ERR_NAME_NOT_RESOLVED|ENETUNREACH/,
    "Vantoro's update server can't be reached. Is this computer online?",
  ],
  [
    /ECONNREFUSED|ETIMEDOUT|ECONNRESET|ERR_CONNECTION|ERR_TIMED_OUT|socket hang up/i,
    "Vantoro's update server didn't answer. It's tried again later.",
  ],
  [
    /HttpError: 404|status 404|"statusCode":404/,
    "Vantoro's update server has no update information yet.",
  ],
  [
    /read-only volume|translocat/i,
    'Move Vantoro to your Applications folder: it can only update itself from there.',
  ],
]

export function describe(failure: unknown): string {
  const { code, message } = isPlainObject(failure) ? failure : {}
  if (code === INVALID_SIGNATURE) {
    return "The update isn't signed by Vantoro's publisher, so it wasn't installed."
  }
  if (code === 'ENOSPC') return DISK_FULL
  const text = typeof message === 'string' ? message : String(failure)
  const known = BY_MESSAGE.find(([pattern]) => pattern.test(text))
  return known?.[1] ?? text.split(/\r?\n/, 1)[0]!.slice(0, LONGEST_SENTENCE)
}

export const noRoom = (size: number): string =>
  `There isn't room on this computer's disk to download the update (${Math.ceil(size / 2 ** 20)} MB). Free up some space; Vantoro tries again later.`
