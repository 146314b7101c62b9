import { deepEqual, equal, match, ok } from 'node:assert/strict'
import { createHash } from 'node:crypto'
import { readFileSync, readdirSync } from 'node:fs'
import { basename, join } from 'node:path'
import { test } from 'node:test'
import { pause } from '@vantoro/core'
import type { SharedFolder } from '../../app/engine/content/index.ts'
import { synthTrack } from '../peersound/peer-sound.testing.ts'
import { apps } from '../service/apps.ts'
import { assertSameSets } from '../world/index.ts'
import type { Musician } from '../world/index.ts'
import { KIT, checking, contentOn, inLive, install } from './checks.testing.ts'
import {
  DRUMS,
  patchOf,
  recordKit,
  shareOn,
  sharingDuo,
  storeOf,
  toldOfShares,
  withLetters,
} from './shares.testing.ts'

const SHARED =
  /^You shared the 2 files \(13 bytes\) your Nova patch on “Lead” uses: it reads them from Vantoro's drive W: now/
const samplesOf = (person: Pick<Musician, 'computer'>): string[] =>
  Object.values(storeOf(person)).sort()
const propsOf = ({ session }: Musician, id: string) =>
  structuredClone(session.client.doc.get(id)!.props)

for (const finalPaths of [true, false]) {
  test(`with the author's word the samples travel, and the patch plays from them (checks name ${finalPaths ? 'the store' : 'the letter'})`, async (t) => {
    const { ann, ben, settle, asks, addPatch, share, bensSubst } = await sharingDuo(t, {
      finalPaths,
    })
    const { id } = await addPatch()
    await settle(60)
    deepEqual(
      asks.map(({ folders }) => folders),
      [[DRUMS]],
    )
    match(
      asks[0]!.text,
      /^Share the 2 files \(13 bytes\) your Nova patch on “Lead” uses with this session \(ben doesn't have them\)\?/,
    )
    deepEqual([contentOn(ben).statusOf(id), shareOn(ben, id), storeOf(ann)], ['missing', null, {}])

    const sharing = share(id)
    equal(await ann.session.sync.shares.share(id), 'Its files are being shared already.')
    match(await sharing, SHARED)
    await settle(30)
    deepEqual([samplesOf(ben), storeOf(ben)], [Object.values(KIT), storeOf(ann)])
    deepEqual(
      [contentOn(ben).statusOf(id), bensSubst.paths],
      ['same', { 'W:': contentOn(ben).store }],
    )
    equal(
      inLive(ann, id)!.props._pstate,
      propsOf(ben, id).pluginSig,
      "the author's Live reads the copies too",
    )
    assertSameSets(ann, ben)
    deepEqual(toldOfShares(ben), [
      "ann's samples for “Lead” (2 files, 13 bytes) are here: it plays live now",
    ])
    deepEqual(
      [ann, ben].map((person) =>
        contentOn(person)
          .view()
          .libraries.map((row) => `${row.name} ${row.share?.state}`),
      ),
      [['Drums shared'], ['Drums here']],
    )
    equal(asks.length, 1)
  })
}

test("vendors' folders and other kinds of file are never offered, even under an always-shared folder", async (t) => {
  const { ann, asks, addPatch, share } = await sharingDuo(t, {
    anns: { folders: () => ['D:\\Samples'] },
  })
  install(ann.computer, 'Samples', {
    'Toontrack/Kit/a.wav': 'a',
    'Papers/a.wav': 'a',
    'Papers/b.pdf': 'b',
  })
  const { id } = await addPatch(
    patchOf('D:\\Samples', ['Toontrack\\Kit\\a.wav', 'Papers\\a.wav', 'Papers\\b.pdf']),
  )
  match(await share(id), /nothing of the patch is yours to share/)
  deepEqual([asks, storeOf(ann)], [[], {}])
})

test('a failed proof changes nothing, and leaves no copy in the store', async (t) => {
  const { ann, ben, settle, addPatch, share } = await sharingDuo(t)
  // The window's title is a path, so it is another window once the patch is moved.
  const { id } = await addPatch(`${patchOf(DRUMS)} window="${DRUMS}"`)
  const before = propsOf(ann, id)
  match(
    await share(id),
    /didn't prove the same: the plug-in showed a window it didn't before .* Nothing of your patch changed/,
  )
  await settle(30)
  deepEqual([propsOf(ben, id), readdirSync(contentOn(ann).store)], [before, []])
  match(contentOn(ann).view().libraries[0]!.share!.why!, /didn't prove the same/)
})

test('a sound that changes while its files are hashed is kept, and offered again', async (t) => {
  const { ann, ben, clock, settle, asks, addPatch } = await sharingDuo(t)
  const { id, device } = await addPatch()
  const files = ann.session.files!
  const [shareFile, hashing] = [files.share.bind(files), Promise.withResolvers<void>()]
  let held = false
  t.mock.method(files, 'share', async (...args: Parameters<typeof shareFile>) => {
    if (args[0].endsWith('kick.wav')) await ((held = true), hashing.promise)
    return shareFile(...args)
  })
  const answer = ann.session.sync.shares.share(id)
  await clock.until(() => held)
  await ann.do.pickSound({ id: device, sound: `louder ${patchOf(DRUMS)}` })
  await settle(30)
  const newer = propsOf(ann, id)
  hashing.resolve()
  match(await clock.finish(answer), /the patch changed while its files were being shared/)
  await settle(30)
  deepEqual(
    [propsOf(ben, id), inLive(ann, id)!.props._pstate, storeOf(ann)],
    [newer, newer.pluginSig, {}],
  )
  equal(asks.length, 2)
})

for (const before of ['5 ms', '1 s']) {
  test(`a sound picked ${before} before its samples are shared is kept, and they are offered again`, async (t) => {
    const { ann, ben, clock, settle, asks, addPatch, share } = await sharingDuo(t)
    const { id, device } = await addPatch()
    const { files } = ann.session
    const shareFile = files!.share.bind(files)
    t.mock.method(files!, 'share', async (...args: Parameters<typeof shareFile>) => {
      if (args[0].includes('shares') && args[0].endsWith('.bin')) {
        await ann.live.do.pickSound({ id: device, sound: `louder ${patchOf(DRUMS)}` })
        await pause(clock, Number.parseInt(before) * (before.endsWith('ms') ? 1 : 1000))
      }
      return shareFile(...args)
    })
    await share(id)
    await settle(30)
    const { _pstate } = inLive(ann, id)!.props
    deepEqual([_pstate, asks.length], [propsOf(ben, id).pluginSig, 2])
    match(await share(id), SHARED)
    await settle(30)
    equal(contentOn(ben).statusOf(id), 'same')
    match(Buffer.from(ann.live.set.get(device).inside!.sound!).toString(), /louder/)
  })
}

test("a share that the document doesn't take is a failure, and can be made later", async (t) => {
  const { ann, ben, settle, addPatch, share } = await sharingDuo(t)
  const { id } = await addPatch()
  const submit = t.mock.method(ann.session.client, 'submit', () => [])
  match(await share(id), /the session didn't take the change/)
  submit.mock.restore()
  await settle(30)
  deepEqual([shareOn(ben, id), storeOf(ann)], [null, {}])
  match(await share(id), SHARED)
})

test('a sample that was recorded anew after the check is shared at the second question', async (t) => {
  const { ann, ben, settle, asks, addPatch, share } = await sharingDuo(t)
  const { id } = await addPatch()
  install(ann.computer, 'Samples/Drums', { 'kick.wav': 'a kick, later' })
  match(await share(id), /kick.wav isn't the size it was/)
  await settle(30)
  equal(asks.length, 2)
  match(await share(id), /^You shared/)
  await settle(30)
  deepEqual(samplesOf(ben), ['a kick, later', 'a snare'])
})

test('a share that fails leaves the folder of another with the same files; both devices get them', async (t) => {
  const { ann, ben, clock, settle, addPatch, share } = await sharingDuo(t)
  const failing = await addPatch(`${patchOf(DRUMS)} window="${DRUMS}"`)
  const good = [await addPatch(), await addPatch(`other ${patchOf(DRUMS)}`)]
  const answers = [failing, good[0]!].map(({ id }) => ann.session.sync.shares.share(id))
  // The good share is still running when the other fails.
  const files = ann.session.files!
  const shareFile = files.share.bind(files)
  t.mock.method(files, 'share', async (...args: Parameters<typeof shareFile>) => {
    await answers[0]
    return shareFile(...args)
  })
  const [failed, shared] = await clock.finish(Promise.all(answers))
  deepEqual(samplesOf(ann), Object.values(KIT))
  match(failed!, /didn't prove the same/)
  match(shared!, SHARED)
  match(await share(failing.id), /didn't prove the same/)
  match(await share(good[1]!.id), SHARED)
  await settle(30)
  deepEqual(samplesOf(ann), Object.values(KIT))
  deepEqual(
    good.map(({ id }) => contentOn(ben).statusOf(id)),
    ['same', 'same'],
  )
})

test("a letter in use is never taken, and the first share's letter binds the later ones", async (t) => {
  const { ann, ben, settle, addPatch, share, annsSubst, bensSubst } = await sharingDuo(t)
  annsSubst.disks.add('W')
  bensSubst.paths['V:'] = '/work'
  const first = await addPatch()
  match(await share(first.id), /drive V: now/)
  await settle(30)
  deepEqual([bensSubst.paths, storeOf(ben), toldOfShares(ben).length], [{ 'V:': '/work' }, {}, 1])
  match(
    toldOfShares(ben)[0]!,
    /^Vantoro's drive V: can't be made on this computer \(V: is \/work on this computer\)/,
  )

  annsSubst.disks.delete('W')
  const second = await addPatch(`other ${patchOf(DRUMS)}`)
  match(await share(second.id), /drive V: now/)
  delete bensSubst.paths['V:']
  await settle(90)
  deepEqual(
    [first, second].map(({ id }) => contentOn(ben).statusOf(id)),
    ['same', 'same'],
  )
  assertSameSets(ann, ben)
})

test('files whose upload ended with the app are sent when their author is back', async (t) => {
  const { ann, ben, clock, settle, addPatch, share } = await sharingDuo(t)
  const { id } = await addPatch()
  const files = ann.session.files!
  const shareFile = files.share.bind(files)
  t.mock.method(files, 'provide', async () => false)
  t.mock.method(files, 'share', async (...[path, wanted, ready]: Parameters<typeof shareFile>) => {
    if (!/(kick.wav|files.json)$/.test(path)) return shareFile(path, wanted, ready)
    const bytes = readFileSync(path)
    ready?.({
      sha256: createHash('sha256').update(bytes).digest('hex'),
      size: bytes.length,
      name: basename(path),
    })
    return null
  })
  match(await share(id), SHARED)
  await settle(30)
  deepEqual(storeOf(ben), {})
  await clock.finish(ann.leave())
  await clock.finish(ann.join())
  await settle(90)
  deepEqual([samplesOf(ben), contentOn(ben).statusOf(id)], [Object.values(KIT), 'same'])
})

test("a patch that was pointed at Vantoro's drive reaches the others though the app was killed and Live restarted", async (t) => {
  const { ann, ben, clock, settle, addPatch, share } = await sharingDuo(t)
  const noise = ann.computer.randomBytes(100_000).toString('hex')
  const { id } = await addPatch(`${noise} ${patchOf(DRUMS)}`)
  await ann.do.save({ path: join(ann.computer.homeDir, 'Song.als') })
  ann.computer.network.bytesPerSecond = 20_000
  void share(id).catch(() => {})
  await clock.until(() => shareOn(ben, id) !== null)
  await clock.finish(ann.kill())
  ann.computer.network.bytesPerSecond = Infinity
  await ann.restartLive()
  await clock.finish(ann.join())
  await settle(90)
  equal(inLive(ben, id)!.props._pstate, propsOf(ann, id).pluginSig)
  assertSameSets(ann, ben)
})

test('a copy of a shared patch brings its samples to those who join after the original is deleted', async (t) => {
  const { ann, add, clock, settle, addPatch, share } = await sharingDuo(t)
  const { id } = await addPatch()
  await share(id)
  await settle(30)
  const track = ann.live.set.tree.order('tracks').at(-1)!
  await ann.do.duplicate({ id: track })
  await settle(30)
  await ann.do.erase({ id: track })
  const { render, shares } = withLetters()
  const options = checking()
  const cy = await add('cy', { ...options, render, session: { ...options.session, shares } })
  await clock.finish(cy.join())
  await settle(60)
  deepEqual(samplesOf(cy), Object.values(KIT))
})

test('hostile shares are refused with their reasons, and write nothing', async (t) => {
  const { ann, ben, clock, settle, addPatch, upload } = await sharingDuo(t, {
    bens: { limits: { shareBytes: 2 ** 20 } },
  })
  const { id } = await addPatch('plain')
  const [small, large] = [await upload('a kick'), await upload('x'.repeat(600_000))]
  const cases: [file: object, folders: number, declared: number, why: RegExp][] = [
    [{ ...small, rel: '../../../app.json' }, 1, 6, /^a file of its list isn't one$/],
    [{ ...small, rel: 'Kit/aux.wav' }, 1, 6, /^a file of its list isn't one$/],
    [{ ...small, rel: 'Kit/synth.dll' }, 1, 6, /^a file of its list isn't one$/],
    [{ ...small, rel: 'a.wav' }, 1, 3 * 2 ** 30, /^it is more than a share may be \(3072 MB\)$/],
    [{ ...large, rel: 'a.wav' }, 64, 0, /^it is more than a share may be \(37 MB\)$/],
    [{ ...large, rel: 'a.wav', size: 0 }, 1, 0, /isn't the size it was$/],
    [{ ...large, rel: 'a.wav', size: 6 }, 1, 6, /longer than it was said to be/],
  ]
  for (const [at, [file, folders, bytes, why]] of cases.entries()) {
    const list = await upload(JSON.stringify({ v: 1, kind: 'kestrin-share', files: [file] }))
    const libs = Array.from({ length: folders }, (_, n): SharedFolder => ({
      name: 'Kit',
      dir: `ktcase${at}\\${n}`,
      files: 1,
      bytes,
      list,
    }))
    ann.session.client.submit([
      { op: 'set', id, props: { pshare: { v: 1, by: 'somebody', drive: 'W', libs } } },
    ])
    await settle()
    const refusal = () => ben.session.sync.shares.libShare(id, 'Kit')?.why
    // What failed is looked at again after 10 min.
    await clock.until(() => refusal() !== undefined, '15 min')
    match(refusal()!, why)
    deepEqual(storeOf(ben), {})
  }
})

test('patches that read the same files in another order are checked once', async (t) => {
  const { ann, ben, settle, addPatch, share, upload } = await sharingDuo(t)
  const names = Object.keys(KIT)
  const patches = [patchOf(DRUMS, names), `other ${patchOf(DRUMS, names.toReversed())}`]
  const [first, second] = [await addPatch(patches[0]), await addPatch(patches[1])]
  for (const { id } of [first, second]) match(await share(id), SHARED)
  const pshare = shareOn(ann, first.id)!
  deepEqual(shareOn(ann, second.id), pshare)

  // Earlier versions listed the files in the patch's order.
  const [{ list }] = pshare.libs as [SharedFolder]
  const folder = join(ann.computer.dataDir, 'cache', 'render', 'content', 'shares')
  const listed = JSON.parse(readFileSync(join(folder, list.name), 'utf8'))
  const reversed = await upload(JSON.stringify({ ...listed, files: listed.files.toReversed() }))
  const libs = [{ ...pshare.libs[0]!, list: reversed }]
  ann.session.client.submit([{ op: 'set', id: second.id, props: { pshare: { ...pshare, libs } } }])
  await settle(60)
  const checks = t.mock.method(contentOn(ben), 'checkAgain')
  await settle(30)
  deepEqual(
    [checks.mock.callCount(), ...[first, second].map(({ id }) => contentOn(ben).statusOf(id))],
    [0, 'same', 'same'],
  )
})

test("a hostile share can't replace the files of another one", async (t) => {
  const { ann, ben, settle, addPatch, share, upload } = await sharingDuo(t)
  const { id } = await addPatch()
  await share(id)
  await settle(30)
  const before = storeOf(ben)
  deepEqual(Object.values(before).sort(), Object.values(KIT))

  const files = [{ ...(await upload('a scream')), rel: 'kick.wav' }]
  const list = await upload(JSON.stringify({ v: 1, kind: 'kestrin-share', files }))
  const libs = [{ ...shareOn(ben, id)!.libs[0]!, name: 'Kit', list }]
  const other = await addPatch('plain')
  ann.session.client.submit([
    { op: 'set', id: other.id, props: { pshare: { v: 1, by: 'somebody', drive: 'W', libs } } },
  ])
  await settle(30)
  deepEqual(storeOf(ben), before)
  match(ben.session.sync.shares.libShare(other.id, 'Kit')!.why!, /another share/)
})

test('files that are here from another share still get the new letter', async (t) => {
  const { ann, ben, settle, addPatch, share, bensSubst } = await sharingDuo(t)
  const { id } = await addPatch()
  await share(id)
  await settle(30)
  ann.session.client.submit([
    { op: 'set', id, props: { pshare: { ...shareOn(ann, id)!, drive: 'Q' } } },
  ])
  await settle()
  equal(bensSubst.paths['Q:'], contentOn(ben).store)

  // A letter that is taken costs no system command for each edit.
  bensSubst.disks.add('K')
  const list = t.mock.method(bensSubst, 'list')
  for (let i = 0; i < 10; i++) {
    const pshare = { ...shareOn(ann, id)!, drive: 'K', name: `ann ${i}` }
    ann.session.client.submit([{ op: 'set', id, props: { pshare } }])
    await settle(1)
  }
  equal(list.mock.callCount(), 1)
})

test('in a later session the samples of a patch that was shared before are offered again', async (t) => {
  const person = () => {
    const { subst, render, shares } = withLetters()
    return { subst, render, live: { plugins: ['Nova'] }, service: { shares } }
  }
  const people = { ann: person(), ben: person(), cy: person() }
  const { ann, ben, cy, clock } = await apps(t, people, { onDisk: true })
  recordKit(ann.computer, people.ann.subst)
  const { device } = await synthTrack(ann)
  await ann.do.pickSound({ id: device, sound: patchOf(DRUMS) })
  for (const guest of [ben, cy]) {
    await ann.call('session.host', { fresh: true })
    await guest.call('session.join', { link: ann.link })
    await clock.runAsync('60 s')
    const ask = ann.state.notices.find(({ action }) => action?.command === 'content.share')
    match(await ann.call('content.share', ask!.action!.params as { deviceId: string }), SHARED)
    await clock.runAsync('60 s')
    deepEqual(samplesOf(guest), Object.values(KIT))
    equal(guest.view.libraries?.libraries[0]?.share?.state, 'here')
    await ann.call('session.leave')
  }
})

test('in the window: the question, "always this folder", and the letter after a restart', async (t) => {
  const disks = { ann: withLetters(), ben: withLetters() }
  const person = ({ render, shares }: typeof disks.ann) => ({
    render,
    live: { plugins: ['Nova'] },
    service: { shares },
  })
  const { ann, ben, clock, logged } = await apps(
    t,
    { ann: person(disks.ann), ben: person(disks.ben) },
    { onDisk: true },
  )
  recordKit(ann.computer, disks.ann.subst)
  install(ann.computer, 'Samples', {
    'Drums/tom.wav': 'a tom',
    'Keys/a.wav': 'a key',
    'Loops/a.wav': 'a loop',
    'Private/a.wav': 'a secret',
    'Diary/a.wav': 'a diary',
  })
  equal(await ann.call('content.share', { deviceId: 'd' }), 'Files are shared in a session.')
  await ann.call('session.host')
  await ben.call('session.join', { link: ann.link })
  const addPatch = async (sound: string, device?: string) => {
    const id = device ?? (await synthTrack(ann)).device
    await ann.do.pickSound({ id, sound })
    await clock.runAsync('60 s')
    return id
  }
  const questions = () =>
    ann.state.notices.filter(({ action }) => action?.command === 'content.share')

  // The state names the folder above its libraries, which so becomes the base.
  await addPatch(`${patchOf(DRUMS)} sample="D:\\Samples\\Keys\\a.wav" knob9="D:\\Samples"`)
  const [{ title, alt } = {}] = questions()
  deepEqual(
    [title, alt?.label],
    ['Share your samples for “Lead”?', 'Share, and always these folders'],
  )
  match(
    await ann.call('content.share', alt!.params as { deviceId: string }),
    /^You shared the 3 files/,
  )
  deepEqual([questions(), ann.stored('app.json').shareFolders], [[], [DRUMS, 'D:\\Samples\\Keys']])

  await addPatch(patchOf(DRUMS, ['tom.wav']))
  // An earlier question about the device would share folders that it doesn't name.
  const device = await addPatch(patchOf('D:\\Samples\\Loops', ['a.wav']))
  await addPatch(patchOf('D:\\Samples\\Private', ['a.wav']), device)
  match(questions()[0]!.body, /Private/)
  deepEqual([questions().length, samplesOf(ben)], [1, ['a key', 'a kick', 'a snare', 'a tom']])
  ok(ben.state.notices.some((notice) => notice.title === "A patch's own samples"))
  ok(ben.activity.some((line) => line.includes('copying 3 files (18 bytes) to this computer')))

  const copies = () =>
    logged.filter((line) => JSON.stringify(line).includes("copied a share's files")).length
  equal(copies(), 2)
  await ben.call('session.leave')
  // Nobody lacks the new patch, so no new question takes the place of the old one.
  await addPatch(patchOf('D:\\Samples\\Diary', ['a.wav']), device)
  const { params } = questions()[0]!.action!
  match(await ann.call('content.share', params as { deviceId: string }), /the patch has changed/)
  deepEqual([questions(), samplesOf(ann).includes('a diary')], [[], false])
  await ben.restart(() => delete disks.ben.subst.paths['W:'])
  equal(disks.ben.subst.paths['W:'], join(ben.computer.dataDir, 'cache', 'shared'))
  await ben.call('session.join', { link: ann.link })
  await clock.runAsync('60 s')
  deepEqual(
    [copies(), ben.view.libraries?.libraries.map((row) => row.share?.state)],
    [2, ['here', 'here', undefined]],
  )
})
