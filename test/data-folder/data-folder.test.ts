import assert from 'node:assert/strict'
import { type ChildProcess, fork } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, readFileSync, statSync, utimesSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { Store } from '@vantoro/relay'
import { temporaryFolder } from '../../app/engine/temporary-folder.testing.ts'

function run(t: TestContext, program: string, dir: string): ChildProcess {
  const child = fork(join(import.meta.dirname, program), [dir])
  t.after(() => child.kill('SIGKILL'))
  return child
}

test('of many relays that find a dead one, one at a time gets its folder', async (t) => {
  const dir = temporaryFolder(t)
  const contenders = Array.from({ length: 8 }, () => run(t, 'contender.ts', dir))
  await Promise.all(contenders.map((contender) => once(contender, 'message')))
  const ends = contenders.map((contender) => once(contender, 'exit'))
  for (const contender of contenders) {
    contender.once('message', () => contender.kill('SIGKILL'))
    contender.send('go')
  }
  for (const end of ends) assert.deepEqual(await end, [null, 'SIGKILL'])
})

test('a killed relay keeps every acknowledged batch, and the next one continues', async (t) => {
  const dir = temporaryFolder(t)
  const epochs = new Set<string>()
  let last = 0
  for (let round = 0; round < 3; round++) {
    const writer = run(t, 'writer.ts', dir)
    let told = last
    writer.on('message', (seq) => {
      assert.equal(seq, ++told)
      if (told !== last + 700) return
      assert.throws(() => new Store(dir), {
        message: `Another relay (process ${writer.pid}) is already using ${dir}. Stop it first, or give this one its own data folder.`,
      })
      writer.kill('SIGKILL')
    })
    await once(writer, 'exit')

    const store = new Store(dir)
    epochs.add(store.epoch)
    const { doc, seq } = store.loadDoc('amber-chord-417')
    const batches = store.batchesAfter('amber-chord-417', seq)
    for (const { ops } of batches) for (const op of ops) doc.apply(op)
    assert.equal(doc.checksum(), batches.at(-1)?.sum)
    last = store.getRoom('amber-chord-417')!.seq
    assert.equal(seq + batches.length, last)
    assert.ok(last >= told && told > 0)
    store.close()
  }
  assert.equal(epochs.size, 1)
})

test('a process id proves nothing by itself', async (t) => {
  const dir = temporaryFolder(t)
  const lock = join(dir, 'relay.lock')
  const writer = run(t, 'writer.ts', dir)
  await once(writer, 'message')
  const pid = readFileSync(lock)
  // As in two containers, where both relays may be process 1.
  writeFileSync(lock, String(process.pid))
  assert.throws(() => new Store(dir), /Another relay/)

  const { mtime } = statSync(join(dir, 'relay.guard'))
  writeFileSync(lock, pid)
  utimesSync(lock, mtime, mtime)
  writer.kill('SIGKILL')
  await once(writer, 'exit')
  // As after a restart of the computer, when other programs have the old ids.
  t.mock.method(process, 'kill', () => true)
  new Store(dir).close()
  writeFileSync(lock, pid)
  assert.throws(() => new Store(dir), /Another relay/)
})

test('a relay that starts again in one process keeps the folder when the last one closes', (t) => {
  const dir = temporaryFolder(t)
  const [last, next] = [new Store(dir), new Store(dir)]
  last.close()
  assert.equal(readFileSync(join(dir, 'relay.lock'), 'utf8'), String(process.pid))
  next.close()
  assert.equal(existsSync(join(dir, 'relay.lock')), false)
})

test('a lock that names nobody else is taken over', (t) => {
  const dir = temporaryFolder(t)
  for (const content of ['', 'x', '-1', '1.5', String(process.pid)]) {
    writeFileSync(join(dir, 'relay.lock'), content)
    new Store(dir).close()
  }
})

test("a relay leaves a later one's lock in its folder", (t) => {
  const dir = temporaryFolder(t)
  const lock = join(dir, 'relay.lock')
  const store = new Store(dir)
  writeFileSync(lock, String(process.ppid))
  store.close()
  assert.equal(readFileSync(lock, 'utf8'), String(process.ppid))
})
