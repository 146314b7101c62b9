// What `npm run build` makes, run where no `node_modules` can be found.
import assert from 'node:assert/strict'
import { once } from 'node:events'
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import type { TestContext } from 'node:test'
import { Worker } from 'node:worker_threads'
import { APP_VERSION, defaultDiscoveryFile } from '../../app/engine/live/index.ts'
import type { Environment } from '../../app/engine/live/index.ts'
import { buildApp } from '../../scripts/build.ts'
import { startLive } from '../../stand-ins/live/index.ts'
import { ENDED, RelayProgram } from '../relay/program.ts'
import { differences } from '../world/index.ts'
import { BuiltApp, provideBuild, until } from './built-app.ts'

/**
 * A complete configuration, of which the second test spoils one entry at a time. The addresses all
 * point at this computer, so the built app is given no outside server.
 */
const RELEASE = {
  relayUrl: 'https://127.0.0.1:1/relay',
  siteUrl: 'https://127.0.0.1:1/site',
  cloudUrl: 'https://127.0.0.1:1/cloud',
  updateUrl: 'https://127.0.0.1:1/updates',
  updateKeys: '11qYAYKxCrfVS_7TyWQHOg7hcvPapiMlrwIaaPcHURo',
}

/**
 * Gives a test its temporary folder and a list of things to stop. Whatever is started must add its
 * stop to `stops`, because the folder is removed only after these have run.
 */
function workshop(t: TestContext) {
  const folder = mkdtempSync(join(tmpdir(), 'vantoro-'))
  const built = join(folder, 'built')
  const stops: (() => Promise<unknown>)[] = []
  t.after(async () => {
    // The last started is stopped first, one after another: the relay, added first, outlives the
    // apps and Lives that use it. A test may already have quit an app, as quitting twice does no
    // harm.
    for (const stop of stops.toReversed()) await stop()
    rmSync(folder, { recursive: true })
  })
  // The stop is added before anything is awaited, so an app that never gets ready is still ended.
  const startApp = (name: string, env: Environment): BuiltApp => {
    const app = new BuiltApp(built, join(folder, name), env)
    stops.push(() => app.quit())
    return app
  }
  return { folder, built, stops, startApp }
}

test('the built relay and two built apps share an edit', async (t) => {
  const { folder, built, stops, startApp } = workshop(t)
  await provideBuild(built)
  const relay = await RelayProgram.run(join(built, 'relay.mjs'), join(folder, 'relay'))
  stops.push(() => relay.end('SIGTERM'))
  // A relay that didn't start has no address, and its output then becomes the failure's message.
  assert.ok(relay.url, relay.output)

  // App and Live find each other through the discovery file in the musician's own home folder. The
  // folder's name is the musician's, so two pairs run side by side without mixing.
  const musician = async (name: string, demo: boolean) => {
    const app = startApp(name, { KESTRIN_RELAY_URL: relay.url })
    const live = await startLive({ demo, discoveryFile: defaultDiscoveryFile(join(folder, name)) })
    stops.push(() => live.stop())
    await until(`${name}'s app sees Live`, () => app.state?.live.status === 'connected')
    return { app, live }
  }
  const [ann, ben] = await Promise.all([musician('ann', true), musician('ben', false)])
  await ann.app.call('session.host')
  const link = await until('there is a link', () => ann.app.state?.session?.invite.edit)
  await ben.app.call('session.join', { link })
  // Compares the two Lives directly, not what the apps say about them. Equal Sets alone don't end
  // the wait for Ben below: his app must have finished joining too.
  const alike = () => differences(ann.live, ben.live).length === 0
  await until('Ben has her song', () => alike() && !ben.app.state?.session?.joining)
  const id = await ben.live.do.addTracks({ name: 'Lead' })
  await until('Ann has his track', alike)
  // The Sets would also be alike if the new track had been taken away from Ben again. This rules
  // that out.
  assert.equal(ben.live.set.get(id).props.name, 'Lead')

  // The file is compared with itself, so the outcome is of no interest. What counts is that the
  // built worker loads and answers with a `result` and nothing else.
  const set = join(folder, 'Song.als')
  ann.live.write(set)
  const workerData = { kind: 'compareSetToFile', input: [set, set] }
  const worker = new Worker(join(built, 'app', 'setfile-worker.js'), { workerData })
  assert.deepEqual(Object.keys((await once(worker, 'message'))[0] as object), ['result'])

  assert.equal(ann.app.state?.version, APP_VERSION)
  // The apps quit while the relay still runs, so its end can't add anything to their output or
  // logs, which must be free of errors.
  for (const { app } of [ann, ben]) {
    assert.equal(await app.quit(), 0)
    assert.deepEqual([app.printed, app.log.filter(({ level }) => level === 'error')], ['', []])
  }
  assert.equal(await relay.end('SIGTERM'), ENDED)
})

test('a release is built in, whatever the environment says, and a faulty one is refused', async (t) => {
  const { folder, built, startApp } = workshop(t)
  const resources = join(folder, 'resources')
  // A mistake is spread over the valid release: it replaces an entry, as with the empty
  // `updateKeys`, or adds an unknown one, as with `updateKey`.
  const build = (mistake = {}) =>
    buildApp(built, { release: { ...RELEASE, ...mistake }, resources })
  // The resource folders don't exist yet, so even a valid release is refused. They are made next,
  // so that the later refusals can only come from the configuration.
  await assert.rejects(build(), /must hold ui, remote-script, native/)
  for (const name of ['ui', 'remote-script', 'native'])
    mkdirSync(join(resources, name), { recursive: true })
  await assert.rejects(build({ updateUrl: 'http://localhost/' }), /updateUrl must be an https/)
  await assert.rejects(build({ updateKeys: '' }), /no updateKeys/)
  await assert.rejects(build({ updateKey: 'x' }), /has no updateKey\./)

  await build()
  // The environment contradicts the release on both points: another relay, and lending switched
  // on. The engine's state must show the release's relay and no lending.
  const app = startApp('ann', { KESTRIN_RELAY_URL: 'http://127.0.0.1:2', KESTRIN_LEND: '1' })
  const { settings, features } = await until('the engine is ready', () => app.state)
  assert.deepEqual([settings.hostingRelay, features.lend], [RELEASE.relayUrl, false])
})
