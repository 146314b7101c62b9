// Sanitises file names from other people's computers.
import { join, posix } from 'node:path'
import { fileExists } from '../../live/index.ts'

const MOST_CHARACTERS = 120
/** Outside Windows a name holds 255 bytes, and a temporary suffix may be added. */
const MOST_BYTES = 200
const MOST_EXTENSION = 12
/** Windows programs open paths of up to 259 characters; "\\", " (99)" and Live's ".asd" are added to the name. */
const MOST_WINDOWS = 249
const FEWEST_CHARACTERS = 20
const MOST_NUMBERED = 99
const HASH_DIGITS = 12

// The last range is every character below the space.
const UNSAFE = /[<>:"/\\|?*]|[^ -\uffff]/g
const TRAILING = /[. ]+$/
/** Windows opens a device under these names, whatever the extension. */
const DEVICE = /^(?:con|prn|aux|nul|com[1-9¹²³]|lpt[1-9¹²³]) *(?:\.|$)/i

/** A file name that every system can store: no path, no reserved name, not too long. */
export function safeFileName(name: string, most = MOST_CHARACTERS): string {
  const last = posix.basename(name.replaceAll('\\', '/'))
  const safe = last.replace(UNSAFE, '_').replace(TRAILING, '') || 'sample'
  const short = shortened(DEVICE.test(safe) ? `_${safe}` : safe, most)
  // A lone surrogate, cut here or received so, isn't text that Live can read.
  return short.toWellFormed()
}

/** What Live plays. */
const MEDIA =
  'wave?|w64|rf64|aif[cf]?|aiff|flac|og[ag]|opus|mp[1-4]|mpe?g|m4[abprv]|aac|ac3|alac|caf|au|snd|sd2f?|wm[av]|rex|rx2|rcy|mov|qt|avi|3gp'
const MEDIA_FILE = new RegExp(`\\.(?:${MEDIA})$`, 'i')
/** That, and Live's own files. */
const LIVE_FILE = new RegExp(`\\.(?:${MEDIA}|mid|amxd|ad[gv]|agr|al[cs])$`, 'i')

export const isMediaName = (path: string): boolean => MEDIA_FILE.test(path)

/** The name in a folder of a person's project, where any other file could run once they open or only see it. */
export function projectFileName(name: string, folder: string, platform: NodeJS.Platform): string {
  const left = platform === 'win32' ? MOST_WINDOWS - folder.length : MOST_CHARACTERS
  const most = Math.max(FEWEST_CHARACTERS, Math.min(left, MOST_CHARACTERS))
  const safe = safeFileName(name, most)
  return LIVE_FILE.test(safe) || !safe.includes('.') ? safe : `${safe}_`
}

const fits = (name: string, most: number): boolean =>
  name.length <= most && Buffer.byteLength(name) <= MOST_BYTES

function shortened(name: string, most: number): string {
  if (fits(name, most)) return name
  const [stem, extension] = split(name)
  const kept = extension.slice(0, MOST_EXTENSION)
  let start = stem.slice(0, most - kept.length)
  while (!fits(start + kept, most)) start = start.slice(0, -1)
  return (start + kept).replace(TRAILING, '')
}

const split = (name: string): [stem: string, extension: string] => {
  const extension = posix.extname(name)
  return [name.slice(0, name.length - extension.length), extension]
}

/** Neither the file nor one being written under its name is there. */
const isTaken = async (path: string): Promise<boolean> =>
  (await fileExists(path)) || fileExists(`${path}.part`)

/** A path in the folder for a new file of that name, numbered when others have the name already. */
export async function freeName(
  dir: string,
  name: string,
  sha256: string,
  taken: (path: string) => Promise<boolean> = isTaken,
): Promise<string> {
  const [stem, extension] = split(name)
  let path = join(dir, name)
  for (let n = 2; await taken(path); n++) {
    if (n > MOST_NUMBERED) return join(dir, `${stem} ${sha256.slice(0, HASH_DIGITS)}${extension}`)
    path = join(dir, `${stem} (${n})${extension}`)
  }
  return path
}
