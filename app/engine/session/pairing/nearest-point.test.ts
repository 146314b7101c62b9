/*
 * Checks which of two saved states nearestPoint takes the open Set to come from. Small trees of
 * parts become flat node lists, and each case holds an older state, a newer one and the open one.
 * In the first table the nearest point must also be the last, in the second it must not. One more
 * test covers file times.
 */
import { equal } from 'node:assert/strict'
import { test } from 'node:test'
import type { LiveNode } from '../../live/index.ts'
import type { ResumePoint } from '../store/index.ts'
import { nearestPoint } from './nearest-point.ts'

type Part = Omit<LiveNode['props'], 'parts'> & { type: LiveNode['type']; parts?: Part[] }

/**
 * Shared by all sets and only counted up, so no id is in two of them and nothing can be matched by
 * id.
 */
let count = 0
/** With new ids, as each run of Live gives other ones. */
const nodesOf = (parts: readonly Part[], parent: string | null): LiveNode[] =>
  parts.flatMap(({ type, parts: inside = [], ...props }) => {
    // Taken before the parts are walked, as they name it as their parent. A parent also has to
    // come before its parts, since thingsIn looks up its place when it reaches them.
    const id = String(count++)
    return [{ id, type, parent, props }, ...nodesOf(inside, id)]
  })
const setOf = (parts: Part[]): LiveNode[] => nodesOf([{ type: 'song', parts }], null)
const track = (name: string, ...parts: Part[]): Part => ({
  type: 'track',
  name,
  nameOwn: name,
  volume: 0.5,
  parts,
})
const auto = (...parts: Part[]): Part => ({ ...track('', ...parts), name: '4-MIDI' })
const clip = (start: number, pitches = [60], name = ''): Part => ({
  type: 'clip',
  name,
  start,
  parts: pitches.map((pitch) => ({ type: 'note', pitch, start: 0 })),
})
const reverb = (knob = 0.5): Part => ({ type: 'device', name: 'Reverb', 'p:1': knob })
const lead = track('Lead', clip(0), reverb())
const idea = track('Idea', clip(0, [62, 65]), reverb())

/** What the file held before, what it held last, and what the open Set holds. */
type Case = [before: Part[], last: Part[], now: Part[]]

/**
 * A volume of 0.5, 0.6 and then 0.7 gives both points a balance of -1, and a tie stays with the
 * last one.
 */
const FROM_LAST: Record<string, Case> = {
  'nothing is done': [[lead], [lead, idea], [lead, idea]],
  'a lot is added to what was new': [
    [lead],
    [lead, idea],
    [lead, track('Idea', clip(0, [62, 65]), reverb(), clip(4), clip(8), clip(12), clip(16))],
  ],
  'the volume of what was new': [
    [lead],
    [lead, track('Idea')],
    [lead, { ...track('Idea'), volume: 0.25 }],
  ],
  'a new name for what was new': [
    [lead],
    [lead, idea],
    [lead, { ...idea, name: 'Bass', nameOwn: 'Bass' }],
  ],
  'a new clip is moved': [
    [lead],
    [track('Lead', clip(0), reverb(), clip(8, [70, 71]))],
    [track('Lead', clip(0), reverb(), clip(12, [70, 71]))],
  ],
  'a new device is turned': [
    [track('Lead')],
    [track('Lead', reverb())],
    [track('Lead', reverb(0.25))],
  ],
  'a value is changed once more': [[lead], [{ ...lead, volume: 0.6 }], [{ ...lead, volume: 0.7 }]],
  'one of several new things is deleted': [
    [lead],
    [lead, idea, track('Bass', clip(4)), track('Pad')],
    [lead, track('Bass', clip(4)), track('Pad')],
  ],
  'something older is deleted': [
    [lead, track('Old', clip(0))],
    [lead, track('Old', clip(0)), idea],
    [lead, idea],
  ],
}
/**
 * With the volume back at 0.5, the older point gets 0 and the last one -1. A track that is gone
 * counts once: its clip and device lie in something gone, and are passed over.
 */
const UNSURE: Record<string, Case> = {
  'a new track is gone': [[lead], [lead, idea], [lead]],
  'a new track is gone, and another came': [
    [lead],
    [lead, idea],
    [lead, track('Other', clip(0, [64]), reverb())],
  ],
  'a new track without a name is gone, and another came': [
    [lead],
    [lead, auto(clip(0, [62]), clip(4, [65]))],
    [lead, auto(clip(0, [64]))],
  ],
  'a new clip is gone, and another came': [
    [lead],
    [track('Lead', clip(0), reverb(), clip(8, [70, 71]))],
    [track('Lead', clip(0), reverb(), clip(8, [70, 73]))],
  ],
  'a value is as before': [[lead], [{ ...lead, volume: 0.6 }], [lead]],
  'what was deleted is there': [[lead, idea], [lead], [lead, idea]],
}
const file = { path: '/Song.als', mtimeMs: 9, size: 1 }
const pointOf = (parts: Part[]) => async () =>
  ({ set: file.path, live: { nodes: setOf(parts) } }) as unknown as ResumePoint

for (const [cases, isSure] of [
  [FROM_LAST, true],
  [UNSURE, false],
] as const) {
  for (const [what, [before, last, now]] of Object.entries(cases)) {
    test(`${isSure ? 'the Set is the last file, worked in' : 'the Set may be an earlier file'}: ${what}`, async () => {
      // The last file goes first, as nearestPoint takes the first point with the open file's path
      // as the last.
      const loads = [pointOf(last), pointOf(before)]
      const found = await nearestPoint(loads, setOf(now), { file, platform: 'linux' })
      // A null equals neither true nor false, so finding no point fails in both tables.
      equal(found && found.nearest === found.last, isSure)
    })
  }
}

test('a copy of the last file, with its time rounded down, comes from that file', async () => {
  const [last, before] = await Promise.all([pointOf([lead, idea])(), pointOf([lead])()])
  // 9 <= 1909 - 2000 is false, so this point stays. From 2000 ms on it would be passed over as
  // later than the open file.
  const saved = { ...last, file: { ...file, mtimeMs: file.mtimeMs + 1900 } }
  const loads = [saved, before].map((point) => async () => point)
  const found = await nearestPoint(loads, setOf([lead, idea]), { file, platform: 'linux' })
  equal(found?.nearest, saved)
})
