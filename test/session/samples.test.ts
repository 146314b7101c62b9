import { deepEqual, equal, match, ok } from 'node:assert/strict'
import { createHash } from 'node:crypto'
import { existsSync, readFileSync, renameSync, rmSync } from 'node:fs'
import { dirname, join, normalize } from 'node:path'
import { test } from 'node:test'
import { isFileRef } from '@vantoro/core'
import type { FileRef } from '@vantoro/core'
import { assertSameSets, band, describeSet, differencesBetween, onMac } from '../world/index.ts'
import type { Band, Musician } from '../world/index.ts'

const CLIP = { view: 'arrangement', start: 0, length: 4 }

test("an audio clip plays from the other side's project folder, and follows a new file", async (t) => {
  const { ann, ben, settle } = await band(t, { people: { ann: {}, ben: {} } })
  const project = dirname(ben.computer.writeFile('Song Project/Ableton Project Info', ''))
  await ben.do.save({ path: join(project, 'Song.als') })
  const track = ann.live.set.tree.order('tracks')[2]!
  const id = await ann.do.addClips({
    track,
    props: CLIP,
    path: ann.computer.writeFile('kick.wav', 'kick'),
  })
  await settle()
  const played = ben.live.set.get(ben.session.sync.ids.toLive(id)).props._path as string
  ok(played.startsWith(project), played)
  assertSameSets(ann, ben)

  await ann.do.sample({ id, path: ann.computer.writeFile('snare.wav', 'snare') })
  await settle()
  assertSameSets(ann, ben)
  deepEqual(
    [...ann.problems, ...ben.problems].filter(({ code }) => code === 'file'),
    [],
  )
})

test('a stem that is bounced again over its own file is heard within a minute', async (t) => {
  const { ann, ben, clock, settle } = await band(t, { people: { ann: {}, ben: {} } })
  const track = ann.live.set.tree.order('tracks')[2]!
  const bounce = (text: string): string => ann.computer.writeFile('Bass stem.wav', text)
  const id = await ann.do.addClips({ track, props: CLIP, path: bounce('first take') })
  await settle()
  const heard = (): string[] =>
    [ann, ben].map(({ live, session }) => {
      const { props } = live.set.get(session.sync.ids.toLive(id))
      return readFileSync(props._path as string, 'utf8')
    })
  for (const text of ['louder', 'softer']) {
    bounce(text)
    await clock.runAsync('75 s')
    deepEqual(heard(), [text, text])
  }
})

test('a clip that others delete or replace is gone for its maker, unasked, though its new file is still on its way', async (t) => {
  for (const isReplaced of [false, true]) {
    const { ann, ben, clock, settle } = await band(t, { people: { ann: {}, ben: {} } })
    const track = (who: Musician) => who.live.set.tree.order('tracks')[2]!
    const path = ann.computer.writeFile('vox.wav', 'vox')
    const id = await ann.do.addClips({ track: track(ann), props: CLIP, path })
    await settle()
    ann.computer.network.bytesPerSecond = 100_000
    const reversed = ann.computer.writeFile('vox R.wav', Buffer.alloc(1_000_000, 1))
    await ann.do.sample({ id, path: reversed })
    await clock.runAsync('3 s')
    if (isReplaced) await ben.do.consolidate({ track: track(ben), at: 0, length: 4 })
    else await ben.do.erase({ id: ben.session.sync.ids.toLive(id) })
    await settle()
    assertSameSets(ann, ben)
    equal(ann.live.set.tree.children(track(ann), 'clip').length, isReplaced ? 1 : 0)
  }
})

const WITH_A_SAMPLE = {
  'an audio clip': ({ do: hand }, [, , track], path) =>
    hand.addClips({ track: track!, props: CLIP, path }),
  'a rack': ({ do: hand }, [track], path) => {
    const devices = [{ className: 'OriginalSimpler', name: 'Simpler', path }]
    return hand.load({ track: track!, device: 'Drum Rack', chains: [{ name: 'A', devices }] })
  },
} satisfies Record<
  string,
  (who: Musician, tracks: readonly string[], path: string) => Promise<string>
>

for (const [what, add] of Object.entries(WITH_A_SAMPLE)) {
  test(`the sample of ${what} is uploaded by the next run of the app, though Live was restarted without it`, async (t) => {
    const { ann, ben, clock, settle } = await band(t, { people: { ann: {}, ben: {} } })
    await ann.do.save({ path: join(ann.computer.homeDir, 'Song.als') })
    await settle()
    const path = ann.computer.writeFile('take.wav', Buffer.alloc(2_000_000, 1))
    const { network } = ann.computer
    network.bytesPerSecond = 50_000
    const id = await add(ann, ann.live.set.tree.order('tracks'), path)
    await clock.until(() => ben.session.client.doc.has(id))
    await clock.runAsync('10 s')
    await clock.finish(ann.kill())
    network.bytesPerSecond = Infinity
    await clock.finish(ann.restartLive())
    await clock.finish(ann.join())
    await settle(70)
    assertSameSets(ann, ben)
    const wanted = Object.values(ben.session.client.doc.get(id)!.props).flat().filter(isFileRef)
    const sha256s = wanted.map(({ sha256 }) => sha256)
    deepEqual(await clock.finish(ben.session.files!.missing(sha256s)), [])
  })
}

test("a file that isn't on the relay yet is told once, and then arrives by itself", async (t) => {
  const { ann, ben, clock, settle } = await band(t, { people: { ann: {}, ben: {} } })
  const track = ann.live.set.tree.order('tracks')[2]!
  const path = ann.computer.writeFile('take.wav', Buffer.alloc(2_000_000, 1))
  const { network } = ann.computer
  network.bytesPerSecond = 50_000
  const id = await ann.do.addClips({ track, props: CLIP, path })
  await clock.until(() => ben.session.client.doc.get(id)?.props.file !== undefined)
  network.cut()
  await clock.runAsync('15 min')
  const told = () => ben.problems.filter(({ code }) => code === 'file')
  match(told()[0]!.message, /^take.wav couldn't be downloaded: it isn't on the session server yet/)

  network.bytesPerSecond = Infinity
  network.restore()
  await settle(320)
  assertSameSets(ann, ben)
  equal(told().length, 1)
})

test('a computer whose Live has no room for a clip keeps its sample, also after a long upload', async (t) => {
  const people = { ann: {}, ben: { live: { maxTracks: 4 } } }
  const { ann, ben, clock, settle } = await band(t, { people })
  const track = await ann.do.addTracks({ kind: 'audio' })
  await settle()
  ann.computer.network.bytesPerSecond = 50_000
  const path = ann.computer.writeFile('take.wav', Buffer.alloc(5_000_000, 1))
  const id = await ann.do.addClips({ track, props: CLIP, path })
  await clock.runAsync('10 min')
  equal(ben.live.set.tree.has(track), false)
  const file = ben.session.client.doc.get(id)!.props.file as FileRef
  ok(ben.session.files!.localPath(file))
})

test('a sample on a server that is away for a moment is shared once that is back', async (t) => {
  const { ann, ben, clock, settle } = await band(t, { people: { ann: {}, ben: {} } })
  const path = ann.computer.writeFile('server/kick.wav', 'kick')
  const away = `${dirname(path)} away`
  renameSync(dirname(path), away)
  const track = ann.live.set.tree.order('tracks')[2]!
  const shared = ann.computer.writeFile('snare.wav', 'snare')
  const id = await ann.do.addClips({ track, props: { ...CLIP, start: 8 }, path: shared })
  await ann.do.addClips({ track, props: CLIP, path })
  await settle()
  // What a collaborator chooses meanwhile stays.
  await ann.do.sample({ id, path })
  await clock.runAsync('10 s')
  const hat = ben.computer.writeFile('hat.wav', 'hat')
  await ben.do.sample({ id: ben.session.sync.ids.toLive(id), path: hat })
  await clock.runAsync('3 min')
  renameSync(away, dirname(path))
  await settle(70)
  assertSameSets(ann, ben)
  const named = ben.session.client.doc.all().map(({ props }) => props.file)
  deepEqual(
    [...named]
      .filter(isFileRef)
      .map(({ name }) => name)
      .sort(),
    ['hat.wav', 'kick.wav'],
  )
})

test('a sample that is gone is shared by what it held, or its person reads which one it is', async (t) => {
  const { ann, ben, clock, settle } = await band(t, { people: { ann: {}, ben: {} } })
  const track = ann.live.set.tree.order('tracks')[2]!
  const [hat, clap] = [
    ann.computer.writeFile('drive/hat.wav', 'hat'),
    ann.computer.writeFile('drive/clap.wav', 'clap'),
  ]
  const id = await ann.do.addClips({ track, props: CLIP, path: hat })
  await settle()
  const away = `${dirname(hat)} away`
  renameSync(dirname(hat), away)
  await ann.do.duplicate({ id })
  for (const start of [16, 24])
    await ann.do.addClips({ track, props: { ...CLIP, start }, path: clap })
  await clock.runAsync('3 min')
  const clips = () =>
    ben.live.set.tree.children(ben.live.set.tree.order('tracks')[2]!, 'clip').length
  equal(clips(), 2)
  const told = [...ann.problems, ...ben.problems].map(({ message }) => message.slice(0, 50))
  deepEqual(told, [
    "clap.wav couldn't be shared yet: it isn't there on",
    "“3-” isn't whole in your Live yet: an audio file c",
  ])

  renameSync(away, dirname(hat))
  await settle(70)
  equal(clips(), 4)
  assertSameSets(ann, ben)
})

const WATCHED = { session: { watchdog: {} } }

async function saveIntoProject({ computer, do: hand }: Musician): Promise<void> {
  const project = dirname(computer.writeFile('Song Project/Ableton Project Info', ''))
  await hand.save({ path: join(project, 'Song.als') })
}

for (const who of ['host', 'guest'] as const) {
  test(`what the ${who} lost overnight plays again, from the session's files, and nobody else hears less`, async (t) => {
    const { ann, ben, clock, settle } = await band(t, { people: { ann: WATCHED, ben: WATCHED } })
    const loser = { host: ann, guest: ben }[who]
    for (const one of [ann, ben]) await saveIntoProject(one)
    const [midi, second, audio] = ann.live.set.tree.order('tracks')
    const sample = (name: string) => ann.computer.writeFile(`Samples/${name}.wav`, name)
    for (const start of [0, 8, 16])
      await ann.do.addClips({ track: audio!, props: { ...CLIP, start }, path: sample('vox') })
    const simpler = await ann.do.load({ track: second!, device: 'Simpler' })
    await ann.do.dropSample({ id: simpler, path: sample('pad') })
    const chains = [
      { name: 'Kick', devices: [{ className: 'OriginalSimpler', name: '', path: sample('kick') }] },
      { name: 'Keys', devices: [{ className: 'MultiSampler', name: '', path: sample('keys') }] },
    ]
    await ann.do.load({ track: midi!, device: 'Drum Rack', chains })
    await settle()
    await clock.runAsync('1 min')

    await loser.do.save({})
    await clock.finish(loser.leave())
    const [host, guest] = ['Samples', 'Song Project/Samples']
    const lost = join(loser.computer.homeDir, { host, guest }[who]!)
    renameSync(lost, `${lost} away`)
    await clock.finish(loser.restartLive())
    await clock.finish(loser.join())
    await clock.runAsync('3 min')
    await settle()
    assertSameSets(ann, ben)
    deepEqual([...ann.problems, ...ben.problems], [])
  })
}

test('a sample stays that a Simpler got while its track was deleted and brought back elsewhere', async (t) => {
  const { ann, ben, clock, settle } = await band(t)
  const track = await ann.do.addTracks({ kind: 'midi' })
  const id = await ann.do.load({ track, device: 'Simpler' })
  await settle()
  ann.computer.network.freeze()
  // What follows waits for its answer, and is sent as one batch.
  await ann.do.rename({ id: track, name: 'Keys' })
  await clock.runAsync('100 ms')
  await ann.do.erase({ id: track })
  await ann.do.undo()
  await ben.do.sample({ id, path: ben.computer.writeFile('Samples/kick.wav', 'a kick') })
  await clock.runAsync('3 s')
  ann.computer.network.restore()
  await settle()
  assertSameSets(ann, ben)
})

test('a sample that is on its way to a Simpler stays when somebody deletes that and undoes it', async (t) => {
  const { ann, ben, clock, settle } = await band(t)
  const id = await ann.do.load({ track: ann.live.set.tree.order('tracks')[0]!, device: 'Simpler' })
  await ann.do.dropSample({ id, path: ann.computer.writeFile('Samples/kick.wav', 'a kick') })
  await settle()
  ann.computer.network.bytesPerSecond = 100_000
  const path = ann.computer.writeFile('Samples/snare.wav', Buffer.alloc(500_000, 'snare'))
  await ann.do.dropSample({ id, path })
  await clock.runAsync('2 s')
  await ben.do.erase({ id: ben.session.sync.ids.toLive(id) })
  await clock.runAsync('1 s')
  await clock.finish(ben.session.undo.undoStep())
  await settle()
  assertSameSets(ann, ben)
  const { _path } = ann.live.set.get(ann.session.sync.ids.toLive(id)).props
  equal(_path, path)
})

test("a Simpler whose file is deleted while Live is open plays again, from the session's file", async (t) => {
  const { ann, ben, settle } = await band(t, { people: { ann: WATCHED, ben: WATCHED } })
  for (const one of [ann, ben]) await saveIntoProject(one)
  const track = ann.live.set.tree.order('tracks')[0]!
  const id = await ann.do.load({ track, device: 'Simpler' })
  await ann.do.dropSample({ id, path: ann.computer.writeFile('pad.wav', 'pad') })
  await settle(70)
  const played = () => ben.live.set.get(ben.session.sync.ids.toLive(id)).props._path as string
  rmSync(played())
  await settle(900)
  ok(existsSync(played()))
  assertSameSets(ann, ben)
})

test("a guest's samples lie in the project that their Set is first saved into, however late that is", async (t) => {
  const { ann, add, clock, settle } = await band(t, { people: { ann: {} } })
  await ann.do.save({ path: join(ann.computer.homeDir, 'Song.als') })
  const [midi, , audio] = ann.live.set.tree.order('tracks')
  const kick = ann.computer.writeFile('kick.wav', 'kick')
  const id = await ann.do.addClips({ track: audio!, props: CLIP, path: kick })
  const devices = [{ className: 'OriginalSimpler', name: 'Simpler', path: kick }]
  const rack = await ann.do.load({
    track: midi!,
    device: 'Drum Rack',
    chains: [{ name: 'A', devices }],
  })
  await settle()

  const ben = await add('ben', { session: { setName: {} } })
  await clock.finish(ben.join())
  await ben.do.hang({ ms: 5000 })
  await settle()
  const inBens = (docId: string) => ben.live.set.get(ben.session.sync.ids.toLive(docId))
  const { path } = ben.live.set.record
  const sample = inBens(rack).inside!.chains![0]!.devices[0]!.path
  for (const played of [inBens(id).props._path, sample])
    equal(normalize(played as string), join(dirname(path!), 'Samples/Imported/Vantoro/kick.wav'))
})

test("a guest whose Live can't save their Set yet still gets the samples soon", async (t) => {
  const { ann, add, clock } = await band(t, { people: { ann: {} } })
  const path = ann.computer.writeFile('kick.wav', 'kick')
  const track = ann.live.set.tree.order('tracks')[2]!
  const id = await ann.do.addClips({ track, props: CLIP, path })
  const live = { services: { devices: 'starting' } } as const
  const ben = await add('ben', { live, session: { setName: {} } })
  await clock.finish(ben.join())
  await clock.runAsync('20 s')
  equal(ben.live.set.get(ben.session.sync.ids.toLive(id)).type, 'clip')
})

/** Live holds its audio files open, and nobody else can read them until `release`. */
function heldByLive() {
  let held = true
  const hash = async (path: string): Promise<string> => {
    if (held && path.endsWith('.wav')) throw Object.assign(new Error('held'), { code: 'EBUSY' })
    return createHash('sha256').update(readFileSync(path)).digest('hex')
  }
  return { session: { transfers: { hash } }, release: () => void (held = false) }
}

const CRASHES = {
  'Live crashed': ({ ann, clock }) => clock.finish(ann.restartLive()),
  'the app crashed': async ({ ann, clock }) => {
    await clock.finish(ann.kill())
    await clock.finish(ann.join())
  },
  'the whole computer went down': async ({ ann, clock }) => {
    await clock.finish(ann.kill())
    await clock.finish(ann.restartLive())
    await clock.finish(ann.join())
  },
} satisfies Record<string, (at: { ann: Musician; clock: Band['clock'] }) => Promise<void>>

for (const [what, crash] of Object.entries(CRASHES)) {
  test(`a take that Live still held open when ${what} reaches everyone, and is in its Set again`, async (t) => {
    const { session, release } = heldByLive()
    const { ann, ben, clock, settle } = await band(t, { people: { ann: { session }, ben: {} } })
    await ann.do.save({ path: join(ann.computer.homeDir, 'Song.als') })
    const track = ann.live.set.tree.order('tracks')[2]!
    await ann.do.finishTake({ clip: await ann.do.record({ track }), seconds: 4 })
    await settle()
    await crash({ ann, clock })
    await clock.runAsync('10 s')
    release()
    await settle(40)
    assertSameSets(ann, ben)
    equal(ben.live.set.tree.children(ben.live.set.tree.order('tracks')[2]!, 'clip').length, 1)
  })

  if (what === 'the app crashed') continue
  test(`a recording that Live never finished as ${what} leaves its slot free`, async (t) => {
    const { ann, ben, clock, settle } = await band(t, { people: { ann: {}, ben: {} } })
    await ann.do.save({ path: join(ann.computer.homeDir, 'Song.als') })
    const { tree } = ann.live.set
    const clip = await ann.do.record({
      track: tree.order('tracks')[2]!,
      scene: tree.order('scenes')[0]!,
    })
    await settle()
    ok(ben.session.client.doc.has(clip))
    await crash({ ann, clock })
    await settle()
    ok(!ben.session.client.doc.has(clip))
  })
}

for (const whose of ['ann', 'ben'] as const) {
  test(`Ann's take keeps its sound though ${whose === 'ann' ? 'her own' : "Ben's"} Live crashes and has the clip again that it covers`, async (t) => {
    const group = await band(t, { people: { ann: {}, ben: {} } })
    const { ann, ben, clock, settle } = group
    const track = ann.live.set.tree.order('tracks')[2]!
    const path = ann.computer.writeFile('kick.wav', 'kick')
    await ann.do.addClips({ track, props: { ...CLIP, length: 8 }, path })
    await settle()
    const who = group[whose]
    await who.do.save({ path: join(who.computer.homeDir, 'Song.als') })
    const clip = await ann.do.record({ track })
    const recorded = ann.live.set.get(clip).props._path as string
    await clock.runAsync('2 s')
    if (whose === 'ben') await clock.finish(ben.restartLive())
    await ann.do.finishTake({ clip, seconds: 4 })
    if (whose === 'ann') await clock.finish(ann.restartLive())
    await settle()
    const [take, another] = ben.live.set.tree.children(
      ben.live.set.tree.order('tracks')[2]!,
      'clip',
    )
    ok(readFileSync(take!.props._path as string).equals(readFileSync(recorded)))
    equal(another, undefined)
    assertSameSets(ann, ben)
  })
}

test('clips are whole again for everyone when Live or the computer crashes while its person records over them', async (t) => {
  for (const crash of ['Live', 'computer']) {
    const { ann, ben, clock, settle } = await band(t, { people: { ann: {}, ben: {} } })
    const tracks = ann.live.set.tree.order('tracks').slice(2, 4)
    const path = ann.computer.writeFile('kick.wav', 'kick')
    // The first take covers all of a clip, and the other cuts one in two.
    for (const [i, place] of [{ start: 2, length: 0.25 }, { length: 8 }].entries())
      await ann.do.addClips({ track: tracks[i]!, props: { ...CLIP, ...place }, path })
    await ann.do.save({ path: join(ann.computer.homeDir, 'Song.als') })
    await settle()
    const before = describeSet(ben.live)
    ann.live.set.ui.jump(2)
    for (const track of tracks) await ann.do.record({ track })
    await settle()
    if (crash === 'computer') await clock.finish(ann.kill())
    await clock.finish(ann.restartLive())
    if (crash === 'computer') await clock.finish(ann.join())
    await settle()
    deepEqual(differencesBetween(describeSet(ben.live), before), [])
    assertSameSets(ann, ben)
  }
})

test('the song goes on behind a take that was begun before its person was back in the session', async (t) => {
  const { ann, ben, clock, settle } = await band(t, { people: { ann: {}, ben: {} } })
  const trackOf = ({ live }: Musician): string => live.set.tree.order('tracks')[2]!
  const path = ann.computer.writeFile('verse.wav', 'verse')
  await ann.do.addClips({ track: trackOf(ann), props: { ...CLIP, length: 40 }, path })
  await settle()
  await ben.do.save({ path: join(ben.computer.homeDir, 'Song.als') })
  await clock.finish(ben.leave())
  ben.live.set.ui.jump(8)
  const clip = await ben.do.record({ track: trackOf(ben) })
  await clock.finish(ben.join())
  await clock.runAsync('3 s')
  await ben.do.finishTake({ clip, seconds: 6 })
  await settle()
  const clips = ann.live.set.tree.children(trackOf(ann), 'clip')
  const heard = clips.filter(({ props }) => !props.take).map(({ props }) => Number(props.start))
  deepEqual(
    heard.sort((a, b) => a - b),
    [0, 8, 20],
  )
  assertSameSets(ann, ben)
})

test('a take is undone though somebody has since changed what plays behind it, and the song is heard there again', async (t) => {
  const { ann, ben, clock, settle } = await band(t, { people: { ann: {}, ben: {} } })
  const clipsOf = ({ live }: Musician) => live.set.tree.children(live.set.tree.order('tracks')[2]!)
  const track = ann.live.set.tree.order('tracks')[2]!
  const path = ann.computer.writeFile('verse.wav', 'verse')
  await ann.do.addClips({ track, props: { ...CLIP, length: 40 }, path })
  await settle()
  ann.live.set.ui.jump(8)
  const clip = await ann.do.record({ track })
  await clock.runAsync('6 s')
  await ann.do.finishTake({ clip, seconds: 6 })
  await settle()
  const behind = clipsOf(ben).find(({ props }) => props.start === 20)!
  await ben.do.set({ id: behind.id, props: { color: 0x5cffe8 } })
  await settle()
  await clock.finish(ann.session.undo.undoStep())
  await settle()
  const heard = clipsOf(ben).map(({ props }) => [props.start, props.length, props.startMarker])
  deepEqual(
    heard.sort(([a], [b]) => Number(a) - Number(b)),
    [
      [0, 20, 0],
      [20, 20, 20],
    ],
  )
  assertSameSets(ann, ben)
})

test('an audio clip that was undone before its file could be read comes back with a redo', async (t) => {
  const { session, release } = heldByLive()
  const { ann, ben, clock, settle } = await band(t, { people: { ann: { session }, ben: {} } })
  const track = ann.live.set.tree.order('tracks')[2]!
  const path = ann.computer.writeFile('kick.wav', 'kick')
  await ann.do.addClips({ track, props: CLIP, path })
  await clock.runAsync('2 s')
  const { undo } = ann.session
  ok((await clock.finish(undo.undoStep())).done)
  // Live's own Redo would take this back first.
  await ben.do.addTracks({ name: 'Bass' })
  await settle()
  equal((await clock.finish(undo.redoStep())).live, undefined)
  release()
  await settle(40)
  assertSameSets(ann, ben)
  equal(ben.live.set.tree.children(ben.live.set.tree.order('tracks')[2]!, 'clip').length, 1)
})

test('a preset with several samples in a Simpler is told of only where the others do not get it', async (t) => {
  const { ann, ben, settle } = await band(t, { people: { ann: {}, ben: onMac({ live: {} }) } })
  const track = await ann.do.addTracks({ kind: 'midi' })
  for (const [who, word, isShared] of [
    [ann, '12345678', true],
    [ann, undefined, false],
    [ben, '12345678', false],
  ] as const) {
    const id = await who.do.load({ track, device: 'Simpler' })
    await settle()
    const before = who.problems.length
    const { set } = who.live
    set.edit('person', 'Load Preset', () => {
      set.tree.set(set.get(id), '_multisample', true)
      if (word !== undefined) set.tree.set(set.get(id), '_digest', word)
    })
    await settle()
    const { preset } = ann.session.client.doc.get(who.session.sync.ids.toDoc(id))!.props
    const told = who.problems.slice(before).map(({ message }) => message)
    deepEqual(
      [isFileRef(preset), told.some((one) => one.includes('plays several samples'))],
      [isShared, !isShared],
    )
  }
})
