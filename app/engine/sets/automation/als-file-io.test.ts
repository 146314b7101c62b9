import assert from 'node:assert/strict'
import { fork } from 'node:child_process'
import { once } from 'node:events'
import { readFileSync, readdirSync, utimesSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { test } from 'node:test'
import type { TestContext } from 'node:test'
import { setTimeout as sleep } from 'node:timers/promises'
import { gzipSync } from 'node:zlib'
import { Emitter } from '@vantoro/core'
import { ManualClock } from '@vantoro/core/testing'
import { readAls, thisComputer } from '../../live/index.ts'
import { temporaryFolder } from '../../temporary-folder.testing.ts'
import { setBackupDir } from '../backups.ts'
import { AlsFileIO } from './als-file-io.ts'
import type { DesiredLanes } from './automation-io.ts'
import { parseAls } from './parse-als.ts'
import { SMALL_SET, liveOfSmallSet } from './small-set.testing.ts'

const WANTED: DesiredLanes = new Map([
  ['retA', [{ parent: 'retA', target: 'mixer:volume', kind: 'float', points: [[0, 0.5]] }]],
])

async function begin(t: TestContext) {
  const folder = temporaryFolder(t)
  const path = join(folder, 'Song.als')
  const clock = new ManualClock()
  const computer = thisComputer({ clock, dataDir: folder })
  const seen = { holds: 0, opened: 0, notices: [] as string[] }
  const sync = Object.assign(new Emitter<{ reloaded: [] }>(), liveOfSmallSet(), {
    isReady: true,
    lastChangeAt: 0,
    expectSetPath: () => {},
    hold: () => (seen.holds++, () => (seen.holds -= 1)),
  })
  const io = new AlsFileIO(path, sync, {
    computer,
    openInLive: async () => {
      seen.opened++
    },
    notify: (text) => seen.notices.push(text),
  })
  t.after(() => io.stop())
  /** The clock moves on until real files and their events have brought this about. */
  const until = async (done: () => boolean): Promise<void> => {
    while (!done()) {
      await sleep(1, null, { signal: t.signal })
      clock.run(100)
    }
  }
  const read = async () => {
    let done = false
    const answer = io.read().finally(() => (done = true))
    await until(() => done)
    return answer
  }
  const save = async (bytes: Uint8Array = gzipSync(SMALL_SET)): Promise<void> => {
    const saves = io.savesSeen
    writeFileSync(path, bytes)
    utimesSync(path, saves + 1, saves + 1)
    await until(() => io.savesSeen > saves)
  }
  await io.start(() => {})
  const backups = () => readdirSync(setBackupDir(path, join(folder, 'backups'), computer)).sort()
  return { io, path, clock, sync, seen, until, read, save, backups }
}

test('a merge follows a save, is backed up, and is read only once Live has loaded it', async (t) => {
  const { io, path, sync, seen, until, read, save, backups } = await begin(t)
  await save()
  assert.equal(seen.holds, 1)
  await read()
  const outcome = await io.write(WANTED)
  assert.ok(outcome.ok && outcome.reloading)
  assert.deepEqual(outcome.lanes, WANTED.get('retA'))
  assert.equal(parseAls(readAls(readFileSync(path))).returns[0]!.envelopes.length, 1)
  assert.match(backups().join(), /^2026-01-01T\d\d-\d\d-\d\d-\d{3}Z original\.als$/)
  assert.equal(await read(), null)

  await until(() => seen.notices.length > 0)
  assert.deepEqual(seen, {
    holds: 0,
    opened: 1,
    notices: ["Vantoro: reopen Song.als to load collaborators' automation"],
  })
  assert.equal(io.savesSeen, 1)
  sync.emit('reloaded')
  assert.equal(await outcome.confirmed, true)
  assert.deepEqual(await read(), {
    owners: new Set(['keys', 'retA', 'retB', 'master']),
    lanes: outcome.lanes,
  })
})

test('a save over the merge ends the wait for Live, and the next backup is a merge', async (t) => {
  const { io, read, save, backups } = await begin(t)
  await save()
  await read()
  const outcome = await io.write(WANTED)
  await save()
  assert.notEqual(await read(), null)
  assert.equal(outcome.ok && (await outcome.confirmed), false)
  await io.write(WANTED)
  assert.deepEqual(
    backups().map((name) => name.split(' ')[1]),
    ['original.als', 'merge.als'],
  )
})

test('the file is left alone unless it holds everything that Live has', async (t) => {
  const { io, path, sync, clock, read, save } = await begin(t)
  const refusal = async (write = io.write(WANTED)) => {
    const outcome = await write
    assert.equal(readAls(readFileSync(path)), SMALL_SET)
    return !outcome.ok && outcome.retryOnSave && outcome.reason
  }
  await save()
  await read()
  await read()
  assert.equal(await refusal(), 'merging waits for a save')

  await save()
  await read()
  const props = { view: 'arrangement', _recording: true }
  sync.shadow.upsert({ id: 'take', type: 'clip', parent: 'liveKeys', props })
  assert.equal(await refusal(), 'a take would end with its Set')
  sync.lastChangeAt = clock.now()
  assert.equal(await refusal(), 'Live changed after the save')
  sync.shadow.remove('take', new Set())

  const meanwhile = [
    () => (sync.lastChangeAt = clock.now()),
    () => utimesSync(path, 99, 99),
    () => io.stop(),
  ]
  for (const happen of meanwhile) {
    await save()
    await read()
    const write = io.write(WANTED)
    happen()
    assert.equal(await refusal(write), 'the Set changed while merging')
  }
  assert.deepEqual(readdirSync(dirname(path)).sort(), ['Song.als', 'backups'])
})

test("a file that isn't Live's Set is reported and never written over", async (t) => {
  const { io, path, sync, read, save } = await begin(t)
  const good = gzipSync(SMALL_SET)
  const block = gzipSync(Buffer.alloc(2 ** 24))
  const cases: [bytes: Uint8Array, error: RegExp][] = [
    [good.subarray(0, 200), /unexpected end of file/],
    [good.with(100, good[100]! ^ 0xff), /invalid|incorrect/],
    [Buffer.alloc(100), /not a Live Set/],
    [gzipSync(`${SMALL_SET}<Tag Value="`), /unterminated tag at \d+/],
    [gzipSync(SMALL_SET.split('</Tracks>')[0]!), /ends inside <Tracks>/],
    [Buffer.concat(Array<Buffer>(33).fill(block)), /it unzips to more than 511 MB/],
  ]
  await save()
  await read()
  for (const [bytes, error] of cases) {
    await save(bytes)
    const answer = (await read()) as string
    assert.ok(answer.startsWith(`could not read ${path}: `), answer)
    assert.match(answer, error)
    assert.equal((await io.write(WANTED)).ok, false)
    assert.ok(readFileSync(path).equals(bytes))
  }

  await save(Buffer.from(SMALL_SET, 'latin1'))
  await read()
  assert.deepEqual(await io.write(WANTED), {
    ok: false,
    reason: 'the Live Set file is not valid UTF-8',
  })

  await save()
  sync.shadow.orders.set('returns', ['retA'])
  assert.equal(await read(), 'the file has 2 returns, Live has 1 (save again)')
})

test('killed at any moment of a merge, the Set is whole', async (t) => {
  const killedAfter = async (ms: number): Promise<void> => {
    const path = join(temporaryFolder(t), 'Song.als')
    writeFileSync(path, gzipSync(SMALL_SET))
    const child = fork(join(import.meta.dirname, 'merge-forever.testing.ts'), [path])
    t.after(() => child.kill('SIGKILL'))
    const exited = once(child, 'exit')
    await once(child, 'message')
    const check = (): void => {
      const { events } = parseAls(readAls(readFileSync(path))).returns[0]!.envelopes[0]!
      assert.deepEqual([events.length, new Set(events.map(({ value }) => value)).size], [2000, 1])
    }
    // What a reader finds at some moment is what a kill at that moment would leave.
    for (const end = performance.now() + ms; performance.now() < end;) check()
    child.kill('SIGKILL')
    await exited
    check()
  }
  for (const ms of [7, 31, 400]) await killedAfter(ms)
})
