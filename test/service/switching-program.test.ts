// With real processes: the engine, and the virtual Live's program.
import { deepEqual, ok } from 'node:assert/strict'
import { mkdirSync, readFileSync } from 'node:fs'
import { dirname } from 'node:path'
import { test } from 'node:test'
import { eventually } from '@vantoro/core/testing'
import { differences } from '../world/index.ts'
import { hostOnFreePort } from './forked-engine.ts'
import { connected, newHome } from './forked-homes.ts'

// On macOS the engine has the system open Live as an app, which the virtual one isn't.
const options = { skip: process.platform === 'darwin' }

test(
  "a guest's new Set opens through Live's program, and the session outlives a kill",
  options,
  async (t) => {
    const until = (holds: () => unknown): Promise<void> => eventually(t, holds, 50)
    const [annHome, benHome] = [newHome(t), newHome(t)]
    const [annLive, benLive] = [await annHome.live({ demo: true }), await benHome.live()]
    const song = benHome.dataFile('../Mine.als')
    mkdirSync(dirname(song), { recursive: true })
    await benLive.do.save({ path: song })
    const ann = annHome.engine()
    let ben = benHome.engine()
    await Promise.all([connected(ann), hostOnFreePort(ann), connected(ben)])
    await ann.call('session.host', { name: 'Jam' })
    const link = await ann.until(({ session }) => session?.invite.edit)
    await ben.call('session.join', { link })
    await until(() => differences(annLive, benLive).length === 0)
    deepEqual(benLive.set.record.name, 'Jam')

    await ben.until(({ session }) => session?.sync === 'in-sync' && !session.joining)
    await until(() => benLive.set.record.point)
    await until(() => readFileSync(benHome.dataFile('app.json'), 'utf8').includes('sessionRunning'))
    ben.process.kill('SIGKILL')
    await ben.exited
    await benLive.do.addTracks({ name: 'Meanwhile' })
    ben = benHome.engine()
    await ben.until(({ session }) =>
      session?.activity.some(({ text }) => text.endsWith('was merged')),
    )
    await until(() => differences(annLive, benLive).length === 0)
    const { tree } = annLive.set
    ok(tree.order('tracks').some((id) => annLive.set.get(id).props.name === 'Meanwhile'))
  },
)

test('a recent session starts the Live that was closed, with its Set', options, async (t) => {
  const home = newHome(t)
  const live = await home.live({ installed: true })
  const engine = home.engine()
  await Promise.all([connected(engine), hostOnFreePort(engine)])
  const path = home.dataFile('../Jam.als')
  await live.do.save({ path })
  await engine.until((state) => state.live.set?.path)
  await engine.call('session.host')
  const id = await engine.until(({ session }) => session?.id)
  await engine.call('session.leave')
  await live.do.quit({ save: true })
  await engine.until((state) => state.live.canStart)
  try {
    await engine.call('recent.open', { id })
    await engine.until((state) => state.session?.id === id && state.live.set?.path === path)
  } finally {
    const { pid } = JSON.parse(readFileSync(home.dataFile('bridge.json'), 'utf8')) as {
      pid: number
    }
    if (pid !== process.pid) process.kill(pid, 'SIGKILL')
  }
})
