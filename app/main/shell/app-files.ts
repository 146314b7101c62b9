// Where the app's own files lie, in the source tree and in an installed copy.
import { join, resolve } from 'node:path'

/** Electron runs the build in dist/app; the stand-in desktop may also run the sources as they are. */
const BUILT = !import.meta.filename.endsWith('.ts')

export const SOURCE_ROOT = resolve(import.meta.dirname, BUILT ? '../..' : '../../..')

/**
 * From the root of the source tree, and from an installed copy's resources folder. What lies in "dist"
 * is made by scripts/build.ts; stand-ins take the place of what isn't part of this system.
 */
const PLACES = {
  pages: ['dist/ui', 'ui'],
  bridgeScript: ['dist/app/bridge.cjs', 'app/bridge.cjs'],
  engineScript: [BUILT ? 'dist/app/engine.mjs' : 'app/engine/service/main.ts', 'app/engine.mjs'],
  icons: ['app/main/icons', 'app/icons'],
  remoteScript: ['stand-ins/live/remote-script/Kestrin', 'remote-script/Kestrin'],
  flScript: ['stand-ins/fl/script/Vantoro', 'fl-script/Vantoro'],
  native: ['native', 'native'],
  profiles: ['profiles', 'profiles'],
} as const

export type AppFiles = Record<keyof typeof PLACES, string>

export function appFiles(resourcesDir: string | null): AppFiles {
  const paths = Object.entries(PLACES).map(([name, [source, installed]]) => [
    name,
    resourcesDir === null ? join(SOURCE_ROOT, source) : join(resourcesDir, installed),
  ])
  return Object.fromEntries(paths) as AppFiles
}
