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

const trackNames = ({ set }: Live): unknown[] =>
  set.tree.order('tracks').map((id) => set.get(id).props.name)

test('an engine that is killed again and again loses no work and doubles none', async (t) => {
  const random = seededRandom(KILLS)
  const [annHome, benHome] = [newHome(t), newHome(t)]
  const [annLive, benLive] = [await annHome.live(), await benHome.live()]
  const before = trackNames(annLive).length
  const ann = annHome.engine()
  await Promise.all([connected(ann), hostOnFreePort(ann)])
  await ann.call('session.host')
  const link = await ann.until(({ session }) => session?.invite.edit)

  const made: string[] = []
  const work = async (): Promise<void> => {
    for (const live of [annLive, benLive])
      await live.do.addTracks({ name: (made[made.length] = `Idea ${made.length}`) })
  }
  const start = async () => {
    const ben = benHome.engine()
    await connected(ben)
    // After a crash it may have come back by itself.
    if (!ben.state?.session) ben.answerTo('session.join', { link }).catch(() => {})
    return ben
  }
  const inStep = (): Promise<void> =>
    eventually(t, () => differences(annLive, benLive).length === 0, 100)

  let ben = await start()
  await ben.until(({ session }) => session?.sync === 'in-sync' && !session.joining)
  await inStep()
  for (let kill = 0; kill < KILLS; kill++) {
    await work()
    await delay(random.pick([0, 20, 200]) * random())
    ben.process.kill('SIGKILL')
    await ben.exited
    await work()
    ben = await start()
    await delay(random.pick([50, 300, 1000]) * random())
  }
  await inStep()
  const names = trackNames(annLive)
  deepEqual(
    made.filter((name) => !names.includes(name)),
    [],
  )
  deepEqual([names.length, ben.state?.session?.conflicts], [before + made.length, []])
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
