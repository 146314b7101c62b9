import { deepEqual, equal, match, ok } from 'node:assert/strict'
import { test } from 'node:test'
import type { TestContext } from 'node:test'
import { pause } from '@vantoro/core'
import type { Point } from '@vantoro/core'
import type { LiveOptions } from '../../stand-ins/live/index.ts'
import { assertSameSets, band } from '../world/index.ts'
import type { Musician } from '../world/index.ts'
import { change, conflictsOf, has, named, song, statuses, valueOf } from './returning.testing.ts'

const volumes = (...musicians: Musician[]): unknown[] =>
  musicians.map((one) => valueOf(one, 'Lead', 'volume'))

function noticesOf(musician: Musician): string[] {
  const texts: string[] = []
  conflictsOf(musician).onDecidedByEdit(({ text }) => texts.push(text))
  return texts
}

async function clash(t: TestContext, ben: LiveOptions = {}) {
  const group = await song(t, { ben })
  await group.away(async () => {
    await change(group.ann, 'Lead', { volume: 0.5 })
    await change(group.ben, 'Lead', { volume: 0.25 })
  })
  return group
}

test('both changed one thing: each hears their own until it is decided, and it can be taken back', async (t) => {
  const { ann, ben, settle } = await clash(t)
  const told = noticesOf(ann)
  const [theirs, mine] = [ann, ben].map((one) => conflictsOf(one).list())
  deepEqual(theirs, [{ ...mine![0], mine: false, preview: null }])
  deepEqual([mine![0]!.author, mine![0]!.other, mine![0]!.preview], ['ben', 'ann', 'mine'])
  deepEqual(volumes(ann, ben), [0.5, 0.25])
  equal(conflictsOf(ann).ab(1), "#1 is ben's to decide: their computer has their version.")

  const { what } = mine![0]!
  equal(conflictsOf(ben).keep('mine', 1), `Kept your version of ${what}.`)
  await settle()
  deepEqual(volumes(ann, ben), [0.25, 0.25])
  deepEqual(told, [
    `ben kept their own version of ${what}. Yours is in Conflicts, where you can bring it back.`,
  ])

  for (const [who, volume] of [
    [ann, 0.5],
    [ben, 0.25],
  ] as const) {
    match(conflictsOf(who).restore(1), /^Restored /)
    await settle()
    deepEqual(volumes(ann, ben), [volume, volume])
  }
  conflictsOf(ann).dismiss(1)
  await settle()
  deepEqual(statuses(ben), [])
})

test('a decision that is taken back before the relay knows of it loses neither version', async (t) => {
  const { ann, ben, settle } = await clash(t)
  const { network } = ben.computer
  network.cut()
  const conflicts = conflictsOf(ben)
  conflicts.keep('mine', 1)
  for (const _ of ['theirs', 'mine']) match(conflicts.restore(1), /^Restored /)
  network.restore()
  await settle()
  deepEqual(volumes(ann, ben), [0.25, 0.25])
})

test("Live's echo of a switched version decides nothing, and the switch survives a restart", async (t) => {
  const { ann, ben, away, settle, clock } = await clash(t, { habits: { echo: 3000 } })
  for (const volume of [0.5, 0.25, 0.5]) {
    conflictsOf(ben).ab(1)
    await clock.runAsync('1 s')
    equal(volumes(ben)[0], volume)
  }
  await settle()
  await away()
  deepEqual([statuses(ben), volumes(ann, ben)], [['open'], [0.5, 0.5]])
  conflictsOf(ben).ab(1)
  await settle()
  await away()
  deepEqual([statuses(ben), volumes(ann, ben)], [['open'], [0.5, 0.25]])
  equal(conflictsOf(ben).keep('theirs', 'all'), "Kept the session's version of 1 conflict.")
  await settle()
  assertSameSets(ann, ben)
})

test('another value for the same key decides, in the session or away from it; another key does not', async (t) => {
  for (const [isAway, volume] of [
    [false, 0.75],
    [true, 0.75],
    // The session's.
    [true, 0.5],
  ] as const) {
    const { ann, ben, away, settle, close } = await clash(t)
    await change(ben, 'Lead', { pan: 0.5 })
    await settle()
    deepEqual(statuses(ann), ['open'])
    const edit = () => change(ben, 'Lead', { volume })
    await (isAway ? away(edit) : edit())
    await settle()
    deepEqual(
      [conflictsOf(ben).list()[0]!.decided?.how, volumes(ann, ben)],
      ['edit', [volume, volume]],
    )
    conflictsOf(ann).restore(1)
    await settle()
    deepEqual(volumes(ann, ben), [0.5, 0.5])
    await close()
  }
})

test('whoever deletes what only their version has lets it go, and can have it back', async (t) => {
  for (const isAway of [false, true]) {
    const { ann, ben, away, settle, close } = await song(t)
    await away(async () => {
      await change(ben, 'Lead', { volume: 0.25 })
      await ann.do.erase({ id: named(ann, 'Lead') })
    })
    const told = noticesOf(ben)
    const erase = () => ben.do.erase({ id: named(ben, 'Lead') })
    await (isAway ? away(erase) : erase())
    await settle()
    deepEqual([statuses(ben), has(ann, 'Lead'), told], [['theirs'], false, []])
    conflictsOf(ben).restore(1)
    await settle()
    deepEqual(volumes(ann, ben), [0.25, 0.25])
    await close()
  }
})

test('the version of a deleted return is no work on the tracks that send to it', async (t) => {
  const { ann, ben, away, settle } = await song(t)
  const returnOf = ({ live }: Musician): string => live.set.tree.order('returns')[0]!
  const eraseTrack = async (who: Musician): Promise<void> => {
    await who.do.erase({ id: who.live.set.tree.order('tracks').at(-1)! })
    await settle()
  }
  await away(async () => {
    await ben.do.set({ id: returnOf(ben), props: { volume: 0.25 } })
    await ann.do.erase({ id: returnOf(ann) })
  })
  await eraseTrack(ann)
  await eraseTrack(ben)
  await away(() => eraseTrack(ben))
  const counts = [ann, ben].map(({ live }) => live.set.tree.order('tracks').length)
  deepEqual([statuses(ben), counts], [['open'], [2, 2]])
})

test('what was changed again just before the question came has answered it', async (t) => {
  const { ann, ben, settle, clock } = await song(t)
  const { network } = ben.computer
  network.cut()
  await change(ben, 'Lead', { volume: 0.25, pan: 0.5 })
  await clock.runAsync('1 s')
  network.latency = [500, 500]
  network.restore()
  await clock.until(() => ben.session.client.isMerging)
  await change(ann, 'Lead', { volume: 0.5, pan: -0.5 })
  await change(ben, 'Lead', { volume: 0.75 })
  await settle()
  deepEqual(
    [statuses(ben), volumes(ann, ben), valueOf(ann, 'Lead', 'pan')],
    [['mine'], [0.75, 0.75], 0.5],
  )
  assertSameSets(ann, ben)
})

test('both edit over an open conflict while away: it stays open with the newer versions', async (t) => {
  const { ann, ben, away } = await clash(t)
  await away(async () => {
    await change(ann, 'Lead', { volume: 0.125 })
    await change(ben, 'Lead', { volume: 0.75 })
  })
  deepEqual([statuses(ben), volumes(ann, ben)], [['open'], [0.125, 0.75]])
})

for (const [key, then, what] of [
  ['pan', 'mute', 'waits until they let go'],
  ['volume', 'mute', "isn't taken, and its person reads that"],
  ['pan', 'volume', "isn't taken once they set the volume, too"],
] as const)
  test(`a decision on a track's volume while a collaborator moves its ${key} ${what}`, async (t) => {
    const { ann, ben, settle, clock } = await clash(t)
    for (const { computer } of [ann, ben]) computer.network.latency = [60, 60]
    let value = 0.5
    const letGo = clock.every(40, () => void change(ann, 'Lead', { [key]: (value += 0.001) }))
    await clock.runAsync('1 s')
    match(conflictsOf(ben).keep('mine', 1), /^Kept /)
    await clock.runAsync('3 s')
    await change(ann, 'Lead', { [then]: then === 'mute' || 0.75 })
    await ann.do.erase({ id: named(ann, 'Riff') })
    await clock.runAsync('2 s')
    letGo()
    await settle()
    const told = ben.problems.map(({ message }) => message)
    if (key === 'pan' && then === 'mute')
      deepEqual([volumes(ann, ben), statuses(ann), told], [[0.25, 0.25], ['mine'], []])
    else deepEqual([statuses(ben), told.length], [['open'], 1])
  })

test('a decision that never reached the relay is merged at the next start', async (t) => {
  const { ann, ben, away, settle, track } = await song(t)
  const glass = await ann.do.load({ track, device: 'Glass', plugin: true })
  await settle(20)
  await away(async () => {
    for (const [one, volume, sound] of [
      [ann, 0.5, 'strings'],
      [ben, 0.25, 'bells'],
    ] as const) {
      await change(one, 'Lead', { volume })
      await one.do.pickSound({ id: named(one, 'Glass'), sound })
      const points: Point[] = [[4, volume]]
      await one.do.draw({ id: named(one, 'Lead'), target: 'mixer:pan', points })
    }
  })
  ben.computer.network.cut()
  conflictsOf(ben).keep('mine', 'all')
  await away(async () => ben.computer.network.restore())
  await settle(20)
  deepEqual(
    [statuses(ann), volumes(ann, ben)],
    [
      ['mine', 'mine', 'mine'],
      [0.25, 0.25],
    ],
  )
  ok(Buffer.from(ann.live.set.get(glass).inside!.sound!).includes('bells'))
  assertSameSets(ann, ben)
})

test('a record that never reached the relay still holds the version after a kill', async (t) => {
  const { ann, ben, clock, settle } = await song(t)
  await clock.finish(ben.leave())
  await change(ann, 'Lead', { volume: 0.5 })
  await change(ben, 'Lead', { volume: 0.25 })
  const session = ben.newSession()
  session.client.on('change', () => session.client.isMerging && ben.computer.network.cut())
  await clock.finish(session.start())
  await clock.runAsync('5 s')
  deepEqual([statuses(ann), statuses(ben)], [[], ['open']])
  await clock.finish(ben.kill())
  ben.computer.network.restore()
  await clock.finish(ben.join())
  await settle()
  deepEqual([statuses(ann), volumes(ann, ben)], [['open'], [0.5, 0.25]])
})

test('keeping both needs a free slot, and puts a named copy into it', async (t) => {
  const { ann, ben, away, settle, track } = await song(t)
  const [, ...scenes] = ann.live.set.tree.order('scenes')
  for (const scene of scenes) await ann.do.addClips({ track, props: { view: 'session', scene } })
  await settle()
  await away(async () => {
    await change(ann, 'Riff', { color: 1 })
    await change(ben, 'Riff', { color: 2 })
  })
  match(conflictsOf(ben).keep('both', 1), /^There is no free clip slot for a copy of /)
  await settle()
  deepEqual([statuses(ann), valueOf(ben, 'Riff', 'color')], [['open'], 2])
  const scene = await ann.do.add({ type: 'scene' })
  await settle()
  match(conflictsOf(ben).keep('both', 1), /your version is the clip “Riff \(ben\)”\.$/)
  await settle()
  assertSameSets(ann, ben)
  deepEqual(
    [
      valueOf(ann, 'Riff', 'color'),
      valueOf(ann, 'Riff (ben)', 'color'),
      valueOf(ann, 'Riff (ben)', 'scene'),
    ],
    [1, 2, scene],
  )
  equal(ann.session.client.doc.noteCount(named(ann, 'Riff (ben)')), 1)
})

test('of two clips that are kept at once, the one without a slot stays open', async (t) => {
  const { ann, ben, away, settle, track } = await song(t)
  const scenes = ann.live.set.tree.order('scenes')
  const draw = (scene: string, name: string) =>
    ann.do.addClips({ track, props: { view: 'session', scene, name } })
  await draw(scenes[1]!, 'Hook')
  await settle()
  await away(async () => {
    for (const name of ['Riff', 'Hook']) {
      await change(ben, name, { color: 7 })
      await ann.do.erase({ id: named(ann, name) })
    }
    for (const scene of scenes.slice(1)) await draw(scene, 'New')
  })
  match(
    conflictsOf(ben).keep('mine', 'all'),
    /^Kept your version of 1 conflict. There is no free clip slot/,
  )
  await settle()
  deepEqual(statuses(ben).sort(), ['mine', 'open'])
  conflictsOf(ben).keep('theirs', 'all')
  await settle()
  assertSameSets(ann, ben)
})

test('a clip without a free slot that a collaborator shared later goes when they delete it', async (t) => {
  const { ann, ben, away, settle, track } = await song(t)
  const [, ...scenes] = ann.live.set.tree.order('scenes')
  const draw = ({ do: hand }: Musician, scene: string, name: string) =>
    hand.addClips({ track, props: { view: 'session', scene, name } })
  await away(async () => {
    await draw(ben, ben.live.set.tree.order('scenes').at(-1)!, 'Hook')
    for (const scene of scenes) await draw(ann, scene, 'New')
  })
  await ann.do.erase({ id: named(ann, 'New') })
  await settle()
  conflictsOf(ann).keep('mine', 1)
  await settle()
  await ann.do.erase({ id: named(ann, 'Hook') })
  await settle()
  assertSameSets(ann, ben)
})

test('a clip whose scene the person removed can still be kept', async (t) => {
  const { ann, ben, away, settle, track } = await song(t)
  const [scene] = ann.live.set.tree.order('scenes')
  await away(async () => {
    await change(ben, 'Riff', { color: 7 })
    await ann.do.erase({ id: named(ann, 'Riff') })
    await ann.do.addClips({ track, props: { view: 'session', scene: scene!, name: 'New' } })
  })
  await ben.do.erase({ id: ben.live.set.tree.order('scenes')[0]! })
  await settle()
  await change(ben, 'Riff', { color: 8 })
  await settle()
  assertSameSets(ann, ben)
  equal(valueOf(ann, 'Riff', 'color'), 8)
})

test('a track that was deleted under unshared work is built again by "keep mine"', async (t) => {
  for (const when of [
    'while away',
    'while away again',
    'while the connection is down',
    'while the version plays',
    'while it does not play',
  ]) {
    const { ann, ben, away, settle, clock, close } = await song(t)
    const erase = () => ann.do.erase({ id: named(ann, 'Lead') })
    await away(async () => {
      await change(ben, 'Lead', { volume: 0.25 })
      await (when === 'while away' ? erase() : change(ann, 'Lead', { volume: 0.5 }))
    })
    if (when === 'while it does not play') conflictsOf(ben).ab(1)
    if (when === 'while the connection is down') ben.computer.network.cut()
    if (when === 'while away again') await away(erase)
    else if (when !== 'while away') await erase()
    await clock.runAsync('5 s')
    ben.computer.network.restore()
    await settle()
    await away()
    deepEqual(
      [statuses(ann), has(ann, 'Lead'), has(ben, 'Lead')],
      [['open'], false, when !== 'while it does not play'],
      when,
    )
    match(conflictsOf(ben).keep('mine', 1), /^Kept your version/)
    await settle()
    assertSameSets(ann, ben)
    ok(has(ann, 'Riff') && has(ann, 'Operator') && valueOf(ann, 'Lead', 'volume') === 0.25, when)
    await close()
  }
})

test('a group track that one side deletes and the other works in stays or goes whole', async (t) => {
  for (const [deletes, when, edited] of [
    ['ann', 'while away', 'Snare'],
    ['ann', 'while away', 'Drums'],
    ['ben', 'while away', 'Snare'],
    ['ben', 'while away', 'Drums'],
    ['ann', 'under a conflict', 'Drums'],
  ] as const) {
    const { ann, ben, away, settle, close } = await song(t)
    const tracks = await Promise.all(['Kick', 'Snare'].map((name) => ann.do.addTracks({ name })))
    await ann.do.set({ id: await ann.do.group({ tracks }), props: { name: 'Drums' } })
    await settle()
    const [deleting, editing] = deletes === 'ann' ? [ann, ben] : [ben, ann]
    const erase = () => deleting.do.erase({ id: named(deleting, 'Drums') })
    await away(async () => {
      await change(editing, edited, { volume: 0.25 })
      await (when === 'while away' ? erase() : change(deleting, edited, { volume: 0.5 }))
    })
    if (when !== 'while away') await erase()
    await settle()
    for (const which of ['mine', 'theirs'] as const) {
      if (which === 'mine') conflictsOf(ben).keep(which, 1)
      else conflictsOf(ben).restore(1)
      await settle()
      assertSameSets(ann, ben)
      const isThere = (which === 'mine') === (deletes === 'ann')
      const names = ['Drums', 'Kick', 'Snare'].map((name) => has(ann, name))
      deepEqual(names, Array(3).fill(isThere), `${deletes} ${when} ${edited} ${which}`)
      if (isThere) equal(valueOf(ann, edited, 'volume'), 0.25)
    }
    await close()
  }
})

test('a track that somebody takes out of its group and deletes comes back without the group', async (t) => {
  for (const isAway of [true, false]) {
    const { ann, ben, away, settle, close } = await song(t)
    const tracks = await Promise.all(['Kick', 'Snare'].map((name) => ann.do.addTracks({ name })))
    await ann.do.set({ id: await ann.do.group({ tracks }), props: { name: 'Drums' } })
    await settle()
    const [deletes, edits] = isAway ? [ben, ann] : [ann, ben]
    await away(async () => {
      await deletes.do.ungroup({ id: named(deletes, 'Drums') })
      await deletes.do.erase({ id: named(deletes, 'Snare') })
      await change(edits, 'Snare', { volume: 0.25 })
    })
    deepEqual(
      ['Drums', 'Kick', 'Snare'].map((name) => has(edits, name)),
      [false, true, true],
    )
    await close()
  }
})

test('what a collaborator does in a track while its delete is on its way comes back with it', async (t) => {
  for (const isFirst of [true, false]) {
    const { ann, ben, clock, settle, track } = await song(t)
    for (const { computer } of [ann, ben]) computer.network.latency = [500, 500]
    if (!isFirst) await ann.do.erase({ id: track })
    await change(ben, 'Lead', { pan: 0.25 })
    await ben.do.load({ track: named(ben, 'Lead'), device: 'Gate' })
    await ben.do.notes({ clip: named(ben, 'Riff'), add: [{ props: { pitch: 72 } }] })
    if (isFirst) await clock.runAsync('100 ms')
    if (isFirst) await ann.do.erase({ id: track })
    await clock.finish(ann.session.undo.undoStep())
    await settle(20)
    const notes = ann.live.set.tree.children(named(ann, 'Riff'), 'note')
    deepEqual([valueOf(ann, 'Lead', 'pan'), has(ann, 'Gate'), notes.length], [0.25, true, 2])
    assertSameSets(ann, ben)
  }
})

test('notes that somebody goes on writing in a track that others have deleted come back with it', async (t) => {
  const { ann, ben, clock, settle, track } = await song(t)
  const clip = named(ben, 'Riff')
  const erase = async (): Promise<void> => {
    await pause(clock, 300)
    await ann.do.erase({ id: track })
    await pause(clock, 2500)
    await ann.session.undo.undoStep()
  }
  const write = async (): Promise<void> => {
    for (let start = 1; start <= 10; start++) {
      await ben.do.notes({ clip, add: [{ props: { pitch: 72, start } }] })
      await pause(clock, 100)
    }
  }
  await clock.finish(Promise.all([erase(), write()]))
  await settle()
  equal(ann.live.set.tree.children(named(ann, 'Riff'), 'note').length, 11)
  assertSameSets(ann, ben)
})

test("what the person deletes stays deleted when a collaborator's Undo of the same is on its way", async (t) => {
  for (const isDecision of [false, true]) {
    const { ann, ben, away, settle, clock, close } = await song(t)
    const erase = (who: Musician) => who.do.erase({ id: named(who, 'Operator') })
    if (isDecision)
      await away(async () => {
        await change(ann, 'Operator', { 'p:1': 3 })
        await erase(ben)
      })
    for (const { computer } of [ann, ben]) computer.network.latency = [500, 500]
    await erase(ann)
    await clock.finish(ann.session.undo.undoStep())
    await clock.runAsync('300 ms')
    if (isDecision) conflictsOf(ben).keep('mine', 1)
    else await erase(ben)
    await settle(20)
    deepEqual([has(ann, 'Operator'), has(ben, 'Operator')], [false, false])
    await close()
  }
})

test("a note that Live hadn't got yet when its clip was deleted comes back with the clip", async (t) => {
  const { ann, ben, clock, settle } = await song(t)
  const clip = named(ann, 'Riff')
  await ben.do.notes({ clip: named(ben, 'Riff'), add: [{ props: { pitch: 72 } }] })
  const { doc } = ann.session.client
  await clock.until(() => doc.children(ann.session.sync.ids.toDoc(clip), 'note').length === 2)
  await ann.do.erase({ id: clip })
  await clock.finish(ann.session.undo.undoStep())
  await settle()
  equal(ann.live.set.tree.children(named(ann, 'Riff'), 'note').length, 2)
  assertSameSets(ann, ben)
})

test('undoing the delete of a track that a collaborator changed brings back what the session has', async (t) => {
  const { ann, ben, away, settle, clock } = await song(t)
  const work = async (volume: number): Promise<void> => {
    await ben.do.erase({ id: named(ben, 'Lead') })
    await change(ann, 'Lead', { volume })
  }
  const offline = async (volume: number): Promise<void> => {
    ben.computer.network.cut()
    await work(volume)
    ben.computer.network.restore()
    await settle()
  }
  const appUndo = () => clock.finish(ben.session.undo.undoStep())
  const undos: [volume: number, part: () => Promise<unknown>, undo: () => Promise<unknown>][] = [
    [0.25, () => away(() => work(0.25)), () => ben.do.undo()],
    [0.5, () => offline(0.5), appUndo],
    // Live's own Undo would take this back.
    [
      0.75,
      () =>
        offline(0.75)
          .then(() => ann.do.addTracks({}))
          .then(() => settle()),
      appUndo,
    ],
  ]
  for (const [volume, part, undo] of undos) {
    await part()
    deepEqual([statuses(ben).includes('open'), has(ben, 'Lead')], [true, false])
    await undo()
    await settle()
    deepEqual([statuses(ben).includes('open'), volumes(ann, ben)], [false, [volume, volume]])
    deepEqual([has(ann, 'Riff'), has(ann, 'Operator')], [true, true])
    assertSameSets(ann, ben)
  }
})

test('an Undo in a track that others have deleted leaves the conflict over it open', async (t) => {
  const { ann, ben, settle, clock } = await song(t)
  ben.computer.network.cut()
  await change(ben, 'Lead', { volume: 0.25 })
  await ann.do.erase({ id: named(ann, 'Lead') })
  ben.computer.network.restore()
  await settle()
  equal((await clock.finish(ben.session.undo.undoStep())).done, false)
  await settle()
  deepEqual([statuses(ben), has(ann, 'Lead'), has(ben, 'Lead')], [['open'], false, true])
})

test('the version of a deleted track is one of the track itself once the delete is undone', async (t) => {
  const { ann, ben, away, settle, clock } = await song(t)
  await away(async () => {
    await change(ben, 'Lead', { volume: 0.25 })
    await ben.do.notes({ clip: named(ben, 'Riff'), add: [{ props: { pitch: 72 } }] })
    await ann.do.erase({ id: named(ann, 'Lead') })
  })
  // Live's own Undo would take this back.
  await ben.do.addTracks({})
  await settle()
  await clock.finish(ann.session.undo.undoStep())
  await settle()
  const [before, after] = volumes(ann, ben)
  deepEqual([statuses(ben), after], [['open'], 0.25])
  for (const decide of ['keep', 'restore', 'restore'] as const) {
    if (decide === 'keep') conflictsOf(ben).keep('mine', 1)
    else conflictsOf(ben).restore(1)
    await settle()
    assertSameSets(ann, ben)
    const isMine = statuses(ben)[0] === 'mine'
    deepEqual(
      [volumes(ann)[0], ann.session.client.doc.noteCount(named(ann, 'Riff'))],
      isMine ? [0.25, 2] : [before, 1],
    )
  }
})

test("a deleted clip that Live's own Undo brings back is the clip of the undecided version", async (t) => {
  for (const presses of ["the app's Undo", "Live's"]) {
    const { ann, ben, away, settle, clock, close } = await song(t)
    await away(async () => {
      await change(ben, 'Riff', { color: 7 })
      await ann.do.erase({ id: named(ann, 'Riff') })
    })
    if (presses === "Live's") await ann.do.undo()
    else equal((await clock.finish(ann.session.undo.undoStep())).live, true)
    await settle()
    deepEqual(statuses(ben), ['open'])
    conflictsOf(ben).keep('mine', 1)
    await settle()
    assertSameSets(ann, ben)
    const clips = [...ann.live.set.tree.all()].filter(({ type }) => type === 'clip')
    deepEqual([presses, ...clips.map(({ props }) => props.color)], [presses, 7])
    await close()
  }
})

test('a version that gives way to work in an older Set can still be had', async (t) => {
  const { ann, ben, settle, clock } = await song(t)
  const notes = () => ann.session.client.doc.noteCount(named(ann, 'Riff'))
  ben.computer.network.cut()
  await ben.do.notes({ clip: named(ben, 'Riff'), add: [{ props: { pitch: 72 } }] })
  await ann.do.erase({ id: named(ann, 'Riff') })
  await clock.runAsync('3 s')
  ben.computer.network.restore()
  await settle()
  await clock.finish(ben.leave())
  await clock.finish(ben.restartLive())
  await change(ben, 'Riff', { color: 7 })
  await clock.finish(ben.join())
  await settle()
  deepEqual(statuses(ben), ['open', 'theirs'])
  conflictsOf(ben).keep('mine', 1)
  await settle()
  equal(notes(), 1)
  conflictsOf(ben).restore(2)
  await settle()
  deepEqual([notes(), valueOf(ann, 'Riff', 'color')], [2, 7])
  assertSameSets(ann, ben)
})

test("a version too large for its record outlasts a failed save, and is only its author's to keep", async (t) => {
  const { ann, ben, away, clock, settle } = await song(t)
  await clock.finish(ben.leave())
  const add = Array.from({ length: 14_000 }, (_, i) => ({
    props: { pitch: 20 + (i % 100), start: 8 + Math.floor(i / 100) },
  }))
  await ben.do.notes({ clip: named(ben, 'Riff'), add })
  await ann.do.erase({ id: named(ann, 'Lead') })
  const session = ben.newSession()
  const save = t.mock.method(session.store!, 'savePrefs', () =>
    Promise.reject(new Error('the disk is full')),
  )
  await clock.finish(session.start())
  await settle(3)
  ok(save.mock.callCount() > 0)
  save.mock.restore()

  const refusal = /Only ben's computer has that version of /
  for (const which of ['mine', 'both'] as const) match(conflictsOf(ann).keep(which, 1), refusal)
  await away()
  deepEqual(statuses(ann), ['open'])
  equal(conflictsOf(ben).keep('mine', 'all'), 'Kept your version of 1 conflict.')
  await settle()
  equal(ann.session.client.doc.noteCount(named(ann, 'Riff')), 14_001)
})

test('a clip that lies under another only in an undecided version moves nothing in the session', async (t) => {
  const { ann, ben, track, settle } = await song(t)
  const draw = (who: Musician, start: number, name: string) =>
    who.do.addClips({
      track: named(who, 'Lead'),
      props: { view: 'arrangement', start, length: 4, name },
    })
  await draw(ben, 0, 'Verse')
  await settle()
  ben.computer.network.cut()
  await change(ben, 'Verse', { start: 16 })
  await change(ann, 'Verse', { start: 8 })
  await settle(30)
  ben.computer.network.restore()
  await settle(40)
  await draw(ann, 16, 'Chorus')
  await settle(40)
  deepEqual(ann.live.set.tree.children(track, 'take'), [])
  deepEqual(statuses(ben), ['open'])
  conflictsOf(ben).keep('mine', 1)
  await settle(40)
  assertSameSets(ann, ben)
  ok(has(ann, 'Verse') && has(ann, 'Chorus'))
})

for (const latency of [120, 700]) {
  test(`a clip dragged into a scene that somebody deletes at that moment stays, and is asked about (${latency} ms apart)`, async (t) => {
    const { ann, ben, clock, settle } = await band(t, { people: { ann: {}, ben: {} } })
    const { tree } = ann.live.set
    const [track, scenes] = [tree.order('tracks')[0]!, tree.order('scenes')]
    const id = await ann.do.addClips({
      track,
      props: { view: 'session', scene: scenes[0]!, name: 'Riff' },
    })
    await settle()
    for (const { computer } of [ann, ben]) computer.network.latency = [latency, latency]
    const idOfBens = (one: string): string =>
      ben.session.sync.ids.toLive(ann.session.sync.ids.toDoc(one))
    await ben.do.move({ id: idOfBens(id), scene: idOfBens(scenes[3]!) })
    await clock.runAsync(latency * 1.25)
    await ann.do.erase({ id: scenes[3]! })
    await settle()
    const { conflicts } = ben.session.sync
    equal(ben.live.set.tree.get(idOfBens(id))?.props.name, 'Riff')
    deepEqual(
      conflicts.list().map(({ status }) => status),
      ['open'],
    )
    conflicts.keep('mine', 'all')
    await settle()
    assertSameSets(ann, ben)
    ok([...tree.all()].some(({ props }) => props.name === 'Riff'))
  })
}

test('a track dragged out of a group that somebody deletes at that moment stays, and is asked about', async (t) => {
  const { ann, ben, settle } = await song(t)
  const tracks = await Promise.all(['Kick', 'Snare'].map((name) => ann.do.addTracks({ name })))
  await ann.do.set({ id: await ann.do.group({ tracks }), props: { name: 'Drums' } })
  await settle()
  await ben.do.move({ id: named(ben, 'Snare'), group: null })
  await ann.do.erase({ id: named(ann, 'Drums') })
  await settle()
  deepEqual(statuses(ben), ['open'])
  conflictsOf(ben).keep('mine', 'all')
  await settle()
  assertSameSets(ann, ben)
  deepEqual(
    ['Drums', 'Kick', 'Snare'].map((name) => has(ann, name)),
    [false, false, true],
  )
})

test('two clips drawn on a track that somebody deletes at that moment both reach them with the next edit', async (t) => {
  const { ann, ben, clock, settle, track } = await song(t)
  for (const { computer } of [ann, ben]) computer.network.latency = [120, 120]
  const id = named(ben, 'Lead')
  const draw = (name: string, start: number): Promise<unknown> =>
    ben.do.addClips({ track: id, props: { view: 'arrangement', start, length: 4, name } })
  await draw('Hook', 64)
  await draw('Fill', 72)
  await clock.runAsync(50)
  await ann.do.erase({ id: track })
  await clock.runAsync('1 s')
  deepEqual(statuses(ben), ['open', 'open'])
  await change(ben, 'Hook', { color: 7 })
  await settle()
  conflictsOf(ben).keep('mine', 'all')
  await settle()
  assertSameSets(ann, ben)
  ok(has(ann, 'Hook') && has(ann, 'Fill'))
})

test('a conflict that a changed app has made up keeps nobody out', async (t) => {
  const { ann, ben, clock, settle } = await band(t)
  const { client } = ann.session
  let authorPeer: string | undefined
  client.on('batch', ({ actor }) => (authorPeer = actor.peer))
  await ben.do.addTracks({ name: 'Bass' })
  await settle()
  const target = ann.live.set.tree.order('tracks')[0]!
  const mine = [{ op: 'create', id: 'none' }]
  const who = { author: 'ben', authorPeer: authorPeer!, at: 5 }
  const props = { target, kind: 'value', mine, theirs: [], status: 'open', ...who }
  client.submit([{ op: 'create', id: 'made-up', type: 'conflict', parent: 'song', props }])
  await settle()
  await clock.finish(ben.leave())
  await clock.finish(ben.join())
  await settle()
  await ann.do.rename({ id: target, name: 'Pad' })
  await settle()
  assertSameSets(ann, ben)
})

test('an edit decides all conflicts over one value at once', async (t) => {
  const { ann, ben, settle } = await song(t)
  const [{ client }, own] = [ann.session, ben.session.client]
  const target = ann.session.sync.ids.toDoc(named(ann, 'Lead'))!
  const record = (volume: number) => ({
    target,
    kind: 'value',
    mine: [{ op: 'set', id: target, props: { volume } }],
    author: 'ben',
    authorPeer: 'installation-ben',
  })
  const volumes = [0.1, 0.2, 0.3, 0.4, 0.5]
  client.submit(
    volumes.map((volume) => ({
      op: 'create',
      id: `record-${volume * 10}`,
      type: 'conflict',
      parent: 'song',
      props: record(volume),
    })),
  )
  await settle()
  // Each decision would have all that are left looked at again.
  const looks = t.mock.method(own, 'replaceHolds').mock
  await change(ben, 'Lead', { volume: 0.7 })
  await settle()
  deepEqual(
    statuses(ann),
    volumes.map(() => 'mine'),
  )
  equal(looks.callCount(), 1)
})

test('a version that the session has no room for still plays in its own Live', async (t) => {
  const { ann, ben, away, settle } = await song(t)
  const props = { target: ann.session.sync.ids.toDoc(named(ann, 'Lead'))!, kind: 'value' }
  ann.session.client.submit(
    Array.from({ length: 10_000 }, (_, i) => ({
      op: 'create',
      id: `record-${i}`,
      type: 'conflict',
      parent: 'song',
      props,
    })),
  )
  await settle()
  await away(async () => {
    await change(ann, 'Lead', { volume: 0.5 })
    await change(ben, 'Lead', { volume: 0.25 })
  })
  deepEqual(volumes(ann, ben), [0.5, 0.25])
})

test('a deleted track can be had back with a rack of thousands of knobs', async (t) => {
  const { ann, ben, away, settle } = await song(t)
  const id = ann.session.sync.ids.toDoc(named(ann, 'Operator'))!
  const knobs = Array.from({ length: 5000 }, (_, i) => [`n:0a0a0a:0.0:Reverb:${i}`, 0.5])
  ann.session.client.submit([{ op: 'set', id, props: Object.fromEntries(knobs) }])
  await settle()
  await away(async () => {
    await change(ann, 'Lead', { volume: 0.5 })
    await ben.do.erase({ id: named(ben, 'Lead') })
  })
  conflictsOf(ben).keep('mine', 1)
  await settle()
  match(conflictsOf(ann).restore(1), /^Restored /)
  await settle()
  deepEqual([has(ann, 'Lead'), has(ben, 'Lead')], [true, true])
})
