// A year of a band, played by whole apps at random. Songs are hosted, left, copied, saved under other
// names, moved, archived, restored from backups, carried between computers and opened after months. The
// simulation knows which parts belong in which song.
import { deepEqual } from 'node:assert/strict'
import { cpSync, existsSync, mkdirSync, renameSync, rmSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import type { SeededRandom } from '@vantoro/core/testing'
import { HostedRelay } from '../../../stand-ins/cloud/index.ts'
import { helperOf, onMac } from '../../world/index.ts'
import { apps } from '../apps.ts'
import type { App, AppOptions, Apps } from '../apps.ts'
import { checkTexts } from '../window-texts.ts'
import { Member, isBackup } from './member.ts'
import { copySet } from './own-files.ts'
import { Songs } from './songs.ts'

const DAY_MS = 24 * 3600_000

interface Band {
  members: Member[]
  songs: Songs
  random: SeededRandom
  clock: Apps['clock']
  /** Projects on a drive that isn't connected, by where they are when it is. */
  away: Map<string, string>
}

/** Gives false when there is nothing to do so with. */
type Action = (member: Member, band: Band) => Promise<unknown>

/** A file of theirs, but not the one that is open. */
function closedSet(member: Member, { songs, random }: Band, fits = (_: string): boolean => true) {
  const { homeDir } = member.app.computer
  const files = songs.filesIn(homeDir).filter(([path]) => path !== member.path && fits(path))
  return files.length > 0 && random.pick(files)
}

function closedProject(member: Member, band: Band): string | false {
  const isClosed = (path: string): boolean =>
    path.startsWith(member.music) &&
    !isBackup(path) &&
    !member.path?.startsWith(`${dirname(path)}/`)
  const set = closedSet(member, band, isClosed)
  return set && dirname(set[0])
}

/** How often each is done, among those who are in no session. */
const OUTSIDE: Record<string, [weight: number, Action]> = {
  compose: [
    1,
    async (member, { songs }) => {
      await member.openSet()
      member.song = songs.begin()
      await member.app.do.addTracks({ name: songs.newPart(member.song) })
      await member.save(member.pathOf(member.song))
    },
  ],
  /** The button of the home page. */
  host: [
    5,
    async (member, { random, songs }) => {
      const { app, song } = member
      if (!song) return false
      const { plan, session } = app.state.hostPreview ?? {}
      const how = { private: random.chance(0.2) }
      // The page says whose copy it is.
      const isOther = plan === 'copy' && songs.ofSession.get(session!.id) !== song
      if (isOther || random.chance(0.15))
        await member.enter(song, 'session.host', { fresh: true, ...how })
      else if (plan === 'rejoin') await member.enter(song, 'recent.open', { id: session!.id })
      else if (session?.link) await member.enter(song, 'session.join', { link: session.link })
      else await member.enter(song, 'session.host', how)
      const room = app.state.session?.id
      if (room && !songs.ofSession.has(room)) songs.ofSession.set(room, song)
    },
  ],
  openRecent: [
    8,
    async (member, { random, songs }) => {
      const { recent } = member.app.state
      if (recent.length === 0) return false
      const { id } = random.pick(recent)
      await member.enter(songs.ofSession.get(id)!, 'recent.open', { id })
    },
  ],
  join: [
    8,
    async (member, { members, random, songs }) => {
      const hosts = members.filter(({ app }) => app.state.session?.role === 'host')
      if (hosts.length === 0) return false
      const { link, view } = random.pick(hosts).app
      await member.enter(songs.ofSession.get(view.id)!, 'session.join', { link })
    },
  ],
  /** Another song begins as this one, or from little of it: in a project of its own, or beside it. */
  saveAsNew: [
    7,
    async (member, { songs, random }) => {
      const { app, path, song } = member
      if (!song) return false
      if (random.chance(0.4))
        for (const part of member.parts.slice(1)) await app.do.erase({ id: member.trackOf(part) })
      member.song = songs.begin(member.parts)
      const isBeside = path && !isBackup(path) && random.chance(0.5)
      const own = member.pathOf(member.song)
      await member.save(isBeside ? join(dirname(path), basename(own)) : own)
    },
  ],
  saveAsVersion: [
    3,
    async (member, { random }) => {
      const { path } = member
      if (!path || isBackup(path)) return false
      await member.save(path.replace(/( v\d+)?\.als$/, ` v${2 + random.int(99)}.als`))
    },
  ],
  duplicateAsNew: [
    1,
    async (member, band) => {
      const set = closedSet(member, band)
      if (!set) return false
      const song = band.songs.begin(band.songs.partsIn(set[0]))
      const to = member.pathOf(song)
      copySet(member.app, set[0], to, band.random.chance(0.5))
      band.songs.file(to, song)
    },
  ],
  openFile: [
    4,
    async (member, band) => {
      const looksBack = band.random.chance(0.15)
      const set = closedSet(member, band, (path) => isBackup(path) === looksBack)
      if (!set) return false
      await member.openSet(set[0])
      member.song = set[1]
    },
  ],
  renameFile: [
    1,
    async (member, band) => {
      const set = closedSet(member, band, (path) => !isBackup(path))
      if (!set) return false
      const to = join(dirname(set[0]), `Renamed ${band.random.int(1000)}.als`)
      renameSync(set[0], to)
      band.songs.moved(set[0], to)
    },
  ],
  putFileAway: [
    3,
    async (member, band) => {
      const isInUse = (path: string): boolean => path.startsWith(member.music) && !isBackup(path)
      const set = closedSet(member, band, isInUse)
      const folder = band.random.pick(['.Trash', join('Music', 'Archive')])
      const to = set && join(member.app.computer.homeDir, folder, basename(set[0]))
      if (!to || existsSync(to)) return false
      mkdirSync(dirname(to), { recursive: true })
      renameSync(set[0], to)
      band.songs.moved(set[0], to)
    },
  ],
  unplugDrive: [
    1,
    async (member, band) => {
      const project = closedProject(member, band)
      if (!project || [...band.away.values()].includes(project)) return false
      band.away.set(project, `${project} away`)
      renameSync(project, `${project} away`)
    },
  ],
  plugInDrive: [
    1,
    async (_, { away, members }) => {
      const isOpen = (folder: string): boolean =>
        members.some(({ path }) => path?.startsWith(`${folder}/`))
      if (away.size === 0 || [...away.values()].some(isOpen)) return false
      for (const [project, hidden] of away) if (!existsSync(project)) renameSync(hidden, project)
      away.clear()
    },
  ],
  /** To the same place on another computer. */
  carryProject: [
    3,
    async (member, band) => {
      const from = closedProject(member, band)
      const other = band.random.pick(band.members.filter((one) => one !== member))
      const to = from && join(other.music, basename(from))
      if (!to || existsSync(to) || band.away.has(to)) return false
      mkdirSync(other.music, { recursive: true })
      renameSync(from, to)
      band.songs.moved(from, to)
    },
  ],
  /** A backup takes the place of the Set, which is kept beside it. */
  restore: [
    1,
    async (member, band) => {
      const set = closedSet(member, band, isBackup)
      if (!set) return false
      const [backup, song] = set
      const to = join(dirname(dirname(backup)), basename(backup).replace(/ \[.*/, '.als'))
      if (to === member.path) return false
      if (existsSync(to)) {
        const kept = to.replace('.als', ` before ${band.random.int(1000)}.als`)
        renameSync(to, kept)
        band.songs.moved(to, kept)
      }
      cpSync(backup, to, { preserveTimestamps: true })
      band.songs.file(to, song)
    },
  ],
  /** What lies in the projects stays. */
  reinstallApp: [
    1,
    ({ app }) => app.restart(() => rmSync(app.computer.dataDir, { recursive: true })),
  ],
  restartLive: [
    1,
    async (member) => {
      await member.save()
      const { path, app } = member
      if (!path) return false
      const again = { ...helperOf(app.live), setFile: path }
      await app.computer.clock.finish(app.computer.startLive(again))
    },
  ],
  monthsPass: [
    1,
    async (_, { members, random, clock }) => {
      for (const member of members) await member.leave()
      for (const { app } of members) await clock.finish(app.service.stop())
      clock.setWall(clock.now() + (20 + random.int(150)) * DAY_MS)
      for (const { app } of members) {
        app.service = app.newService()
        await app.start()
      }
      await clock.runAsync('3 min')
    },
  ],
}

const ANYWHERE: typeof OUTSIDE = {
  work: [
    7,
    async (member, { songs, random }) => {
      const { app, song } = member
      if (!song) return false
      await app.do.addTracks({ name: songs.newPart(song) })
      const [old] = random.chance(0.2) ? member.parts : []
      if (old) {
        await app.do.erase({ id: member.trackOf(old) })
        songs.delete(old)
      }
      if (random.chance(0.6)) await member.save()
    },
  ],
  save: [2, (member) => member.save()],
  /** Beside the Set, by Live's own "Save a Copy". */
  keepCopy: [
    3,
    async ({ app, path, song }, { songs, random }) => {
      if (!path || !song || isBackup(path)) return false
      const to = path.replace('.als', ` of day ${random.int(1000)}.als`)
      if (existsSync(to)) return false
      app.live.write(to)
      songs.file(to, song)
    },
  ],
}

const INSIDE: typeof OUTSIDE = {
  leave: [7, (member) => member.leave()],
  openFile: [
    2,
    async (member, band) => {
      const set = closedSet(member, band)
      if (!set) return false
      await member.openInSession(...set, band.songs.ofSession.get(member.app.view.id)!)
    },
  ],
  /** Everybody's Set goes by that name then. */
  saveAsVersion: OUTSIDE.saveAsVersion!,
}

function choose(member: Member, random: SeededRandom): [name: string, Action] {
  const rows = Object.entries({ ...(member.inSession ? INSIDE : OUTSIDE), ...ANYWHERE })
  return random.pick(
    rows.flatMap(([name, [weight, act]]) =>
      Array.from({ length: weight }, (): [string, Action] => [name, act]),
    ),
  )
}

function check({ members, songs }: Band): void {
  deepEqual(songs.misplaced(members), [])
  for (const { parts } of members) deepEqual(parts, [...new Set(parts)])
  const inSync = members.filter(({ app }) => app.state.session?.sync === 'in-sync')
  for (const [first, ...others] of Map.groupBy(inSync, ({ app }) => app.view.id).values())
    for (const other of others) deepEqual(other.parts.toSorted(), first!.parts.toSorted())
}

export async function runRandomYear(
  seed: number,
  macs: readonly number[] = [],
  events = 60,
): Promise<void> {
  const maker: HostedRelay = new HostedRelay(() => made.relay.running)
  const made = await apps(null, {}, { seed, relay: { onServer: maker.attach } })
  const { add, clock, random, settle, close } = made
  maker.passages.clock = clock
  const songs = new Songs()
  const members: Member[] = []
  const band: Band = { members, songs, random, clock, away: new Map() }
  const done: string[] = []
  // Half of the bands join with a copy of the host's Set, half track by track.
  const joining = seed % 2 === 0 ? {} : ({ joinCopy: false } as const)
  try {
    for (const [place, name] of ['ann', 'laptop', 'ben', 'cat'].entries()) {
      const openInLive = async (path: string) => app.live.openFor(path)
      const env = { KESTRIN_RELAY_URL: made.relay.url }
      const own: AppOptions = { env, service: { openInLive, ...joining } }
      const app: App = await add(name, macs.includes(place) ? onMac(own) : own)
      members.push(new Member(app, songs, random))
    }
    const [ann, ...others] = members
    const first: Action[] = [OUTSIDE.compose![1], OUTSIDE.host![1]]
    for (const act of first) await act(ann!, band)
    for (const other of others) await OUTSIDE.join![1](other, band)
    while (done.length < events) {
      const member = random.pick(members)
      const [name, act] = choose(member, random)
      if ((await act(member, band)) === false) continue
      done.push(`${member.name}: ${name}`)
      member.app.computer.log.info(`their person did: ${name}`, { set: member.path })
      await settle()
      for (const each of members) await each.decideConflicts()
      await settle()
      for (const each of members) each.noteFile()
      check(band)
    }
    await OUTSIDE.plugInDrive![1](members[0]!, band)
    deepEqual(songs.lost(members), [])
    await checkTexts(members.map(({ app }) => app))
  } catch (error) {
    const last = done.slice(-12).join(', ')
    throw new Error(`the year of seed ${seed} went wrong (${last})`, { cause: error })
  } finally {
    await close()
  }
}
