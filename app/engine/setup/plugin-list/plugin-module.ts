// A plug-in's module is one file or a bundle; Live knows it by the binary in it.
import { existsSync, readFileSync, readdirSync, statSync } from 'node:fs'
import { basename, extname, join } from 'node:path'

function macExecutable(bundle: string): string | undefined {
  const list = join(bundle, 'Contents', 'Info.plist')
  try {
    const names = readdirSync(join(bundle, 'Contents', 'MacOS'))
    const text = existsSync(list) ? readFileSync(list, 'latin1') : ''
    const named = /<key>CFBundleExecutable<\/key>\s*<string>([^<]*)</.exec(text)?.[1]
    const stem = basename(bundle, extname(bundle))
    const known = [named, stem].find((name) => name !== undefined && names.includes(name))
    return known ?? (names.length === 1 ? names[0] : undefined)
  } catch {
    return undefined
  }
}

export function libraryOf(module: string): string {
  const windows = join(module, 'Contents', 'x86_64-win', basename(module))
  if (existsSync(windows)) return windows
  const executable = macExecutable(module)
  return executable === undefined ? module : join(module, 'Contents', 'MacOS', executable)
}

/** As Live writes it: with another one, Live takes the module for changed. */
export function fingerprintOf(module: string): string | undefined {
  try {
    const { size, mtimeMs } = statSync(libraryOf(module))
    return `${size.toString(16)}:${Math.floor(mtimeMs / 1000).toString(16)}`
  } catch {
    return undefined
  }
}
