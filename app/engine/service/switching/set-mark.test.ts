import { equal } from 'node:assert/strict'
import { mkdirSync, utimesSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { test } from 'node:test'
import { gzipSync } from 'node:zlib'
import { systemClock } from '@vantoro/core'
import { temporaryFolder } from '../../temporary-folder.testing.ts'
import { findSetOfRoom, storedRoomOf } from './set-mark.ts'

const mark = (room: string): string => JSON.stringify({ kestrin: JSON.stringify({ room }) })

test('the first mark of a file counts, plain or gzipped, also across two chunks', async (t) => {
  const path = join(temporaryFolder(t), 'a.als')
  const split = ' '.repeat(256 * 1024 - 15) + mark('room-1')
  const cases = [
    [split, 'room-1'],
    [gzipSync(split), 'room-1'],
    [mark('room-1').replaceAll('"', '&quot;'), 'room-1'],
    [mark('ROOM') + mark('room-1'), undefined],
    [gzipSync(split).subarray(0, 100), undefined],
  ] as const
  for (const [content, room] of cases) {
    writeFileSync(path, content)
    equal(await storedRoomOf(path), room)
  }
})

test('the newest marked Set of a folder and its projects is found, within the budgets', async (t) => {
  const folder = temporaryFolder(t)
  const write = (name: string, at: number, text = mark('room-1')): string => {
    const path = join(folder, name)
    mkdirSync(dirname(path), { recursive: true })
    writeFileSync(path, gzipSync(text))
    utimesSync(path, at, at)
    return path
  }
  write('Old.als', 100)
  const wanted = write('Jam project/Jam.ALS', 200)
  write('Other.als', 300, ' '.repeat(2000))
  for (const name of ['.Hidden.als', 'Jam.als.bak', 'Plain/Jam.als', 'Jam project/Backup/Jam.als'])
    write(name, 400)
  const find = (limits = {}) =>
    findSetOfRoom('room-1', [join(folder, 'gone'), folder], systemClock, limits)
  equal(await find(), wanted)
  for (const limits of [{ sets: 1 }, { bytes: 1000 }, { setBytes: 10 }, { ms: -1 }])
    equal(await find(limits), undefined)
})
