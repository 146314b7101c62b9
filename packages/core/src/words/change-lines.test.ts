/*
 * Checks the English lines that lists of changes turn into: their wording, order, merging and
 * length. Most tests set up nodes in a Session and then apply further ops. `session.lines` gives
 * the texts directly, while `session.edit` gives the changes, which are passed with `session.ben`
 * to `summarizeChanges` or `describeChanges`. Comparisons are of whole lists, so a surplus line or
 * a different order fails too.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { laneId } from '../base/index.ts'
import type { DocOp } from '../document/index.ts'
import { SAMPLE_EDITS } from './sample-edits.testing.ts'
import { describeChanges, limitLines, summarizeChanges } from './change-lines.ts'
import { gistOf } from './line-list.ts'
import {
  MIDI_CLIP,
  Session,
  create,
  envelope,
  lane,
  notes,
  remove,
  set,
} from './session.testing.ts'
import { takeLaneMove } from './take-lanes.ts'

test("a long series of edits is described in a musician's terms", () => {
  const session = new Session()
  // One session runs through the whole series, so each edit builds on the nodes and names that
  // earlier ones left. Moving or dropping a sample can change the lines of later ones.
  for (const [lines, ...ops] of SAMPLE_EDITS) assert.deepEqual(session.lines(...ops), lines)
})

/**
 * The setup ops are applied here, apart from the edits under test, so they give no lines in the
 * result.
 */
function withTrack(...ops: DocOp[]): Session {
  const session = new Session()
  session.edit(create('track', 't001', { kind: 'midi', name: 'Bass' }), ...ops)
  return session
}

test('identical lines about several nodes are merged, and created nodes are marked', () => {
  const session = new Session()
  const changes = session.edit(
    create('track', 't001', { kind: 'midi' }),
    create('track', 't002', { kind: 'midi' }),
    set('t001', { color: 255 }),
    create('clip', 'c001', MIDI_CLIP),
    ...notes('c001', 1),
  )
  // The two creations share a text: the first track gives the line its key and node, and the
  // second is listed in `also`. Only creations carry `made`. Notes come last and name their ids
  // under `notes` instead of a node.
  assert.deepEqual(summarizeChanges(session.ben, changes), [
    {
      text: 'added MIDI track',
      key: 't001|added MIDI track',
      subject: 't001|added MIDI track',
      node: 't001',
      also: ['t002'],
      made: true,
    },
    {
      text: 'recolored a track',
      key: 't001|recolored a track',
      subject: 't001|recolored a track',
      node: 't001',
    },
    {
      text: 'created clip on a track',
      key: 'c001|created clip on a track',
      subject: 'c001|created clip on a track',
      node: 'c001',
      made: true,
    },
    {
      text: 'added 1 note to a clip',
      key: 'notes:c001:added',
      subject: 'notes:c001',
      notes: { verb: 'added', ids: ['c001-n0'], where: 'a clip' },
    },
  ])
})

test('a line keeps the position of the first change and describes the final state', () => {
  const session = withTrack(create('clip', 'c001', MIDI_CLIP), ...notes('c001', 2))
  // The third of three generated notes, since the session already holds the first two.
  const [added] = notes('c001', 3).slice(2)
  // The rename stands first, where “Sub” was set, but its text comes from the second rename, whose
  // previous name is “Sub” and not “Bass”. The notes line names the track “Lead”, its final name.
  assert.deepEqual(
    session.lines(
      set('t001', { name: 'Sub' }),
      set('song', { tempo: 90 }),
      set('t001', { name: 'Lead' }),
      // Came and went: nothing to report.
      added!,
      remove(added!.id),
      // Changed, then removed: reported as removed.
      set('c001-n0', { pitch: 1 }),
      remove('c001-n0'),
    ),
    [
      'renamed track “Sub” to “Lead”',
      'set the tempo to 90 BPM',
      'removed 1 note from a clip on track “Lead”',
    ],
  )
})

test("a clip's move into a take lane is one line", () => {
  const session = withTrack(
    create('clip', 'c001', { ...MIDI_CLIP, name: 'Solo' }),
    ...notes('c001', 3),
    envelope('c001', 'mixer:pan'),
  )
  assert.deepEqual(session.lines(...takeLaneMove(session.ann, 'c001', 'Take 2')!), [
    'moved clip “Solo” into the take lane “Take 2” on track “Bass”',
  ])
  // The move puts a new clip in place of the old one, so the second move has to look up the id of
  // the copy. A blank lane name then gives "a take lane".
  const [copy] = session.ben.children('t001', 'clip')
  assert.deepEqual(session.lines(...takeLaneMove(session.ann, copy!.id, ' ')!), [
    'moved clip “Solo” into a take lane on track “Bass”',
  ])
})

test('cascaded deletes get no line of their own', () => {
  const session = withTrack(
    create('return', 'r001', { name: 'Echo' }),
    create('track', 't002', { kind: 'audio', 'send:r001': 1, 'sendOn:r001': true }),
    create('device', 'd001', { className: 'Eq8' }),
    create('take', 'k001', {}),
    create('clip', 'c001', { ...MIDI_CLIP, take: 'k001' }),
    lane('t001', 'd001:1'),
    lane('t001', 'mixer:volume'),
    lane('t002', 'mixer:send:r001'),
  )
  // The cases share one session and run in order. Deleting k001 takes clip c001 along, d001 takes
  // its lane, and r001 takes the send lane of t002; each still gives one line. The Volume lane is
  // deleted by itself, so it does get a line.
  const cases: [string, string[]][] = [
    ['k001', ['deleted take lane of track “Bass”']],
    ['d001', ['deleted device']],
    [laneId('t001', 'mixer:volume'), ['removed the Volume automation of track “Bass”']],
    ['r001', ['deleted return track “Echo”']],
  ]
  for (const [id, lines] of cases) assert.deepEqual(session.lines(remove(id)), lines)
})

test('a batch of 5,000 changes folds into a few lines', () => {
  const knobs = Array.from({ length: 2000 }, (_, i) => set('t001', { volume: i / 2000 }))
  const points = Array.from({ length: 1000 }, (_, i): DocOp => {
    return { op: 'splice', id: laneId('t001', 'mixer:pan'), from: i, to: i, points: [[i, 1]] }
  })
  // The lane exists before the batch, so its 1,000 splices read as "edited" and not as "added".
  const session = withTrack(lane('t001', 'mixer:pan'), create('clip', 'c001', MIDI_CLIP))
  assert.deepEqual(session.lines(...knobs, ...points, ...notes('c001', 2000)), [
    'changed the volume of track “Bass”',
    'edited the Pan automation of track “Bass”',
    'added 2000 notes to a clip on track “Bass”',
  ])
})

test('lines are cut to a limit, and gists compare them without their numbers', () => {
  const session = withTrack()
  // Four properties make four lines in the order they are written here. The default limit of 3
  // cuts off the loop line, which leaves "and 1 more change" in the singular.
  const changes = session.edit(set('song', { tempo: 90, swing: 0.5, metronome: true, loop: true }))
  assert.deepEqual(describeChanges(session.ben, changes), [
    'set the tempo to 90 BPM',
    'changed the swing amount',
    'turned the metronome on',
    'and 1 more change',
  ])
  assert.deepEqual(limitLines(['a', 'b', 'c', 'd', 'e'], 3), ['a', 'b', 'c', 'and 2 more changes'])
  // Exactly at the limit nothing is cut, so no remark is added.
  assert.deepEqual(limitLines(['a', 'b', 'c'], 3), ['a', 'b', 'c'])
  // A sign and a decimal point or comma belong to the number: "-3.5" and "1,5" each become one
  // "#", while the hyphen after the 2 in “2-Audio” stays.
  assert.equal(gistOf('moved “2-Audio” to -3.5 and 1,5'), 'moved “#-Audio” to # and #')
})
