// The shell with the real engine process, and the stand-in desktop's server for browsers.
import assert from 'node:assert/strict'
import { once } from 'node:events'
import { existsSync, mkdtempSync, readFileSync, readdirSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { eventually } from '@vantoro/core/testing'
import { WebSocket } from 'ws'
import type { AccountView } from '../../app/engine/access/index.ts'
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

test('a sign-in outlasts its engine, and no file holds a token or a private key in the clear', async () => {
  const { engine, run } = shell
  const { accounts } = demo.cloud
  const until = (holds: (account: AccountView) => unknown) =>
    new Promise((resolve) => {
      const look = () => engine.state?.account && holds(engine.state.account) && resolve(true)
      engine.on('state', look)
      look()
    })
  await until(({ support }) => support)
  await engine.callCore('account.emailStart', { email: 'ann@example.com' })
  await engine.callCore('account.emailVerify', { code: accounts.mails[0]!.text })
  assert.ok((await engine.callCore('account.signUp', { accept: true })).ok)
  await engine.callCore('account.refresh')
  const device = [...accounts.devices][0]!
  const tokens = [device.token, device.refreshToken]

  const gone = new Promise((resolve) => engine.once('ready', resolve))
  desktop.processes.at(-1)!.kill()
  await gone
  const killedAt = Date.now()
  await until(({ checkedAt = 0 }) => checkedAt > killedAt)
  assert.equal(engine.state!.account!.status, 'signed-in')
  assert.notEqual(device.refreshToken, tokens[1], 'the stored key and token renewed it')

  const [deviceKey, inviteKey, refresh] = ['device-key', 'invite-key', 'refresh'].map((name) =>
    desktop.encryption.decrypt(readFileSync(join(run.dataDir, 'secrets', `desktop-${name}.bin`))),
  )
  assert.equal(refresh, device.refreshToken)
  const keys = [deviceKey, inviteKey].map(
    (pair) => (JSON.parse(pair!) as { privateKey: string }).privateKey,
  )
  const files = readdirSync(join(folder, 'ann'), { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile() && !entry.name.endsWith('.tmp'))
    .map(({ parentPath, name }) => readFileSync(join(parentPath, name), 'latin1'))
  const visible = files.join('') + JSON.stringify(engine.state)
  assert.ok(visible.includes('signed in'), 'the log is among the files')
  for (const secret of [...tokens, device.token, refresh, ...keys])
    assert.ok(!visible.includes(secret))
})

test('a killed engine fails its calls and comes back; at the quit it ends by itself', async (t) => {
  await ready()
  const gone = new Promise((resolve) => shell.engine.once('ready', resolve))
  desktop.processes.at(-1)!.kill()
  assert.deepEqual(await shell.engine.callCore('session.host'), {
    ok: false,
    message: "Vantoro's engine stopped. It starts again by itself.",
  })
  await gone
  await ready()
  assert.equal(shell.engine.state!.update.status, 'unsupported')
  assert.ok((await shell.engine.callCore('profile.update', { name: 'Annie' })).ok)

  shell.log.info('a line through the engine')
  const data = shell.run.dataDir
  const { pid } = desktop.processes.at(-1)!
  const lock = join(data, 'app.lock')
  // The killed engine's lock stays until the new one has taken it.
  await eventually(
    t,
    () => existsSync(lock) && readFileSync(lock, 'utf8').includes(`"pid":${pid},`),
  )
  desktop.app.quit()
  await desktop.ended
  assert.equal(desktop.app.status, 0)
  const log = readdirSync(join(data, 'logs')).map((file) => readFileSync(join(data, 'logs', file)))
  assert.match(log.join(''), new RegExp(`"pid":${pid},.*main: a line through`))
  assert.ok(!existsSync(lock), 'it released its lock')
})
