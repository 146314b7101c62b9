// Size and time of a plug-in's binary, which change when the plug-in is updated.
import { statSync } from 'node:fs'
import { basename, extname, join } from 'node:path'

function firstStamp(paths: string[]): string | undefined {
  for (const path of paths) {
    try {
      const { size, mtimeMs } = statSync(path)
      return `${size}:${Math.round(mtimeMs)}`
    } catch {
      // The module isn't laid out like this.
    }
  }
  return undefined
}

/** Where a module's binary may be. A VST3 folder keeps its own time when the binary in it is replaced. */
export const binaryPlaces = (module: string): string[] => [
  join(module, 'Contents', 'x86_64-win', basename(module)),
  join(module, 'Contents', 'MacOS', basename(module, extname(module))),
  module,
]

/** Empty when nothing can be read. */
export const moduleStamp = (module: string): string => firstStamp(binaryPlaces(module)) ?? ''
