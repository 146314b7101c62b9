// Takes the person's folders and user name out of texts that leave this computer.
import { lastPartOf } from './paths.ts'

const WINDOWS_PATH = /(?:[A-Za-z]:[\\/]|\\\\)[^"'<>|\r\n]*/g
const POSIX_PATH =
  /(?<![\w./~-])(?:\/(?:Users|Volumes|Library|Applications|System|private|var|tmp|opt|usr)|~)\/[^"'<>|\r\n]*/g

/** A match runs on to the end of the sentence, whose words stay. */
const lastPart = (path: string): string => lastPartOf(path).replace(/^(?!\S)/, '…')

export function scrub(text: string, user: string): string {
  const withoutPaths = text.replace(WINDOWS_PATH, lastPart).replace(POSIX_PATH, lastPart)
  if (user.length < 2) return withoutPaths
  // Only as a word: for "ed", "File needed" must read the same here as on every other computer.
  const name = new RegExp(`(?<![\\p{L}\\p{N}])${RegExp.escape(user)}(?![\\p{L}\\p{N}])`, 'gu')
  return withoutPaths.replace(name, '…')
}
