import assert from 'node:assert/strict'
import { mkdir, readdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { test } from 'node:test'
import type { TestContext } from 'node:test'
import { startRelay } from '@vantoro/relay'
import type { RelayConfig, RunningRelay } from '@vantoro/relay'
import { thisComputer } from '../../live/index.ts'
import type { Computer } from '../../live/index.ts'
import { serve } from '../../access/loopback.testing.ts'
import { temporaryFolder } from '../../temporary-folder.testing.ts'
import { RelayApi } from '../relay/index.ts'
import { advertised, ensureRelay, roomKeyHashes, startPrivateRelay } from './index.ts'
import { ownAddresses } from './built-in-relay.ts'

interface TestPlace extends Computer {
  home: string
  configs: RelayConfig[]
}

/** A data folder of its own; whatever the relay is told, it listens to this computer alone. */
function place(t: TestContext, env: Record<string, string> = {}): TestPlace {
  const configs: RelayConfig[] = []
  const relays: RunningRelay[] = []
  t.after(async () => {
    for (const relay of relays) await relay.close()
  })
  const home = temporaryFolder(t)
  return {
    home,
    configs,
    ...thisComputer({ env: { ...env, KESTRIN_HOME: home } }),
    async startRelay(config) {
      configs.push(config)
      const relay = await startRelay({ ...config, host: '127.0.0.1' })
      relays.push(relay)
      return relay
    },
  }
}

test('one call hosts on a free port, and a second one finds the relay there', async (t) => {
  const here = place(t)
  await mkdir(join(here.home, 'server-data'))
  await writeFile(join(here.home, 'server-data', 'old'), '')
  const hosted = await ensureRelay('http://localhost:0', {}, false, here)
  assert.equal(hosted.url, `http://127.0.0.1:${hosted.embedded!.port}`)
  assert.deepEqual([hosted.inviteUrl, hosted.createToken], [hosted.url, undefined])
  const { host, durable, minFreeBytes, metricsToken } = here.configs[0]!
  assert.deepEqual([host, durable, minFreeBytes], ['127.0.0.1', true, 256 * 1024 * 1024])
  assert.match(metricsToken!, /^[0-9a-f]{32}$/)
  assert.ok((await readdir(join(here.home, 'relay-data'))).includes('old'))

  const { room, editorKey } = await new RelayApi(hosted.url).createRoom('Night Drive')
  assert.equal((await new RelayApi(hosted.url).roomInfo(room.id, editorKey)).role, 'editor')
  const again = await ensureRelay(hosted.url, { advertise: 'studio.example' }, true, here)
  const inviteUrl = `http://studio.example:${hosted.embedded!.port}`
  assert.deepEqual(again, { url: hosted.url, inviteUrl, embedded: null })
})

test('on the local network only the host makes sessions, and reaches them without it', async (t) => {
  const here = place(t)
  const own = ownAddresses().find((address) => address.startsWith('127.'))!
  const options = { port: 0, advertise: 'http://127.0.0.1:1//' }
  const hosted = await ensureRelay(`http://${own}:1`, options, true, here)
  assert.equal(here.configs[0]!.host, '0.0.0.0')
  assert.deepEqual([hosted.url, hosted.inviteUrl], [hosted.embedded!.url, 'http://127.0.0.1:1'])
  const api = new RelayApi(hosted.embedded!.url)
  await assert.rejects(api.createRoom('Theirs'), { status: 401 })
  assert.equal((await api.createRoom('Mine', hosted.createToken)).room.name, 'Mine')
})

test('a relay elsewhere that fails is never replaced by one here', async (t) => {
  const far = 'http://relay.invalid/'
  const none = thisComputer({ env: { KESTRIN_HOME: '/nowhere' } })
  await assert.rejects(ensureRelay(far, {}, true, none), {
    message: `The session server at ${far} doesn't answer. Check its address in Settings › Hosting.`,
  })
  const given = thisComputer({ env: { ...none.env, KESTRIN_RELAY_URL: far } })
  await assert.rejects(
    ensureRelay(far, {}, true, given),
    /^Error: Vantoro's servers don't answer\./,
  )
  const headers = { Location: 'https://www.relay.invalid/api/info' }
  const moved = { ...none, fetch: async () => new Response(null, { status: 301, headers }) }
  await assert.rejects(
    ensureRelay('https://relay.invalid', {}, true, moved),
    /leads to https:\/\/www\.relay\.invalid: use that address/,
  )

  const { url } = await serve(t, (_request, response) => response.end('{"version":"1.0"}'))
  await assert.rejects(ensureRelay(url), /runs an older Vantoro/)
})

test('a port that another program holds fails with the reason', async (t) => {
  const { url } = await serve(t, (_request, response) => response.writeHead(404).end())
  await assert.rejects(ensureRelay(url, {}, false, place(t)), { code: 'EADDRINUSE' })
})

test("a private session's relay tells the passage whom to let in", async (t) => {
  const here = place(t, { KESTRIN_CREATE_TOKEN: 'mine', KESTRIN_TRUST_PROXY: '1' })
  const hosted = await startPrivateRelay({}, here)
  const { createToken, trustProxy, port } = here.configs[0]!
  assert.deepEqual([createToken, trustProxy, port], [hosted.createToken, false, 0])
  const created = await new RelayApi(hosted.url).createRoom('Secret', hosted.createToken)
  const hashes = roomKeyHashes(hosted.embedded, created.room.id)
  assert.deepEqual(
    hashes.map((hash) => hash.length),
    [32, 32],
  )
  assert.deepEqual(roomKeyHashes(hosted.embedded, 'no-such-room'), [])
})

test('an invite address may be a host alone', () => {
  assert.equal(advertised('10.0.0.7', '8787'), 'http://10.0.0.7:8787')
  assert.equal(advertised('studio.example', ''), 'http://studio.example')
  assert.equal(advertised('HTTPS://studio.example//', '8787'), 'HTTPS://studio.example')
  assert.equal(advertised('', '8787'), undefined)
})
