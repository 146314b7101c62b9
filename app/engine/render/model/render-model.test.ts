/*
 * Checks that the results RenderModel keeps between edits never differ from newly computed ones,
 * and that keeping them saves the work it should. Random edits and rebases compare a long-lived
 * model with a new one, and object identity shows which clip records survived an edit. A child
 * process then has to reach the same signatures under other surroundings, and the last test races
 * `prepare` against the event loop to see whether it needs more than one turn.
 */
import assert from 'node:assert/strict'
import { execFileSync } from 'node:child_process'
import { join } from 'node:path'
import { test } from 'node:test'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { Doc, SONG_ID } from '@vantoro/core'
import type { DocOp } from '@vantoro/core'
import { randomOp, seededRandom } from '@vantoro/core/testing'
import type { SeededRandom } from '@vantoro/core/testing'
import { Song, randomPluginSong } from '../song.testing.ts'
import { RenderModel } from './render-model.ts'
import { everythingOf, signaturesOf } from './signatures.testing.ts'

const SEEDS = Number(process.env.SEEDS ?? 5)

/** Operations over the whole schema seldom hit a knob that the model reads. */
function randomEdit(random: SeededRandom, doc: Doc): DocOp {
  // Without a device there is no knob to set, so the general operation is used. Otherwise about a
  // quarter of the edits write a knob, some with values far outside a usual range.
  const devices = doc.all().filter(({ type }) => type === 'device')
  if (devices.length === 0 || random.chance(0.75)) return randomOp(random, doc)
  const value = random.pick([0, 1, 2, 3, 14, -1, -300, 0.5, 127, 1e9, random() * 100])
  return { op: 'set', id: random.pick(devices).id, props: { [`p:${random.int(20)}`]: value } }
}

test('after any edit, what was kept equals what a fresh copy of the document gives', () => {
  for (let seed = 1; seed <= SEEDS; seed++) {
    const random = seededRandom(seed)
    const platform = random.pick(['win32', 'darwin'] as const)
    // One model serves all 80 edits of a seed, so that results kept from earlier documents get the
    // chance to be wrongly reused.
    const model = new RenderModel(platform)
    let { doc } = randomPluginSong(random, 2, 2, 4)
    let confirmed = doc.clone()
    for (let n = 0; n < 80; n++) {
      const op = randomEdit(random, doc)
      doc.apply(op)
      // As a client does when it rebases: some of its edits are gone from the new document.
      if (random.chance(0.1)) doc = confirmed.clone()
      else if (random.chance(0.3)) confirmed = doc.clone()
      // The round trip through a snapshot gives the new model a document built from plain data,
      // with nothing kept from earlier edits.
      const fresh = everythingOf(new RenderModel(platform), Doc.fromSnapshot(doc.toSnapshot()))
      assert.ok(
        everythingOf(model, doc) === fresh,
        `seed ${seed}, edit ${n}: ${JSON.stringify(op)}`,
      )
    }
  }
})

test('an edit computes only the clips that it touches', () => {
  const song = new Song()
  const track = song.track()
  song.plugin(track)
  const [first] = [0, 4].map((start) => song.clip(track, [[60, 0, 1]], { start }))
  const model = new RenderModel('darwin')
  // The render records come first, then the live ones, so the edited first clip stands at places 0
  // and 2.
  const records = (doc: Doc): unknown[] => [
    ...model.rendersOf(doc, track).clips,
    ...model.liveRendersOf(doc, track).clips,
  ]
  const keptAfter = (edit: () => unknown): boolean[] => {
    const before = records(song.doc)
    edit()
    // Compares by identity: a record that was made again, or copied because its clip is now
    // another node object, counts as not kept.
    return records(song.doc.clone()).map((record, n) => record === before[n])
  }
  const note = song.doc.children(first!, 'note')[0]!.id
  assert.deepEqual(
    keptAfter(() => song.set(note, { pitch: 61 })),
    [false, true, false, true],
  )
  // The volume changes the track's subtree, so the track's result is made again, but the context
  // of its clips leaves the mixer out.
  assert.deepEqual(
    keptAfter(() => song.set(track, { volume: 0.3 })),
    [true, true, true, true],
  )
  assert.deepEqual(
    keptAfter(() => song.set(SONG_ID, { loopStart: 4 })),
    [true, true, true, true],
  )
})

test('a process in another locale and time zone computes the same signatures from shuffled snapshots', () => {
  const random = seededRandom(77)
  const docs = Array.from({ length: 12 }, () => randomPluginSong(random).doc)
  const shuffled = docs.map((doc) => {
    const { schema, nodes } = doc.toSnapshot()
    for (const node of nodes)
      node.props = Object.fromEntries(random.shuffle(Object.entries(node.props)))
    return { schema, nodes: random.shuffle(nodes) }
  })
  const printed = execFileSync(
    process.execPath,
    [join(import.meta.dirname, 'signatures.testing.ts')],
    {
      input: JSON.stringify(shuffled),
      env: { ...process.env, LC_ALL: 'tr_TR.UTF-8', LANG: 'tr_TR.UTF-8', TZ: 'Asia/Kathmandu' },
      encoding: 'utf8',
    },
  )
  const own = docs.map((doc) => signaturesOf(new RenderModel('win32'), doc))
  // Guards against an empty success: two sides that computed next to nothing would also be equal.
  assert.ok(new Set(own.flat()).size > 300)
  assert.deepEqual(JSON.parse(printed), own)
})

test('a whole song is prepared over several turns, and given up while its tempo moves', async () => {
  const song = randomPluginSong(seededRandom(1), 3, 50, 2)
  const tracks = song.doc.children(SONG_ID, 'track').map(({ id }) => id)
  const model = new RenderModel('win32')
  const prepare = (): Promise<boolean> => model.prepare('rendersOf', song, tracks)
  // When everything is already kept, `prepare` settles before the immediate fires and wins; when
  // it has to wait for a turn itself, 'later' wins.
  const withinTurn = () => Promise.race([nextTurn('later'), prepare()])
  // The call runs its first batch at once and returns at its first wait, so the tempo below
  // changes in the middle of the work.
  const overtaken = prepare()
  song.set(SONG_ID, { tempo: 97 })
  assert.equal(await overtaken, false)
  // The `prepare` that loses this race isn't cancelled; it fills the same caches as the call after
  // it.
  assert.equal(await withinTurn(), 'later')
  assert.equal(await prepare(), true)
  assert.equal(await withinTurn(), true)
})
