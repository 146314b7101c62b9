/*
 * Tests how clips are rendered outside Live by whoever owns the plug-ins, and how the results
 * reach those who don't. Most tests build a small band with one synthesizer track, break one
 * thing, such as the renderer, an upload, the disk or a library, and let the clock run. They then
 * compare the number of jobs started with the state and pitches of the score on a listener's
 * track. The job counts matter as much as the sound, as they show that nothing is rendered twice
 * without need.
 */
import assert from 'node:assert/strict'
import fs, { readdirSync, rmSync } from 'node:fs'
import { syncBuiltinESMExports } from 'node:module'
import { join } from 'node:path'
import { test } from 'node:test'
import type { TestContext } from 'node:test'
import { pause } from '@vantoro/core'
import { FileSync } from '../../app/engine/storage/index.ts'
import { failure, intercept } from '../../app/engine/storage/storage.testing.ts'
import { readWav } from '../../stand-ins/render/index.ts'
import { band } from '../world/index.ts'
import type { Musician } from '../world/index.ts'
import { propsOf } from './captures.testing.ts'
import {
  addClip,
  jobsOf,
  madeUpChecks,
  note,
  owner,
  pitchesIn,
  scoreOn,
  synthTrack,
  told,
  uploadsGiveUp,
} from './peer-sound.testing.ts'

/**
 * The names of the renders on this person's own disk. It throws if the folder isn't there, so it
 * is for someone who has rendered already.
 */
const outFiles = ({ computer }: Musician): string[] =>
  readdirSync(join(computer.dataDir, 'cache', 'render', 'out'))

/** Ann and Cy have the synthesizer, and Ben hears it. */
async function trio(t: TestContext) {
  const made = await band(t, { people: { ann: owner('Nova'), ben: {}, cy: owner('Nova') } })
  const song = await synthTrack(made.ann)
  await made.settle()
  const idOf = ({ session }: Musician): string => session.client.clientId!
  // The owner with the lower client id is the one expected to render. The ids differ from run to
  // run of the roles, so tests name the two by role and not as Ann and Cy.
  const [first, backup] = idOf(made.ann) < idOf(made.cy) ? [made.ann, made.cy] : [made.cy, made.ann]
  return { ...made, ...song, first, backup }
}

test('a newcomer renders while the session is still being written into their Live', async (t) => {
  const people = { ann: { live: { plugins: ['Nova'] } }, ben: {} }
  const { ann, ben, clock, settle, add } = await band(t, { people })
  const { clip } = await synthTrack(ann)
  // Thirty more tracks give the newcomer's Live a lot to be written, so that the render falls into
  // that time.
  for (let i = 0; i < 30; i++) await ann.do.addTracks({})
  await settle()
  // Ann has the plug-in but isn't set up to render, which leaves the job to Cy.
  const cy = await add('cy', owner('Nova'))
  await clock.finish(cy.join())
  await clock.runAsync('10 s')
  assert.ok(propsOf(ben, clip).render)
})

test('one of two owners renders, and after an edit by anyone the score is stale, then current', async (t) => {
  const { ann, ben, first, backup, track, clip, clock, settle } = await trio(t)
  assert.deepEqual(jobsOf(first, backup), [1, 0])
  assert.match(propsOf(ben, clip).renderSig as string, /^[0-9a-f]{32}$/)
  const [line] = scoreOn(ben, track)
  assert.deepEqual(
    [line?.view, line?.at, line?.state, line?.notes],
    ['arr', 0, 'current', [{ pitch: 69, start: 0 }]],
  )
  assert.ok(line?.file?.startsWith(ben.computer.dataDir))
  assert.deepEqual(pitchesIn(line?.file), [69])
  // Ann has the plug-in herself, so no render is put on her track.
  assert.deepEqual(scoreOn(ann, track), [])
  assert.equal(told(ben, 'render of it on the track, in its place').length, 1)

  for (const [editor, pitches] of [
    [ben, [69, 72]],
    [ann, [69, 72, 76]],
  ] as const) {
    await editor.do.notes({ clip, add: [{ props: note(pitches.at(-1)!) }] })
    // Waiting for `stale` first matters: right after the edit the score may still be `current`
    // from before, and the next wait would end at once.
    await clock.until(() => scoreOn(ben, track)[0]?.state === 'stale')
    await clock.until(() => scoreOn(ben, track)[0]?.state === 'current')
    assert.deepEqual(pitchesIn(scoreOn(ben, track)[0]?.file), pitches)
  }

  // This clip ends up with the same three notes as the first, so it must get the very same file.
  // That makes three jobs in all, one for the start and one for each of the two edits, and no
  // fourth.
  const other = await synthTrack(ann)
  await ann.do.notes({ clip: other.clip, add: [{ props: note(72) }, { props: note(76) }] })
  await settle()
  assert.deepEqual(scoreOn(ben, other.track), scoreOn(ben, track))
  assert.deepEqual(jobsOf(first, backup), [3, 0])
  assert.deepEqual(
    ben.problems.filter(({ code }) => code === 'plugin_render'),
    [],
  )
})

test("while the renderer's program hangs, the backup delivers after the failover time", async (t) => {
  const { ben, first, backup, track, clip, clock } = await trio(t)
  first.computer.render.settings.faults = ['hang']
  await ben.do.notes({ clip, add: [{ props: note(72) }] })
  // The failover time lies between the two checks: after 88 s the backup has not begun, and after
  // 96 s its render is on Ben's track.
  await clock.runAsync('88 s')
  assert.deepEqual([scoreOn(ben, track)[0]?.state, jobsOf(backup)], ['stale', [0]])
  await clock.runAsync('8 s')
  assert.deepEqual(pitchesIn(scoreOn(ben, track)[0]?.file), [69, 72])
  // Leaving has to end the program that hangs, or it would go on running without its owner.
  await clock.finish(first.leave())
  assert.deepEqual(first.computer.render.running, [])
})

test('who fails at each render leaves them to the other owner, so that every later edit is soon heard', async (t) => {
  const { ben, first, track, clip, clock } = await trio(t)
  first.computer.render.settings.faults = ['crash']
  await ben.do.notes({ clip, add: [{ props: note(71) }] })
  // Time for the first failure and for the other owner to step in.
  await clock.runAsync('100 s')
  for (const pitch of [72, 74, 76]) {
    await ben.do.notes({ clip, add: [{ props: note(pitch) }] })
    // Far less than the failover time, so these edits are only heard if the one who fails is no
    // longer waited for.
    await clock.runAsync('15 s')
    assert.equal(scoreOn(ben, track)[0]?.state, 'current')
  }
})

test('a clip that changes under a job never names the sound of what it was', async (t) => {
  const { ann, ben, clock, settle } = await band(t, { people: { ann: owner('Nova'), ben: {} } })
  // Five seconds per clip leave time to change the clip while its job is running.
  ann.computer.render.settings.clipMs = 5000
  const { track, clip } = await synthTrack(ann)
  // Has the same note as the first clip, so one job serves both. When the first is edited, the
  // result is still right for this one.
  await addClip(ann, track, 4, 69)
  await clock.until(() => jobsOf(ann)[0] === 1)
  await ben.do.notes({ clip, add: [{ props: note(72) }] })
  await clock.until(() => scoreOn(ben, track).some(({ file }) => file))
  // The file that has just arrived holds 69 alone. The edited clip now has 69 and 72, so it must
  // not name that file.
  assert.equal(propsOf(ann, clip).render, undefined)
  await settle()
  const heard = scoreOn(ben, track).map(({ at, file }) => `${at}: ${pitchesIn(file).join(' ')}`)
  assert.deepEqual(heard.toSorted(), ['0: 69 72', '4: 69'])
})

test('a chain that nobody has whole is rendered step by step, also for a viewer', async (t) => {
  const people = { ann: owner('Nova'), cy: owner('Hall'), vi: { role: 'viewer' as const } }
  const { ann, cy, vi, settle } = await band(t, { people })
  const { track, device, clip } = await synthTrack(ann)
  await settle()
  const dry = scoreOn(vi, track)[0]?.file
  // From here on Ann has only the first device of the chain and Cy only the second, so neither can
  // render the whole.
  await cy.do.load({ track, device: 'Hall', plugin: true })
  await settle(20)
  assert.deepEqual(jobsOf(ann, cy), [1, 1], "the chain's former render is its first step's")
  // The sound after the first step is kept under that device's own key, beside the render of the
  // whole chain.
  assert.ok(propsOf(vi, clip)[`render@${device}`])
  const wet = scoreOn(vi, track)[0]?.file
  assert.deepEqual(pitchesIn(wet), [69])
  // The pitch is the same in both files, so only the samples can show that the effect was applied.
  assert.notDeepEqual(readWav(wet!).samples, readWav(dry!).samples)
  const heard = [ann, cy].map((one) =>
    one.live.addOns.players.map(({ kind, after }) => [kind, after]),
  )
  // Each hears the chain from a different place. Ann's own synthesizer stays, and a Player behind
  // it plays the finished sound. Cy's Player stands in for the synthesizer and plays the dry sound
  // into his own `Hall`.
  assert.deepEqual(heard, [[['effect', device]], [['instrument', undefined]]])
  assert.deepEqual(readWav(scoreOn(ann, track)[0]!.file!), readWav(wet!))
  assert.deepEqual(readWav(scoreOn(cy, track)[0]!.file!), readWav(dry!))
})

test("a clip whose notes behind a MIDI effect can't be told plays a guide sound, not silence", async (t) => {
  const { ann, ben, settle } = await band(t, { people: { ann: owner('Nova'), ben: {} } })
  const track = await ann.do.addTracks({})
  const pitch = await ann.do.load({ track, device: 'Pitch' })
  await ann.do.load({ track, device: 'Nova', plugin: true, kind: 'instrument' })
  // Both notes end up on the highest key, where only one of them can sound.
  await ann.do.set({ id: pitch, props: { 'p:1': 12 } })
  // Twelve semitones up, 126 and 127 would be 138 and 139, both past MIDI's top key of 127. The
  // second note has a velocity of its own, so it makes a difference which of them sounds.
  await ann.do.addClips({
    track,
    props: { view: 'arrangement', start: 0, length: 4, looping: true, loopStart: 0, loopEnd: 2 },
    notes: [note(126), { ...note(127), velocity: 50 }],
  })
  await settle()
  assert.equal(told(ben, 'which one Live plays').length, 1)
  // No job is started for notes that can't be told, yet the score still has a line for the clip.
  assert.deepEqual([scoreOn(ben, track)[0]?.state, jobsOf(ann)], ['stale', [0]])
})

test('six failures end the tries until the clip changes, and a clip that is too long gets none', async (t) => {
  const { ann, ben, clock } = await band(t, { people: { ann: owner('Nova'), ben: {} } })
  ann.computer.render.settings.faults = ['halfFile']
  const { track, clip } = await synthTrack(ann)
  // At 120 beats a minute, 1204 beats last 602 s, just over the limit of ten minutes.
  await ann.do.addClips({
    track,
    props: { view: 'arrangement', start: 8, length: 1204 },
    notes: [note(60)],
  })
  await clock.runAsync('30 min')
  // All six jobs belong to the short clip. Half an hour brings no seventh, and none for the long
  // one.
  assert.deepEqual(jobsOf(ann), [6])
  for (const part of ['Could not render', 'after 6 tries', 'longer than 10 minutes']) {
    assert.equal(told(ann, part).length, 1, part)
  }
  ann.computer.render.settings.faults = []
  // The renderer works again, but it takes a change to the clip to start new tries. The long clip
  // stays `stale`.
  await ann.do.notes({ clip, add: [{ props: note(72) }] })
  await clock.runAsync('10 s')
  assert.deepEqual(
    scoreOn(ben, track)
      .map(({ state }) => state)
      .toSorted(),
    ['current', 'stale'],
  )
})

test('a render made without its library is taken back from every clip, and never shared later', async (t) => {
  const { ann, ben, clock, settle } = await band(t, { people: { ann: owner('Nova'), ben: {} } })
  // The checks below read this variable at each call, so assigning to it changes their answer at
  // once: `runs` is a render that may yet prove wrong, `lacks` one that did, and `fine` one that
  // holds.
  let check: 'runs' | 'lacks' | 'fine' = 'runs'
  ann.session.sync.render.setContent(
    madeUpChecks({
      provisional: () => check === 'runs',
      lacks: () => check === 'lacks',
      rendersHere: () => check !== 'lacks',
    }),
  )
  const { track, clip } = await synthTrack(ann)
  await settle()
  const { clip: copy, track: other } = await synthTrack(ann)
  await settle()
  // The second track has the same content and takes the finished render without another job.
  assert.deepEqual([propsOf(ben, copy).render, jobsOf(ann)], [propsOf(ben, clip).render, [1]])

  check = 'lacks'
  await settle()
  // The render is withdrawn from the copy too, although the copy was never rendered itself, and
  // the file is gone from the disk.
  assert.deepEqual(
    [propsOf(ben, clip).render ?? null, propsOf(ben, copy).render ?? null, outFiles(ann)],
    [null, null, []],
  )

  ann.computer.render.settings.clipMs = 3000
  check = 'runs'
  // The second job is under way, and at 3 s per clip it is still running when the answer turns to
  // `lacks`. Its result must be dropped, not shared.
  await clock.until(() => jobsOf(ann)[0] === 2)
  check = 'lacks'
  await settle()
  assert.deepEqual([propsOf(ben, clip).render ?? null, outFiles(ann)], [null, []])

  check = 'fine'
  await settle(20)
  // One more job, the third, is enough for both tracks.
  assert.deepEqual(
    [jobsOf(ann), [track, other].map((id) => scoreOn(ben, id)[0]?.state)],
    [[3], ['current', 'current']],
  )
})

test("another computer's state is rendered only under a policy, which is released", async (t) => {
  const { ann, ben, settle } = await band(t, { people: { ann: owner('Nova'), ben: {} } })
  const file = ann.computer.writeFile('policy.txt', `ktsandbox 1\ntemp ${ann.computer.tempDir}\n`)
  const asked: string[] = []
  ann.session.sync.render.setSandbox({
    authored: () => false,
    ownLines: () => ['file own'],
    moreLines: () => ['read lent'],
    sandbox: {
      policy: async (plugins, lines) => {
        // `push` returns the new length, so the first call gets 1 and throws, and the second gets
        // 2 and goes on.
        if (asked.push(`${plugins[0]?.name}: ${lines.join()}`) === 1) throw new Error('no base run')
        return { file, lines, done: () => void asked.push('done') }
      },
    },
  })
  const { track } = await synthTrack(ann)
  await settle(40)
  // The failed policy is asked for again, and `done` comes only for the one that was given out.
  // The lines passed along are those of `moreLines`.
  assert.deepEqual(asked, ['Nova: read lent', 'Nova: read lent', 'done'])
  assert.equal(told(ann, "can't be rendered in a sandbox here (no base run)").length, 1)
  // Only one program was started, so the failure to get a policy didn't lead to a render without
  // one. The arguments from the third on carry the policy file.
  assert.deepEqual(
    [jobsOf(ann), ann.computer.render.started.at(-1)?.args.slice(2)],
    [[1], ['sandbox', file]],
  )
  assert.deepEqual(pitchesIn(scoreOn(ben, track)[0]?.file), [69])
})

test('a patch whose upload ends just as it is to be rendered is no failure', async (t) => {
  const { ann, ben, clock, settle } = await band(t, { people: { ann: owner('Nova'), ben: {} } })
  const { network } = ann.computer
  const file = ann.computer.writeFile('policy.txt', `ktsandbox 1\ntemp ${ann.computer.tempDir}\n`)
  ann.session.sync.render.setSandbox({
    authored: () => false,
    ownLines: () => [],
    moreLines: () => [],
    sandbox: {
      policy: async () => {
        // Lifts the limit on the network and waits 2 s, so that the patch finishes uploading while
        // its render is being prepared.
        network.bytesPerSecond = null
        await pause(clock, 2000)
        return { file, lines: [], done: () => {} }
      },
    },
  })
  const { track, device } = await synthTrack(ann)
  await settle()
  // Set only now, since the first render has already been through the policy, which lifts the
  // limit. At 400 bytes a second the new patch is still uploading when its render gets that far.
  network.bytesPerSecond = 400
  await ann.do.pickSound({ id: device, sound: 'Strings' })
  await settle(20)
  assert.deepEqual([jobsOf(ann), told(ann, 'Could not render')], [[3], []])
  assert.deepEqual(pitchesIn(scoreOn(ben, track)[0]?.file), [69])
})

test('a patch that a virus scanner holds for a moment is no failure to render', async (t) => {
  const { ann, ben, settle } = await band(t, { people: { ann: owner('Nova'), ben: {} } })
  const { track, device } = await synthTrack(ann)
  await settle()
  // The number of times that opening the patch fails before it is let go.
  let held = 3
  const { readFileSync } = fs
  const isHeld = (path: unknown): boolean => held > 0 && /cache.\w\w.\w+\.bin$/.test(String(path))
  // Only this way of opening uses up `held`. The synchronous read below is refused too while the
  // file is held, but doesn't count down.
  intercept(t, ['open'], (path) => isHeld(path) && held-- > 0 && failure('EBUSY'))
  t.mock.method(fs, 'readFileSync', (...args: Parameters<typeof readFileSync>) => {
    if (isHeld(args[0])) throw new Error('held')
    return readFileSync(...args)
  })
  // Makes named imports from `node:fs` see the replaced function. Without it, only code that goes
  // through the default export would.
  syncBuiltinESMExports()
  await ann.do.pickSound({ id: device, sound: 'Strings' })
  await settle(30)
  // `held` at 0 proves that the file really was refused three times, so the test did meet the
  // fault. The new patch still took just one more job.
  assert.deepEqual([held, jobsOf(ann), told(ann, 'Could not render')], [0, [2], []])
  assert.equal(scoreOn(ben, track)[0]?.state, 'current')
})

test('a needed chain is opened ahead, and its renders come from that one instance', async (t) => {
  const people = { ann: { render: true, live: { plugins: ['Nova'] } }, ben: {} }
  const { ann, ben, clock, settle, logged } = await band(t, { people })
  const { track, clip, device } = await synthTrack(ann)
  await settle()
  const before = scoreOn(ben, track)[0]?.file
  await ann.do.pickSound({ id: device, sound: 'Strings' })
  await ann.do.notes({ clip, add: [{ props: note(72) }] })
  await settle()
  assert.notEqual(scoreOn(ben, track)[0]?.file, before)
  assert.deepEqual(pitchesIn(scoreOn(ben, track)[0]?.file), [69, 72])
  assert.ok(logged.some(({ message }) => message.startsWith('opened a plug-in ahead')))
  // No separate job was started for any of these renders. They came from the one instance that is
  // still open.
  assert.deepEqual([jobsOf(ann), ann.computer.render.running.length], [[0], 1])
  // Turning rendering off has to close the instance that was opened ahead.
  ann.session.sync.render.setRender(false)
  await clock.runAsync('5 s')
  assert.deepEqual([ann.computer.render.running, ann.session.sync.render.words()], [[], undefined])
})

test('a render waits for room on the disk, and one whose upload gave up is offered again', async (t) => {
  const { ann, ben, clock } = await band(t, { people: { ann: owner('Nova'), ben: {} } })
  // Replaced on the prototype, so it holds for each `FileSync` that doesn't define its own.
  const hasRoom = t.mock.method(FileSync.prototype, 'hasRoom', async () => false)
  const { track } = await synthTrack(ann)
  await clock.runAsync('20 s')
  assert.deepEqual(jobsOf(ann), [0])
  hasRoom.mock.restore()
  const share = uploadsGiveUp(t)
  // Uploads may only be repaired once giving up has been reported, or the first offer could still
  // succeed.
  await clock.until(() =>
    ann.problems.some(({ message }) => message.startsWith('Could not share the render')),
  )
  share.mock.restore()
  assert.equal(scoreOn(ben, track)[0]?.state, 'stale')
  await clock.runAsync('2 min')
  // Still one job: the finished file is uploaded again, not rendered again.
  assert.deepEqual([jobsOf(ann), scoreOn(ben, track)[0]?.state], [[1], 'current'])
})

test('a render that was deleted before the relay had it is made again', async (t) => {
  const { ann, ben, clock } = await band(t, { people: { ann: owner('Nova'), ben: {} } })
  const { track, clip } = await synthTrack(ann)
  await clock.until(() => scoreOn(ben, track)[0]?.state === 'current')
  const share = uploadsGiveUp(t)
  await ann.do.notes({ clip, add: [{ props: note(72) }] })
  await clock.until(() => ann.problems.some(({ code }) => code === 'file'))
  share.mock.restore()
  // With the upload given up and the file deleted, nobody has this render any more, so offering it
  // again can't help.
  for (const name of outFiles(ann)) {
    rmSync(join(ann.computer.dataDir, 'cache', 'render', 'out', name))
  }
  await clock.runAsync('3 min')
  // One job for the first note, one for the edit, and one to replace the deleted file.
  assert.deepEqual([jobsOf(ann), scoreOn(ben, track)[0]?.state], [[3], 'current'])
})

test("a render whose maker left before its upload ended is another owner's to make", async (t) => {
  const people = { ann: owner('Nova'), ben: {}, cy: owner('Nova'), dee: owner('Nova') }
  const { ann, ben, cy, dee, clock, settle } = await band(t, { people })
  const { track, clip } = await synthTrack(dee)
  await settle()
  const before = propsOf(ben, clip).renderSig
  const share = uploadsGiveUp(t)
  await ben.do.notes({ clip: ben.session.sync.ids.toLive(clip), add: [{ props: note(72) }] })
  // The signature changes although the upload fails, so the clip now names a render that only its
  // maker has.
  await clock.until(() => propsOf(ben, clip).renderSig !== before)
  share.mock.restore()
  const isMaker = ({ problems }: Musician): boolean => problems.some(({ code }) => code === 'file')
  // Which of the three owners rendered isn't fixed. The maker is the one with a `file` problem,
  // from the upload that gave up.
  await [ann, cy, dee].find(isMaker)!.kill()
  await clock.runAsync('3 min')
  assert.deepEqual(pitchesIn(scoreOn(ben, track)[0]?.file), [69, 72])
})
