import assert from 'node:assert/strict'
import { createHash } from 'node:crypto'
import { statSync } from 'node:fs'
import { mkdir, readFile, readdir, rename, writeFile } from 'node:fs/promises'
import type { ServerResponse } from 'node:http'
import { dirname, join } from 'node:path'
import { test } from 'node:test'
import type { TestContext } from 'node:test'
import { eventually } from '@vantoro/core/testing'
import { serve } from '../../access/loopback.testing.ts'
import { temporaryFolder } from '../../temporary-folder.testing.ts'
import { RelayApi, TOO_LONG } from './index.ts'
import type { DownloadOptions } from './file-download.ts'

const CONTENT = Buffer.from(Array.from({ length: 5000 }, (_, i) => i % 251))
const SHA = createHash('sha256').update(CONTENT).digest('hex')

type Answer = (response: ServerResponse, from: number) => unknown

const whole: Answer = (response) => response.end(CONTENT)
const rest: Answer = (response, from) =>
  from < CONTENT.length
    ? response.writeHead(from > 0 ? 206 : 200).end(CONTENT.subarray(from))
    : response.writeHead(416).end()
const someThenSilence: Answer = (response, from) =>
  response.writeHead(206).write(CONTENT.subarray(from, from + 2000))

async function relay(t: TestContext, answer: Answer) {
  const folder = temporaryFolder(t)
  const asked: string[] = []
  const { url } = await serve(t, ({ headers }, response) => {
    const { range = 'all', 'x-kestrin-wait': wait } = headers
    asked.push(range + (wait ? ` in ${String(wait)}` : ''))
    answer(response, Number(/\d+/.exec(range) ?? 0))
  })
  const dest = join(folder, 'ab', 'file.wav')
  return {
    asked,
    dest,
    partial: (bytes: Uint8Array) => writeFile(`${dest}.part`, bytes),
    // Windows deletes a file only once nothing has it open any more. Until then it must be empty.
    left: async () => {
      const names = await readdir(join(folder, 'ab'))
      const sizeOf = (name: string): number =>
        statSync(join(folder, 'ab', name), { throwIfNoEntry: false })?.size ?? 0
      const isLeft = (name: string): boolean => process.platform !== 'win32' || sizeOf(name) > 0
      return names.filter(isLeft)
    },
    download: (options?: DownloadOptions) =>
      new RelayApi(url).downloadBlob('amber-chord-417', 'key', SHA, dest, options),
  }
}

test('a download resumes from the partial file, and leaves only the verified file', async (t) => {
  const broken = Buffer.alloc(6000)
  const cases: [string, Uint8Array, Answer, string[]][] = [
    ['nothing there', Buffer.alloc(0), rest, ['all']],
    ['the beginning', CONTENT.subarray(0, 1000), rest, ['bytes=1000-']],
    ['a relay that sends it all again', CONTENT.subarray(0, 1000), whole, ['bytes=1000-']],
    ['more than the file holds', broken, rest, ['bytes=6000-', 'all']],
    ['all but its name', CONTENT, rest, []],
  ]
  for (const [what, there, answer, asked] of cases) {
    const file = await relay(t, answer)
    await file.download({ signal: AbortSignal.abort() }).catch(() => {})
    await file.partial(there)
    const progress: number[] = []
    await file.download({ maxBytes: 5000, progress: (bytes) => progress.push(bytes) })
    assert.deepEqual(file.asked, asked, what)
    assert.deepEqual(await file.left(), ['file.wav'])
    assert.ok((await readFile(file.dest)).equals(CONTENT), what)
    if (asked.length > 0) assert.equal(progress.at(-1), 5000, what)
  }
})

test('a broken connection keeps what came; wrong content leaves nothing', async (t) => {
  const cut: Answer = (response, from) => {
    response.writeHead(206, { 'Content-Length': 5000 - from })
    response.write(CONTENT.subarray(from, from + 2000), () => response.destroy())
  }
  const cases: [string | RegExp, Answer, DownloadOptions, string[]][] = [
    ['download stalled', someThenSilence, { stallMs: 60 }, ['file.wav.part']],
    [
      'the download was cancelled',
      someThenSilence,
      { signal: AbortSignal.timeout(100) },
      ['file.wav.part'],
    ],
    [/terminated/, cut, {}, ['file.wav.part']],
    ['download failed (404)', (response) => response.writeHead(404).end(), {}, ['file.wav.part']],
    [TOO_LONG, whole, { maxBytes: 4999 }, []],
    [
      'downloaded file does not match its checksum',
      (response) => response.end(CONTENT.subarray(1)),
      {},
      [],
    ],
  ]
  for (const [message, answer, options, left] of cases) {
    const file = await relay(t, answer)
    await file.download({ signal: AbortSignal.abort() }).catch(() => {})
    await file.partial(CONTENT.subarray(0, 1000))
    await assert.rejects(file.download(options), { message })
    assert.deepEqual(await file.left(), left, String(message))
  }
})

test('the wait for an upload to begin is no stall', async (t) => {
  const file = await relay(t, (response) => setTimeout(() => response.end(CONTENT), 400))
  await file.download({ stallMs: 250, waitMs: 5000 })
  assert.deepEqual(file.asked, ['all in 5000'])
})

test('one download of a file serves everyone who wants it there', async (t) => {
  const file = await relay(t, rest)
  const seen: number[] = []
  await Promise.all([file.download(), file.download({ progress: (bytes) => seen.push(bytes) })])
  assert.deepEqual([file.asked, seen.at(-1)], [['all'], 5000])

  // When it fails, exactly one of the others takes over.
  const cut = await relay(t, (response, from) => {
    if (from > 0) return rest(response, from)
    response.writeHead(200, { 'Content-Length': 5000 })
    response.write(CONTENT.subarray(0, 2000), () => setTimeout(() => response.destroy(), 50))
  })
  const ends = await Promise.allSettled([cut.download(), cut.download(), cut.download()])
  assert.deepEqual(
    ends.map(({ status }) => status),
    ['rejected', 'fulfilled', 'fulfilled'],
  )
  assert.deepEqual(cut.asked, ['all', 'bytes=2000-'])
  assert.ok((await readFile(cut.dest)).equals(CONTENT))
})

test('a file whose folder is moved during its download is completed in the new one', async (t) => {
  const moved = Promise.withResolvers<void>()
  const file = await relay(t, (response, from) => {
    if (from > 0) return rest(response, from)
    response.write(CONTENT.subarray(0, 2000))
    return moved.promise.then(() => response.end(CONTENT.subarray(2000)))
  })
  const download = file.download()
  await eventually(t, () => statSync(`${file.dest}.part`, { throwIfNoEntry: false })?.size === 2000)
  const folder = dirname(file.dest)
  await rename(folder, `${folder} of before`)
  await mkdir(folder)
  await file.partial(CONTENT.subarray(0, 1000))
  moved.resolve()
  await assert.rejects(download, { message: 'the file was moved during its download' })
  await file.download()
  assert.deepEqual(file.asked, ['all', 'bytes=1000-'])
  assert.ok((await readFile(file.dest)).equals(CONTENT))
})
