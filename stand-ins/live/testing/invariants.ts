// The invariants of every Live Set, whatever is done to it.
import assert from 'node:assert/strict'
import { endOf, startOf } from '../actions/clips.ts'
import { groupOf } from '../actions/layout.ts'
import type { LiveObject } from '../set/objects.ts'
import type { OpenSet } from '../set/open-set.ts'

const TINY = 1e-6

/** In any order of time, each ends before the next begins. */
function apart(objects: LiveObject[], end: (object: LiveObject) => number, what: string): void {
  const inTime = objects.toSorted((a, b) => startOf(a) - startOf(b))
  for (let i = 0; i + 1 < inTime.length; i++) {
    assert.ok(end(inTime[i]!) <= startOf(inTime[i + 1]!) + TINY, what)
  }
}

export function assertInvariants(set: OpenSet): void {
  const { tree } = set
  const tracks = tree.order('tracks')
  assert.ok(tracks.length > 0 && tree.order('scenes').length > 0, 'a track and a scene stay')
  const open: string[] = []
  for (const id of tracks) {
    const track = set.get(id, 'track')
    while (open.length > 0 && open.at(-1) !== groupOf(track)) open.pop()
    assert.equal(open.at(-1) ?? null, groupOf(track), 'a track stands in the run of its group')
    open.push(id)
    if (track.props.kind === 'group') {
      assert.ok(
        tracks.some((other) => groupOf(set.get(other)) === id),
        'no group is empty',
      )
    }

    const kinds = tree.order(`devices:${id}`).map((device) => set.get(device).props.kind)
    assert.ok(kinds.filter((kind) => kind === 'instrument').length <= 1, 'one instrument a track')
    const clips = tree.children(id, 'clip')
    const slots = clips
      .filter(({ props }) => props.view === 'session')
      .map(({ props }) => props.scene)
    assert.equal(new Set(slots).size, slots.length, 'one clip a slot')
    const arranged = clips.filter(({ props }) => props.view === 'arrangement')
    for (const lane of Map.groupBy(arranged, ({ props }) => props.take ?? null).values()) {
      apart(lane, endOf, 'one clip at a time')
    }
    for (const clip of clips) {
      assert.ok((clip.props.length as number) > 0, 'a clip has a length')
      const keys = Map.groupBy(tree.children(clip.id, 'note'), ({ props }) => props.pitch)
      for (const notes of keys.values()) {
        apart(notes, (note) => startOf(note) + (note.props.duration as number), 'one note a key')
      }
    }
  }
  const times = tree.children('song', 'locator').map(({ props }) => props.time)
  assert.equal(new Set(times).size, times.length, 'one locator at a time')
}
