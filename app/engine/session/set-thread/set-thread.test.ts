import { deepEqual, equal, match, rejects } from 'node:assert/strict'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { gzipSync } from 'node:zlib'
import { ManualClock } from '@vantoro/core/testing'
import { device, liveSet, value } from '../../sets/compare/sets.testing.ts'
import { compareSetToFile } from './compare-files.ts'
import { compareSetApart, setFileWorker, workApart } from './index.ts'

const folder = mkdtempSync(join(tmpdir(), 'set-thread-'))
after(() => rmSync(folder, { recursive: true }))

let written = 0
function file(content: string | Buffer, extension = 'als'): string {
  const path = join(folder, `${++written}.${extension}`)
  writeFileSync(path, content)
  return path
}

const clock = new ManualClock()
const EMPTY = file(gzipSync(liveSet([])))

test("a plug-in's state may be written in other words, in any plug-in of a track", () => {
  const withState = (tag: string, json: string, tail = ''): string => {
    const hex = Buffer.from(`\0\0\0\0${json}`).toString('hex') + tail
    const state = `<Preset><ProcessorState>${hex}</ProcessorState></Preset>`
    return file(liveSet([{ name: 'Keys', devices: device(tag, 0, state) + device(tag, 1, state) }]))
  }
  const same = (tag: string, json: string, tail?: string): boolean =>
    compareSetToFile(withState(tag, '{"cut":1,"res":2}', tail), withState(tag, json, tail)).same
  equal(same('PluginDevice', '{"res":2,"cut":1}'), true)
  equal(same('PluginDevice', '{"res":3,"cut":1}'), false)
  equal(same('PluginDevice', '{"res":2,"cut":1}', '0'), false)
  equal(same('Eq8', '{"res":2,"cut":1}'), false)
})

test('what only one version of Live writes may as well be what the person has added or deleted', () => {
  const saved = (live: string, members = ''): string =>
    file(liveSet([{ name: 'Keys', members }], '', live))
  equal(compareSetToFile(saved('12.2'), saved('12.3')).same, true)
  equal(compareSetToFile(saved('12.2', value('Freeze', 'true')), saved('12.3')).same, false)
})

test('the thread and its stand-by give the same first differences', async () => {
  const copy = file(liveSet('ABCDEFG'.split('').map((name) => ({ name }))))
  const apart = await compareSetApart(copy, EMPTY, setFileWorker({}), { clock })
  const first = [
    'the order of the tracks tracks',
    ...'ABCDE'.split('').map((name) => `${name} only-here`),
  ]
  deepEqual([apart.same, apart.first, apart.apart], [false, first, true])

  const worker = setFileWorker({ KESTRIN_SETFILE_WORKER: join(folder, 'missing.js') })
  const here = await compareSetApart(copy, EMPTY, worker, { clock })
  deepEqual([here.first, here.apart], [first, false])
  match(here.why!, /^no file for the thread of Set files at .*missing\.js$/)
})

test('a resync hears from the thread what it would find out itself', async () => {
  const here = file(liveSet([{ name: 'Keys', id: 'keys' }]))
  const there = file(liveSet([{ name: 'A', id: 'a', tag: 'ReturnTrack', sends: [0] }]))
  const [apart, self] = await Promise.all(
    [{}, { KESTRIN_SETFILE_WORKER: join(folder, 'missing.js') }].map((env) =>
      workApart({ clock, env })('compareSets', here, there),
    ),
  )
  deepEqual(apart, self)
  deepEqual([apart!.mine.has('track:keys'), apart!.returns.size], [true, 1])
})

test('a thread that fails, ends, hangs or is stopped is a rejection in words', async () => {
  const run = (code: string, signal?: AbortSignal) =>
    compareSetApart(EMPTY, EMPTY, file(code, 'cjs'), { clock, ...(signal && { signal }) })
  await rejects(compareSetApart(file('?'), EMPTY, setFileWorker({}), { clock }), /not XML/)
  await rejects(run('throw new Error("boom")'), /thread of Set files failed: boom/)
  await rejects(run('process.exit(3)'), /thread of Set files ended \(3\) with no answer/)

  const HANG = 'setInterval(() => {}, 1000)'
  const hanging = run(HANG)
  clock.run('60 s')
  await rejects(hanging, /gave no answer in 60000 ms/)
  const stop = new AbortController()
  const stopped = run(HANG, stop.signal)
  stop.abort()
  await rejects(stopped, /the sync stopped/)
  await rejects(run(HANG, stop.signal), /the sync stopped/)
  equal(clock.pending, 0)
})
