import assert from 'node:assert/strict'
import { mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { test } from 'node:test'
import type { Welcome } from '../live/index.ts'
import { temporaryFolder } from '../temporary-folder.testing.ts'
import { checkLoad, fileReadableHere } from './file-compatibility.ts'
import { liveFormatOf } from './live-format.ts'
import { liveInfoOf } from './live-info.ts'
import { sameFormat, sameParamLayout } from './param-layouts.ts'
import { alsBuildOf } from './set-build.ts'

const head = (attributes: string): string =>
  `<?xml version="1.0"?>\n<Ableton ${attributes}>\n<LiveSet>`
const saved = (minor: string, creator = '', change = 3): string =>
  head(`MajorVersion="5" MinorVersion="${minor}" SchemaChangeCount='${change}' ${creator}`)

test("a Live program's format is the newest of its schema files, and decides what it can read", async (t) => {
  const root = temporaryFolder(t)
  const folder = join(root, 'Resources', 'Schema')
  await mkdir(folder, { recursive: true })
  await writeFile(join(folder, '12.0_12049.txt'), '')
  await writeFile(join(folder, '12.1_12120.txt'), '<AbletonSchema Version="5" ChangeCount="3">')
  const program = join(root, 'Program', 'Live.exe')
  const format = liveFormatOf(program, '12.1.11')!
  assert.deepEqual(format, {
    minorVersion: '12.1_12120',
    translator: 12120,
    major: 5,
    changeCount: 3,
  })

  const here = { format, version: '12.1.11' }
  assert.equal(fileReadableHere(saved('12.1_12120'), here).ok, true)
  assert.deepEqual(fileReadableHere(saved('12.1_12120', '', 4), here), {
    ok: false,
    writer: null,
    why: 'a newer Live saved it in a newer format (12.1_12120) than this Live reads (12.1_12120)',
  })
  const unclear = head('Creator="Ableton Live 12.2" MajorVersion="five"')
  assert.deepEqual(fileReadableHere(unclear, here), {
    ok: false,
    writer: '12.2',
    why: 'Live 12.2 saved it, and this Live is 12.1.11',
  })

  const welcome = { live: { version: '12.1.11', program }, native: { state: 'ready' } } as Welcome
  assert.deepEqual(liveInfoOf(welcome), { version: '12.1.11', helper: 'ready', format: 12120 })
  assert.equal(liveInfoOf({ live: { version: '12.2b3' } } as Welcome), null)

  await writeFile(join(folder, '12.2_12203.txt'), '')
  const updated = { live: { version: '12.2.1', program } } as Welcome
  assert.equal(liveInfoOf(updated)?.format, 12203, 'Live was updated in place')
})

test("a collaborator's Set loads unless a newer Live saved it", () => {
  const load = (creator: string) =>
    checkLoad(
      alsBuildOf(head(creator && `Creator="Ableton Live ${creator}"`)),
      { version: '12.1.11' },
      'Mia',
    )
  assert.deepEqual(load('12.1.3'), { ok: true })
  const reasons = [load('12.2.1'), load('')].map((answer) => !answer.ok && answer.reason)
  assert.deepEqual(reasons, [
    'Update Live to 12.2.1 to resync from Mia: their Set was saved by Live 12.2.1, this computer has Live 12.1.11.',
    "Can't resync from Mia: their Set doesn't say which version of Live saved it.",
  ])
  assert.equal(alsBuildOf('<Ableton Creator="&#x110000;">').creator, null)
})

test('formats with a change of the layout between them lay parameters out differently', () => {
  assert.equal(sameParamLayout('InstrumentMeld', 12118, 12029), false)
  assert.equal(sameParamLayout('InstrumentMeld', 12118, 12120), true)
  assert.equal(sameParamLayout('Eq8', 12000, 12400), true)
  assert.equal(sameFormat({ version: '12.1' }, { version: '12.2' }), false)
  assert.equal(sameFormat({ version: '12.1' }, { version: '12.1.5' }), null)
})
