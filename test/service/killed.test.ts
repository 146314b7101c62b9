import { deepEqual, equal, match } from 'node:assert/strict'
import { randomBytes } from 'node:crypto'
import { test } from 'node:test'
import { setTimeout as delay } from 'node:timers/promises'
import { eventually, seededRandom } from '@vantoro/core/testing'
import type { Live } from '../../stand-ins/live/index.ts'
import { CountingProxy } from '../files/counting-proxy.ts'
import { differences } from '../world/index.ts'
import { hostOnFreePort } from './forked-engine.ts'
import { connected, newHome } from './forked-homes.ts'

// KILLS=50 makes an evening of it.
const KILLS = Number(process.env.KILLS ?? 2)
const RETURN_STEPS = 120

/** The environment of an engine that ends at that step of its life. */
const killAtStep = (step: number): Record<string, string> => ({
  KILL_AT_STEP: String(step),
  NODE_OPTIONS: `--import=${new URL('kill-at-step.ts', import.meta.url).href}`,
})

const trackNames = ({ set }: Live): unknown[] =>
  set.tree.order('tracks').map((id) => set.get(id).props.name)

test('an engine that is killed again and again, also at any step of its return, loses no work and doubles none', async (t) => {
  const random = seededRandom(KILLS)
  const [annHome, benHome] = [newHome(t), newHome(t)]
  const plugins = ['Glass']
  const [annLive, benLive] = [await annHome.live({ plugins }), await benHome.live({ plugins })]
  const ann = annHome.engine()
  await Promise.all([connected(ann), hostOnFreePort(ann)])
  await ann.call('session.host')
  const link = await ann.until(({ session }) => session?.invite.edit)

  const start = async (options?: { env: Record<string, string> }) => {
    const ben = benHome.engine(options)
    await connected(ben)
    // After a crash it may have come back by itself.
    if (!ben.state?.session) ben.answerTo('session.join', { link }).catch(() => {})
    await ben.until(({ session }) => session?.sync === 'in-sync' && !session.joining)
    return ben
  }
  const inStep = (): Promise<void> =>
    eventually(t, () => differences(annLive, benLive).length === 0, 100)
  let ben = await start()
  await inStep()

  const { do: hand, set } = benLive
  const track = await hand.addTracks({ name: 'Ideas' })
  const glass = await hand.load({ track, device: 'Glass', plugin: true })
  const steps = await hand.loadMax({ track, name: 'Steps' })
  const before = trackNames(benLive).length
  const made: string[] = []
  const work = async (): Promise<void> => {
    for (const live of [annLive, benLive])
      await live.do.addTracks({ name: (made[made.length] = `Idea ${made.length}`) })
    const now = made.length
    const props = { view: 'arrangement', start: 4 * now, length: 4, name: `Take ${now}` }
    const clip = await hand.addClips({ track, props, notes: [{ pitch: 60 }] })
    await hand.notes({ clip, add: [{ props: { pitch: 72, start: 1 } }] })
    await hand.set({ id: track, props: { volume: now / 1024 } })
    await hand.openWindow({ id: glass })
    await hand.pickSound({ id: glass, sound: `bells ${now}` })
    await hand.drawData({ id: steps, data: `steps ${now}` })
  }
  for (let kill = 0; kill < KILLS; kill++) {
    await work()
    await delay(random.pick([0, 20, 200]) * random())
    ben.process.kill('SIGKILL')
    await ben.exited
    await work()
    const env = killAtStep(1 + random.int(RETURN_STEPS))
    ben = await start({ env }).catch(() => start())
  }
  // The last of those steps may come after the return.
  ben.process.kill('SIGKILL')
  await ben.exited
  ben = await start()
  await inStep()
  const names = trackNames(annLive)
  deepEqual(
    made.filter((name) => !names.includes(name)),
    [],
  )
  deepEqual([names.length, ben.state?.session?.conflicts], [before + made.length, []])
  const clips = set.tree.children(track, 'clip')
  const notes = clips.flatMap(({ id }) => set.tree.children(id, 'note'))
  const { sound, blob } = { ...set.get(glass).inside, ...set.get(steps).inside }
  const contents = [sound, blob].map(
    (bytes) => /[a-z]+ \d+/.exec(Buffer.from(bytes!).toString('latin1'))![0],
  )
  const now = made.length
  deepEqual(
    [clips.length, notes.length, set.get(track).props.volume, ...contents],
    [now / 2, now, now / 1024, `bells ${now}`, `steps ${now}`],
  )
})

test('an engine that is killed during an upload delivers the file from its copy', async (t) => {
  const [annHome, benHome] = [newHome(t), newHome(t)]
  const plugins = ['Glass']
  const [annLive, benLive] = [await annHome.live({ plugins }), await benHome.live({ plugins })]
  const until = (holds: () => boolean): Promise<void> => eventually(t, holds, 100)
  const ann = annHome.engine()
  await Promise.all([connected(ann), hostOnFreePort(ann)])
  await ann.call('session.host')
  const direct = await ann.until(({ session }) => session?.invite.edit)
  const proxy = await CountingProxy.to(direct)
  const link = direct.replace(`:${proxy.port}`, `:${new URL(proxy.url).port}`)

  let ben = benHome.engine()
  await connected(ben)
  await ben.call('session.join', { link })
  await ben.until(({ session }) => session?.sync === 'in-sync' && !session.joining)
  const track = benLive.set.tree.order('tracks')[0]!
  const id = await benLive.do.load({ track, device: 'Glass', plugin: true })
  await until(() => ben.log.includes("shared a plug-in's sound"))
  await until(() => differences(annLive, benLive).length === 0)

  let stranded = false
  proxy.strandsUploads = () => (stranded = true)
  const downloads = (): number => ann.log.split('downloading sample').length
  const before = downloads()
  await benLive.do.openWindow({ id })
  await benLive.do.pickSound({ id, sound: `bells${randomBytes(500_000).toString('hex')}` })
  // Ann asks for the file, so the document names it.
  await until(() => stranded && downloads() > before)
  ben.process.kill('SIGKILL')
  await ben.exited
  equal(differences(annLive, benLive).length, 1)

  proxy.strandsUploads = undefined
  ben = benHome.engine()
  await connected(ben)
  if (!ben.state?.session) ben.answerTo('session.join', { link }).catch(() => {})
  await until(() => differences(annLive, benLive).length === 0)
  match(Buffer.from(annLive.set.get(id).inside!.sound!).toString('latin1'), /bells/)
  await until(() => ben.log.includes('uploaded a file this computer owed the session'))
})
