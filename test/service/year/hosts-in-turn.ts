// Four weeks of three friends without a server. Each evening another one hosts, or always the same session; between them
// they work at home and tidy up their files, and one has two computers with the same Music folder. At the end the song
// has all that anybody made, once.
import { deepEqual, equal, ok } from 'node:assert/strict'
import { cpSync, existsSync, rmSync } from 'node:fs'
import { dirname, join, relative } from 'node:path'
import { HostedRelay } from '../../../stand-ins/cloud/index.ts'
import { helperOf, onMac } from '../../world/index.ts'
import { apps, saveAs } from '../apps.ts'
import type { App, AppOptions } from '../apps.ts'
import { checkTexts } from '../window-texts.ts'
import { WITH_FILES, copySet, isOtherSong } from './own-files.ts'

const WEEKS = 4
const SAVES_MS = 3000
const VOLUMES = [0.125, 0.25, 0.375, 0.5, 0.625, 0.75]

interface Part {
  id: string
  name: string
  volume: unknown
}

const partsIn = ({ live }: App): Part[] =>
  live.set.tree.order('tracks').flatMap((id) => {
    const { name, volume } = live.set.get(id).props
    return typeof name === 'string' && /^(part|waltz) \d/.test(name) ? { id, name, volume } : []
  })

export async function runHostsInTurn(seed: number, macs: readonly number[] = []): Promise<void> {
  const maker: HostedRelay = new HostedRelay(() => made.relay.running)
  const made = await apps(null, {}, { seed, relay: { onServer: maker.attach } })
  const { clock, random, settle, close } = made
  maker.passages.clock = clock
  const done: string[] = []
  /** With the volume that their maker has given them. */
  const parts = new Map<string, number>()
  /** Their Set is from before the last evening's end. */
  const behind = new Set<App>()
  /** By name: the Sets that they were made from, and lie beside. */
  const copies = new Map<string, string>()
  /** The song's file, of those who have given it another. */
  const newest = new Map<App, string>()
  let count = 0
  try {
    const add = async (name: string, place: number): Promise<App> => {
      const own: AppOptions = {
        live: name === 'ann' ? { demo: true } : {},
        env: { KESTRIN_RELAY_URL: made.relay.url },
        service: { openInLive: async (path: string) => app.live.openFor(path) },
      }
      const app: App = await made.add(name, macs.includes(place) ? onMac(own) : own)
      return app
    }
    const [ann, ben, desktop, laptop] = [
      await add('ann', 0),
      await add('ben', 1),
      await add('desktop', 2),
      await add('laptop', 3),
    ]
    /** The computer that each of them uses now. */
    let friends = [ann, ben, desktop]
    const isOneSession = seed % 3 === 0
    const keepsCopies = random.pick([ann, ben])

    const who = (app: App): string => (app === desktop || app === laptop ? 'cat' : app.name)
    const work = async (app: App): Promise<void> => {
      for (let left = random.int(3); left > 0; left--) {
        const name = `part ${++count} by ${who(app)}`
        done.push(name)
        const id = await app.do.addTracks({ name })
        // An empty track in the place of another passes for that one.
        const props = { view: 'arrangement', start: 4 * count, length: 4 }
        await app.do.addClips({ track: id, props, notes: [{ pitch: count }] })
        parts.set(name, Number(app.live.set.get(id).props.volume))
        await clock.runAsync(random.int(20_000))
      }
      // Whatever two people do to one thing is theirs to decide.
      // An older file may still have what its person has deleted since.
      const own = partsIn(app).filter(
        (part) => part.name.endsWith(who(app)) && parts.has(part.name),
      )
      if (own.length === 0) return
      const { id, name, volume: before } = random.pick(own)
      if (own.length > 2 && random.chance(0.4)) {
        await app.do.erase({ id })
        done.push(`${app.name} deletes ${name}`)
        parts.delete(name)
      } else {
        const volume = random.pick(VOLUMES.filter((one) => one !== before))
        await app.do.set({ id, props: { volume } })
        done.push(`${name} at ${volume}`)
        parts.set(name, volume)
      }
    }

    const tidyUp = async (app: App): Promise<void> => {
      const { path } = app.live.set.record
      if (!path || behind.has(app)) return
      const [what, act] = random.pick(Object.entries(WITH_FILES))
      done.push(`${app.name} ${what}`)
      const free = (name: string): string => join(dirname(path), `${name} ${++count}.als`)
      const tidy = async (): Promise<void> => {
        newest.set(app, await act({ app, path, free, random, work: () => work(app) }))
      }
      await (random.chance(0.5) ? app.restart(tidy) : tidy())
      await clock.runAsync('1 min')
    }

    /** Gives the questions that the friend is asked on the way into the session. */
    const enter = async (app: App, begin: () => Promise<unknown>): Promise<void> => {
      let isOver = false
      let asked = 0
      // Without the helper, automation is merged as one saves, which they do only once the evening is over.
      app.computer.texts.news('changed arrangement automation')
      // On a Mac the script writes no copy of the Set, and the app asks for that.
      const stopSaving = clock.every(SAVES_MS, () => {
        if (app.state.session?.joining?.save) void app.live.do.save({})
      })
      const entering = begin()
        // What it asks is published a moment later.
        .then(() => clock.runAsync('200 ms'))
        .finally(() => (isOver = true))
      while (!isOver || app.state.opening?.stage === 'ask') {
        await clock.runAsync('500 ms')
        const { opening, session } = app.state
        const { replace } = session?.joining ?? {}
        if (!replace && opening?.stage !== 'ask') continue
        const { id, merges = '' } = opening ?? {}
        const isOther = isOtherSong(merges)
        // Of the song itself they are asked after that.
        if (!isOther) asked++
        ok(asked < 2, `${app.name} is asked again: ${JSON.stringify(opening ?? replace)}`)
        if (replace) {
          ok(replace.merge, `${app.name} may only replace the Set, or stay away`)
          await app.call('session.replace', { id: replace.id, use: false, merge: true })
        } else {
          const isMereCopy = existsSync(copies.get(merges) ?? '')
          ok(!isMereCopy, `${app.name} is asked whether the copy “${merges}” is to be merged`)
          await app.call('opening.confirm', { id: id!, merge: !isOther })
        }
      }
      await entering
      stopSaving()
      await settle()
      // In an older file somebody may have set anew what they had set since. They answer for it.
      for (const { id, what, decided } of app.view.conflicts) {
        if (decided) continue
        ok(behind.size > 0, `${app.name} decides about ${what}, which only one has changed`)
        await app.call('conflict.keep', { id, which: what.includes(who(app)) ? 'mine' : 'theirs' })
        await settle()
      }
    }
    const leave = async (app: App): Promise<void> => {
      if (random.chance(0.5)) await app.do.save({})
      if (random.chance(0.3)) await work(app)
      await clock.runAsync('1 s')
      const { session } = app.state
      const isAlone = !session || session.sync === 'offline' || session.peers.length < 2
      await app.call('session.leave')
      if (!isAlone) behind.delete(app)
      // Without saving, they would give up what nobody has received.
      if (!isAlone && random.chance(0.2)) {
        const setFile = app.live.set.record.path!
        done.push(`${app.name} closes Live without saving`)
        behind.add(app)
        const again = { ...helperOf(app.live), setFile }
        await app.do.quit({ save: false })
        await clock.finish(app.computer.startLive(again))
      } else {
        await app.do.save({})
        const { path } = app.live.set.record
        if (path && app === keepsCopies) {
          const name = `Song of evening ${++count}`
          copySet(app, path, join(dirname(path), `${name}.als`), true)
          copies.set(name, path)
        }
      }
      await clock.runAsync('5 s')
    }

    /** They sit down at the other computer, which has the same files. */
    const changeComputer = async (): Promise<void> => {
      const from = friends[2]!
      if (behind.has(from)) return
      const to = from === desktop ? laptop : desktop
      const [old, music] = [from, to].map((app) => join(app.computer.homeDir, 'Music')) as [
        string,
        string,
      ]
      await from.do.save({})
      const { path } = from.live.set.record
      if (!path?.startsWith(old)) return
      await to.do.open({ save: false })
      if (existsSync(music)) rmSync(music, { recursive: true })
      cpSync(old, music, { recursive: true, preserveTimestamps: true })
      await to.do.open({ save: false, path: join(music, relative(old, path)) })
      await clock.runAsync('5 s')
      friends = [ann, ben, to]
      done.push(`the third friend uses the ${to.name}`)
    }

    await saveAs(ann, 'Song', 'Music/Song')
    await ann.call('session.host', { private: random.chance(0.5) })
    // The app asks for this: on a Mac, friends get the Set's file.
    if (macs.includes(0)) await ann.do.save({})
    for (const app of [ben, desktop]) await app.call('session.join', { link: ann.link })
    await settle()
    await saveAs(desktop, 'Song', 'Music/Song')
    // From a Set that was never saved in its session, a new one doesn't know that one.
    await ann.do.save({})
    await settle()
    for (let week = 1; week <= WEEKS + 1; week++) {
      for (const app of friends) await work(app)
      await settle()
      for (const app of random.shuffle([...friends])) await leave(app)

      for (const app of friends) {
        if (random.chance(0.4)) continue
        if (random.chance(0.3)) await app.restart(() => work(app))
        else await work(app)
        if (random.chance(0.7)) await app.do.save({})
      }
      for (const app of [ann, ben]) if (random.chance(0.3)) await tidyUp(app)
      if (seed % 2 === 0 && random.chance(0.6)) await changeComputer()
      await clock.runAsync('3 min')

      const turn = random.shuffle([...friends])
      const [host, ...guests] = isOneSession ? friends : turn
      if (!host!.live.set.record.path) {
        await host!.do.open({ path: newest.get(host!)!, save: false })
        await clock.runAsync('5 s')
      }
      const own = host!.state.recent.filter(({ role }) => role === 'host')
      const again = own.length > 0 && (isOneSession || random.chance(0.4)) && random.pick(own)
      done.push(`week ${week}: ${host!.name} ${again ? 'resumes a session' : 'starts a new one'}`)
      if (!again && !behind.has(host!) && random.chance(0.3)) {
        const name = `Song v${week + 1}`
        await host!.do.save({ path: join(dirname(host!.live.set.record.path!), `${name}.als`) })
        await clock.runAsync('5 s')
        done.push(`from “${name}”`)
      }
      await enter(host!, () =>
        again
          ? host!.service.call('recent.open', { id: again.id })
          : host!.service.call('session.host', { fresh: true, private: random.chance(0.5) }),
      )
      const { link } = host!
      for (const guest of guests) {
        const isOpen = guest.live.set.record.path !== undefined
        if (week <= WEEKS && isOpen && random.chance(0.15)) done.push(`${guest.name} can't come`)
        else {
          // Live was just started. Which Set somebody had on another computer isn't known here.
          if (guest !== friends[2] && isOpen && random.chance(0.3)) {
            await guest.do.open({ save: true })
            await clock.runAsync('5 s')
          }
          await enter(guest, () => guest.service.call('session.join', { link }))
        }
      }
      await clock.runAsync('1 min')
      const here = friends.filter(({ state }) => state.session)
      for (const app of here) {
        const found = partsIn(app)
        const volumes = new Map(found.map(({ name, volume }) => [name, volume]))
        equal(volumes.size, found.length, `${app.name} has something twice`)
        if (here.length === friends.length) deepEqual(volumes, parts, `what ${app.name} has`)
      }
    }
    await checkTexts([ann, ben, desktop, laptop])
  } catch (error) {
    throw new Error(`the weeks of seed ${seed} went wrong (${done.join(', ')})`, { cause: error })
  } finally {
    await close()
  }
}
