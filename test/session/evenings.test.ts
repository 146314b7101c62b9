import { test } from 'node:test'
import {
  runRandomArranging,
  runRandomBand,
  runRandomCrossings,
  runRandomJam,
  runRandomRacks,
  runRandomRecordedJam,
  runRandomReturns,
  runRandomSounds,
  runRandomTurns,
  runRandomUndo,
  runRandomUnlike,
} from '../world/index.ts'

// `npm run soak -- --only evening` runs thousands.
const ONLINE = [
  'mixing',
  'structure',
  'clips',
  'automation',
  'contents',
  'playing',
  'hang',
  'dialog',
  'refuse',
]

for (const seed of [217, 253, 311]) {
  test(`people who edit at random end with equal, quiet Sets (seed ${seed})`, () =>
    runRandomBand({ seed, only: ONLINE }))
}

test('people of whom one has a Mac end with equal Sets, but for what needs the helper', () =>
  runRandomBand({ seed: 2, actions: 20, everyWorker: true, macs: [1] }))

// `npm run soak -- --only everyday` runs more.
test('people who do with clips, devices and files what musicians do each week end with equal Sets', () =>
  runRandomBand({
    seed: 3,
    actions: 20,
    only: ['clipActs', 'deviceActs', 'songActs'],
    everyday: true,
    everyWorker: true,
  }))

// `npm run soak -- --only absences` runs more.
const PLAIN = ['mixing', 'clips', 'addTrack', 'erase', 'load', 'add']

for (const seed of [3, 8, 58]) {
  test(`people who go away, are killed and come back lose nothing (seed ${seed})`, () =>
    runRandomBand({ seed, actions: 16, only: PLAIN, away: true }))
}

// `npm run soak -- --only drives` runs more.
for (const seed of [1, 5]) {
  test(`people whose drives come and go end with equal Sets and every file (seed ${seed})`, () =>
    runRandomBand({ seed, actions: 20, only: ['contents', 'clips'], drives: true }))
}

test('people who also change what no key carries end with equal, quiet Sets', () =>
  runRandomBand({ seed: 3, actions: 20, only: ['drift', 'clips', 'contents'], everyWorker: true }))

// `npm run soak -- --only racks` runs more.
for (const [seed, away] of [
  [1, false],
  [30, true],
] as const) {
  test(`in a rack that several people rearrange, each chain keeps what was given to it (seed ${seed})`, () =>
    runRandomRacks({ seed, away }))
}

// `npm run soak -- --only unlike` runs more.
for (const seed of [127, 143, 21001059, 51000506]) {
  test(`people with unlike Lives leave the others what their own can't hold (seed ${seed})`, () =>
    runRandomUnlike(seed))
}

// `npm run soak -- --only settings` runs more.
test('people who change any property of anything end with equal Sets', () =>
  runRandomBand({ seed: 1, only: ['settings', 'structure', 'contents'], settings: true }))

test('clips that move by thousandths of a beat late in a song stand alike in every Set', () =>
  runRandomBand({ seed: 1, late: true, only: ['clips'] }))

// `npm run soak -- --only lost-samples` runs more.
test('people who delete, rename and edit their samples end with every sound of the session', () =>
  runRandomBand({
    seed: 11,
    actions: 20,
    only: ['contents', 'clips', 'files'],
    files: true,
    everyWorker: true,
  }))

// `npm run soak -- --only troubles` runs more.
for (const [trouble, seed] of [
  ['line', 1],
  ['late', 2],
  ['held', 3],
  ['full', 4],
] as const) {
  test(`people end with equal Sets whatever trouble they have: ${trouble}`, () =>
    runRandomBand({ seed, actions: 20, troubles: [trouble] }))
}

// `npm run soak -- --only turns` runs more.
test('an edit that crosses no other stands as its maker left it, in every Set', () =>
  runRandomTurns(1))

// `npm run soak -- --only returns` runs more.
for (const seed of [18, 111]) {
  test(`what one person does alone while away stands as they left it, in every Set (seed ${seed})`, () =>
    runRandomReturns(seed))
}

// `npm run soak -- --only undo` runs more.
for (const seed of [1, 25, 33]) {
  test(`each press of Undo or Redo takes back one step of one's own (seed ${seed})`, () =>
    runRandomUndo(seed))
}

// `npm run soak -- --only jam` runs more.
for (const seed of [3, 6]) {
  test(`people who jam in the Session view end with equal Sets, and hear the same (seed ${seed})`, () =>
    runRandomJam(seed))
}
test('a jam that is recorded over an older song stands in every Arrangement as it was played', () =>
  runRandomRecordedJam(2))

// `npm run soak -- --only sounds` runs more.
test('three people who each lack another plug-in hear every clip as it is once all is quiet', () =>
  runRandomSounds(1))

// `npm run soak -- --only arranging` runs more.
for (const seed of [4, 7]) {
  test(`people who arrange a song together keep its notes and takes where they belong (seed ${seed})`, () =>
    runRandomArranging(seed))
}

// `npm run soak -- --only crossings` runs more.
for (const seed of [2, 3, 6, 7, 6038]) {
  test(`people who arrange one place within half a second lose and double nothing (seed ${seed})`, () =>
    runRandomCrossings(seed))
}
