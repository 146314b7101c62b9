import { deepEqual, equal, match, ok, rejects } from 'node:assert/strict'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import type { TestContext } from 'node:test'
import { crc32 } from 'node:zlib'
import { Cloud, HostedRelay } from '../../stand-ins/cloud/index.ts'
import { apps } from './apps.ts'
import type { App } from './apps.ts'

function png(shade: number, exif?: string): Buffer {
  const chunk = (type: string, data: Buffer) => {
    const whole = Buffer.concat([Buffer.alloc(4), Buffer.from(type), data, Buffer.alloc(4)])
    whole.writeUInt32BE(data.length)
    whole.writeUInt32BE(crc32(whole.subarray(4, -4)), whole.length - 4)
    return whole
  }
  return Buffer.concat([
    Buffer.from('89504e470d0a1a0a', 'hex'),
    chunk('IHDR', Buffer.from('00000001000000010800000000', 'hex')),
    ...(exif ? [chunk('eXIf', Buffer.from(exif))] : []),
    chunk('IDAT', Buffer.from([shade])),
    chunk('IEND', Buffer.alloc(0)),
  ])
}

/** Started apps that know one account service; each keeps its secrets in `vault`. */
async function online<const Names extends string>(t: TestContext, ...names: Names[]) {
  const hosted: HostedRelay = new HostedRelay(() => made.relay.running)
  const made = await apps(t, {}, { relay: { onServer: hosted.attach } })
  const cloud = new Cloud()
  const { accounts } = cloud
  accounts.now = () => made.clock.now()
  accounts.issuePass = (account) => hosted.accounts.issuePass(account)
  const vault = new Map<string, string>()
  const unreadable = new Set<string>()
  const people = {} as Record<Names, App>
  const url = (await made.add('cloud', { live: false })).computer.serve(cloud.server)
  for (const name of names) {
    const secrets = {
      get: async (key: string) => {
        if (unreadable.has(key)) throw new Error('busy')
        return vault.get(name + key) ?? null
      },
      set: async (key: string, value: string) => void vault.set(name + key, value),
      delete: async (key: string) => void vault.delete(name + key),
    }
    people[name] = await made.add(name, { env: { KESTRIN_CLOUD_URL: url }, service: { secrets } })
  }
  const signIn = async (app: App, email: string) => {
    await app.call('account.emailStart', { email })
    await app.call('account.emailVerify', { code: accounts.mails.at(-1)!.text })
    if (app.state.account?.signup) await app.call('account.signUp', { accept: true })
    await made.clock.runAsync('2 s')
    equal(app.state.account?.status, 'signed-in')
  }
  const { clock, settle, logged, relay } = made
  return {
    clock,
    settle,
    logged,
    relay,
    hosted,
    cloud,
    accounts,
    vault,
    unreadable,
    signIn,
    ...people,
  }
}

test('a new person signs in by code, accepts the terms, and manages the account', async (t) => {
  const { ann, accounts, clock, vault, logged } = await online(t, 'ann')
  await ann.call('account.emailStart', { email: ' Ann@example.com' })
  await rejects(ann.call('account.emailResend'), { code: 'resend_too_soon' })
  await rejects(ann.call('account.emailVerify', { code: 'x' }), { code: 'wrong_code' })
  await ann.call('account.emailVerify', { code: accounts.mails[0]!.text })
  await rejects(ann.call('account.signUp', { accept: false }), /Accept the Terms/)
  accounts.termsVersion = '2'
  await rejects(ann.call('account.signUp', { accept: true }), { code: 'terms_changed' })
  await ann.call('account.signUp', { accept: true, name: 'Annie' })
  await ann.until(({ profile }) => profile.name === 'Annie')
  await clock.runAsync('2 s')

  accounts.expireTokens()
  await clock.finish(
    Promise.all([ann.service.call('account.export'), ann.service.call('people.recent')]),
  )
  equal(accounts.received.filter(({ route }) => route.endsWith('/refresh')).length, 1)

  await ann.call('account.changeEmail', { email: 'new@example.com' })
  await ann.call('account.confirmEmail', { code: accounts.mails.at(-1)!.text })
  await ann.restart()
  equal(ann.state.account?.user?.email, 'new@example.com')

  const [device] = accounts.devices
  const keys = [...vault.values()].flatMap((value) => /"privateKey":"(.+?)"/.exec(value)?.[1] ?? [])
  const visible = JSON.stringify([logged, ann.state, ann.stored('account-desktop.json')])
  equal(keys.length, 2)
  for (const secret of [device!.token, device!.refreshToken, ...keys]) ok(!visible.includes(secret))

  await ann.call('account.delete')
  deepEqual([ann.state.account?.status, accounts.users.size], ['signed-out', 0])
})

test('the answer of a canceled sign-in counts for nothing', async (t) => {
  const { ann, accounts, clock } = await online(t, 'ann')
  await ann.call('account.emailStart', { email: 'ann@example.com' })
  accounts.delay = () => ann.service.call('account.cancelSignIn')
  await ann.call('account.emailVerify', { code: accounts.mails[0]!.text })
  await clock.runAsync('1 s')
  equal(ann.state.account?.status, 'signed-out')
})

test('a sign-out that the service answers late does not end the next sign-in', async (t) => {
  const { ann, accounts, signIn } = await online(t, 'ann')
  await signIn(ann, 'ann@example.com')
  accounts.delay = async (route) => {
    if (!route.endsWith('/logout')) return
    await ann.service.call('account.emailStart', { email: 'ann@example.com' })
    await ann.service.call('account.emailVerify', { code: accounts.mails.at(-1)!.text })
  }
  await ann.call('account.signOut')
  equal(ann.state.account?.status, 'signed-in')
})

test("keys that couldn't be read once are neither replaced nor registered", async (t) => {
  const { ann, accounts, vault, unreadable, signIn } = await online(t, 'ann')
  await signIn(ann, 'ann@example.com')
  const keys = () => [
    vault.get('anndesktop-device-key'),
    vault.get('anndesktop-invite-key'),
    [...accounts.devices][0]?.inviteKey,
  ]
  const before = keys()
  for (const key of ['desktop-device-key', 'desktop-invite-key']) {
    await ann.restart(() => unreadable.add(key))
    await ann.restart(() => unreadable.clear())
    await ann.until(({ account }) => account?.status === 'signed-in')
    deepEqual(keys(), before)
  }
})

test('an invite opens on both computers of the invitee only, and a ban withdraws it', async (t) => {
  const { ann, ben, laptop, cy, accounts, signIn, settle, clock } = await online(
    t,
    'ann',
    'ben',
    'laptop',
    'cy',
  )
  for (const [app, name] of [
    [ann, 'ann'],
    [ben, 'ben'],
    [laptop, 'ben'],
    [cy, 'cy'],
  ] as const)
    await signIn(app, `${name}@example.com`)
  await ann.call('session.host')
  const invite = () => ann.call('invites.send', { email: 'Ben@example.com', access: 'edit' })
  equal((await invite()).status, 'sent')
  await clock.runAsync('21 s')
  const { id } = ben.state.invites.incoming[0]!
  for (const app of [ben, laptop]) equal((await app.call('invites.open', { id })).link, ann.link)
  await rejects(cy.call('invites.open', { id }), /isn't waiting for the account/)
  ok(!accounts.received.some(({ body }) => body.includes(ann.link.split('k=')[1]!)))

  await ben.call('session.join', { link: ann.link })
  await settle()
  deepEqual(await laptop.call('invites.list'), [])
  await invite()
  equal(ann.view.invited?.length, 1)
  await rejects(ben.call('session.rekey'), /Only the session's host/)
  const peerId = ann.view.peers.find(({ me }) => !me)!.id
  match(
    (await ann.call('session.remove', { peerId, ban: true })).text,
    /banned.*ben@example.com was withdrawn/i,
  )
  await settle()
  match(ben.state.notices[0]!.title, /removed you from .* and banned you/)
  await rejects(ben.call('session.join', { link: ann.link }))

  deepEqual(await ann.call('session.unban', { id: ann.view.bans![0]!.id }), [])
  const old = ann.link
  await ann.call('session.rekey')
  await rejects(laptop.call('session.join', { link: old }))
  await laptop.call('session.join', { link: ann.link })

  await cy.call('clipboard.check', { text: ann.link })
  equal(cy.state.offer?.link, ann.link)
  await cy.call('offer.dismiss', { room: ann.view.id })
  await cy.call('clipboard.check', { text: ann.link })
  equal(cy.state.offer, null)
})

test('new links reach whoever has yet to answer an invite, and nobody banned is invited', async (t) => {
  const { ann, ben, cy, accounts, signIn, settle, clock } = await online(t, 'ann', 'ben', 'cy')
  for (const [app, name] of [
    [ann, 'ann'],
    [ben, 'ben'],
    [cy, 'cy'],
  ] as const)
    await signIn(app, `${name}@example.com`)
  await ann.call('session.host')
  const invite = (name: string, emailLink = false) =>
    ann.call('invites.send', { email: `${name}@example.com`, access: 'edit', emailLink })
  for (const name of ['ben', 'cy']) await invite(name)
  await invite('dee', true)
  await clock.runAsync('21 s')
  await ben.call('session.join', { link: ann.link })
  await settle()
  await ann.call('session.rekey')
  await clock.runAsync('21 s')
  deepEqual([ben.state.invites.incoming, cy.state.invites.incoming.length], [[], 1])
  const { id } = cy.state.invites.incoming[0]!
  equal((await cy.call('invites.open', { id })).link, ann.link)
  const told = ann.view.invited!.map(({ email, status }) => [email.split('@')[0], status])
  deepEqual(Object.fromEntries(told), { ben: 'sent', cy: 'sent', dee: 'failed' })
  equal(accounts.mails.filter(({ to }) => to === 'dee@example.com').length, 1)

  const peerId = ann.view.peers.find(({ me }) => !me)!.id
  await ann.call('session.remove', { peerId, ban: true })
  await settle()
  await ann.restart()
  await ann.call('session.host')
  match((await invite('ben')).reason!, /Ben is banned from this session/i)
  await ann.call('session.rekey')
  await clock.runAsync('21 s')
  const renewed = cy.state.invites.incoming.map(({ id: waiting }) => waiting)
  equal((await cy.call('invites.open', { id: renewed[0]! })).link, ann.link)
  await ann.call('session.unban', { id: (await ann.call('session.bans'))[0]!.id })
  equal((await invite('ben')).status, 'sent')
})

test('the last chosen picture reaches peer and account without EXIF, and a second computer', async (t) => {
  const { ann, ben, laptop, accounts, signIn, settle } = await online(t, 'ann', 'ben', 'laptop')
  await signIn(ann, 'ann@example.com')
  await ann.call('session.host')
  await ben.call('session.join', { link: ann.link })
  await ann.call('profile.update', { name: 'Annie' })
  accounts.delay = (route) => {
    if (route !== 'PUT /api/me/picture') return undefined
    accounts.delay = undefined
    return ann.service.call('profile.picture', { data: png(2, 'GPS') })
  }
  await ann.call('profile.picture', { data: png(1) })
  await settle()
  deepEqual([...accounts.users][0]?.picture, png(2))
  const sha256 = ben.view.peers.find(({ me }) => !me)!.picture!
  await signIn(laptop, 'ann@example.com')
  for (const app of [ben, laptop])
    equal(
      await app.call('pictures.get', { sha256 }),
      `data:image/png;base64,${png(2).toString('base64')}`,
    )
  deepEqual([laptop.state.profile.name, laptop.state.profile.picture], ['Annie', sha256])

  const rgba = Buffer.alloc(16 * 16 * 4, 7)
  await rejects(ben.call('pictures.raster', { sha256, side: 17, rgba }), /aren't a picture's/)
  await ben.call('pictures.raster', { sha256, side: 16, rgba })
  const pixels = readFileSync(join(ben.computer.dataDir, 'cache', 'avatars', `${sha256}.rgba`))
  deepEqual(pixels, Buffer.concat([Buffer.from('KTAV\x01\0\0\0\x10\0\0\0\x10\0\0\0'), rgba]))

  await laptop.call('profile.picture', { data: null })
  await ann.call('account.refresh')
  await settle()
  equal(ben.view.peers.find(({ me }) => !me)!.picture, undefined)
})

test('a service that is down, slow or sends garbage gives an error message and ends no session', async (t) => {
  const { ann, cloud, accounts, signIn } = await online(t, 'ann')
  await signIn(ann, 'ann@example.com')
  await ann.call('session.host')
  for (const [status, sentence] of [
    [503, /out of order/],
    [200, /doesn't understand/],
  ] as const) {
    cloud.failWith = status
    await rejects(ann.call('account.rename', { name: 'A' }), sentence)
  }
  cloud.failWith = undefined
  accounts.delay = () => new Promise(() => {})
  await rejects(ann.call('account.export'), { code: 'offline' })
  deepEqual([ann.state.account?.status, ann.view.relay.status], ['signed-in', 'synced'])
})

test('a service that fails is asked again after 1, 2, 4 … 30 minutes', async (t) => {
  const { ann, accounts, clock, signIn } = await online(t, 'ann')
  await signIn(ann, 'ann@example.com')
  const times: number[] = []
  accounts.delay = async (route) => {
    if (route !== 'GET /api/me') return
    times.push(clock.now())
    throw new Error('down')
  }
  await ann.call('account.refresh')
  await clock.runAsync('62 min')
  const waits = times.slice(1).map((at, i) => Math.round((at - times[i]!) / 60_000))
  deepEqual(waits, [1, 2, 4, 8, 16, 30])
})

test('a human check is shown on the own service only, and the sign-up goes on after it', async (t) => {
  const { ann, accounts } = await online(t, 'ann')
  await ann.call('account.emailStart', { email: 'ann@example.com' })
  await ann.call('account.emailVerify', { code: accounts.mails[0]!.text })
  const signUp = () => ann.call('account.signUp', { accept: true })
  accounts.humanCheck = 'https://elsewhere.example/human?s=abc'
  await rejects(signUp(), { code: 'human_unavailable' })
  const page = `/human?s=${'a'.repeat(64)}`
  accounts.humanCheck = `https://elsewhere.example${page}`
  await rejects(signUp(), { code: 'human_required' })
  equal(ann.state.account?.signup?.human?.url, ann.state.account?.cloud.url + page)
  accounts.humanCheck = undefined
  await signUp()
  equal(ann.state.account?.status, 'signed-in')
})

test("someone without an account can only be mailed the session's link", async (t) => {
  const { ann, accounts, signIn } = await online(t, 'ann')
  const invite = (email: string, emailLink = false) =>
    ann.call('invites.send', { email, access: 'view', emailLink })
  await ann.call('session.host')
  await rejects(invite('cy@example.com'), { code: 'sign_in_required' })
  await signIn(ann, 'ann@example.com')
  await rejects(invite(' ANN@example.com'), /your own email address/)
  deepEqual(
    [await invite('cy@example.com'), ann.view.invited],
    [{ status: 'no-account' }, undefined],
  )
  deepEqual(await invite('cy@example.com', true), { status: 'emailed' })
  deepEqual(accounts.mails.at(-1), { to: 'cy@example.com', text: ann.view.invite.view })
  deepEqual(
    ann.view.invited?.map(({ email, access, status }) => [email, access, status]),
    [['cy@example.com', 'view', 'emailed']],
  )
})

test('a declined invite is gone, and so are the invites of a computer that was removed', async (t) => {
  const { ann, ben, laptop, accounts, signIn, clock } = await online(t, 'ann', 'ben', 'laptop')
  await signIn(ann, 'ann@example.com')
  for (const app of [ben, laptop]) await signIn(app, 'ben@example.com')
  await ann.call('session.host')
  for (const access of ['edit', 'view'] as const)
    await ann.call('invites.send', { email: 'ben@example.com', access })
  const [first, second] = await ben.call('invites.list')
  await ben.call('invites.decline', { id: first!.id })
  await laptop.call('invites.decline', { id: first!.id })
  deepEqual([ben.state.invites.incoming, await laptop.call('invites.list')], [[second], [second]])

  const [, own, other] = accounts.devices
  await ben.call('account.removeDevice', { id: other!.id })
  await clock.runAsync('21 s')
  deepEqual([laptop.state.account?.status, laptop.state.invites.incoming], ['signed-out', []])
  equal(ben.state.account?.devices.length, 1)
  await ben.call('account.removeDevice', { id: own!.id })
  equal(ben.state.account?.status, 'signed-out')
})

test("the storage pass opens the account's own storage, is used again, and is not the next account's", async (t) => {
  const { ann, accounts, hosted, relay, signIn } = await online(t, 'ann')
  await ann.call('settings.update', { hosting: { mode: 'server', url: relay.url } })
  await signIn(ann, 'ann@example.com')
  hosted.accounts.assign(relay.createSession().room, ann.state.account!.user!.id)
  const look = async () => [
    (await ann.call('storage.online')).count,
    accounts.received.filter(({ route }) => route.endsWith('/pass')).length,
  ]
  deepEqual(
    [await look(), await look()],
    [
      [1, 1],
      [1, 1],
    ],
  )
  hosted.accounts.expirePasses()
  deepEqual(await look(), [1, 2])
  await signIn(ann, 'other@example.com')
  deepEqual(await look(), [0, 3])
})
