// An evening in the studio, in real time and real processes: four built apps edit one Set at a musician's
// pace while connections are cut, engines, Lives and the server are killed, drives go and disks fill.
import { appendFileSync, mkdirSync, mkdtempSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { seededRandom } from '@vantoro/core/testing'
import type { SeededRandom } from '@vantoro/core/testing'
import { provideBuild, until } from './built-app.ts'
import { inspect } from './inspection.ts'
import { LiveEnded } from './played-live.ts'
import { Seat } from './seat.ts'
import { Server } from './server.ts'
import { VirusScanner } from './virus-scanner.ts'
import { vitalsEnv } from './vitals.ts'

const PLUGINS = ['Glass', 'Nova']
const LIVES = {
  ann: { plugins: PLUGINS, demo: true },
  ben: { plugins: ['Nova'] },
  cat: { plugins: PLUGINS, liveVersion: '12.3.2' },
  dan: { plugins: PLUGINS },
}
const PAUSES_MS = [300, 1500, 4000, 8000]

export interface EveningOptions {
  minutes: number
  seed: number
  hosting: 'plain' | 'private'
  /** On Windows, a virus scanner holds each new file for up to so many ms. */
  heldMs?: number
}

interface Evening {
  /** The host, one who lacks a plug-in, one on an older Live, and a viewer. */
  seats: [ann: Seat, ben: Seat, cat: Seat, dan: Seat]
  server: Server
  random: SeededRandom
  isOver: () => boolean
}

type Trouble = (seat: Seat, evening: Evening, away: () => Promise<void>) => unknown

const TROUBLES: Record<string, Trouble> = {
  'loses the connection': ({ line }) => line.cut(),
  'is offline': async ({ line }, _, away) => {
    line.freeze()
    await away()
    line.cut()
    line.thaw()
  },
  // Ben's lives through the evening, so that its memory can be watched.
  'has the engine killed': (seat, { seats: [, ben] }) => seat !== ben && seat.killEngine(),
  'has Live killed': (seat, { seats, random }, away) =>
    seat.killLive(random.chance(0.6), random.pick(seats.filter((one) => one !== seat)), away),
  'has the drive unplugged': (seat, _, away) => seat.unplugDrive(away),
  'has a full disk': (seat, _, away) => seat.fillDisk(away),
  'sees the server killed': async (_, { server, random }) => {
    await server.kill()
    await delay(random.int(8000))
    await server.start()
  },
}

/** Throws with all that is wrong at the end, and then leaves its folder for a look. */
export async function runStudioEvening(options: EveningOptions): Promise<void> {
  const { minutes, seed, hosting, heldMs = 0 } = options
  const folder = mkdtempSync(join(tmpdir(), `vantoro-${hosting}-`))
  const say = (line: string): void => console.log(`studio, ${hosting}, seed ${seed}: ${line}`)
  let latest = 'the apps start'
  const note = (who: string, what: string): void => {
    latest = `${who} ${what}`
    appendFileSync(join(folder, 'diary.txt'), `${new Date().toISOString()} ${latest}\n`)
  }
  const [built, vitals] = [join(folder, 'built'), join(folder, 'vitals')]
  say(`${minutes} minutes in ${folder}`)
  mkdirSync(vitals)
  await provideBuild(built)
  const relay = hosting === 'plain' ? join(built, 'relay.mjs') : null
  const server = new Server(relay, join(folder, 'relay'), vitalsEnv(vitals, 'server'))
  const random = seededRandom(seed)
  const scanner = heldMs > 0 ? new VirusScanner(folder, heldMs, random) : undefined
  const seats: Seat[] = []
  const attending = setInterval(() => seats.forEach((seat) => seat.attend()), 500)
  const telling = setInterval(() => say(`latest: ${latest}`), 60_000)
  try {
    await server.start()
    const studio = { folder, built, serverPort: server.port, random, note }
    for (const [name, live] of Object.entries(LIVES))
      seats.push(await Seat.start(name, live, studio))
    let end = Infinity
    const isOver = (): boolean => performance.now() > end
    const evening: Evening = { seats: seats as Evening['seats'], server, random, isOver }
    const link = await gather(evening, hosting === 'private')

    end = performance.now() + minutes * 60_000
    const [troubles, ...actions] = await Promise.all([
      makeTrouble(evening),
      ...seats.map((seat) => work(seat, evening)),
    ]).finally(() => (end = 0))
    say(`${actions.join(' + ')} actions; ${troubles}`)
    const grounds = [{ lackedPlugin: 'Glass' }, { minors: [3, 4] as [number, number] }, {}]
    if (scanner) say(`the virus scanner held ${scanner.held} files`)
    const faults = await inspect({ seats, grounds, server, link, folder, say })
    if (faults.length > 0) throw new Error(faults.join('\n'))
  } catch (error) {
    throw new Error(`the ${hosting} evening went wrong; see ${folder}`, { cause: error })
  } finally {
    clearInterval(attending)
    clearInterval(telling)
    scanner?.stop()
    await Promise.all(seats.map((seat) => seat.stop()))
    await server.kill()
  }
  // The virus scanner lets go of its last files meanwhile.
  await rm(folder, { recursive: true, maxRetries: 10 })
  say('all is well')
}

/** Gives the link for viewers. */
async function gather({ seats }: Evening, isPrivate: boolean): Promise<string> {
  const [ann, ben, cat, dan] = seats
  await Promise.all(seats.map((seat) => seat.setUp()))
  await ann.app.call('session.host', { private: isPrivate })
  const { edit, view } = await until('Ann hosts', () => ann.inStep && ann.session?.invite)
  for (const guest of [ben, cat, dan]) {
    const link = (guest === dan ? view! : edit!).replace(/^\w+:\/\/[^/]+/, guest.serverUrl)
    await guest.app.call('session.join', { link })
    await until(`${guest.name} has joined`, () => guest.inStep)
  }
  for (const seat of [ann, ben]) await seat.live.ask('addOwnTrack', seat.name)
  await delay(5000)
  for (const seat of seats) await seat.live.ask('save')
  return view!
}

/** Gives the number of things done. */
async function work(seat: Seat, { seats, random, isOver }: Evening): Promise<number> {
  // Undo could take back own work, so a person does one or the other.
  const draws = seats.indexOf(seat) < 2
  const act = async (): Promise<void> => {
    const conflict = seat.session?.conflicts.find(({ decided }) => !decided)
    if (conflict && random.chance(0.3))
      seat.press('conflict.keep', {
        id: conflict.id,
        which: random.pick(['mine', 'theirs'] as const),
      })
    else if (random.chance(0.03)) await seat.live.ask('save')
    else if (random.chance(0.01))
      seat.press('session.switch', {
        name: random.pick(['play', 'launch'] as const),
        on: random.chance(0.5),
      })
    else if (random.chance(0.92)) seat.note(await seat.live.ask('act', seat === seats[3]))
    else if (draws) await seat.drawOwnClip()
    else seat.press(random.chance(0.7) ? 'session.undo' : 'session.redo')
  }
  let done = 0
  for (; !isOver(); done++) {
    await act().catch((error: unknown) => {
      if (!(error instanceof LiveEnded)) throw error
    })
    await delay(random.pick(PAUSES_MS))
  }
  return done
}

/** Every kind comes before any comes again. They overlap, but for two of one kind. */
async function makeTrouble(evening: Evening): Promise<string> {
  const { seats, random, isOver } = evening
  const running = new Map<string, Promise<unknown>>()
  const failed = Promise.withResolvers<never>()
  const next: string[] = []
  let count = 0
  for (; !isOver(); count++) {
    if (next.length === 0) next.push(...random.shuffle(Object.keys(TROUBLES)))
    const [what, seat, awayMs] = [next.pop()!, random.pick(seats), 2000 + random.int(40_000)]
    await running.get(what)
    seat.note(`${what.toUpperCase()} (${Math.round(awayMs / 1000)} s)`)
    const trouble = async () => TROUBLES[what]!(seat, evening, () => delay(awayMs))
    running.set(what, trouble().catch(failed.reject))
    await Promise.race([delay(5000 + random.int(25_000)), failed.promise])
  }
  await Promise.race([Promise.all(running.values()), failed.promise])
  return `${count} troubles`
}
