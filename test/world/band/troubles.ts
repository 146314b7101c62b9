// What real evenings bring with them: a phone's hotspot, a Live that stands still or answers late, other
// programs that hold files, a full disk. Spells of it come and go while people work.
import fs, { existsSync } from 'node:fs'
import type { FileHandle } from 'node:fs/promises'
import { syncBuiltinESMExports } from 'node:module'
import { join, relative, sep } from 'node:path'
import { fnv1a64, pause } from '@vantoro/core'
import { seededRandom } from '@vantoro/core/testing'
import type { SeededRandom } from '@vantoro/core/testing'
import { noteOpen } from '../../../app/engine/storage/storage.testing.ts'
import { systemError } from '../simulation/index.ts'
import { unlessRefused } from './actions.ts'
import type { Action } from './actions.ts'
import type { Band } from './band.ts'
import type { Musician } from './musician.ts'

const KINDS = ['line', 'busy', 'late', 'held', 'full', 'laptops', 'drives', 'away'] as const
export type Trouble = (typeof KINDS)[number]

const MB = 2 ** 20
/** How often a backup or index looks at a file, and for how long at most it keeps it. */
const LOOK_EVERY_MS = 10_000
const HELD_MS = 8000
/** For how long at most a virus scanner keeps a new file, if it gets hold of it in time. */
const SCAN_MS = 3000

/** One kind in most evenings, so that a failure tells its cause; any mixture in every fourth. */
export function troublesOf(seed: number): Trouble[] {
  const random = seededRandom(seed)
  if (seed % 4 === 0) return random.shuffle([...KINDS]).slice(0, 2 + random.int(4))
  return [KINDS[Math.floor(seed / 4) % KINDS.length]!]
}

/** A sample that takes a slow line up to a minute. */
export const bigSample: Action = ({ musician: { computer }, hand, any, random, beat }) => {
  const sound = Buffer.concat([Buffer.from(`sound ${random()}`), Buffer.alloc(random.int(2 * MB))])
  const path = computer.writeFile(`Samples/${computer.newId()}.wav`, sound)
  const track = any('track', ({ kind }) => kind === 'audio')
  return hand.addClips({ track, props: { view: 'arrangement', start: beat, length: 4 }, path })
}

/** Brings trouble for a while; `ms` says how long, mostly. */
type Spell = (musician: Musician, random: SeededRandom, ms: number) => Promise<unknown>

type Call = (...args: unknown[]) => unknown
/** The file calls that can fail, with whether they write; "open" does if its flags say so. */
const CALLS: Record<string, boolean> = {
  open: false,
  readFile: false,
  link: false,
  writeFile: true,
  copyFile: true,
  rename: false,
  rm: false,
  unlink: false,
}

/** The synchronous calls that matter: the app's own, and those with which Live writes for it. */
const FOR_THE_APP = /\/(?:Live\/Exports|\.kestrin|Drive)\/(?!bridge\.json).*(?<!\.asd)$/
const READS = new Set(['open', 'readFile', 'copyFile', 'link'])

export class Troubles {
  private readonly group: Band
  private readonly kinds: ReadonlySet<Trouble>
  private readonly full = new Set<Musician>()
  /** What people send has no room on the relay. */
  private isRelayFull = false
  /** By path: until when a scanner has the file, and whether it lets others read. */
  private readonly scans = new Map<string, { until: number; shares: boolean }>()
  /** Files that the app has open: no other program can take them then. */
  private readonly opened = new Set<string>()
  private over = false
  private restoreFiles = (): void => {}

  constructor(group: Band, kinds: ReadonlySet<Trouble>) {
    this.group = group
    this.kinds = kinds
  }

  /** Goes on until `end`; resolves when all is well again. */
  async begin(seed: number): Promise<void> {
    if (this.kinds.has('held') || this.kinds.has('full')) {
      this.interceptFiles()
      for (const musician of this.group.musicians) musician.agreesToReplace = 'with a copy'
    }
    const spells = [...this.kinds].flatMap((kind) => this.spells[kind] ?? [])
    const people = this.group.musicians.flatMap((musician, place) => {
      const random = seededRandom(seed * 8 + place)
      // Somebody has a good evening.
      return random.chance(0.3) ? [] : spells.map((spell) => this.repeat(musician, spell, random))
    })
    const relay = this.kinds.has('full') && this.fillRelay(seededRandom(seed * 8 + 7))
    await Promise.all([...people, relay])
  }

  /** Lines are good again, and no Live is busy, so that whoever waits for quiet waits for neither. */
  end(): void {
    this.over = true
    for (const { computer, live } of this.group.musicians) {
      computer.network.bytesPerSecond = null
      live.refusals.plan('any', 'busy', 0)
    }
  }

  stop(): void {
    this.over = true
    this.restoreFiles()
  }

  private async repeat(musician: Musician, spell: Spell, random: SeededRandom): Promise<void> {
    while (!this.over) {
      await spell(musician, random, random.pick([1, 5, 20, 60]) * 1000 * random())
      await pause(this.group.clock, 1000 * (1 + random.int(40)))
    }
  }

  private async fillRelay(random: SeededRandom): Promise<void> {
    while (!this.over) {
      await pause(this.group.clock, 1000 * random.int(200))
      this.isRelayFull = !this.isRelayFull
    }
  }

  private readonly spells: Partial<Record<Trouble, Spell>> = {
    /** Lost packets hold up all that come after them. */
    line: async ({ computer: { network } }, _random, ms) => {
      network.bytesPerSecond = 30_000
      network.latency = [300, 500]
      if (network.state === 'up') network.freeze()
      await pause(this.group.clock, ms)
      if (network.state === 'frozen') network.restore()
    },
    busy: async ({ live, computer: { log } }, random, ms) => {
      log.debug('Live stands still', { ms })
      if (random.chance(0.5)) return live.do.hang({ ms })
      await live.do.dialog({})
      await pause(this.group.clock, ms)
      // Somebody may have answered already.
      return unlessRefused(() => live.do.answer({ answer: 'ok' }))
    },
    late: async ({ live, computer: { log } }, random, ms) => {
      log.debug('Live answers late', { ms })
      if (random.chance(0.3)) return live.do.refuse({ code: 'busy', times: 1 + random.int(100) })
      await live.do.late({ ms })
      await pause(this.group.clock, 1000 * (5 + random.int(55)))
      return live.do.late({ ms: 0 })
    },
    full: async (musician, random) => {
      const { disk, log } = musician.computer
      log.debug('the disk is full')
      disk.free = random.pick([0, random.int(600) * MB])
      if (disk.free === 0) this.full.add(musician)
      await pause(this.group.clock, 1000 * (5 + random.int(195)))
      disk.free = disk.total / 2
      this.full.delete(musician)
      log.debug('the disk has room')
    },
  }

  private interceptFiles(): void {
    const system = fs as unknown as Record<string, Call> & { promises: Record<string, Call> }
    const real = { ...system }
    const realPromises = { ...system.promises }
    for (const [call, writes] of Object.entries(CALLS)) {
      const check = (path: unknown, flags: unknown): void => {
        const opensToWrite = call === 'open' && /[wa+]/.test(String(flags))
        const failure = this.failureOf(call, String(path), writes || opensToWrite)
        if (failure) throw failure
      }
      system.promises[call] = async (...args) => {
        check(args[0], args[1])
        const result = await realPromises[call]!(...args)
        if (call === 'open') noteOpen(this.opened, String(args[0]), result as FileHandle)
        return result
      }
      system[`${call}Sync`] = (...args) => {
        // Live replaces its own files all the same.
        const isLives = call === 'rename' && String(args[0]).includes('/Live/')
        if (!isLives && FOR_THE_APP.test(String(args[0]))) check(args[0], args[1])
        return real[`${call}Sync`]!(...args)
      }
    }
    // Streams use it.
    system.open = (path, flags, ...rest) => {
      const failure = this.failureOf('open', String(path), /[wa+]/.test(String(flags)))
      if (failure) (rest.at(-1) as Call)(failure)
      else real.open!(path, flags, ...rest)
    }
    syncBuiltinESMExports()
    this.restoreFiles = () => {
      for (const call of Object.keys(CALLS)) {
        system.promises[call] = realPromises[call]!
        system[`${call}Sync`] = real[`${call}Sync`]!
      }
      system.open = real.open!
      syncBuiltinESMExports()
    }
  }

  private failureOf(call: string, path: string, writes: boolean): Error | undefined {
    const isRelays = path.startsWith(this.group.relay.filesDir)
    if (isRelays && writes && this.isRelayFull && !this.over) return systemError('ENOSPC', call)
    const owner = this.group.musicians.find(({ computer }) =>
      path.startsWith(computer.homeDir + sep),
    )
    if (!owner || this.over) return undefined
    const { computer } = owner
    if (writes && this.full.has(owner)) return systemError('ENOSPC', call)
    if (!this.kinds.has('held') || this.opened.has(path) || !existsSync(path)) return undefined
    if (!this.isHeld(owner, call, path)) return undefined
    computer.log.debug('another program holds a file', { call, path })
    const isDenied = computer.platform === 'win32' && !READS.has(call)
    return Object.assign(systemError(isDenied ? 'EPERM' : 'EBUSY', call), { path })
  }

  /** A scanner looks at each new file, and mostly lets others read it; a backup looks at any. */
  private isHeld({ name, computer }: Musician, call: string, path: string): boolean {
    const { homeDir, clock } = computer
    const file = join(name, relative(homeDir, path)).replace(/\.\d+\.\w+\.kestrin\.tmp$/, '')
    const now = clock.monotonic()
    const reads = READS.has(call)
    const chance = (what: string | number): number =>
      Number(fnv1a64(`${file} ${what}`) % 1000n) / 1000
    const scan = this.scans.get(path) ?? {
      until: chance(`${now} in time`) < 0.5 ? now + chance(now) ** 4 * SCAN_MS : now,
      shares: chance(`${now} shares`) < 0.9,
    }
    this.scans.set(path, scan)
    if (now < scan.until && !(reads && scan.shares)) return true
    const look = Math.floor(now / LOOK_EVERY_MS)
    const isLookedAt = chance(look) < (reads ? 0.03 : 0.06)
    return isLookedAt && now % LOOK_EVERY_MS < chance(`${look} long`) * HELD_MS
  }
}
