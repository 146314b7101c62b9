// The shell with the real engine process, and the stand-in desktop's door for browsers.
import assert from 'node:assert/strict'
import { once } from 'node:events'
import { mkdtempSync, readFileSync, readdirSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { WebSocket } from 'ws'
import { startDemo } from '../../stand-ins/demo/demo.ts'

const folder = mkdtempSync(join(tmpdir(), 'vantoro-'))
const demo = await startDemo(folder)
after(async () => {
  await demo.stop()
  rmSync(folder, { recursive: true })
})

const { desktop, shell } = demo.ann
const ready = (): Promise<unknown> =>
  new Promise((resolve) =>
    shell.engine.ready ? resolve(true) : shell.engine.on('ready', (is) => is && resolve(is)),
  )

async function callFrom(origin: string, url = desktop.url): Promise<unknown> {
  const socket = new WebSocket(url.replace('http', 'ws'), { origin })
  await once(socket, 'open')
  socket.send(JSON.stringify({ t: 'invoke', id: 1, channel: 'call', args: ['no.such'] }))
  return new Promise((resolve) =>
    socket.on('message', (data: Buffer) => {
      const { t, value } = JSON.parse(data.toString()) as { t: string; value: unknown }
      if (t === 'answer') resolve(value)
    }),
  ).finally(() => socket.terminate())
}

test('a browser needs the secret for anything, and the own origin for calls', async () => {
  await ready()
  const { origin, hostname } = new URL(desktop.url)
  assert.equal(hostname, '127.0.0.1')
  assert.deepEqual(await callFrom(origin), { ok: false, message: 'Unknown command: no.such' })
  assert.deepEqual(await callFrom('https://evil.example'), { ok: false, message: 'Not allowed' })
  await assert.rejects(callFrom(origin, `${origin}/`), /403/)
  assert.equal((await fetch(`${origin}/index.html`)).status, 403)
  assert.equal((await fetch(`${desktop.url}..%2fbridge.cjs`)).status, 404)
})

test('a killed engine fails its calls and comes back; at the quit it ends by itself', async () => {
  await ready()
  const gone = new Promise((resolve) => shell.engine.once('ready', resolve))
  desktop.processes[0]!.kill()
  assert.deepEqual(await shell.engine.callCore('session.host'), {
    ok: false,
    message: "Vantoro's engine stopped. It starts again by itself.",
  })
  await gone
  await ready()
  assert.equal(shell.engine.state!.update.status, 'unsupported')
  assert.ok((await shell.engine.callCore('profile.update', { name: 'Annie' })).ok)

  shell.log.info('a line through the engine')
  desktop.app.quit()
  await desktop.ended
  assert.equal(desktop.app.status, 0)
  const data = shell.run.dataDir
  const log = readdirSync(join(data, 'logs')).map((file) => readFileSync(join(data, 'logs', file)))
  assert.match(
    log.join(''),
    new RegExp(`"pid":${desktop.processes[1]!.pid},.*main: a line through`),
  )
  assert.ok(!readdirSync(data).includes('app.lock'), 'it released its lock')
})
