// A person goes away in the middle of an evening: the app is quit or killed, Live is saved, crashes and
// is opened again, they work meanwhile, and they come back, sometimes only to be killed again.
import { deepEqual } from 'node:assert/strict'
import { createHash } from 'node:crypto'
import { existsSync, readFileSync, readdirSync } from 'node:fs'
import { join } from 'node:path'
import { isFileRef, pause } from '@vantoro/core'
import type { DocOp } from '@vantoro/core'
import { RelayApi } from '../../../app/engine/storage/index.ts'
import type { Turn } from './actions.ts'
import type { Band } from './band.ts'
import { isOnMac } from './macs.ts'
import type { Musician } from './musician.ts'
import { isInSetFile, leaveTrace, tracesIn, tracesInLive } from './traces.ts'

/** While the session is first written into Live, a pan that a lane moves counts as set by Live itself. */
const isAutomatedPan = ({ live: { set } }: Musician, trace: string): boolean =>
  set.tree.allLanes().some(({ parent, target }) => {
    const { pan } = set.tree.get(parent)?.props ?? {}
    return target === 'mixer:pan' && tracesIn(JSON.stringify([pan])).includes(trace)
  })

/** Likewise the data of the session's Max devices, which their patches write as they load. */
function isMaxData({ live: { set }, session }: Musician, trace: string): boolean {
  const { ids, clipsFromSession } = session.sync['ctx']
  return [...set.tree.all()]
    .filter(({ id }) => clipsFromSession.has(ids.toDoc(id)))
    .some(({ inside }) => Buffer.from(inside?.blob ?? []).includes(trace))
}

/** Nobody has it in their Set, though its person can have it back. */
const isUnsavedWork = (op: DocOp): boolean =>
  op.op === 'create' && op.type === 'conflict' && op.props.status === 'theirs'

export class Absences {
  private readonly group: Band
  /** Traces of edits made while away that stood in a Live when its app came back. */
  private readonly owed = new Set<string>()
  /** Those that the relay ever got, as values, in files or inside conflict records. */
  private readonly delivered = new Set<string>()
  /** By the hash of a plug-in's sound, the trace in it. */
  private readonly sounds = new Map<string, string>()
  /** Those that only a Live had when it crashed: no app could have saved them. */
  private readonly crashed = new Set<string>()
  /** Those that their own person took away again before the app could share them. */
  private readonly replaced = new Set<string>()
  private edits = 0
  private stopWatching = (): void => {}

  constructor(group: Band) {
    this.group = group
  }

  async begin(): Promise<void> {
    const { room, clock, musicians, add } = this.group
    for (const { computer, do: hand } of musicians)
      await hand.save({ path: join(computer.homeDir, 'Song.als') })
    const { computer } = await add('watcher', { live: false })
    musicians.pop()
    const identity = { name: 'watcher', kind: 'web' } as const
    const client = new RelayApi(room.server, { computer }).syncClient({
      room: room.room,
      key: room.viewerKey,
      identity,
    })
    const soundOf = new Map<string, { sha256: string; by: string }>()
    client.on('batch', ({ ops, actor: { name: by } }) => {
      const shared = ops.filter((op) => !isUnsavedWork(op))
      for (const trace of tracesIn(JSON.stringify(shared))) this.delivered.add(trace)
      for (const op of ops) {
        if (!('props' in op) || !isFileRef(op.props.pluginState)) continue
        // A sound that someone else replaced in the session may never be uploaded.
        const before = soundOf.get(op.id)
        const replaced = before && before.by !== by && this.sounds.get(before.sha256)
        if (replaced) this.delivered.add(replaced)
        soundOf.set(op.id, { sha256: op.props.pluginState.sha256, by })
      }
    })
    client.connect()
    this.stopWatching = () => client.close()
    await clock.runAsync('3 s')
  }

  stop(): void {
    this.stopWatching()
  }

  /** Runs something that the person does in their Live. */
  async byHand(musician: Musician, work: () => Promise<unknown>): Promise<void> {
    const before = tracesInLive(musician)
    await work()
    const gone = before.difference(tracesInLive(musician))
    // A running app could have taken it, but for a sound that still waits for its upload.
    const sounds = new Set(this.sounds.values())
    for (const trace of musician.inSession ? gone.intersection(sounds) : gone)
      this.replaced.add(trace)
  }

  /** `work` does one thing in Live; `any` picks an object as it does. */
  async happen(
    musician: Musician,
    work: () => Promise<void>,
    any: () => Turn['any'],
  ): Promise<void> {
    const { random, clock } = this.group
    if (random.chance(0.55)) return this.decide(musician)
    if (random.chance(0.8)) return this.goAway(musician, work, any)
    await this.restartLive(musician)
    // What is done in a new Live before the running app has found it is written over.
    await pause(clock, 100)
    while (!musician.session.sync.isReady || !musician.session.sync.broughtIn)
      await pause(clock, 100)
  }

  private async goAway(
    musician: Musician,
    work: () => Promise<void>,
    any: () => Turn['any'],
  ): Promise<void> {
    const { random, clock } = this.group
    const { log } = musician.computer
    let made: string[] = []
    const edit = async (): Promise<void> => {
      const mark = ++this.edits
      await this.byHand(musician, async () => {
        const trace = await leaveTrace(musician, mark, random, any())
        log.debug('does', { action: 'leave a trace', trace })
        let isInside = false
        for (const { inside } of musician.live.set.tree.all()) {
          const sound = Buffer.from(inside?.sound ?? [])
          if (sound.includes(trace))
            this.sounds.set(createHash('sha256').update(sound).digest('hex'), trace)
          isInside ||= sound.includes(trace) || Buffer.from(inside?.blob ?? []).includes(trace)
        }
        // There nothing reaches a plug-in's sound, nor a Max device's data.
        if (!isInside || !isOnMac(musician)) made.push(trace)
      })
    }
    const how = random.pick(['kill', 'leave'] as const)
    const { broughtIn } = musician.session.sync
    const saidBefore = musician.live.record.length
    // The app may not even have heard of the last edit.
    if (random.chance(0.5)) await edit()
    if (!broughtIn)
      made = made.filter((trace) => !isAutomatedPan(musician, trace) && !isMaxData(musician, trace))
    await pause(clock, random.pick([0, 30, 300]))
    log.debug('does', { action: how })
    await musician[how]()
    // Somebody else was at the same thing, and the person knows.
    const said = JSON.stringify(musician.live.record.slice(saidBefore))
    if (said.includes('your change was undone')) made = []
    for (let isBack = false; !isBack;) {
      for (let count = random.int(8); count > 0; count--) {
        await pause(clock, random.pick([0, 300, 3000]))
        if (random.chance(0.15)) await this.restartLive(musician)
        else if (random.chance(0.6)) await work()
        else await edit()
      }
      // The app starts no session while its folder is missing.
      musician.drive?.setPlugged(true)
      await musician.drive?.findMissingFiles()
      await musician.drive?.storage.missingNow(true)
      const killedAfter = random.chance(0.4) ? random.pick([100, 400, 2500]) * random() : undefined
      log.debug('does', { action: 'come back', killedAfter })
      const standing = tracesInLive(musician)
      made = made.filter((trace) => standing.has(trace))
      const joined = musician.join().then(
        () => true,
        () => false,
      )
      if (killedAfter === undefined) isBack = await joined
      else
        await pause(clock, killedAfter).then(() =>
          Promise.all([musician.inSession && musician.kill(), joined]),
        )
      if (isBack) for (const trace of made) this.owed.add(trace)
    }
    await musician.session.client.whenIdle(3600_000)
  }

  /** With or without a save first, and whether or not the app runs. */
  private async restartLive(musician: Musician): Promise<void> {
    const saves = this.group.random.chance(0.6)
    musician.computer.log.debug('does', { action: 'restart Live', saves })
    if (saves) await musician.live.do.save({})
    const before = tracesInLive(musician)
    await musician.restartLive()
    for (const trace of before.difference(tracesInLive(musician))) this.crashed.add(trace)
  }

  private decide({ session: { sync }, computer }: Musician): void {
    const { random } = this.group
    const { conflicts } = sync
    const n = 1 + random.int(conflicts.list().length + 1)
    const choice = random.pick(['mine', 'theirs', 'both', 'ab', 'restore', 'dismiss'] as const)
    computer.log.debug('does', { action: choice, n })
    if (choice === 'ab' || choice === 'restore' || choice === 'dismiss') conflicts[choice](n)
    else conflicts.keep(choice, n)
  }

  /** What isn't in the Sets went down with a Live, or is in a copy that the person was told of. */
  isAccountedFor(trace: string): boolean {
    if (this.crashed.has(trace) && !this.delivered.has(trace)) return true
    return this.group.musicians.some(({ keptCopies }) =>
      keptCopies.some((xml) => isInSetFile(trace, xml)),
    )
  }

  assertNothingLost(): void {
    for (const trace of this.tracesInFiles()) this.delivered.add(trace)
    const undelivered = this.owed.difference(this.delivered).difference(this.replaced)
    const lost = [...undelivered].filter((trace) => !this.isAccountedFor(trace))
    deepEqual(lost, [], 'offline work is gone')
  }

  private tracesInFiles(): string[] {
    const { filesDir } = this.group.relay
    if (!existsSync(filesDir)) return []
    return readdirSync(filesDir, { recursive: true, withFileTypes: true })
      .filter((entry) => entry.isFile())
      .flatMap(({ parentPath, name }) => tracesIn(readFileSync(join(parentPath, name), 'latin1')))
  }
}
