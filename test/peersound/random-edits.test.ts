/*
 * Lets three people edit a synthesizer track at random, with lost connections in between, and
 * checks only the end result. After two quiet minutes the pitches found in each file on Ben's
 * track must be those of the clip's notes in his document. Nothing is asserted during the edits,
 * so passing trouble is allowed as long as it heals.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { band } from '../world/index.ts'
import { addClip, note, owner, pitchesIn, scoreOn, synthTrack } from './peer-sound.testing.ts'

const SEEDS = (process.env.PEERSOUND_SEEDS ?? '1').split(' ').map(Number)
const EDITS = 40

for (const seed of SEEDS) {
  test(`whatever is edited and cut off meanwhile, each clip ends with its own sound (seed ${seed})`, async (t) => {
    // Ann has both plug-ins and Cy only the first, so while `Hall` is on the track, only Ann has
    // the whole chain.
    const people = {
      ann: owner('Nova', 'Hall'),
      ben: {},
      cy: { render: true, live: { plugins: ['Nova'] } },
    }
    const { ann, ben, cy, clock, random, settle, logged } = await band(t, { seed, people })
    const { track, device } = await synthTrack(ann)
    await settle()
    const pitch = (): number => 69 + 2 * random.int(6)

    for (let edit = 0; edit < EDITS; edit++) {
      const who = random.pick([ann, ben, cy])
      const { tree } = who.live.set
      const clip = random.pick(tree.children(track, 'clip')).id
      // The second device on the track, if there is one. It decides whether the effect edit below
      // erases `Hall` or loads it.
      const [, effect] = ann.live.set.tree.order(`devices:${track}`)
      // The edit that removes notes spares the clip's first one, so it doesn't leave a clip
      // without a pitch to look for.
      await random.pick<() => unknown>([
        () => who.do.notes({ clip, add: [{ props: note(pitch()) }] }),
        () =>
          who.do.notes({
            clip,
            remove: tree
              .children(clip, 'note')
              .slice(1)
              .map(({ id }) => id),
          }),
        () => addClip(who, track, 4 * (edit + 1), pitch()),
        () => ann.do.pickSound({ id: device, sound: `Patch ${random.int(3)}` }),
        () =>
          effect
            ? ann.do.erase({ id: effect })
            : ann.do.load({ track, device: 'Hall', plugin: true }),
        () => who.do.cut(),
        () => who.computer.network.drop(),
      ])()
      await clock.runAsync(`${random.int(6000)} ms`)
    }
    await clock.runAsync('2 min')

    const { doc } = ben.session.client
    const wanted = doc.children(track, 'clip').map(({ id, props }) => {
      const pitches = doc.children(id, 'note').map((one) => one.props.pitch as number)
      // A pitch that was added twice counts once, and the sort is by number: 75, 69, 75 becomes
      // [69, 75].
      return [props.start, [...new Set(pitches)].toSorted((a, b) => a - b)]
    })
    assert.deepEqual(
      scoreOn(ben, track).map(({ at, file }) => [at, pitchesIn(file)]),
      wanted,
    )
    // However often the chain and the connections changed, Ben's Live must not be left with a
    // second Player.
    assert.equal(ben.live.addOns.players.length, 1)
    assert.deepEqual(
      logged.filter(({ message }) => /renders failed|could not be rendered/.test(message)),
      [],
    )
  })
}
