/*
 * Plays a song through a recorded plug-in while three people edit it at random, and checks after
 * every edit that no clip has been given the capture of something else. A map of the sounds that
 * Ann's Live has had, extended at each change of patch, lets the check work out what a clip should
 * sound like. After the edits the song is played once more from a settled state, and then every
 * clip that isn't muted must have its capture.
 */
import assert from 'node:assert/strict'
import { join } from 'node:path'
import { test } from 'node:test'
import { readSound } from '../../app/engine/peersound/index.ts'
import { TAP_RATE } from '../../stand-ins/player/index.ts'
import type { SongNote } from '../../stand-ins/player/index.ts'
import {
  behindEffect,
  eventsOf,
  isArmed,
  novaSound,
  player,
  propsOf,
  tapsOn,
} from './captures.testing.ts'
import { addClip, note, scoreOn } from './peer-sound.testing.ts'

const SEEDS = (process.env.CAPTURE_SEEDS ?? '1').split(' ').map(Number)
const EDITS = 40

for (const seed of SEEDS) {
  test(`whatever is edited while it plays, no clip has a sound that it isn't (seed ${seed})`, async (t) => {
    const made = await behindEffect(t, player('Nova'), {}, seed)
    const { ann, ben, cy, track, device, clock, random, play } = made
    const { client, sync } = ann.session
    const captures = join(ann.computer.dataDir, 'cache', 'render', 'captures')

    /** By Live's word for them. */
    const states = new Map<unknown, Uint8Array>()
    const noteState = (): void => {
      const { props, inside } = ann.live.set.get(device)
      // Earlier states stay in the map, because the signature in the document may still be that of
      // an older patch when the check runs.
      states.set(props._pstate, inside!.sound!)
    }
    noteState()

    const assertOwnSounds = async (): Promise<void> => {
      const word = propsOf(ann, device).pluginSig
      for (const { clip, steps } of sync.devices['scope'].model.liveRendersOf(client.doc, track)
        .clips) {
        const { current } = steps.find(({ deviceId }) => deviceId === device) ?? {}
        // A clip with no capture passes here, since only a wrong one is an error. The assertions
        // at the end demand that captures exist.
        if (!current) continue
        const notes = client.doc.children(clip.id, 'note').map(({ props }) => props as unknown)
        const own = clip.props.muted === true ? [] : (notes as SongNote[])
        const expected = novaSound(own, TAP_RATE, states.get(word))
        const { frames } = (await readSound(join(captures, current.name)))!
        // Only the expected length is compared. A file that is too short fails, as a missing frame
        // gives NaN, which is not below 1e-5.
        const same = expected.every((sample, i) => Math.abs(sample - frames[i]!) < 1e-5)
        assert.ok(same, `${clip.id} has ${current.name}\n${eventsOf(ann)}`)
      }
    }

    for (let edit = 1; edit <= EDITS; edit++) {
      const who = random.pick([ann, ben, cy])
      const there = who.session.sync.ids.toLive(track)
      const { tree } = who.live.set
      const clip = random.pick(tree.children(there, 'clip')).id
      // A start of its own for each edit: 8 for the first, 320 for the 40th.
      const free = 8 * edit
      const add = () =>
        who.do.notes({ clip, add: [{ props: note(69 + random.int(12), random.int(2)) }] })
      await random.pick<() => unknown>([
        add,
        async () => {
          const remove = await add()
          await clock.runAsync(`${random.int(3000)} ms`)
          await who.do.notes({ clip, remove })
        },
        () => addClip(who, there, free, 69 + random.int(12)),
        () => who.do.set({ id: clip, props: { start: free } }),
        () => who.do.set({ id: clip, props: { muted: random.int(2) === 1 } }),
        async () => {
          await ann.do.openWindow({ id: device })
          await ann.do.pickSound({ id: device, sound: `Patch ${random.int(3)}` })
          await ann.do.openWindow({ id: device, open: false })
          // Has to follow `pickSound`, or the new patch's sound would be absent from the map.
          noteState()
        },
        () => who.do.cut(),
        () => who.computer.network.drop(),
        () => ann.do.play({ at: 8 * random.int(edit) }),
        () => ann.do.play({ at: 0 }),
        () => ann.do.stop(),
      ])()
      await clock.runAsync(`${random.int(6000)} ms`)
      await assertOwnSounds()
    }
    await ann.do.stop()
    await clock.runAsync('2 min')
    await play(ann, (EDITS + 2) * 4000)
    await assertOwnSounds()

    // Both lists hold strings such as `8 current` and are sorted, so order doesn't count. A muted
    // clip must have no line at all.
    const scored = scoreOn(ben, track).map(({ at, state }) => `${at} ${state}`)
    const heard = client.doc
      .children(track, 'clip')
      .flatMap(({ props }) => (props.muted === true ? [] : `${Number(props.start)} current`))
    assert.deepEqual(scored.toSorted(), heard.toSorted(), eventsOf(ann))
    const [tap, ...more] = tapsOn(ann, track)
    assert.ok(tap && more.length === 0 && isArmed(ann, tap.link))
  })
}
