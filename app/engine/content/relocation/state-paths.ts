// The ways in which a state spells a Windows path, and the path of the same length that replaces it.
// A state may be many megabytes, so long work lets the event loop turn.
import { setImmediate as nextTurn } from 'node:timers/promises'
import { storePlaceOk } from '@vantoro/core'

const FORMS = ['back', 'fwd', 'json'] as const
const ENCODINGS = ['utf8', 'utf16le'] as const
type Form = (typeof FORMS)[number]
type Encoding = (typeof ENCODINGS)[number]

const SEP: Record<Form, string> = { back: '\\', fwd: '/', json: '\\\\' }
const UNIT_BYTES: Record<Encoding, number> = { utf8: 1, utf16le: 2 }

/** The shortest first folder of a face. */
const MIN_TOKEN = 6
/** The bytes that are worked on in one turn of the event loop. */
export const SLICE_BYTES = 2 ** 18

const codesOf = (text: string): ReadonlySet<number> => new Set(Buffer.from(text))
const END_CODES = codesOf(`"'<>|*?`)
const SEPARATOR_CODES = codesOf('\\/')

export interface SplitPath {
  /** "C:" or "\\server\share". */
  root: string
  parts: string[]
}

export interface Hit {
  start: number
  end: number
  form: Form
  enc: Encoding
}

const units = (text: string, enc: Encoding): number =>
  Buffer.byteLength(text, enc) / UNIT_BYTES[enc]

export function splitPath(path: string): SplitPath | null {
  const plain = path.replaceAll('/', '\\').replace(/\\+$/, '')
  const match = /^(?:([a-z]:)|(\\\\[^\\]+\\[^\\]+))((?:\\[^\\]+)*)$/i.exec(plain)
  if (!match) return null
  const [, drive, share = '', below = ''] = match
  return { root: drive?.toUpperCase() ?? share, parts: below.split('\\').slice(1) }
}

export const spellPath = (root: string, parts: readonly string[], form: Form = 'back'): string =>
  [root.replaceAll('\\', SEP[form]), ...parts].join(SEP[form])

function lowerAscii(bytes: Buffer, into: Buffer): Buffer {
  for (let at = 0; at < bytes.length; at++) {
    const byte = bytes[at]!
    into[at] = (byte - 0x41) >>> 0 < 26 ? byte + 0x20 : byte
  }
  return into
}

/** With A to Z in lower case, whatever the bytes encode. */
export async function loweredCopy(bytes: Buffer): Promise<Buffer> {
  const lowered = Buffer.allocUnsafe(bytes.length)
  for (let at = 0; at < bytes.length; at += SLICE_BYTES) {
    if (at > 0) await nextTurn()
    lowerAscii(bytes.subarray(at, at + SLICE_BYTES), lowered.subarray(at))
  }
  return lowered
}

/** With "whole" the path must end at the hit; with "prefix" it may go on below. */
export async function findPath(
  buffer: Buffer,
  { root, parts }: SplitPath,
  mode: 'whole' | 'prefix',
  lowered: Buffer,
): Promise<Hit[]> {
  const hits = new Map<string, Hit>()
  for (const enc of ENCODINGS) {
    for (const form of FORMS) {
      if (buffer.length > SLICE_BYTES) await nextTurn()
      const text = spellPath(root, parts, form)
      const pattern = Buffer.from(text, enc)
      lowerAscii(pattern, pattern)
      for (let start = -1; (start = lowered.indexOf(pattern, start + 1)) >= 0;) {
        const end = start + pattern.length
        // Lowering bytes also joins UTF-16 characters that aren't the same letter.
        if (buffer.toString(enc, start, end).toLowerCase() !== text.toLowerCase()) continue
        const size = UNIT_BYTES[enc]
        const next = end + size <= buffer.length ? buffer.readUIntLE(end, size) : 0
        const counts =
          next < 32 || END_CODES.has(next) || (mode === 'prefix' && SEPARATOR_CODES.has(next))
        const span = `${start}-${end}`
        if (counts && !hits.has(span)) hits.set(span, { start, end, form, enc })
      }
    }
  }
  return [...hits.values()].sort((a, b) => a.start - b.start)
}

/**
 * The folders that replace the base's below the share drive, as many and together as long: the token,
 * underscores, and the base's own name if there is room. Null when the base is too short.
 */
export function faceFor(
  { root, parts }: SplitPath,
  token: string,
  form: Form,
  enc: Encoding,
  letter: string,
): string[] | null {
  const last = parts.at(-1)
  if (last === undefined) return null
  const endingIn = (rest: string[]): string[] | null => {
    const taken = units(spellPath(`${letter}:`, ['', ...rest], form), enc)
    const left = units(spellPath(root, parts, form), enc) - taken
    return left >= MIN_TOKEN ? [token.slice(0, left).padEnd(left, '_'), ...rest] : null
  }
  const fillers = parts.slice(1).map(() => '_')
  const mayKeepName = parts.length > 1 && storePlaceOk(last)
  return (mayKeepName && endingIn([...fillers.slice(1), last])) || endingIn(fillers)
}
