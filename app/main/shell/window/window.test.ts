import assert from 'node:assert/strict'
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { temporaryFolder } from '../../../engine/temporary-folder.testing.ts'
import type { Picture } from '../desktop.ts'
import { OWN_PAGE, startShell } from '../shell.testing.ts'

test("the scheme serves the window's folder and nothing beside it, videos by ranges", async (t) => {
  const folder = temporaryFolder(t)
  const pages = join(folder, 'ui')
  const video = Buffer.from(Array.from({ length: 1000 }, (_, i) => i % 251))
  mkdirSync(join(pages, 'sub'), { recursive: true })
  const files = {
    'ui/index.html': 'home',
    'ui/a b.MP4': video,
    'ui/empty.webm': '',
    'ui-secret': 's',
  }
  for (const [name, content] of Object.entries(files)) writeFileSync(join(folder, name), content)
  const { desktop } = await startShell(t, { files: { pages } })
  const get = (path: string, range?: string): Promise<Response> =>
    desktop.pages.fetch(`app://ui${path}`, { headers: range ? { range } : {} })

  assert.equal(await (await get('/')).text(), 'home')
  const outside = ['/..%2fui-secret', '/sub/%2e%2e%2f%2e%2e%2fui-secret', '/..%5cui-secret']
  for (const path of [...outside, '/sub', '/nothing', '/index.html%00']) {
    assert.equal((await get(path)).status, 404, path)
  }
  await assert.rejects(get('/%zz'))

  const ranges: [header: string | undefined, status: number, start?: number, end?: number][] = [
    [undefined, 200],
    ['bytes=0-10,20-30', 200],
    ['bytes=-', 200],
    ['bytes=0-', 206, 0, 999],
    ['bytes=0-0', 206, 0, 0],
    ['bytes=-100', 206, 900, 999],
    ['bytes=-2000', 206, 0, 999],
    ['bytes=990-5000', 206, 990, 999],
    ['bytes=1000-', 416],
    ['bytes=5-3', 416],
    ['bytes=-0', 416],
  ]
  for (const [header, status, start = 0, end = 999] of ranges) {
    const response = await get('/a%20b.MP4', header)
    const range = { 200: null, 206: `bytes ${start}-${end}/1000`, 416: 'bytes */1000' }[status]
    assert.deepEqual(
      [response.status, response.headers.get('content-range')],
      [status, range],
      header,
    )
    if (status === 416) continue
    assert.deepEqual(Buffer.from(await response.arrayBuffer()), video.subarray(start, end + 1))
  }
  assert.equal((await get('/empty.webm')).headers.get('content-length'), '0')
  assert.equal((await get('/empty.webm', 'bytes=-5')).status, 416)
})

test("only the app's own pages are navigated to and answered", async (t) => {
  const env = { KESTRIN_DEV_URL: 'http://localhost:5173/ui/' }
  const { desktop, engine, system, call } = await startShell(t, { computer: { env } })
  const { pages } = desktop
  const rules = pages.rules!
  const notAllowed = { ok: false, message: 'Not allowed' }
  engine.publish()
  for (const page of [OWN_PAGE, 'http://localhost:5173', 'http://localhost:5173/x']) {
    assert.ok(rules.mayNavigate(page) && (await pages.invoke(page, 'state')), page)
  }
  for (const page of [
    null,
    'https://evil.example/app://',
    'http://localhost:51730/',
    'file:///x',
  ]) {
    assert.deepEqual(await pages.invoke(page, 'call', 'session.leave'), notAllowed)
    assert.equal(await pages.invoke(page, 'state'), null)
    assert.ok(!rules.mayNavigate(page ?? ''))
  }
  assert.deepEqual(await call(42), notAllowed)
  assert.deepEqual(engine.calls, [])

  for (const url of ['HTTPS://example.org', 'file:///etc/passwd', 'smb://host'])
    rules.onOpenWindow(url)
  assert.deepEqual(system.opened, [{ how: 'browser', target: 'HTTPS://example.org' }])
  assert.deepEqual(
    ['clipboard-read', 'media'].filter((one) => rules.mayUse(one)),
    ['clipboard-read'],
  )
})

test("a sign-in page opens only on the account service's origin", async (t) => {
  const { engine, system, call } = await startShell(t)
  const opens = async (name: string, url: string): Promise<boolean> => {
    const answer = call(name)
    engine.answer({ url })
    const { ok } = await answer
    assert.deepEqual(system.opened.splice(0), ok ? [{ how: 'browser', target: url }] : [])
    return ok
  }
  assert.ok(!(await opens('account.signIn', 'https://cloud.example/in')), 'before the first state')
  engine.publish({
    account: { status: 'signed-out', devices: [], cloud: { url: 'https://cloud.example/api' } },
  })
  assert.ok(await opens('account.signIn', 'https://cloud.example/in?x=1'))
  for (const url of [
    'https://cloud.example.evil.example/',
    'https://cloud.example:8443/',
    'http://cloud.example/',
    'https://ann@cloud.example/',
    'blob:https://cloud.example/1',
    'nonsense',
  ]) {
    assert.ok(!(await opens('account.signIn', url)), url)
  }
  assert.ok(await opens('system.openUrl', 'http://example.org'))
  assert.ok(!(await opens('system.openUrl', 'file:///etc/passwd')))
})

test('dialogs complete their calls; a cancelled one is no failure, and no data goes back', async (t) => {
  const { engine, desktop, system, call, homeDir } = await startShell(t)
  const complete = (name: string, result: object, chosen?: string, params?: object) => {
    if (chosen) desktop.dialogs.answers.push(chosen)
    const answer = call(name, params)
    engine.answer(result)
    return answer
  }
  const savedTo = join(homeDir, 'saved')
  for (const [name, field] of [
    ['account.export', 'json'],
    ['setup.report', 'text'],
  ] as const) {
    const given = { [field]: `the ${field}`, fileName: 'f' }
    const result = { [field]: '', fileName: 'f' }
    assert.deepEqual(await complete(name, given), { ok: true, result })
    assert.deepEqual(await complete(name, given, savedTo), {
      ok: true,
      result: { ...result, savedTo },
    })
    assert.equal(readFileSync(savedTo, 'utf8'), `the ${field}`)
    await assert.rejects(complete(name, given, join(homeDir, 'no', 'folder')), { code: 'ENOENT' })
  }
  assert.deepEqual(system.opened, [{ how: 'folder', target: savedTo }])

  const picked = await complete('system.pickFolder', { path: null }, undefined, {
    title: 'x'.repeat(300),
  })
  assert.deepEqual(picked, { ok: true, result: { path: null } })
  assert.deepEqual(desktop.dialogs.shown.at(-1), { title: 'x'.repeat(120) })
  const failed = await complete('system.open', { path: join(homeDir, 'gone') })
  assert.deepEqual(failed, { ok: false, message: 'Failed to open path' })

  const refused = call('account.export')
  const refusal = { ok: false, message: 'Sign in first.', code: 'sign_in_required' } as const
  engine.send({ t: 'result', id: engine.calls.at(-1)!.id, ...refusal })
  assert.deepEqual(await refused, refusal)
})

test("Windows' registry names the icon of Sets, which is looked up once", async (t) => {
  const folder = temporaryFolder(t)
  const file = `${folder}/set.ICO`
  writeFileSync(file, '')
  const asked: string[] = []
  const run = async (_program: string, [, key]: readonly string[]) => {
    const value =
      asked.push(key!) === 1 ? 'REG_SZ    Live.Set' : 'REG_EXPAND_SZ    "%live%/set.ICO",-1'
    return { code: 0, stdout: `\r\n${key}\r\n    (Default)    ${value}\r\n`, stderr: '' }
  }
  const { desktop, system } = await startShell(t, {
    computer: { platform: 'win32', env: { LIVE: folder }, run },
  })
  const picture = (width: number): Picture => ({
    width,
    resized: picture,
    toDataUrl: () => `${width} px`,
  })
  system.pictures.set(file, picture(256))
  const icon = (kind: string) => desktop.pages.invoke(OWN_PAGE, 'file-icon', kind)
  assert.deepEqual(await Promise.all(['other', 'live-set', 'live-set'].map(icon)), [
    null,
    '128 px',
    '128 px',
  ])
  assert.deepEqual(asked, ['HKEY_CLASSES_ROOT\\.als', 'HKEY_CLASSES_ROOT\\Live.Set\\DefaultIcon'])
})
