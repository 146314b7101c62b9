// What happens to the files that people's Lives play: somebody tidies up, renames a file, edits it in place,
// or takes the drive with it along for a while. What the session has must come back into every Set.
import { createHash } from 'node:crypto'
import { existsSync, readFileSync, readdirSync, renameSync, rmSync } from 'node:fs'
import { basename, dirname } from 'node:path'
import type { Turn } from './actions.ts'
import type { Band } from './band.ts'
import type { Musician } from './musician.ts'

interface Device {
  path?: string
  chains?: readonly { devices: readonly Device[] }[]
}

const pathsIn = ({ chains = [] }: Device): string[] =>
  chains
    .flatMap(({ devices }) => devices)
    .flatMap((device) => [...(device.path ? [device.path] : []), ...pathsIn(device)])

export class SampleFiles {
  hasEdited = false
  private readonly group: Band

  constructor(group: Band) {
    this.group = group
  }

  /** Something happens to one file that the session has. */
  happen({ musician, random, later }: Turn): void {
    const path = random.pick([...this.playedBy(musician), undefined])
    if (path === undefined || !this.isShared(path)) return
    const what = random.pick(['delete', 'rename', 'edit', 'unplug'] as const)
    musician.computer.log.debug('does', { action: `${what} a sample`, path })
    if (what === 'delete') rmSync(path)
    else if (what === 'edit') {
      this.hasEdited = true
      musician.computer.writeFile(path, `edited ${random()}`)
    } else if (what === 'rename') renameSync(path, `${path}.old.wav`)
    else {
      const away = `${dirname(path)} of another computer ${random.int(1e9)}`
      renameSync(dirname(path), away)
      later(random.pick([2000, 60_000, 600_000]), () => bringBack(away, dirname(path)))
    }
  }

  /** Only a Live that opens its Set says which files it doesn't find. */
  async openSetsAnew(): Promise<void> {
    const { musicians, clock, settle } = this.group
    for (const musician of musicians) {
      if (musician.live.set.record.path === undefined) continue
      await musician.do.save({})
      await clock.finish(musician.restartLive())
    }
    // The watchdog looks at one device after the other.
    await clock.runAsync('8 min')
    await settle(60)
  }

  private playedBy({ live }: Musician): string[] {
    const played = [...live.set.tree.all()].flatMap(({ props, inside }) => [
      ...(typeof props._path === 'string' && props._path ? [props._path] : []),
      ...pathsIn(inside ?? {}),
    ])
    return [...new Set(played)].filter((path) => existsSync(path))
  }

  private isShared(path: string): boolean {
    const { filesDir } = this.group.relay
    if (!existsSync(filesDir)) return false
    const sha256 = createHash('sha256').update(readFileSync(path)).digest('hex')
    const stored = readdirSync(filesDir, { recursive: true, encoding: 'utf8' })
    return stored.some((file) => basename(file) === sha256)
  }
}

/** New files may lie in the folder's place by now, or its own drive be out: then it stays away. */
function bringBack(away: string, place: string): void {
  if (!existsSync(away)) return
  if (!existsSync(place)) return renameSync(away, place)
  for (const name of readdirSync(away))
    if (!existsSync(`${place}/${name}`)) renameSync(`${away}/${name}`, `${place}/${name}`)
}
