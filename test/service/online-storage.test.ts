import { deepEqual, equal, rejects } from 'node:assert/strict'
import { test } from 'node:test'
import type { TestContext } from 'node:test'
import { OnlineStorageClient, RelayApi, sha256File } from '../../app/engine/storage/index.ts'
import { HostedRelay } from '../../stand-ins/cloud/index.ts'
import { simulation } from '../world/index.ts'
import { App } from './apps.ts'

/** Ann's account has one session on the hosted relay, with a file that went there in parts. */
async function online(t: TestContext) {
  const hosted: HostedRelay = new HostedRelay(() => relay.running, { single: 10, parts: 4 })
  const sim = await simulation(t, {
    relay: { onServer: hosted.attach },
    computers: { ann: { live: false } },
  })
  const { relay, clock, ann } = sim
  const { room, editorKey } = relay.createSession('Night Drive')
  hosted.accounts.assign(room, 'ann')
  hosted.accounts.assign(relay.createSession("Someone else's").room, 'ben')
  const api = new RelayApi(relay.url, { computer: ann })
  const path = ann.writeFile('take.wav', 'eleven byte')
  await clock.finish(api.uploadBlob(room, editorKey, await sha256File(path), path, 11))
  deepEqual(hosted.uploads.received, [1, 2, 3])

  const here = { running: null as string | null, passes: [] as string[], forgotten: [] as string[] }
  const client = new OnlineStorageClient({
    relayUrl: () => relay.url,
    signedIn: () => true,
    async pass(fresh) {
      if (fresh || here.passes.length === 0) here.passes.push(hosted.accounts.issuePass('ann'))
      return here.passes.at(-1)!
    },
    nameHere: async () => 'My Song',
    running: () => here.running,
    forget: async (id) => void here.forgotten.push(id),
    api: () => api,
  })
  const view = () => clock.finish(client.view())
  const remove = () => clock.finish(client.remove(room))
  return { sim, hosted, room, here, view, remove }
}

test('the online storage is shown, with a refused pass renewed once, and a session is deleted', async (t) => {
  const { sim, hosted, room, here, view, remove } = await online(t)
  here.running = room
  const shown = await view()
  const lastUsed = sim.relay.running.store.getRoom(room)!.updatedAt
  const session = { id: room, name: 'My Song', bytes: 11, files: 1, lastUsed, running: true }
  deepEqual([shown.state, shown.bytes, shown.count, shown.sessions], ['ok', 11, 1, [session]])
  hosted.accounts.expirePasses()
  deepEqual([await view(), here.passes.length], [shown, 2])

  await rejects(remove(), /Leave it first/)
  here.running = null
  equal(await remove(), "“My Song” was deleted from Vantoro's servers.")
  await rejects(remove(), /Nothing was deleted/)
  deepEqual([here.forgotten, (await view()).sessions], [[room], []])
})

test('a relay that keeps refusing, is out of reach or keeps no accounts is told as such', async (t) => {
  const { sim, hosted, here, view, remove } = await online(t)
  t.mock.method(hosted.accounts, 'issuePass', () => 'forged')
  const refused =
    "Vantoro's servers couldn't say what is stored (The storage pass is not valid.). Try again in a moment."
  deepEqual([(await view()).detail, here.passes.length], [refused, 2])
  delete hosted.info.accounts
  deepEqual([(await view()).state, here.passes.length], ['none', 2])

  sim.relay.network.cut()
  const message =
    "Vantoro's servers couldn't be reached. Check the internet connection, then try again."
  equal((await view()).detail, message)
  await rejects(remove(), { message })
})

test('without an account the calls say so', async (t) => {
  const { sim, room } = await online(t)
  const ann = new App(sim.ann)
  sim.defer(() => ann.service.stop())
  await ann.start()
  equal((await ann.call('storage.online')).state, 'none')
  await ann.call('settings.update', { hosting: { mode: 'server', url: sim.relay.url } })
  equal((await ann.call('storage.online')).state, 'signed-out')
  await rejects(ann.call('storage.onlineRemove', { id: room }), /^ServiceError: Sign in to manage/)
})
