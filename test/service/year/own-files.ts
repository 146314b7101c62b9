// What people do with the files of a song between two evenings: they keep copies of it and begin other songs beside it,
// and rename, put away or delete what they don't need any more.
import { cpSync, mkdirSync, renameSync, rmSync, utimesSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import type { SeededRandom } from '@vantoro/core/testing'
import type { App } from '../apps.ts'

/** Live dates a copy that it saves; the Finder leaves the Set's own date. */
export function copySet(app: App, from: string, to: string, dated: boolean): void {
  mkdirSync(dirname(to), { recursive: true })
  cpSync(from, to, { preserveTimestamps: true })
  const now = app.computer.clock.now() / 1000
  if (dated) utimesSync(to, now, now)
}

export interface OwnFile {
  app: App
  /** Of the Set that Live has open, and of one beside it that isn't there yet. */
  path: string
  free: (name: string) => string
  random: SeededRandom
  /** Composes in the open Set. */
  work: () => Promise<unknown>
}

const OTHER = 'Waltz'

export const isOtherSong = (name: string): boolean => name.startsWith(OTHER)

/** Each gives the song's file from then on. */
export const WITH_FILES: Record<string, (file: OwnFile) => Promise<string>> = {
  async 'renames it'({ app, path, free, random }) {
    const to = free('Song renamed')
    if (app.live.set.dirty) await app.do.save({})
    await app.do.open({ save: false })
    renameSync(path, to)
    if (random.chance(0.5)) await app.do.open({ path: to, save: false })
    return to
  },
  async 'goes on in a new version'({ app, path, free, random, work }) {
    const to = free('Song new')
    await app.do.save({ path: to })
    const fate = random.pick(['stays', 'deleted', 'archived'])
    if (fate === 'deleted') rmSync(path)
    if (fate === 'archived') {
      const archive = join(dirname(path), 'Archive')
      mkdirSync(archive, { recursive: true })
      renameSync(path, join(archive, basename(path)))
    }
    await work()
    await app.do.save({})
    if (random.chance(0.4)) await app.do.open({ save: false })
    return to
  },
  async 'begins another song beside it'({ app, path, free, random }) {
    await app.do.save({})
    await app.do.save({ path: free(OTHER) })
    const { tree } = app.live.set
    const name = `waltz ${random.int(1000)}`
    const id = await app.do.addTracks({ name })
    for (const track of tree.order('tracks')) if (track !== id) await app.do.erase({ id: track })
    await app.do.save({})
    await app.do.open({ path, save: false })
    return path
  },
}
