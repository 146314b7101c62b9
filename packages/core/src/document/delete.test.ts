/*
 * Checks which nodes and keys a delete takes with it, and in which order it reports them. Most
 * tests start from the small song, add nodes that should and should not be hit, and pass the
 * deleted id to a helper that compares the forecast with the real delete. The expected lists are
 * in order, since a reader of the changes sees the cause before what follows from it. The last
 * test asks, without deleting, whether a batch would leave a Set with too little.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { SONG_ID, laneId } from '../base/index.ts'
import { expectConsistent } from '../testing/index.ts'
import type { CheckedDoc } from '../testing/index.ts'
import { Doc, lastOne } from './index.ts'
import type { DocChange, DocOp } from './index.ts'
import {
  NOTE,
  arrangementClip,
  create,
  envelope,
  lane,
  remove,
  sessionClip,
  set,
  smallSong,
} from './small-song.testing.ts'

/** What the delete did, in short: "-verse", or "synth.group=null". */
function effects(song: CheckedDoc, id: string): string[] {
  // Has to be read before the delete; afterwards the node is gone and the forecast would be empty.
  const { deleted, changed } = song.doc.deletionEffects(id)
  const result = song.apply(remove(id))
  assert.ok(result.status === 'applied')
  const short = (change: DocChange): string =>
    change.kind === 'delete'
      ? `-${change.node.id}`
      : change.kind === 'set'
        ? `${change.id}.${change.key}=${JSON.stringify(change.value)}`
        : change.kind
  const done = result.changes.map(short)
  // The forecast names the same nodes.
  const gone = done.filter((what) => what.startsWith('-')).map((what) => what.slice(1))
  // Sorted on both sides, because the forecast is a set and promises no order.
  assert.deepEqual([...deleted].toSorted(), gone.toSorted())
  const touched = result.changes.flatMap((change) => (change.kind === 'set' ? change.id : []))
  // A node that is both changed and deleted counts as deleted. When inner names itself as its
  // group, the changes touch inner and group, but the forecast lists just group as changed.
  assert.deepEqual(changed, new Set(touched).difference(deleted))
  expectConsistent(song.doc)
  return done
}

test('deleting what is gone is no error', () => {
  const song = smallSong()
  assert.equal(song.apply(remove('gone')).status, 'noop')
  const none = { deleted: new Set(), changed: new Set() }
  // One id is absent and the other is a singleton, which a delete refuses, so neither has effects.
  assert.deepEqual(
    [song.doc.deletionEffects('gone'), song.doc.deletionEffects('master')],
    [none, none],
  )
})

test('a scene takes the clips in its slots, with all they hold', () => {
  const song = smallSong()
  song.apply(create('clip', 'chorus', 'synth', sessionClip('scene2')))
  song.apply(create('clip', 'voice', 'vocals', sessionClip('scene1', 'audio')))
  // The track order decides: verse on synth with its note, then voice on vocals. The chorus clip
  // stays, as its slot is in scene2.
  assert.deepEqual(effects(song, 'scene1'), ['-scene1', '-verse', '-note1', '-voice'])
})

test('a return takes its sends and its automation wherever they are', () => {
  const song = smallSong()
  const send = 'mixer:send:reverb'
  const away = [lane('master', `${send}:mod`), lane('reverb', send), envelope('verse', send)]
  // The lane for the echo send must survive; it is missing from the list below.
  for (const op of [...away, lane('synth', 'mixer:send:echo')]) song.apply(op)
  song.apply(set('synth', { 'ov:send:reverb': true, 'sendOn:reverb': true }))
  song.apply(set('echo', { 'send:reverb': 1 }))
  // The return's own send to itself is not reported as a change, since the whole node goes.
  song.apply(set('reverb', { 'send:reverb': 1 }))
  const [onMaster, onItself, inClip] = away.map((op) => `-${op.id}`)
  // Cleared keys come first, tracks before returns. The automation follows by holder: synth's
  // clip, the return itself, then the master.
  assert.deepEqual(effects(song, 'reverb'), [
    '-reverb',
    'synth.send:reverb=undefined',
    'synth.ov:send:reverb=undefined',
    'synth.sendOn:reverb=undefined',
    'echo.send:reverb=undefined',
    inClip,
    onItself,
    onMaster,
  ])
})

test('a device takes its automation on its own track', () => {
  const song = smallSong()
  const cutoff = envelope('verse', 'filter:1:mod')
  const own = lane('synth', 'filter:1')
  // Neither of the last two may go: one sits on another track, the other names filter2, which
  // merely begins with the same letters.
  for (const op of [cutoff, own, lane('vocals', 'filter:1'), lane('synth', 'filter2:1')]) {
    song.apply(op)
  }
  assert.deepEqual(effects(song, 'filter'), ['-filter', `-${own.id}`, `-${cutoff.id}`])
  assert.ok(song.doc.has(laneId('vocals', 'filter:1')))
})

test('deleting a take lane deletes its clips, deleting a group keeps its tracks', () => {
  const song = smallSong()
  // This clip is a child of synth and names the take lane in a prop, so it goes as a dependent,
  // not as a child.
  song.apply(create('clip', 'take2', 'synth', { ...arrangementClip(8), take: 'take1' }))
  assert.deepEqual(effects(song, 'take1'), ['-take1', '-take2'])
  assert.deepEqual(effects(song, 'group'), ['-group', 'synth.group=null'])
})

test('a groove is cleared where it is named by id, or by a name that no other groove has', () => {
  const song = smallSong()
  song.apply(set('intro', { groove: 'Swing' }))
  song.apply(set('verse', { grooveId: 'swing' }))
  song.apply(set('song', { defaultGroove: 'Swing', defaultGrooveId: 'swing' }))
  song.apply(create('groove', 'twin', SONG_ID, { name: 'Swing' }))
  // Two grooves are now called Swing, so intro, which has just the name, keeps it. The song loses
  // its name as well because its id points at the deleted groove.
  assert.deepEqual(effects(song, 'swing'), [
    '-swing',
    'song.defaultGrooveId=null',
    'song.defaultGroove=null',
    'verse.grooveId=null',
  ])
  // Twin is now the last groove with that name, so the name in intro leads nowhere and is cleared.
  assert.deepEqual(effects(song, 'twin'), ['-twin', 'intro.groove=null'])
})

test("a track's own delete comes first, then its children as siblings sort", () => {
  const song = smallSong()
  assert.deepEqual(effects(song, 'synth'), [
    '-synth',
    '-intro',
    '-verse',
    '-note1',
    '-filter',
    '-take1',
  ])
  assert.equal(song.doc.noteCount('verse'), 0)
})

test('groups that hold each other can be deleted', () => {
  const song = smallSong()
  song.apply(create('track', 'inner', SONG_ID, { kind: 'group', group: 'group' }))
  song.apply(set('group', { group: 'inner' }))
  song.apply(set('inner', { group: 'inner' }))
  // The group's reference to itself is cleared while it is still in the store, which works because
  // a node is removed after its references and dependents.
  assert.deepEqual(effects(song, 'inner'), ['-inner', 'inner.group=null', 'group.group=null'])
})

test('a Set keeps one scene and one audio or MIDI track', () => {
  const doc = Doc.empty()
  const ops: DocOp[] = [
    create('scene', 'scene1'),
    create('track', 'synth', SONG_ID, { kind: 'midi' }),
    create('track', 'group', SONG_ID, { kind: 'group' }),
    create('clip', 'verse', 'synth', sessionClip('scene1')),
    create('note', 'note1', 'verse', NOTE),
  ]
  for (const op of ops) doc.apply(op)
  const audio = create('track', 'vocals', SONG_ID, { kind: 'audio' })
  const track = 'a Set keeps one audio or MIDI track'
  // A replacement counts when it follows the delete in the batch and really adds an audio or MIDI
  // track; a group does not.
  const cases: [batch: DocOp[], reason: string | null][] = [
    [[remove('synth')], track],
    [[remove('synth'), audio], null],
    [[remove('synth'), create('track', 'more', SONG_ID, { kind: 'group' })], track],
    // It exists already, so the create is a no-op.
    [[remove('synth'), create('track', 'synth', SONG_ID, { kind: 'midi' })], track],
    [[remove('scene1')], 'a Set keeps one scene'],
    [[remove('group')], null],
    [[remove('verse')], null],
    [[remove('gone')], null],
    [[set('synth', { name: 'x' })], null],
  ]
  for (const [batch, reason] of cases) assert.equal(lastOne(doc, batch, 0), reason)
  // An audio track created earlier in the batch does not count; the document passed in doesn't
  // hold it yet.
  assert.equal(lastOne(doc, [audio, remove('synth')], 1), track)
  doc.apply(audio)
  doc.apply(create('scene', 'scene2'))
  assert.equal(lastOne(doc, [remove('synth')], 0), null)
  assert.equal(lastOne(doc, [remove('scene1')], 0), null)
})
