import assert from 'node:assert/strict'
import { test } from 'node:test'
import { deadAddress, serve } from '../../access/loopback.testing.ts'
import {
  isLocalUrl,
  isLoopbackUrl,
  keepWorkingText,
  offlineReason,
  offlineText,
  probeRelay,
} from './index.ts'
import type { OfflineReason, RelayProbe } from './index.ts'

const PASSAGE = `/p/${'a'.repeat(43)}`

test('a probe tells the network, the relay and what is between them apart', async (t) => {
  const { url } = await serve(t, ({ url: path = '', headers }, response) => {
    const [, status] = /(\d+)\/api\/info$/.exec(path) ?? []
    if (status) return response.writeHead(Number(status)).end()
    if (path.startsWith('/silent')) return
    // A passage's endpoint: it responds only to its session's key.
    if (!headers.authorization?.startsWith('Vantoro-Door ')) return response.writeHead(403).end()
    response.end(JSON.stringify({ host: path.startsWith('/here') }))
  })
  const cases: [string, RelayProbe['http']][] = [
    [`${url}/200//`, 'ok'],
    [`${url}/204`, 'ok'],
    [`${url}/407`, 'blocked'],
    [`${url}/503`, 'server-error'],
    [`${url}/silent`, 'timeout'],
    [await deadAddress(), 'refused'],
    // What answers here speaks no TLS. People type addresses in capitals, too.
    [url.replace('http', 'HTTPS'), 'tls'],
    [`${url}/here${PASSAGE}`, 'ok'],
    [`${url}${PASSAGE}`, 'host-away'],
  ]
  for (const [address, http] of cases) {
    const timeoutMs = http === 'timeout' ? 100 : 10_000
    assert.deepEqual(await probeRelay(address, { key: 'key', timeoutMs }), { http }, address)
  }
  assert.deepEqual(await probeRelay(url + PASSAGE), { http: 'door' })
})

test('a time-out without a network is reported as the missing network', async () => {
  const noName = Object.assign(new Error('getaddrinfo ENOTFOUND'), { code: 'ENOTFOUND' })
  const timeout = new DOMException('too late', { name: 'TimeoutError', cause: noName })
  const probe = (error: Error) =>
    probeRelay('https://relay.example', { fetch: () => Promise.reject(error) })
  assert.deepEqual(await probe(timeout), { http: 'no-network' })
  assert.deepEqual(await probe(new AggregateError([noName])), { http: 'no-network' })
  assert.deepEqual(await probe(new Error('bad port')), { http: 'unknown' })
})

test('the most specific fact decides the reason', () => {
  type Facts = Partial<{
    closed: number
    http: RelayProbe['http']
    refusal: 'updating' | 'host-left'
    failures: number
    line: Parameters<typeof offlineReason>[4]
    fromAComputer: boolean
  }>
  const cases: [Facts, OfflineReason][] = [
    [{}, 'unknown'],
    [{ refusal: 'updating', closed: 1012 }, 'updating'],
    [{ closed: 1001, fromAComputer: true }, 'host-away'],
    [{ closed: 1001, fromAComputer: true, line: 'busy' }, 'restarting'],
    [{ closed: 1012, http: 'refused' }, 'restarting'],
    [{ line: 'wrong-key', http: 'ok' }, 'wrong-host'],
    [{ line: 'unreachable', http: 'no-network' }, 'no-network'],
    [{ closed: 1006, http: 'ok', failures: 2, line: 'no-answer' }, 'host-away'],
    [{ closed: 4504, http: 'ok', failures: 9 }, 'unknown'],
    [{ closed: 1011, http: 'ok' }, 'restarting'],
    [{ closed: 1006, http: 'ok', failures: 1 }, 'unknown'],
    [{ closed: 1006, http: 'ok', failures: 2 }, 'blocked'],
    [{ closed: 1006, http: 'tls', failures: 2 }, 'tls'],
  ]
  for (const [facts, reason] of cases) {
    const { closed = null, http, refusal = null, failures = 0, line = null } = facts
    const probe = http ? { http } : null
    const fromAComputer = facts.fromAComputer ?? false
    const found = offlineReason(closed, probe, refusal, failures, line, fromAComputer)
    assert.equal(found, reason, JSON.stringify(facts))
  }
})

test('the offline text names whose computer is affected', () => {
  const far = 'https://relay.example:8443/base'
  assert.equal(offlineText('timeout', 'http://192.168.1.5:8787').includes('off this network'), true)
  assert.equal(offlineText('no-network', far), 'Your internet connection seems to be down.')
  assert.match(offlineText('blocked', far), /live connection to relay\.example:8443 \(a proxy/)
  assert.equal(offlineText('host-left', far, 'Mia'), 'Mia left the session.')
  assert.match(offlineText('host-away', far, ''), /^The host isn't hosting/)
  assert.match(keepWorkingText('host-left'), /merge when the host opens it again\.$/)
  assert.match(keepWorkingText('refused', 'Mia'), /merge when it's back\.$/)
})

test('addresses of this computer and of its network', () => {
  const local = ['http://mac.local', 'http://172.16.0.1', 'http://172.31.255.255', 'http://[::1]:1']
  const far = [
    'http://172.32.0.1',
    'http://8.8.8.8',
    'http://[fe80::1]',
    'studio',
    'http://10.example',
  ]
  assert.deepEqual([...local, ...far].map(isLocalUrl), [
    ...local.map(() => true),
    ...far.map(() => false),
  ])
  const loopback = ['http://localhost:1', 'http://[::1]', 'nonsense', 'http://127.0.0.2']
  assert.deepEqual(loopback.map(isLoopbackUrl), [true, true, true, false])
})
