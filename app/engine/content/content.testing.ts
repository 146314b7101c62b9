// Check results made by hand, and drive letters on a system that has none.
import { lastPartOf, libraryFingerprint, relUnder } from '../render/index.ts'
import type { ContentLibrary, ContentResult } from '../render/index.ts'
import type { Subst } from '../storage/index.ts'

/** `sizes` is by the file's path below the root. */
export function library(
  root: string,
  sizes: Record<string, number>,
  more: Partial<ContentLibrary> = {},
): ContentLibrary {
  const entries = Object.entries(sizes).map(([name, size]) => {
    const path = `${root}\\${name}`
    return { path, rel: relUnder(root, path), size, fp: `fp-${lastPartOf(name)}` }
  })
  const counts = { files: entries.length, present: entries.length, absent: 0 }
  const bytes = entries.reduce((sum, { size }) => sum + size, 0)
  const fp = libraryFingerprint(entries)
  return { name: lastPartOf(root), root, ...counts, bytes, fp, entries, missing: [], ...more }
}

export const checked = (
  libs: ContentLibrary[],
  more: Partial<ContentResult> = {},
): ContentResult => ({
  plugin: {},
  loaded: true,
  stateTaken: true,
  settled: true,
  seconds: 1,
  libs,
  absentPaths: [],
  windows: [],
  dllsMissing: [],
  silent: false,
  sound: { silent: false, peakDb: -6, bands: [-10, -70] },
  refused: [],
  sandboxed: false,
  cut: false,
  ...more,
})

export class FakeSubst implements Subst {
  /** Real folders by the start of a path, as the stand-in render program takes them: "W:" is a mapping. */
  readonly paths: Record<string, string> = {}
  readonly disks = new Set(['C', 'D'])

  unavailable(): string | null {
    return null
  }

  async list(): Promise<Map<string, string>> {
    const letters = Object.entries(this.paths).filter(([start]) => /^[A-Z]:$/.test(start))
    return new Map(letters.map(([start, folder]) => [start[0]!, folder]))
  }

  async map(letter: string, target: string): Promise<string | null> {
    this.paths[`${letter}:`] = target
    return null
  }

  async present(letter: string): Promise<boolean> {
    return this.disks.has(letter)
  }

  readonly realPath = (path: string): string => {
    const [start = '', folder = ''] =
      Object.entries(this.paths).find(([key]) => path.startsWith(key)) ?? []
    return folder + path.slice(start.length).replaceAll('\\', '/')
  }
}
