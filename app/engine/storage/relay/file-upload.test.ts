import assert from 'node:assert/strict'
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import { test } from 'node:test'
import type { TestContext } from 'node:test'
import { serve } from '../../access/loopback.testing.ts'
import { temporaryFolder } from '../../temporary-folder.testing.ts'
import { RelayApi } from './index.ts'
import { partsDoneWaitMs } from './file-upload.ts'

const SHA = 'a'.repeat(64)

interface HostedRelay {
  files?: unknown
  /** What it says to each start of an upload, the last one again and again. */
  starts?: object[]
  /** Part numbers that it refuses, each once for every time that it stands here; 0 is the whole file. */
  refuses?: number[]
  /** How often it can't say how it takes files. */
  silent?: number
}

/** A fake relay that takes large files in parts, and records what it receives. */
async function hosted(
  t: TestContext,
  { files, starts = [], refuses = [], silent = 0 }: HostedRelay,
) {
  const folder = temporaryFolder(t)
  const noted: string[] = []
  let started = 0
  const { url } = await serve(t, async (request, response) => {
    const [, path = ''] = (request.url ?? '').split(SHA)
    const body = await text(request)
    const say = (answer: unknown, status = 200): void => {
      response.writeHead(status).end(JSON.stringify(answer))
    }
    if (request.url === '/api/info') return say({ version: '1', files }, silent-- > 0 ? 503 : 200)
    noted.push(`${path} ${body}`.trim())
    if (path === '/parts') return say(starts[Math.min(started++, starts.length - 1)])
    const part = Number(path.split('/').at(-1))
    if (!refuses.includes(part)) return say({}, 201)
    refuses.splice(refuses.indexOf(part), 1)
    say({ error: 'other parts' }, part === 0 ? 413 : 409)
  })
  const progress: number[] = []
  return {
    noted,
    progress,
    async upload(content: string): Promise<void> {
      const path = join(folder, 'file')
      await writeFile(path, content)
      const report = (sent: number): void => void progress.push(sent)
      const api = new RelayApi(url)
      await api.uploadBlob('amber-chord-417', 'key', SHA, path, content.length, 5000, report)
    },
  }
}

const files = { single: 10, parts: 4 }
const CONTENT = 'abcdefghijk'

test('a file goes in one request where the relay takes it so', async (t) => {
  for (const offer of [undefined, { single: 10 }, { single: 0, parts: 4 }]) {
    const relay = await hosted(t, { files: offer })
    await relay.upload(CONTENT)
    assert.deepEqual(relay.noted, [CONTENT])
  }
  const relay = await hosted(t, { files })
  await relay.upload(CONTENT.slice(1))
  await relay.upload('')
  assert.deepEqual(relay.noted, [CONTENT.slice(1), ''])
})

test('a larger file goes in the parts that the relay lacks', async (t) => {
  const relay = await hosted(t, { files, starts: [{ upload: 'u', partBytes: 5, parts: [2] }] })
  await relay.upload(CONTENT)
  assert.deepEqual(relay.noted, [
    '/parts {"size":11}',
    '/parts/1 abcde',
    '/parts/3 k',
    '/parts/done',
  ])
  assert.deepEqual([relay.progress[0], relay.progress.at(-1)], [5, 11])

  const done = await hosted(t, { files, starts: [{ done: true }] })
  await done.upload(CONTENT)
  assert.deepEqual([done.noted, done.progress], [['/parts {"size":11}'], [11]])
})

test('a relay that could not say how it takes files is asked again', async (t) => {
  const starts = [{ upload: 'u', partBytes: 11 }]
  const relay = await hosted(t, { files, starts, refuses: [0], silent: 1 })
  await relay.upload(CONTENT)
  assert.deepEqual(relay.noted.slice(1), [
    '/parts {"size":11}',
    `/parts/1 ${CONTENT}`,
    '/parts/done',
  ])
})

test('after a refused part the relay is asked again which parts it has, twice at most', async (t) => {
  const first = { upload: 'u', partBytes: 5 }
  const starts = [first, { ...first, parts: [1, 3] }]
  const relay = await hosted(t, { files, starts, refuses: [2] })
  await relay.upload(CONTENT)
  const sent = relay.noted.filter((line) => /\d /.test(line))
  assert.deepEqual(sent, ['/parts/1 abcde', '/parts/2 fghij', '/parts/2 fghij'])

  const stubborn = await hosted(t, { files, starts: [first], refuses: [1, 1, 1, 1] })
  await assert.rejects(stubborn.upload(CONTENT), { status: 409, message: 'other parts' })
  assert.equal(stubborn.noted.filter((line) => line.startsWith('/parts {')).length, 3)
})

test('parts of no size, or more of them than any file has, are refused at once', async (t) => {
  for (const partBytes of [undefined, -1, 0, 1e-9]) {
    const odd = await hosted(t, { files, starts: [{ upload: 'u', partBytes }] })
    await assert.rejects(odd.upload(CONTENT), { status: 502 }, String(partBytes))
  }
})

test('the relay gets time to put a large file together', () => {
  const MIB = 1024 * 1024
  const waits = [-1, 1, 40 * MIB, 40 * MIB + 1, 1e15].map(partsDoneWaitMs)
  assert.deepEqual(waits, [30_000, 31_000, 31_000, 32_000, 290_000])
})
