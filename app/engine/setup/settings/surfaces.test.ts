import { deepEqual, equal, rejects } from 'node:assert/strict'
import { readFileSync, readdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import type { TestContext } from 'node:test'
import { systemClock } from '@vantoro/core'
import { preferencesWith, slotsOf } from '../../../../test/world/index.ts'
import { temporaryFolder } from '../../temporary-folder.testing.ts'
import { ANCHOR, slotBytes, writeText } from './slot-bytes.ts'
import type { SaidSlots } from './slot-bytes.ts'
import { chooseSurface, readSurfaces, unsavedSurfaces } from './surfaces.ts'

const FULL = ['A', 'B', 'C', 'D', 'E', 'F']
const said = (...first: Parameters<typeof slotsOf>[0]) =>
  slotsOf(first).map(([script, input, output]) => ({ script, input, output }))

function folderWith(t: TestContext, bytes: Buffer) {
  const folder = temporaryFolder(t)
  writeFileSync(join(folder, 'Preferences.cfg'), bytes)
  return {
    folder,
    read: (name = 'Preferences.cfg') => readFileSync(join(folder, name)),
    choose: (slot?: number, log?: SaidSlots) =>
      chooseSurface(folder, slot, log, { clock: systemClock }),
  }
}

test('a slot is written and reads back, and all other bytes stay', async (t) => {
  const push = ['Püsh 🎹', 'In', 'Out'] as const
  const cases = [
    { before: [], after: ['Vantoro'], result: '0 shape' },
    { before: [push], log: said(push), after: [push, 'Vantoro'], result: '1 log' },
    { before: [push], log: said('Stale'), after: [push, 'Vantoro'], result: '1 shape' },
    { before: FULL, slot: 3, after: FULL.with(3, 'Vantoro'), result: '3 shape D' },
    {
      before: ['A', ['Kestrin', 'In', 'Out']],
      slot: 0,
      after: ['A', ['Vantoro', 'In', 'Out']],
      result: '1 shape',
    },
    // The log ends in the middle of its listing.
    {
      before: FULL,
      slot: 4,
      log: said(...FULL).slice(0, 2),
      after: FULL.with(4, 'Vantoro'),
      result: '4 shape E',
    },
    {
      before: ['A', 'B'],
      log: said('A', 'B').slice(0, 2),
      after: ['A', 'B', 'Vantoro'],
      result: '2 shape',
    },
  ] as const
  for (const { before, after, result, ...asked } of cases) {
    const { slot, log } = { slot: undefined, log: undefined, ...asked }
    const { folder, read, choose } = folderWith(t, preferencesWith(before))
    const chosen = await choose(slot, log)
    equal([chosen.slot, chosen.found, chosen.replaced].join(' ').trim(), result)
    deepEqual(
      [read(), read('Preferences.cfg.vantoro')],
      [preferencesWith(after), preferencesWith(before)],
    )
    equal((await readSurfaces(folder, undefined))?.ours, chosen.slot)
    equal((await choose()).changed, false)
  }
})

test("a file that isn't understood, or has no room, isn't written", async (t) => {
  const slots = slotBytes(said('Push'))
  const cases = [
    { bytes: slots, code: 'unreadable' },
    { bytes: preferencesWith([]).subarray(0, -60), code: 'unreadable' },
    { bytes: Buffer.concat([ANCHOR, writeText('One more'), slots]), code: 'unreadable' },
    // Found by the log, but the new slots would stand in the file twice.
    {
      bytes: Buffer.concat([slots, ANCHOR, slotBytes(said('Push', 'Vantoro'))]),
      log: said('Push'),
      code: 'unreadable',
    },
    { bytes: preferencesWith(FULL), code: 'full' },
  ]
  for (const { bytes, log, code } of cases) {
    const { folder, read, choose } = folderWith(t, bytes)
    await rejects(choose(undefined, log), { name: 'SurfaceError', code })
    await rejects(choose(6), RangeError)
    deepEqual([readdirSync(folder), read()], [['Preferences.cfg'], bytes])
  }
})

test('a Live that runs for the first time has the slots of its log, or free ones', async (t) => {
  const folder = temporaryFolder(t)
  equal((await unsavedSurfaces(folder, undefined, true))?.free, 0)
  equal((await unsavedSurfaces(folder, said('Push'), true))?.free, 1)
  equal(await unsavedSurfaces(folder, undefined, false), undefined)
})
