// A virtual Live in a process of its own, and the edits of the person in front of it.
import { fork } from 'node:child_process'
import type { ChildProcess } from 'node:child_process'
import { once } from 'node:events'
import { mkdirSync, utimesSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { newId } from '@vantoro/core'
import { seededRandom } from '@vantoro/core/testing'
import { Refusal, startLive } from '../../stand-ins/live/index.ts'
import type { Live, LiveOptions } from '../../stand-ins/live/index.ts'
import { ACTIONS, picker } from '../world/index.ts'
import type { Turn } from '../world/index.ts'
import { describeOnGround } from '../world/index.ts'
import type { Ground } from '../world/index.ts'

/** The tracks that only their owner touches. */
const OWN = 'Own '
/** The evening does these itself, with the app and the network. */
const NOT_IN_LIVE = new Set(['undo', 'flip', 'drop', 'offline'])
/**
 * A theme is repeated as often as its weight says: with weight 3 it is picked three times as often
 * as one with weight 1. Within a theme, the remaining actions are equally likely.
 */
const THEMES = Object.values(ACTIONS).flatMap(([weight, rows]) =>
  Array.from({ length: weight }, () =>
    Object.entries(rows).filter(([name]) => !NOT_IN_LIVE.has(name)),
  ),
)

/**
 * The methods of the returned object are what `PlayedLive.ask` can call from the other process, so
 * their arguments and results must survive being sent as messages.
 */
function handsOn(live: Live, seed: number) {
  const random = seededRandom(seed)
  const homeDir = live.options.homeDir!
  // Delayed edits that haven't finished. `handsOff` waits for them, so that none comes in after
  // the person has stopped.
  const afterwards = new Set<Promise<unknown>>()
  // A refusal by Live is part of normal play and gives false. Any other error goes on to the
  // caller.
  const unlessRefused = async (run: () => unknown): Promise<boolean> => {
    try {
      await run()
      return true
    } catch (error) {
      if (error instanceof Refusal) return false
      throw error
    }
  }
  const later: Turn['later'] = (ms, run) => {
    const ran = delay(ms).then(() => unlessRefused(run))
    afterwards.add(ran)
    // Nobody catches an error here that isn't a refusal. By Node's default such a rejection ends
    // the process, and the parent then sees that Live ended.
    void ran.then(() => afterwards.delete(ran))
  }
  const writeFile = (name: string, content: string): string => {
    const path = join(homeDir, name)
    mkdirSync(dirname(path), { recursive: true })
    writeFileSync(path, content)
    // Dated a minute back, so that the file doesn't look as if it had just been written.
    const earlier = new Date(Date.now() - 60_000)
    utimesSync(path, earlier, earlier)
    return path
  }
  // All that the actions in Live take from a simulated musician.
  const musician = { live, computer: { homeDir, newId, writeFile } } as unknown as Turn['musician']
  const nameOf = (id: string): unknown => live.set.tree.get(id)?.props.name

  return {
    /** Gives the action's name. */
    async act(isViewer: boolean): Promise<string> {
      const [name, action] = random.pick(random.pick(THEMES))
      // What a viewer changes inside a device stays theirs until the session's contents change.
      if (isViewer && name === 'content') return 'listens'
      // The test runs on the name as JSON, so a track named `Own ann` is matched by its opening
      // quote and prefix. An object without a name gives undefined instead of throwing.
      const any = picker(live, random, (id) => JSON.stringify(nameOf(id))?.startsWith(`"${OWN}`))
      const turn = { musician, hand: live.do, random, any, beat: random.int(32), later }
      return (await unlessRefused(() => action(turn))) ? name : `${name} (refused)`
    },
    async addOwnTrack(who: string): Promise<void> {
      // The index equals the number of tracks, which puts the new one last.
      await live.do.addTracks({ name: OWN + who, index: live.set.tree.order('tracks').length })
    },
    // Gives false if the own track is gone or Live refuses, so the caller knows whether the clip
    // should exist later. The track is found by name each time, and no id is kept.
    async drawOwnClip(who: string, name: string, start: number): Promise<boolean> {
      const track = live.set.tree.order('tracks').find((id) => nameOf(id) === OWN + who)
      const props = { view: 'arrangement', start, length: 4, name }
      return (
        !!track && unlessRefused(() => live.do.addClips({ track, props, notes: [{ pitch: 60 }] }))
      )
    },
    async handsOff(): Promise<void> {
      await Promise.all(afterwards)
      await live.do.stop()
    },
    /** Gives the number of tracks. */
    async unfreeze(): Promise<number> {
      // The list is made before the first change, so the number returned is that of the tracks
      // found frozen. Zero tells the caller that nothing was left to do.
      const frozen = live.set.tree.order('tracks').filter((id) => live.set.get(id).props.frozen)
      for (const id of frozen) await live.do.set({ id, props: { frozen: false } })
      return frozen.length
    },
    save: (path?: string) => live.do.save(path ? { path } : {}),
    setFile: () => live.set.record.path,
    clipNames: () =>
      [...live.set.tree.all()].flatMap(({ type, props }) => (type === 'clip' ? [props.name] : [])),
    // The record holds other entries too. Only commands count here, and their number shows whether
    // a Live is still being changed.
    commands: () => live.record.filter(({ what }) => what === 'command').map(({ said }) => said),
    describe: (ground: Ground) => describeOnGround(live, ground),
  }
}

/**
 * Derived from the object itself, so a method added to `handsOn` can be asked for without further
 * declarations.
 */
type Hands = ReturnType<typeof handsOn>
type Answer = { id: number; result?: unknown; error?: string }

export class LiveEnded extends Error {}

/**
 * Runs this same module as a child process and turns calls into numbered messages. Each request
 * waits in `waiting` until its answer comes or the process exits, so none is left hanging by a
 * kill.
 */
export class PlayedLive {
  private readonly process: ChildProcess
  private readonly ended: Promise<unknown>
  private readonly waiting = new Map<number, PromiseWithResolvers<unknown>>()
  private requests = 0

  constructor(options: LiveOptions, seed: number) {
    // Advanced serialization uses structured cloning, which keeps values that JSON would lose,
    // such as undefined inside an object.
    this.process = fork(import.meta.filename, [JSON.stringify(options), String(seed)], {
      serialization: 'advanced',
    })
    this.process.on('message', ({ id, result, error }: Answer) => {
      // Success is told by the absence of `error`, since a method without a result answers with
      // undefined.
      if (error === undefined) this.waiting.get(id)?.resolve(result)
      else this.waiting.get(id)?.reject(new Error(error))
      this.waiting.delete(id)
    })
    this.ended = once(this.process, 'exit').then(([code]) => {
      // `killed` is set only when this side sent the signal, which tells a planned end from a
      // crash.
      const error = this.process.killed ? new LiveEnded() : new Error(`Live ended with ${code}`)
      for (const { reject } of this.waiting.values()) reject(error)
    })
  }

  /** Rejects with `LiveEnded` when this Live was killed. */
  async ask<Name extends keyof Hands>(
    name: Name,
    ...args: Parameters<Hands[Name]>
  ): Promise<Awaited<ReturnType<Hands[Name]>>> {
    // The order matters: a killed process is disconnected as well, and must be reported as
    // `LiveEnded`, which the evening tolerates.
    if (this.process.killed) throw new LiveEnded()
    if (!this.process.connected) throw new Error('Live has ended by itself')
    const [id, answer] = [++this.requests, Promise.withResolvers<unknown>()]
    this.waiting.set(id, answer)
    // The callback takes the error of a failed send, which would otherwise be emitted as an
    // `error` event. The request is then rejected when the exit is seen.
    this.process.send({ id, name, args }, () => {})
    return (await answer.promise) as Awaited<ReturnType<Hands[Name]>>
  }

  async kill(): Promise<void> {
    this.process.kill('SIGKILL')
    // When this resolves, the open requests have been rejected.
    await this.ended
  }
}

// True only in the child, where this module is the main program. The parent imports it just for
// the classes.
if (import.meta.main) {
  const [options, seed] = process.argv.slice(2)
  const started = startLive(JSON.parse(options!) as LiveOptions)
  // Requests that arrive while Live is starting wait on this promise, so the parent may ask right
  // after forking.
  const hands = started.then((live) => handsOn(live, Number(seed)))
  // The channel closes when the parent ends, so no Live stays behind.
  process.on('disconnect', () => process.exit(0))
  // The type names just `save` so that the indexed call passes the type check. At run time `name`
  // may be any method of `handsOn`.
  process.on('message', async ({ id, name, args }: { id: number; name: 'save'; args: [] }) => {
    const answer: Answer = await hands
      .then((all) => all[name](...args))
      .then(
        (result) => ({ id, result }),
        (error: Error) => ({ id, error: error.stack ?? error.message }),
      )
    process.send!(answer)
  })
}
