// Sets, racks and presets that real Lives saved: all that lie in the folder that LIVE_FILES names, or below it.
import { readFileSync, readdirSync } from 'node:fs'
import { extname, join } from 'node:path'
import { gunzipSync } from 'node:zlib'

type Type = 'als' | 'adg' | 'adv'

const FOLDER = process.env.LIVE_FILES
const PACKED = 0x1f

export interface RealFile {
  /** Its path below the folder. */
  name: string
  path: string
  /** Read anew each time: a Set may have hundreds of megabytes. */
  xml: () => string
  /** The Live that saved it, such as 12. */
  live: () => number
}

function realFile(folder: string, name: string): RealFile {
  const path = join(folder, name)
  const xml = (): string => {
    const bytes = readFileSync(path)
    return (bytes[0] === PACKED ? gunzipSync(bytes) : bytes).toString()
  }
  const live = (): number => Number(/Creator="Ableton Live (\d+)/.exec(xml().slice(0, 4096))?.[1])
  return { name, path, xml, live }
}

export const realFiles = (...types: Type[]): RealFile[] =>
  (FOLDER ? readdirSync(FOLDER, { recursive: true, encoding: 'utf8' }) : [])
    .filter((name) => types.some((type) => extname(name) === `.${type}`))
    .sort()
    .map((name) => realFile(FOLDER!, name))

/** A test's options: it is skipped where there are no such files. */
export const withReal = (...types: Type[]): { skip: string | false } => ({
  skip:
    realFiles(...types).length === 0 && 'LIVE_FILES names no folder with such files of real Lives',
})
