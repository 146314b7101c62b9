import assert from 'node:assert/strict'
import { spawn } from 'node:child_process'
import { copyFileSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test, type TestContext } from 'node:test'
import { gunzipSync, gzipSync } from 'node:zlib'
import { seededRandom } from '@vantoro/core/testing'
import { printSet } from './file/write-set.ts'
import type { Live, LiveOptions } from './index.ts'
import { liveInFolder } from './testing/live-in-folder.ts'
import { TestApp, type Message } from './testing/app.ts'
import { randomEdit } from './testing/random-edits.ts'
import { assertInvariants } from './testing/invariants.ts'

/** What the open Set says in a file: the same for the same music, whatever ids it has. */
const textOf = (live: Live): string => printSet(live.set, '/Set.als', live.fileOptions)

/** Reports where two files differ, not their whole contents. */
function sameText(here: string, there: string): void {
  const [a, b] = [here.split('\n'), there.split('\n')]
  // Where `here` has more lines than `there`, `b[i]` is undefined, so the first extra line counts
  // as the first difference.
  const at = a.findIndex((line, i) => line !== b[i])
  if (at >= 0 || a.length !== b.length)
    assert.deepEqual(a.slice(at - 12, at + 3), b.slice(at - 12, at + 3))
}

/**
 * Nothing is saved at the path yet. Its file name matters: the tests expect the Set to be called
 * “Take 1” after it. Options come after `demo: true`, so a test can ask for a Set without the
 * demo's contents.
 */
async function begin(
  t: TestContext,
  options: LiveOptions = {},
): Promise<{ live: Live; path: string }> {
  const { live, folder } = await liveInFolder(t, { demo: true, ...options })
  return { live, path: join(folder, 'Take 1.als') }
}

// A seed fixes the row of random edits, so a failing one can be run again by its number.
for (const seed of [1, 2, 3, 233]) {
  test(`a Set comes back whole from its file, and from Live’s own undo (seed ${seed})`, async (t) => {
    const random = seededRandom(seed)
    const { live, path } = await begin(t)
    const before = textOf(live)
    for (let i = 0; i < 150; i++) {
      await randomEdit(live, random)
      assertInvariants(live.set)
    }
    // Time passes after the edits, and again after the undos and redos below, before the text is
    // taken, so that work which Live does later is in it.
    await live.pass(20)
    const worked = textOf(live)

    live.save(path)
    const saved = live.set
    live.open(path)
    sameText(textOf(live), worked)

    // Opening the file put another Set in place. The edited one has to come back, as its history
    // holds the steps to undo.
    live.set = saved
    // Undoing to the bottom must give the text from before the first edit, and redoing to the top
    // the text after the last one.
    while (live.set.history.top('undo')) live.set.takeBack('undo')
    await live.pass(20)
    sameText(textOf(live), before)
    while (live.set.history.top('redo')) live.set.takeBack('redo')
    await live.pass(20)
    sameText(textOf(live), worked)
  })
}

test('a file says which session and which tracks it holds, from the next save on', async (t) => {
  const { live, path } = await begin(t)
  const app = await TestApp.join(live)
  live.save(path)
  await app.request({ t: 'mark', room: 'my-room', server: 'https://relay.example' })
  await app.request({ t: 'point', id: 'pointOne' })
  // Marking the session and the point leaves the Set unchanged in Live's eyes, so nobody is asked
  // to save for it, and the file stays as it was until the next save.
  assert.equal(live.set.dirty, false)
  const text = (): string => gunzipSync(readFileSync(path)).toString()
  assert.ok(!text().includes('my-room'))
  live.save()
  // The value is JSON that holds a second JSON text as a string, hence the backslashes before the
  // inner quotes. With double quotes in it and no single ones, `quoted` puts it in single quotes.
  assert.match(text(), /ViewData Value='{"kestrin": "{\\"room\\": \\"my-room\\", /)
  const [track] = app.orders.tracks!
  assert.ok(text().includes(`'{"kestrin.id": "${track}"}'`))
  live.open(path)
  // The room and the point can only come from the file here, since opening builds the record anew.
  assert.deepEqual(live.set.record, { path, name: 'Take 1', room: 'my-room', point: 'pointOne' })
  app.close()
})

test('Live never sees that its file changed, until somebody starts its program with it', async (t) => {
  const { live, path } = await begin(t)
  const track = live.set.tree.order('tracks')[0]!
  live.save(path)
  const text = gunzipSync(readFileSync(path)).toString()
  // The pattern has one group, so `$10` means `$1` followed by a zero, and the value becomes 0.25
  // instead of 0.5.
  writeFileSync(
    path,
    gzipSync(text.replace(/(<FloatEvent Id="2" Time="16" Value=")0.5"/, '$10.25"')),
  )
  // Looks the lane up at each call, because opening the file replaces the tree. Index 2 is the
  // third point, the one edited in the file.
  const value = (): number => live.set.tree.lane(track, 'mixer:volume')!.points[2]![1]!
  assert.equal(value(), 0.5)

  // An unsaved change is needed for the question about saving to come up.
  await live.do.set({ id: 'song', props: { tempo: 90 } })
  const app = await TestApp.join(live)
  // Waiting starts before the program does, so the question can't slip by unheard.
  const asked = app.next((message) => message.t === 'modal')
  spawn(live.program, [path])
  assert.match((await asked).modal.line, /Save changes to the Live Set “Take 1”/)
  await live.do.answer({ answer: 'dont' })
  await app.closed
  // The point now has the value written into the file, and the tempo is the saved 120 again, as
  // the change to 90 was thrown away.
  assert.deepEqual([value(), live.set.song.props.tempo], [0.25, 120])
})

test('tracks of another Set take the place of own ones', async (t) => {
  const { live: theirs, path } = await begin(t)
  const { live } = await begin(t)
  const [first, second] = theirs.set.tree.order('tracks') as [string, string]
  await theirs.do.rename({ id: first, name: 'Theirs' })
  theirs.save(path)
  const app = await TestApp.join(live)
  const own = app.orders.tracks!
  // `src` counts the tracks in the file from 0. An `id` names the own track to replace, and
  // `before: null` puts the new one at the end. There is no track 99, so that entry fails without
  // stopping the other two, which take one undo step each.
  const answer = await app.request({
    t: 'device',
    op: 'resync',
    path,
    tracks: [
      { src: 0, id: own[0] },
      { src: 1, before: null },
      { src: 99, before: null },
    ],
  })
  assert.deepEqual(
    [answer.replaced, answer.failed.length, answer.undoSteps],
    [[{ src: 0 }, { src: 1 }], 1, 2],
  )
  await live.script.reporter.flushed()
  await app.listen()
  // Both tracks keep the ids they have in the file: the first stands where `own[0]` was, the
  // second comes last.
  assert.deepEqual(app.orders.tracks, [first, ...own.slice(1), second])
  assert.equal(app.props(first).name, 'Theirs')
  assert.equal(app.of(first, 'clip').length, 8)
  app.close()
})

test('a clip whose file is gone keeps its place, and the file’s', async (t) => {
  const { live, path } = await begin(t)
  const sample = join(path, '..', 'loop.wav')
  writeFileSync(sample, 'sound')
  const track = await live.do.addTracks({ kind: 'audio' })
  const props = { view: 'arrangement', start: 0, length: 4 }
  await live.do.addClips({ track, path: sample, props })
  live.save(path)
  rmSync(sample)
  // Asks the tree again at each call, since the clip is another object after each opening.
  const playing = (): unknown => live.set.tree.children(track, 'clip')[0]!.props._path
  live.open(path)
  assert.equal(playing(), '')
  // Saved while the sample is missing and the clip's path is empty. The file must still name the
  // sample, or the last opening couldn't find it again.
  live.save()
  writeFileSync(sample, 'sound')
  live.open(path)
  assert.equal(playing(), sample)
})

test('a device travels as a preset, with its knobs and what is inside it', async (t) => {
  const { live } = await begin(t)
  const app = await TestApp.join(live)
  const [rack] = app.orders['devices:master']!
  // The key holds the layout of the rack's contents between `n:` and the place, so it can't be
  // written out here and is looked up by its ending.
  const knob = Object.keys(app.props(rack!)).find((key) => /^n:.*:0\.0:StereoGain:4$/.test(key))!
  await app.apply({ c: 'set', id: rack, props: { 'p:1': 99, [knob]: 2 } })
  const { path, cls, size } = await app.request({ t: 'device', op: 'export', id: rack })
  assert.deepEqual([cls, size], ['AudioEffectGroupDevice', readFileSync(path).length])

  const [parent] = app.orders.tracks!
  // These props go on top of the preset: `p:2` becomes 5, while `p:1` keeps the 99 that was
  // exported.
  const props = { className: cls, name: 'Copy', 'p:2': 5 }
  const made = { c: 'create', type: 'device', id: 'copyOne', parent, index: 9, preset: path, props }
  assert.deepEqual(await app.apply(made), [{ ok: true }])
  await live.pass(5)
  await live.script.reporter.flushed()
  await app.listen()
  const copy = app.props('copyOne')
  assert.deepEqual([copy.name, copy['p:1'], copy['p:2'], copy[knob]], ['Copy', 99, 5, 2])
  // Equal layouts are why the rack's knob key also finds the knob of the copy.
  assert.equal(copy._nsig, app.props(rack!)._nsig)
  app.close()
})

test('a plug-in takes another sound and keeps the one it had', async (t) => {
  const { live, path } = await begin(t, { plugins: ['Glass'] })
  const app = await TestApp.join(live)
  const [parent, other] = app.orders.tracks!
  const props = { className: 'PluginDevice', kind: 'audio_effect', insertName: 'Glass' }
  const plugin = (id: string, at: string): Message => {
    return {
      c: 'create',
      type: 'device',
      id,
      parent: at,
      index: 9,
      plugin: { name: 'Glass' },
      props,
    }
  }
  await app.apply(plugin('glassOne', parent!), plugin('glassTwo', other!))
  // The sound's digest comes some time after the device itself.
  await app.knows('glassTwo', '_pstate')
  const first = await app.request({ t: 'device', op: 'pstate', id: 'glassOne' })
  assert.equal(first.pstate, app.props('glassOne')._pstate)
  const theirs = `${path}.theirs`
  writeFileSync(theirs, 'another patch')
  const backup = `${path}.backup`
  const give = { c: 'pstate', id: 'glassOne', uid: first.uid, backup }
  // The same sound is given twice. The second time the plug-in has it already, and the answer says
  // so with `same`.
  const [given, again] = await app.apply({ ...give, path: theirs }, { ...give, path: theirs })
  assert.deepEqual([given!.pstate, again!.same], [app.props('glassOne')._pstate, true])
  // Both changes named this backup, so the second one didn't put the new sound over the former
  // one.
  assert.deepEqual(readFileSync(backup), readFileSync(first.path))
  // The same bytes have the same digest, in whichever plug-in they are.
  const [back] = await app.apply({ ...give, path: backup })
  // The second plug-in was never touched, so it still shows the digest that both started with.
  assert.deepEqual([back!.pstate, app.props('glassTwo')._pstate], [first.pstate, first.pstate])
  app.close()
})

test('plug-ins inside a rack have sounds of their own, and go with the rack', async (t) => {
  const { live, path } = await begin(t, { plugins: ['Glass'] })
  const app = await TestApp.join(live)
  const [track, other] = app.orders.tracks!
  const plugin = (name: string) => ({ className: 'PluginDevice', kind: 'audio_effect', name })
  // Only Glass is installed. A place inside the rack is written as chain and device, from 0: Glass
  // is at `0.0`, Absent at `0.1`.
  const chains = [{ name: 'Wet', devices: [plugin('Glass'), plugin('Absent')] }]
  const rack = await live.do.load({ track: track!, device: 'Audio Effect Rack', chains })
  await app.knows(rack, '_np')
  const inside = (id: string): Message => app.props(id)._np as Message
  assert.deepEqual([inside(rack)['0.1'].m, inside(rack)['0.1'].v], [true, undefined])

  const op = (name: string, more: Message = {}): Promise<Message> =>
    app.request({ t: 'device', op: name, id: rack, ...more })
  const first = await op('pstate', { inner: '0.0' })
  assert.equal(first.pstate, inside(rack)['0.0'].v)
  // The digest covers the sound alone, without the container that it comes in.
  assert.equal(first.pstate.split(':')[1], first.crc.toString(16).padStart(8, '0'))
  // A plug-in that isn't installed has no sound to hand out.
  assert.equal((await op('pstate', { inner: '0.1' })).code, 'not_loaded')

  writeFileSync(`${path}.theirs`, 'another patch')
  const give = { c: 'pstate', id: rack, inner: '0.0', path: `${path}.theirs` }
  const [given] = await app.apply(give, { c: 'hold', id: rack, inner: '0.0', on: true })
  assert.deepEqual([inside(rack)['0.0'].v, inside(rack)['0.0'].h], [given!.pstate, true])
  await app.apply({ c: 'hold', id: rack, inner: '*', on: false })
  assert.equal(inside(rack)['0.0'].h, undefined)
  // This change is made in Live and not asked for by the app, which therefore has to listen for
  // it.
  await live.do.pickSound({ id: rack, inner: '0.0', sound: 'a third' })
  await app.listen()
  assert.notEqual(inside(rack)['0.0'].v, given!.pstate)
  // Gives the patch once more, so that the exports below hold the sound whose digest is in
  // `given`.
  await app.apply(give)

  // One file has the whole rack, the other just the plug-in inside it, which can then be loaded as
  // a device of its own.
  const [whole, alone] = [await op('export'), await op('export', { inner: '0.0' })]
  const load = (id: string, { path: preset, cls: className }: Message): Message => {
    return { c: 'create', type: 'device', id, parent: other, preset, props: { className } }
  }
  await app.apply(load('rackTwo', whole), load('glassOne', alone))
  await app.knows('glassOne', '_pstate')
  assert.equal(inside('rackTwo')['0.0'].v, given!.pstate)
  assert.notEqual(inside('rackTwo')['0.0'].i, inside(rack)['0.0'].i)
  assert.equal(app.props('glassOne')._pstate, given!.pstate)
  app.close()
})

test('a reloaded rack no longer knows its former knobs', async (t) => {
  const { live } = await begin(t)
  const app = await TestApp.join(live)
  const [full] = app.orders['devices:master']!
  const track = app.orders.tracks![0]!
  const rack = await live.do.load({ track, device: 'Audio Effect Rack' })
  await app.knows(rack, '_nsig')
  const layout = (id: string): string => app.props(id)._nsig as string
  const before = layout(rack)
  const { path } = await app.request({ t: 'device', op: 'export', id: full })
  // A preset in a `set` refills the rack where it stands. Its id stays, but its layout becomes
  // that of the exported rack.
  await app.apply({ c: 'set', id: rack, props: {}, preset: path })
  assert.equal(layout(rack), layout(full!))
  assert.deepEqual([app.props(rack)._nwas, app.props(rack)._np], [before, {}])
  // The two keys differ only in the layout, the new one and the one from before the preset.
  const [knob, former] = [layout(rack), before].map((of) => `n:${of}:0.0:StereoGain:4`)
  const [written] = await app.apply({ c: 'set', id: rack, props: { [knob!]: 1, [former!]: 1 } })
  // The key with the former layout is skipped rather than applied to whatever is now at that
  // place.
  assert.deepEqual([written!.skipped, app.props(rack)[knob!]], [[former], 1])
  app.close()
})

test('the Set that new ones are copied from opens as a new Set', async (t) => {
  const { live, path } = await begin(t, { demo: false })
  const app = await TestApp.join(live)
  const factory = join(live.program, '..', '..', 'Resources/Builtin/Templates/DefaultLiveSet.als')
  copyFileSync(factory, path)
  // The template carries no record of a session and no track ids, so Live has to do without them.
  assert.ok(!gunzipSync(readFileSync(path)).toString().includes('kestrin'))
  const names = (list: string): unknown[] =>
    live.set.tree.order(list).map((id) => live.set.get(id).props.name)
  live.open(path)
  assert.deepEqual(names('tracks'), ['1-MIDI', '2-MIDI', '3-Audio', '4-Audio'])
  assert.deepEqual(names('returns'), ['A-Reverb', 'B-Delay'])
  // The app's session ended with the Set it had joined, so the new Set needs a new app.
  await app.closed
  const again = await TestApp.join(live)
  const { tracks, clips, devices } = await again.request({ t: 'contents' })
  assert.deepEqual([tracks, clips, devices], [4, 0, 0])
  again.close()
})

test('opened again, a Set has other ids, but for its tracks and returns', async (t) => {
  const { live, path } = await begin(t)
  const idsOf = (type: string): string[] =>
    [...live.set.tree.all()].flatMap((object) => (object.type === type ? object.id : []))
  live.save(path)
  // Opened once before any ids are noted, so that both lists compared below come from the file.
  live.open(path)
  const [tracks, clips] = [idsOf('track'), idsOf('clip')]
  live.open(path)
  assert.deepEqual(idsOf('track'), tracks)
  assert.equal(idsOf('clip').length, clips.length)
  assert.ok(idsOf('clip').every((id) => !clips.includes(id)))

  // Without this habit, opening the same file twice gives its clips the same ids.
  live.habits.turn('newIds', false)
  live.open(path)
  const kept = idsOf('clip')
  live.open(path)
  assert.deepEqual(idsOf('clip'), kept)
})
