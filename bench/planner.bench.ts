// Planning one collaborator's edit must not cost more in a large Set; a whole Set is planned at a join.
import { Doc, SONG_ID, keysBetween } from '@vantoro/core'
import type { DocNode, NodeType, Props } from '@vantoro/core'
import { deviceProps, seededRandom } from '@vantoro/core/testing'
import { IdMap, Shadow } from '../app/engine/live/index.ts'
import { plan } from '../app/engine/reconcile/index.ts'
import { amount, durations, fastest, median, report } from './tools/index.ts'

/**
 * Every track brings 17 clips, 680 notes and 3 devices, so with itself it makes 701 nodes: 300
 * tracks and their 30 groups come to 210,330, against 2,805 for 4 tracks.
 */
const CLIPS_OF_A_TRACK = 17
const NOTES_OF_A_CLIP = 40
const TRACKS_OF_A_GROUP = 10

/**
 * Each id has to exist in the small set too, which ends at track 3, and each value has to differ
 * from what makeSet gives: clip-2-3 starts at 3 * 8 = 24 there and is moved to 25. With an equal
 * value there would be no change to plan.
 */
const EDITS: Record<string, [id: string, props: Props]> = {
  note: ['note-2-3-4', { velocity: 1 }],
  clip: ['clip-2-3', { start: 25 }],
  knob: ['device-2-0', { 'p:3': 0.123 }],
  track: ['track-2', { volume: 0.1 }],
}

/**
 * The seed is the same at every call, so the tracks that both sets have get the same devices and
 * pitches, and only the size differs between the two measurements.
 */
function makeSet(tracks: number): Doc {
  const doc = Doc.empty()
  const random = seededRandom(1)
  const add = (type: NodeType, id: string, parent: string, props: Props, order?: string): void => {
    // A create that isn't applied is told by its status, so it is turned into an error here.
    // Otherwise a smaller set than the stated one would be timed.
    const { status } = doc.apply({ op: 'create', type, id, parent, props, ...(order && { order }) })
    if (status !== 'applied') throw new Error(`${id} wasn't made`)
  }
  for (const [t, order] of keysBetween(null, null, tracks).entries()) {
    const [track, group] = [`track-${t}`, `group-${Math.floor(t / TRACKS_OF_A_GROUP)}`]
    // The group is made just before the first track that names it and gets that track's order key:
    // tracks 10 to 19 belong to group-1, which is made at t = 10.
    if (!doc.has(group)) add('track', group, SONG_ID, { kind: 'group' }, order)
    add(
      'track',
      track,
      SONG_ID,
      { kind: 'midi', name: track, volume: 0.85, group, link: null },
      order,
    )
    for (const [d, place] of keysBetween(null, null, 3).entries()) {
      const props = { ...deviceProps(random, 64), kind: 'audio_effect', insertName: 'Synth' }
      add('device', `device-${t}-${d}`, track, props, place)
    }
    for (let c = 0; c < CLIPS_OF_A_TRACK; c++) {
      const clip = `clip-${t}-${c}`
      // Clips are 4 long and start every 8, so they never overlap. Their 40 notes of 0.1 fill them
      // from 0 to 4.
      add('clip', clip, track, { kind: 'midi', view: 'arrangement', start: c * 8, length: 4 })
      for (let n = 0; n < NOTES_OF_A_CLIP; n++) {
        const props = { pitch: 36 + random.int(48), start: n / 10, duration: 0.1, velocity: 100 }
        add('note', `note-${t}-${c}-${n}`, clip, props)
      }
    }
  }
  return doc
}

function mirrorOf(nodes: readonly DocNode[]): Shadow {
  // Nodes without an order key land together under one key, which is deleted next. Each remaining
  // list keeps the order in which the nodes came, so the caller decides the order of siblings in
  // the mirror.
  const listed = Map.groupBy(nodes, ({ type, parent }) => Shadow.orderKey(type, parent) ?? '')
  listed.delete('')
  const orders = Object.fromEntries(
    Array.from(listed, ([key, list]) => [key, list.map(({ id }) => id)]),
  )
  return Shadow.from({ nodes: [...nodes], orders })
}

/**
 * The returned function counts the commands and doesn't carry them out, so it can be run again and
 * again. It holds on to the document itself, so edits applied after this call are seen by the next
 * run.
 */
function planner(doc: Doc, shadow: Shadow): (dirty: string[]) => number {
  const abilities = { structure: true, links: true, sceneMoves: true, lanesLive: () => true }
  const none = { localOnly: new Set<string>(), failed: new Map<string, string>() }
  const deps = { doc, shadow, ids: new IdMap(), ...none, ...abilities, filePath: () => null }
  return (dirty) => plan(dirty, new Map(), deps).commands.length
}

const [small, large] = [makeSet(4), makeSet(300)]
/**
 * The mirrors have to be taken before the edits below. Made afterwards they would already hold the
 * new values, and there would be nothing to plan.
 */
const planners = [small, large].map((doc) => planner(doc, mirrorOf(doc.all())))
for (const [what, [id, props]] of Object.entries(EDITS)) {
  // Earlier edits stay in both documents, but only the id of the current one is passed as dirty.
  for (const doc of [small, large]) doc.apply({ op: 'set', id, props })
  // These runs are thrown away. They let the engine compile the code before anything is timed, so
  // that the first kind of edit isn't charged for it.
  for (const run of planners) durations(2000, () => run([id]))
  const [few = 0, many = 0] = planners.map((run) => 1000 * median(durations(1000, () => run([id]))))
  report(`one changed ${what} among 300 tracks`, many, 'µs', {
    // A changed track runs the passes over all tracks.
    atMost: what === 'track' ? 2000 : 2 * few,
    beside: `among 4: ${amount(few, 'µs')}`,
  })
}
const all = large.all()
/**
 * The mirror is of an empty document while every id is dirty, so the whole set has to be created.
 */
const run = planner(large, mirrorOf(Doc.empty().all()))
const ids = all.map(({ id }) => id)
report(`${all.length} nodes into an empty Live`, median(durations(3, () => run(ids))), 'ms', {
  atMost: 1000,
  beside: `JSON.stringify: ${amount(fastest(2, () => JSON.stringify(all)))}`,
})

/** A Session clip in every slot but those of one scene: the last at first, then the first. */
function grid(tracks: number, scenes: number, from: number): Doc {
  const doc = Doc.empty()
  const create = (type: NodeType, id: string, parent: string, props: Props, order?: string) =>
    doc.apply({ op: 'create', type, id, parent, props, ...(order && { order }) })
  // There is one scene more than there are clips on a track. With 24 scenes, a `from` of 0 fills
  // scene-0 to scene-23, and 1 fills scene-1 to scene-24.
  for (const [s, order] of keysBetween(null, null, scenes + 1).entries())
    create('scene', `scene-${s}`, SONG_ID, {}, order)
  for (const [t, order] of keysBetween(null, null, tracks).entries()) {
    create('track', `track-${t}`, SONG_ID, { kind: 'midi' }, order)
    for (let s = 0; s < scenes; s++) {
      const props = { view: 'session', kind: 'midi', length: 4, scene: `scene-${s + from}` }
      create('clip', `clip-${t}-${s}`, `track-${t}`, props)
    }
  }
  return doc
}
/**
 * Both grids use the same clip ids, so every clip is seen as moved: clip-0-5 goes from scene-5 to
 * scene-6, where the mirror still has clip-0-6.
 */
const move = planner(grid(100, 24, 1), mirrorOf(grid(100, 24, 0).all()))
/**
 * Both lists name the same 100 * 24 clips and differ only in order: clip-1-1 is number 25 here and
 * number 101 in the next list.
 */
const byTrack = Array.from({ length: 2400 }, (_, n) => `clip-${Math.floor(n / 24)}-${n % 24}`)
const byScene = Array.from({ length: 2400 }, (_, n) => `clip-${n % 100}-${Math.floor(n / 100)}`)
for (const [order, clips] of Object.entries({ track: byTrack, scene: byScene })) {
  const ms = median(durations(5, () => move(clips)))
  report(`2,400 Session clips down one scene, ${order} by ${order}`, ms, 'ms', { atMost: 50 })
}
