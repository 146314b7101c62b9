import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { TestContext } from 'node:test'
import { PROTOCOL_VERSION } from '@vantoro/core'
import { startRelay, testConfig } from '@vantoro/relay'
import { PrivateStreamError } from '../../access/index.ts'
import type { PrivateFailure, RelayTransport } from '../../access/index.ts'
import { deadAddress, serve } from '../../access/loopback.testing.ts'
import { RelayApi } from '../relay/index.ts'
import { RelayUnreachableError, SessionGoneError, checkSession } from './index.ts'

const GONE =
  "This invite link doesn't open a session (it was deleted, or the link is incomplete). Ask the host for the link again."
const NEARBY =
  "Check that Vantoro is open on the host's computer, and that this computer is on the same network."

async function hostSession(t: TestContext) {
  const relay = await startRelay(testConfig())
  t.after(() => relay.close())
  const created = await new RelayApi(relay.url).createRoom('Night Drive', undefined, 'intro', 11)
  const { room, ownerKey: owner, editorKey, viewerKey } = created
  return { relay, owner, editorKey, link: { server: relay.url, room: room.id, key: viewerKey } }
}

test('a good link tells the session and who is in it', async (t) => {
  const { relay, owner, editorKey, link } = await hostSession(t)
  const ann = new RelayApi(relay.url).syncClient({
    room: link.room,
    key: editorKey,
    owner,
    identity: { name: 'Ann', kind: 'live', color: '#112233' },
  })
  t.after(() => ann.close())
  ann.connect()
  await ann.whenSynced()
  const { relay: info, ...check } = await checkSession(link)
  assert.deepEqual(check, {
    name: 'Night Drive',
    kind: 'intro',
    liveMajor: 11,
    peers: ['Ann'],
    people: [{ name: 'Ann', color: '#112233', host: true }],
    role: 'viewer',
  })
  assert.equal(info.protocol, PROTOCOL_VERSION)
})

test('a wrong key, an unknown session and a deleted one are dead links', async (t) => {
  const { relay, owner, link } = await hostSession(t)
  const dead = { name: 'SessionGoneError', message: GONE }
  await assert.rejects(checkSession({ ...link, key: 'wrong' }), dead)
  await assert.rejects(checkSession({ ...link, room: 'no-such-room' }), dead)
  await new RelayApi(relay.url).json(`/api/rooms/${link.room}`, { method: 'DELETE', key: owner })
  await assert.rejects(checkSession(link), dead)
})

test('a relay that is dead, busy with its update or none at all may come back', async (t) => {
  const link = { room: 'amber-chord-417', key: 'key' }
  const unreachable = async (server: string, why: string): Promise<void> => {
    await assert.rejects(checkSession({ ...link, server }), {
      name: 'RelayUnreachableError',
      code: 'relay_unreachable',
      message: `Can't reach the session server at ${server} (${why}). ${NEARBY}`,
    })
  }
  const dead = await deadAddress()
  await unreachable(dead, `connect ECONNREFUSED ${dead.slice('http://'.length)}`)
  const updating = await serve(t, (_request, response) => response.writeHead(502).end('<html>'))
  await unreachable(updating.url, '502 Bad Gateway')
  const other = await serve(t, (_request, response) => response.end('<html>'))
  await unreachable(
    other.url,
    `${other.url} answered /api/info in a way this app doesn't understand: is it a Vantoro session server?`,
  )
})

test('a relay of another version names the computer to update', async (t) => {
  const answering = async (protocol?: number): Promise<string> => {
    const answer = JSON.stringify({ version: '1', protocol })
    return (await serve(t, (_request, response) => response.end(answer))).url
  }
  const check = (server: string) => checkSession({ server, room: 'amber-chord-417', key: 'key' })
  const older = /runs an older Vantoro\. Update Vantoro on the computer that runs it/
  await assert.rejects(check(await answering()), older)
  await assert.rejects(check(await answering(PROTOCOL_VERSION - 1)), older)
  await assert.rejects(
    check(await answering(PROTOCOL_VERSION + 1)),
    /runs a newer Vantoro\. Update Vantoro on this computer/,
  )
})

test("a private host's refusal invalidates the link; other connection errors are transient", async () => {
  const failing = (failure: PrivateFailure | null): RelayTransport => ({
    private: true,
    fetch: async () => {
      const cause = failure && new PrivateStreamError(`it is ${failure}`, failure)
      throw new TypeError('fetch failed', { cause })
    },
    upload: assert.fail,
    socket: assert.fail,
  })
  const link = { server: 'https://relay.example/p/x', room: 'amber-chord-417', key: 'key' }
  const check = (failure: PrivateFailure | null) =>
    checkSession(link, new RelayApi(link.server, { transport: failing(failure) }))
  await assert.rejects(check('refused'), new SessionGoneError('it is refused'))
  await assert.rejects(check('busy'), new RelayUnreachableError('it is busy'))
  await assert.rejects(check(null), /^RelayUnreachableError: The host isn't hosting this session/)
})
