// The end of an evening: nobody edits any more, and the invariants are checked.
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { isFileRef, messageOf } from '@vantoro/core'
import type { SyncClient } from '@vantoro/core'
import { closePrivateTransports, parseLink } from '../../app/engine/access/index.ts'
import { thisComputer } from '../../app/engine/live/index.ts'
import { RelayApi } from '../../app/engine/storage/index.ts'
import { differencesBetween } from '../world/index.ts'
import { until } from './built-app.ts'
import type { Ground } from '../world/index.ts'
import type { Seat } from './seat.ts'
import type { Server } from './server.ts'
import { judgeVitals } from './vitals.ts'

/**
 * For this long the summary of all traffic must stay the same before the evening counts as over.
 */
const QUIET_MS = 45_000
/**
 * Bounds the wait for quiet. Half of it, 150 s, is first allowed for everyone to come back.
 */
const SETTLE_LIMIT_MS = 300_000
/** The watchdog looks at one object at a time, and heals a rack in about half a minute. */
const HEAL_LIMIT_MS = 480_000
/**
 * The most lines shown per comparison or log, so that one broken Set doesn't bury the other
 * faults.
 */
const SHOWN = 15

/**
 * `grounds` has no entry for the host, so `grounds[0]` belongs to `seats[1]`.
 */
export interface Inspection {
  /** The host first. */
  seats: Seat[]
  /** For each guest: what their Live and the host's can both hold. */
  grounds: Ground[]
  server: Server
  link: string
  folder: string
  say: (line: string) => void
}

/** Gives what is wrong, and quits the apps. */
export async function inspect(evening: Inspection): Promise<string[]> {
  // Joins the room as a client of its own, then waits for rest, compares the Sets, looks for lost
  // clips and files, and quits the apps. The order matters: Sets are comparable only at rest, and
  // the logs and vitals are read after the apps have ended. `server` below is the address from the
  // link, not the evening's server process.
  const { seats, link, folder, say } = evening
  const computer = thisComputer()
  const { server, room, key } = parseLink(link)!
  const api = new RelayApi(server, { computer })
  const client = api.syncClient({ room, key, identity: { name: 'inspector', kind: 'web' } })
  const faults: string[] = []
  // A check that throws becomes a fault like any other, so the later checks still run and one
  // evening reports all it can.
  const check = async (find: () => Promise<string[]>): Promise<void> =>
    void faults.push(...(await find().catch((error: unknown) => [messageOf(error)])))
  client.connect()
  try {
    await check(() => comeToRest(seats, client))
    // Sets that differ at first get time to heal, and are compared again every 15 s until they
    // agree or the limit is over. Healing causes new traffic, so everyone must come to rest again
    // before the comparison that counts.
    await check(async () => {
      const began = performance.now()
      if ((await compareSets(evening)).length === 0) return []
      while (performance.now() - began < HEAL_LIMIT_MS && (await compareSets(evening)).length > 0)
        await delay(15_000)
      say(`the watchdog got ${Math.round((performance.now() - began) / 1000)} s more`)
      return [...(await comeToRest(seats, client)), ...(await compareSets(evening))]
    })
    // Own clips are looked for in the host's Live, whoever drew them, so a clip has to have
    // survived the whole way there.
    await check(async () => {
      const present = new Set(await seats[0]!.live.ask('clipNames'))
      const drawn = seats.flatMap(({ ownClips }) => [...ownClips])
      const nodes = [...client.doc.all()]
      // A property holds one value or a list, and `flat` treats both alike. References that carry
      // their `data` are left out, as the relay needn't hold a blob for them.
      const named = nodes
        .flatMap(({ props }) => Object.values(props).flat())
        .flatMap((value) => (isFileRef(value) && !('data' in value) ? [value] : []))
      say(
        `${nodes.length} nodes, ${client.seq} batches, ${named.length} files, ${drawn.length} own clips`,
      )
      writeFileSync(join(folder, 'document.json'), JSON.stringify(nodes, null, 1))
      const found = drawn.filter((name) => !present.has(name)).map((name) => `"${name}" is gone`)
      for (const { sha256, name } of named)
        if (!(await api.hasBlob(room, key, sha256)))
          found.push(`the relay lacks ${name} (${sha256})`)
      return found
    })
  } finally {
    client.close()
    closePrivateTransports(computer)
  }
  await check(() => quitAndReadLogs(evening))
  // Comes after the apps have quit.
  const { lines, grown } = judgeVitals(join(folder, 'vitals'))
  for (const line of lines) say(line)
  return [...faults, ...grown]
}

/**
 * Gives no faults once nothing moves and everyone is in step. It has effects too: playback is
 * stopped, open conflicts are decided, and frozen tracks may be unfrozen.
 */
async function comeToRest(seats: Seat[], client: SyncClient): Promise<string[]> {
  const inStep = () => client.status === 'synced' && seats.every((seat) => seat.inStep)
  const handsOff = () => Promise.all(seats.map(({ live }) => live.ask('handsOff')))
  await handsOff()
  // Running out of time is no fault yet, as the last line of this function checks the same again.
  await until('everyone is back', inStep, SETTLE_LIMIT_MS / 2).catch(() => {})
  // A start that was followed late leaves a Live playing.
  await handsOff()

  // A Live that had to unfreeze a track too often leaves it as it is for ten minutes, or until then.
  const isLeftFrozen = (): boolean =>
    seats.some(({ app }) => app.log.some(({ msg }) => msg.endsWith('left frozen for now')))
  // Sums up the state as text, so that any change, such as one more batch or command, shows as a
  // different string. The same text explains the fault if quiet never comes.
  const traffic = async (): Promise<string> => {
    const lines = [`batch ${client.seq}`]
    for (const seat of seats) {
      const { sync, joining, conflicts = [], transfers = [] } = seat.session ?? {}
      const open = conflicts.filter(({ decided }) => !decided)
      // An undecided conflict would otherwise stay open for good, since nobody is working any
      // more.
      if (open.length > 0) seat.press('conflict.keep', { id: 'all', which: 'theirs' })
      const moving = transfers.filter(({ state }) => state === 'active').length
      const commands = await seat.live.ask('commands')
      lines.push(
        `${seat.name}: ${JSON.stringify({ sync, joining, moving, conflicts: open.length })}, ` +
          `${commands.length} commands, the last ${JSON.stringify(commands.at(-1))?.slice(0, 200)}`,
      )
    }
    return lines.join('\n  ')
  }
  const began = performance.now()
  let [before, since] = ['', began]
  // True after enough quiet, unless a track was left frozen. Then the host's are unfrozen and the
  // clock starts again, until a round finds none to unfreeze.
  const isQuiet = async (): Promise<boolean> => {
    if (performance.now() - since < QUIET_MS) return false
    // Only now does the host's Live surely have all frozen tracks.
    if (!isLeftFrozen() || (await seats[0]!.live.ask('unfreeze')) === 0) return true
    since = performance.now()
    return false
  }
  // Samples about every 3 s. If the last change is seen at 60 s, quiet is reached at about 105 s.
  // A change at 280 s comes too late, as 325 s is past the limit of 300 s.
  while (!(await isQuiet())) {
    const now = await traffic()
    if (performance.now() - began > SETTLE_LIMIT_MS) return [`it doesn't fall quiet: ${now}`]
    if (now !== before) [before, since] = [now, performance.now()]
    await delay(3000)
  }
  return inStep() ? [] : [`not everyone is in step: ${before}`]
}

async function compareSets({ seats, grounds, folder }: Inspection): Promise<string[]> {
  const [host, ...guests] = seats as [Seat, ...Seat[]]
  // Each comparison overwrites these files, so the last one is what remains to look at.
  for (const { name, live } of seats) {
    const lines = [...(await live.ask('describe', {})), ...(await live.ask('commands'))]
    writeFileSync(
      join(folder, `${name}-live.txt`),
      lines.map((one) => JSON.stringify(one)).join('\n'),
    )
  }
  const faults: string[] = []
  // Guests are compared with the host, not with each other. The host is described anew for each,
  // since what both can hold differs from guest to guest.
  for (const [i, guest] of guests.entries()) {
    const describe = ({ live }: Seat) => live.ask('describe', grounds[i]!)
    const found = differencesBetween(await describe(host), await describe(guest))
    if (found.length === 0) continue
    const title = `${host.name}'s Set and ${guest.name}'s differ in ${found.length} values:`
    faults.push([title, ...found.slice(0, SHOWN)].join('\n  '))
  }
  return faults
}

async function quitAndReadLogs({ seats, server, folder }: Inspection): Promise<string[]> {
  const faults: string[] = []
  const report = (who: string, lines: string[]): void =>
    void faults.push(...lines.slice(0, SHOWN).map((line) => `${who}: ${line.slice(0, 800)}`))
  // Guests leave before the host.
  for (const { name, app, engineKills } of seats.toReversed()) {
    // Written before quitting, while the app still holds its last state.
    writeFileSync(join(folder, `${name}-state.json`), JSON.stringify(app.state ?? null, null, 1))
    const code = await app.quit()
    if (code !== 0) faults.push(`${name}'s app ended with ${code}`)
    // One start is normal, and one more for each deliberate kill: after two kills, three starts
    // are fine and a fourth means that an engine ended on its own.
    if (app.enginesStarted > engineKills + 1) faults.push(`${name}'s engine ended by itself`)
    const isKill = (line: string): boolean => line.includes('engine exited')
    const errors = app.log.filter(({ level, msg }) => level === 'error' && !isKill(msg))
    report(
      name,
      errors.map((line) => JSON.stringify(line)),
    )
    report(
      name,
      app.printed.split('\n').filter((line) => line && !isKill(line)),
    )
  }
  writeFileSync(join(folder, 'server.log'), server.printed)
  // Lines without a level of info or warn are kept, so plain text such as a stack trace is
  // reported too.
  report(
    'server',
    server.printed.split('\n').filter((line) => line && !/"level":"(?:info|warn)"/.test(line)),
  )
  return faults
}
