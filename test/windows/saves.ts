// How often Live can't save because the engine has the Set's file open.
import { mkdirSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { defaultDiscoveryFile, homeFolder, saveAppConfig } from '../../app/engine/live/index.ts'
import { startLive } from '../../stand-ins/live/index.ts'
import { RelayProgram } from '../relay/program.ts'
import { BuiltApp, until } from '../studio/built-app.ts'
const BUILT = process.env.BUILT!
const root = process.env.ROOT ?? 'C:\\users'
const relay = await RelayProgram.run(join(BUILT, 'relay.mjs'), join(root, 'relay3'))
const home = join(root, 'Saver')
rmSync(home, { recursive: true, force: true })
mkdirSync(homeFolder(home), { recursive: true })
await saveAppConfig({ name: 'Ann', setupDone: true }, homeFolder(home))
const app = new BuiltApp(BUILT, home, { KESTRIN_RELAY_URL: relay.url })
const fill = process.env.TRACKS
  ? { fill: { tracks: Number(process.env.TRACKS), clips: 20, notes: 50 } }
  : { demo: true }
const live = await startLive({
  ...fill,
  platform: 'win32',
  discoveryFile: defaultDiscoveryFile(home),
  homeDir: home,
  installDir: join(home, 'Live'),
  env: { HOME: home, USERPROFILE: home },
})
await until('live', () => app.state?.live.status === 'connected')
const path = join(home, 'Music', 'Song Project', 'Song.als')
mkdirSync(join(path, '..', 'Ableton Project Info'), { recursive: true })
await live.do.save({ path })
await app.call('session.host')
await until('link', () => app.state?.session?.invite.edit)
await delay(5000)
for (const every of [0, 20, 150]) {
  let [saves, refused] = [0, 0]
  const errors = new Set<string>()
  for (const end = performance.now() + 30_000; performance.now() < end; await delay(every)) {
    saves++
    const track = live.set.tree.order('tracks')[0]!
    await live.do.set({ id: track, props: { name: `T${saves}` } })
    await live.do.save({}).catch((e) => {
      refused++
      errors.add(String(e).slice(0, 80))
    })
  }
  console.log(`a save every ${every} ms: ${refused} of ${saves} refused`, [...errors])
}
await live.stop()
await app.quit()
await relay.end('SIGTERM')
process.exit(0)
