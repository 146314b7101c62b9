// Ben's drive is unplugged while both go on working, and Live or the app may end before it is back.
import { deepEqual, equal, match, ok } from 'node:assert/strict'
import { rmSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { SONG_ID } from '@vantoro/core'
import { fileHash } from '../../app/engine/context/index.ts'
import { assertSameSets } from '../world/index.ts'
import type { Musician } from '../world/index.ts'
import { PLUGINS } from './contents.testing.ts'
import { CONTENTS, heard, lostNotices, onDrive, verdicts } from './drive.testing.ts'
import { conflictsOf, named, statuses } from './returning.testing.ts'

// A clip's audio is shared from where it lies, and needs no folder.
const { sample, ...NEED_THE_FOLDER } = CONTENTS
const ALL = Object.values(NEED_THE_FOLDER)

const rearrange = async (who: Musician): Promise<void> => {
  const device = { className: 'Reverb', name: 'Reverb' }
  await who.do.addInner({ id: named(who, 'Audio Effect Rack'), at: '0.0', device })
}

type Group = Awaited<ReturnType<typeof onDrive>>
const STEPS = {
  'Ann edits': ({ put, ann }) => put(ann, 'anns'),
  'an edit of Ann arrives first': async ({ put, plug, ann }) => {
    await plug(true)
    await put(ann, 'anns')
    await plug(false)
  },
  'Ben edits': ({ put, ben }) => put(ben, 'bens'),
  'Ann deletes': async ({ ann, wait }) => {
    for (const { name } of ALL) await ann.do.erase({ id: named(ann, name) })
    await wait()
  },
  'Ann rearranges the rack': async ({ ann, wait }) => {
    await rearrange(ann)
    await ann.do.addChain({
      id: named(ann, 'Audio Effect Rack'),
      chain: { name: 'B', devices: [] },
    })
    await wait()
  },
  'Ben rearranges the rack': ({ ben, wait }) => rearrange(ben).then(wait),
  'Live crashes': ({ restartLive }) => restartLive(),
  'Live is saved and restarted': ({ restartLive }) => restartLive({ saves: true }),
  'the app is quit': ({ clock, ben }) => clock.finish(ben.leave()),
  'the app is killed': ({ clock, ben }) => clock.finish(ben.kill()),
} satisfies Record<string, (group: Group) => Promise<void>>

interface Ending {
  /** What both hear, after Ben has kept his side of the conflicts. */
  heard: string
  conflicts?: true
  verdicts: string[]
  told?: RegExp
}

const CASES: [(keyof typeof STEPS)[], Ending][] = [
  [['Ben edits'], { heard: 'bens', verdicts: ['reshared'] }],
  [['Ben edits', 'Live is saved and restarted'], { heard: 'bens', verdicts: ['reshared'] }],
  [['Ben edits', 'Ann edits'], { heard: 'bens', conflicts: true, verdicts: ['merged'] }],
  [['Ann edits', 'Ben edits'], { heard: 'bens', conflicts: true, verdicts: ['merged'] }],
  [
    ['Ben edits', 'Ann edits', 'Live is saved and restarted'],
    { heard: 'bens', conflicts: true, verdicts: ['merged'] },
  ],
  [['Ben edits', 'Ann deletes'], { heard: 'bens', conflicts: true, verdicts: ['reshared'] }],
  [
    ['Ben edits', 'Ann edits', 'Ann deletes'],
    { heard: 'bens', conflicts: true, verdicts: ['reshared'] },
  ],
  [
    ['Ben edits', 'Ann edits', 'Live crashes'],
    { heard: 'anns', verdicts: ['theirs'], told: /ann changed it while the folder/ },
  ],
  [
    ['an edit of Ann arrives first', 'Ben edits', 'Live crashes'],
    { heard: 'anns', verdicts: ['lost'], told: /Live was restarted while the folder/ },
  ],
  [['Ben edits', 'the app is killed'], { heard: 'bens', verdicts: [] }],
  [['Ben edits', 'Ann edits', 'the app is quit'], { heard: 'bens', conflicts: true, verdicts: [] }],
]

for (const [steps, ending] of CASES) {
  test(`without the drive: ${steps.join(', ')}`, async (t) => {
    const group = await onDrive(t, ALL)
    const { ann, ben, clock, plug, wait } = group
    await plug(false)
    for (const step of steps) await STEPS[step](group)
    deepEqual(lostNotices(ben), [])
    await plug(true)
    if (!ben.inSession) await clock.finish(ben.join()).then(wait)
    deepEqual(statuses(ben), ending.conflicts ? ALL.map(() => 'open') : [])
    conflictsOf(ben).keep('mine', 'all')
    await wait()

    assertSameSets(ann, ben)
    for (const content of ALL) ok(heard(ann, content).includes(ending.heard), content.name)
    deepEqual(verdicts(group), ending.verdicts)
    equal(lostNotices(ben).length, ending.told ? ALL.length : 0)
    for (const notice of lostNotices(ben)) match(notice, ending.told!)
  })
}

test("a Live that comes back with the session's value has nothing to share", async (t) => {
  const inner = CONTENTS['sound in a rack']
  const group = await onDrive(t, [inner])
  const { ann, ben, put, plug, restartLive } = group
  await plug(false)
  await put(ben, 'bens')
  await restartLive()
  await plug(true)
  assertSameSets(ann, ben)
  match(heard(ann, inner), /saved/)
  deepEqual(verdicts(group), ['alike'])
})

for (const saves of [undefined, true]) {
  test(`the sound of a plug-in that has left its rack is forgotten${saves ? ', also across a restart' : ''}`, async (t) => {
    const inner = CONTENTS['sound in a rack']
    const group = await onDrive(t, [inner])
    const { ann, ben, put, plug, wait, restartLive } = group
    await plug(false)
    await put(ben, 'bens')
    await ben.do.eraseInner({ id: named(ben, inner.name), at: '0.0' })
    await wait()
    if (saves) await restartLive({ saves })
    await plug(true)
    deepEqual([verdicts(group), heard(ann, inner)], [['reshared', 'gone'], ''])
    assertSameSets(ann, ben)
  })
}

test("a rack that comes back without a plug-in whose sound waits is given the session's contents", async (t) => {
  const { ann, ben, plug, wait, restartLive } = await onDrive(t, [])
  const rack = (who: Musician): string => named(who, 'Audio Effect Rack')
  const device = { className: 'PluginDevice', name: 'Glass' }
  await ben.do.addInner({ id: rack(ben), at: '0.1', device })
  await wait()
  await plug(false)
  await ben.do.pickSound({ id: rack(ben), inner: '0.1', sound: 'bens' })
  await wait()
  await ann.do.pickSound({ id: rack(ann), inner: '0.1', sound: 'anns' })
  await wait()
  await restartLive()
  await plug(true)
  assertSameSets(ann, ben)
  equal(ben.live.set.get(rack(ben)).inside!.chains![0]!.devices.length, 2)
})

const CONTESTED = {
  never: 'is shared there',
  before: "is merged with a collaborator's earlier one",
  after: "is merged with a collaborator's later one",
}
for (const contested of ['never', 'before', 'after'] as const) {
  test(`a sound goes with its plug-in to another place in the rack, and ${CONTESTED[contested]}`, async (t) => {
    const inner = CONTENTS['sound in a rack']
    const { ann, ben, put, plug, wait } = await onDrive(t, [inner])
    const assertHeard = async (sound: RegExp): Promise<void> => {
      await wait()
      assertSameSets(ann, ben)
      const [, moved] = ann.live.set.get(named(ann, inner.name)).inside!.chains![0]!.devices
      match(Buffer.from(moved!.sound!).toString('latin1'), sound)
    }
    await plug(false)
    await put(ben, 'bens')
    if (contested === 'before') await put(ann, 'anns')
    await rearrange(ben).then(wait)
    if (contested === 'after') await put(ann, 'anns')
    await plug(true)
    await wait()
    equal(statuses(ben).length, contested === 'never' ? 0 : 1)
    conflictsOf(ben).keep('theirs', 'all')
    if (contested !== 'never') await assertHeard(/anns/)
    conflictsOf(ben).restore(1)
    await assertHeard(/bens/)
  })
}

const RACKS: [(keyof typeof STEPS)[], theirs: string][] = [
  [['Ben edits', 'Ann rearranges the rack'], 'saved'],
  [['Ann rearranges the rack', 'Ben edits', 'the app is killed'], 'saved'],
  [['Ben edits', 'Ann edits', 'Ben rearranges the rack', 'the app is killed'], 'anns'],
  [['Ben edits', 'Ann edits', 'Ben rearranges the rack', 'Live is saved and restarted'], 'anns'],
]
for (const [steps, theirs] of RACKS) {
  test(`without the drive, a rack is kept whole from either side: ${steps.join(', ')}`, async (t) => {
    const group = await onDrive(t, [CONTENTS['sound in a rack']])
    const { ann, ben, clock, plug, wait } = group
    const hears = (who: Musician, sound: string): boolean =>
      who.live.set
        .get(named(who, 'Audio Effect Rack'))
        .inside!.chains![0]!.devices.some((device) =>
          Buffer.from(device.sound ?? '').includes(sound),
        )
    await plug(false)
    for (const step of steps) await STEPS[step](group)
    await plug(true)
    if (!ben.inSession) await clock.finish(ben.join())
    await wait()
    deepEqual([statuses(ben), hears(ann, theirs), hears(ben, 'bens')], [['open'], true, true])
    conflictsOf(ben).keep('theirs', 'all')
    await wait()
    assertSameSets(ann, ben)
    ok(hears(ben, theirs))
    conflictsOf(ben).restore(1)
    await wait()
    assertSameSets(ann, ben)
    ok(hears(ann, 'bens'))
    const rack = named(ann, 'Audio Effect Rack')
    const inSession = ann.session.client.doc.get(ann.session.sync.ids.toDoc(rack))!
    // Contents come with the names of their chains.
    for (const key of ['c:0:name', 'c:1:name'])
      equal(inSession.props[key] || null, ann.live.set.get(rack).props[key] ?? null)
  })
}

for (const [contested, verdict] of [
  [false, 'lost'],
  [true, 'theirs'],
] as const) {
  test(`a sound of which the new Live tells nothing is waited for, then ${verdict}`, async (t) => {
    const group = await onDrive(t, [CONTENTS.sound])
    const { ann, ben, put, plug, wait, restartLive } = group
    await plug(false)
    await put(ben, 'bens')
    if (contested) await put(ann, 'anns')
    await ben.computer.clock.finish(ben.restartLive({ plugins: [] }))
    await plug(true)
    deepEqual([verdicts(group), lostNotices(ben)], [['waiting'], []])
    await wait().then(wait)
    deepEqual([verdicts(group), lostNotices(ben).length], [['waiting', verdict], 1])
    await restartLive()
    assertSameSets(ann, ben)
  })
}

for (const contested of [false, true]) {
  test(`a groove ${contested ? "keeps a collaborator's file" : 'gets its file when the drive is back'}`, async (t) => {
    const group = await onDrive(t, [])
    const { ann, ben, plug, wait } = group
    const fileOf = (id: string) => ann.session.client.doc.get(id)?.props.file
    const other = await ann.do.add({ type: 'groove', props: { name: 'Shuffle' } })
    await plug(false)
    const id = await ben.do.add({ type: 'groove', props: { name: 'My Swing' } })
    await wait()
    equal(fileOf(id), undefined)
    if (contested) ann.session.client.submit([{ op: 'set', id, props: { file: fileOf(other)! } }])
    await plug(true)
    deepEqual(verdicts(group), [contested ? 'theirs' : 'reshared'])
    equal(fileHash(fileOf(id)) === fileHash(fileOf(other)), contested)
    match(lostNotices(ben).join(), contested ? /My Swing.*ann changed it while/ : /^$/)
    assertSameSets(ann, ben)
  })
}

test("an offline clip whose file is found again doesn't undo a collaborator's newer one", async (t) => {
  const { ann, ben, put, plug, restartLive } = await onDrive(t, [sample])
  await plug(false)
  await restartLive()
  await put(ann, 'anns')
  await plug(true)
  deepEqual([heard(ann, sample), heard(ben, sample)], ['anns', 'anns'])
})

test("a sample that is deleted before the drive is back gives way to a collaborator's", async (t) => {
  const { ann, ben, put, plug } = await onDrive(t, [sample])
  const path = ben.computer.writeFile('.kestrin/cache/bens.wav', 'bens')
  ben.drive!.setPlugged(false)
  await ben.do.sample({ id: named(ben, 'Kick'), path })
  await put(ann, 'anns')
  rmSync(join(ben.computer.homeDir, 'Drive away/bens.wav'))
  await plug(true)
  equal(heard(ben, sample), 'anns')
  assertSameSets(ann, ben)
})

test('a blob is emptied although nobody has noticed yet that the drive is gone', async (t) => {
  const { ann, ben, wait } = await onDrive(t, [CONTENTS.blob])
  await ann.do.drawData({ id: named(ann, 'Steps'), data: '' })
  ben.session.client.on('change', () => ben.drive!.setPlugged(false))
  await wait()
  equal(heard(ben, CONTENTS.blob), '')
})

test('what somebody draws just after they have emptied a blob without the drive stays', async (t) => {
  const { blob } = CONTENTS
  const { ben, clock, put, plug, wait } = await onDrive(t, [blob])
  await plug(false)
  await put(ben, 'bens')
  await ben.do.drawData({ id: named(ben, 'Steps'), data: '' })
  await clock.runAsync('3 s')
  await put(ben, 'newer')
  match(heard(ben, blob), /newer/)
  await plug(true)
  await wait()
  match(heard(ben, blob), /newer/)
})

test("a new plug-in's first sound is no conflict when the app was killed before it could share it", async (t) => {
  const { ann, ben, clock, plug, wait } = await onDrive(t, [])
  const smoke = { ...CONTENTS.sound, name: 'Smoke' }
  await plug(false)
  const id = await ben.do.load({ track: named(ben, 'Lead'), device: 'Smoke', plugin: true })
  await smoke.put(ben, id, 'bens')
  await wait()
  await clock.finish(ben.kill())
  await plug(true)
  await clock.finish(ben.join()).then(wait)
  deepEqual(statuses(ben), [])
  match(heard(ann, smoke), /bens/)
})

test('a rack that is added without the drive gets its contents when it is back', async (t) => {
  const { ann, ben, plug, wait } = await onDrive(t, [])
  await plug(false)
  const chains = [{ name: 'A', devices: [{ className: 'Reverb', name: 'Reverb' }] }]
  await ben.do.load({ track: await ben.do.addTracks({}), device: 'Audio Effect Rack', chains })
  await wait()
  await plug(true)
  deepEqual(statuses(ben), [])
  assertSameSets(ann, ben)
})

test('what a deleted rack holds joins its undecided version once the drive is back, and is no news later', async (t) => {
  const { ann, ben, plug, wait, restartLive, clock } = await onDrive(t, [])
  const records = () =>
    structuredClone(ann.session.client.confirmedDoc.children(SONG_ID, 'conflict'))
  await plug(false)
  const track = await ben.do.addTracks({ name: 'Mine' })
  const chains = [{ name: 'A', devices: [{ className: 'Reverb', name: 'Reverb' }] }]
  await ben.do.load({ track, device: 'Audio Effect Rack', chains })
  await wait()
  await ann.do.erase({ id: named(ann, 'Mine') })
  await plug(true)
  const before = records()
  await clock.finish(ben.leave())
  await restartLive({ saves: true })
  await clock.finish(ben.join()).then(wait)
  deepEqual([statuses(ben), records()], [['open'], before])
  conflictsOf(ben).keep('mine', 1)
  await wait()
  assertSameSets(ann, ben)
})

test("what new devices hold while their files wait for the drive is nobody's, also in the Set as it was saved then", async (t) => {
  const { ann, ben, plug, wait, restartLive, clock } = await onDrive(t, [])
  await plug(false)
  const track = await ann.do.addTracks({})
  const id = await ann.do.load({ track, device: 'Glass', plugin: true })
  await ann.do.pickSound({ id, sound: 'anns' })
  await ann.do.drawData({ id: await ann.do.loadMax({ track, name: 'Bars' }), data: '["anns"]' })
  await ann.do.recordLoop({
    id: await ann.do.load({ track, device: 'Looper' }),
    audio: 'the loop of Ann.',
  })
  await wait()
  await clock.finish(ben.leave())
  await restartLive({ saves: true })
  ben.drive!.setPlugged(true)
  for (const _ of ['merges that Set', 'opens it again']) {
    await clock.finish(ben.join())
    await wait()
    deepEqual(statuses(ben), [])
    assertSameSets(ann, ben)
    await clock.finish(ben.leave())
    await restartLive()
  }
})

test("what is put over a conflict's version is no part of it when the app was killed before it could share it", async (t) => {
  const { sound, blob } = CONTENTS
  const { ann, ben, clock, put, plug, wait } = await onDrive(t, [sound, blob])
  await clock.finish(ben.leave())
  await put(ann, 'anns')
  await put(ben, 'bens')
  await ben.do.drawData({ id: named(ben, 'Steps'), data: '' })
  await clock.finish(ben.join()).then(wait)
  deepEqual(statuses(ben), ['open', 'open'])
  await plug(false)
  await put(ben, 'newer')
  await clock.finish(ben.kill())
  await plug(true)
  await clock.finish(ben.join()).then(wait)
  conflictsOf(ben).keep('mine', 'all')
  await wait()
  assertSameSets(ann, ben)
  for (const content of [sound, blob]) match(heard(ann, content), /newer/)
})

test("a conflict's version is sent once the drive is back, though a newer sound has decided for it", async (t) => {
  const { sound } = CONTENTS
  const { ann, ben, put, plug, wait, clock } = await onDrive(t, [sound])
  await clock.finish(ben.leave())
  await put(ann, 'anns')
  await put(ben, 'bens')
  const versionOf = () => {
    const [record] = ann.session.client.doc.all().filter(({ type }) => type === 'conflict')
    return /[\da-f]{64}/.exec(JSON.stringify(record?.props.mine))?.[0]
  }
  ben.computer.network.bytesPerSecond = 100
  const joined = ben.join()
  await clock.until(() => versionOf() !== undefined)
  ben.drive!.setPlugged(false)
  ben.computer.network.bytesPerSecond = Infinity
  await clock.finish(joined)
  await wait()
  await put(ben, 'newer')
  const version = versionOf()!
  deepEqual(await clock.finish(ann.session.files!.missing([version])), [version])
  await plug(true)
  await wait()
  match(heard(ann, sound), /newer/)
  deepEqual(await clock.finish(ann.session.files!.missing([version])), [])
})

test('a sound whose upload the missing drive cut short is sent, though its rack was rearranged since', async (t) => {
  const { ann, ben, plug, wait, clock } = await onDrive(t, [CONTENTS['sound in a rack']])
  const id = named(ben, 'Audio Effect Rack')
  const sounds = (): string[] =>
    ann.session.client.doc
      .all()
      .flatMap(({ props }) => Object.entries(props))
      .flatMap(([key, value]) => (key.startsWith('np:') ? (fileHash(value) ?? []) : []))
  const [saved] = sounds()
  const missing = (): Promise<string[]> => clock.finish(ann.session.files!.missing(sounds()))
  ben.computer.network.bytesPerSecond = 100
  await ben.do.pickSound({ id, inner: '0.0', sound: 'bells' })
  await clock.until(() => sounds()[0] !== saved)
  ben.drive!.setPlugged(false)
  ben.computer.network.bytesPerSecond = Infinity
  await rearrange(ben)
  await wait()
  deepEqual(await missing(), sounds())
  await plug(true)
  await wait()
  deepEqual(await missing(), [])
  assertSameSets(ann, ben)
})

test("a rack's version that waited for the drive brings no sounds of the other one", async (t) => {
  const { ann, ben, plug, wait } = await onDrive(t, [CONTENTS['sound in a rack']])
  await rearrange(ann).then(wait)
  const id = named(ben, 'Audio Effect Rack')
  await plug(false)
  await ben.do.mapMacro({ id, inner: '0.0', knob: 4, macro: 1, min: 1, max: 9 })
  await wait()
  await ann.do.addChain({ id, chain: { name: 'B', devices: [] } })
  await wait()
  await plug(true)
  await wait()
  deepEqual(statuses(ben), ['open'])
  conflictsOf(ben).keep('mine', 'all')
  await wait()
  assertSameSets(ann, ben)
  const { props } = ann.session.client.doc.get(ann.session.sync.ids.toDoc(id))!
  const sounds = Object.keys(props).filter((key) => /^np:.*:s$/.test(key) && props[key])
  deepEqual(
    sounds.map((key) => key.split(':')[1]),
    [ben.live.set.get(id).props._nsig],
  )
})

test("a sound that waits for a decision about its rack leaves Live alone, though other files don't come", async (t) => {
  const inner = CONTENTS['sound in a rack']
  const { ann, ben, put, plug, wait, clock, settle } = await onDrive(t, [inner])
  const addChain = (who: Musician, rack: string) =>
    who.do.addChain({ id: named(who, rack), chain: { name: who.name, devices: [] } })
  await clock.finish(ben.leave())
  for (const who of [ann, ben]) await addChain(who, inner.name)
  await wait()
  await clock.finish(ben.join()).then(wait)
  deepEqual(statuses(ben), ['open'])
  await plug(false)
  await put(ben, 'bens')
  await put(ann, 'anns')
  t.mock.method(ben.session.files!, 'fetch', () => Promise.reject(new Error('no')))
  await addChain(ann, 'Drum Rack')
  await plug(true)
  await settle(70)
})

test("a collaborator's earlier sound that waited for the drive doesn't replace the person's", async (t) => {
  const { sound } = CONTENTS
  const { ann, ben, put, plug, restartLive } = await onDrive(t, [sound])
  await put(ann, 'anns')
  // Nobody has noticed yet that the drive is gone, so the new Live's first load fails.
  ben.drive!.setPlugged(false)
  await restartLive()
  await put(ben, 'bens')
  await plug(true)
  assertSameSets(ann, ben)
  match(heard(ann, sound), /bens/)
})

test('a sound picked after Live was restarted without the last one is a change of its own', async (t) => {
  const { sound } = CONTENTS
  const { ann, ben, clock, put, plug } = await onDrive(t, [sound])
  await plug(false)
  await put(ben, 'bens')
  await put(ann, 'anns')
  await clock.finish(ben.restartLive({ plugins: PLUGINS }))
  // The session is still being written into the new Live when the drive returns.
  await clock.runAsync('3 s')
  const id = named(ben, sound.name)
  await ben.do.openWindow({ id })
  await sound.put(ben, id, 'newer')
  await plug(true)
  assertSameSets(ann, ben)
  match(heard(ann, sound), /newer/)
})
