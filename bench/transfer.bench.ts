// What it takes to bring files from one engine to another through a relay program, each in a process of
// its own, beside a bare stream that is hashed on both sides and written down.
import assert from 'node:assert/strict'
import { fork } from 'node:child_process'
import { createHash } from 'node:crypto'
import { once } from 'node:events'
import { createReadStream } from 'node:fs'
import { open } from 'node:fs/promises'
import { Agent, request } from 'node:http'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import { wroteWhole } from '../app/engine/storage/index.ts'
import { EngineProcess } from '../test/files/engine-process.ts'
import { RelayProgram } from '../test/relay/program.ts'
import { amount, inFolder, inMemoryFolder, report } from './tools/index.ts'

const MB = 1_000_000
const LARGE_BYTES = 1000 * MB
const SAMPLE_BYTES = 20_000
const SAMPLES = 5000
/** As many as an engine sends at once. */
const AT_ONCE = 3
/** The best of them counts: whatever else the computer does only adds to a time. */
const ROUNDS = 2
const BLOCK_BYTES = 256 * 1024

/**
 * `size` has to be a whole number of pieces, or the last one would overshoot: 1 GB is 1000 pieces
 * of 1 MB, and 20 KB is a single smaller piece.
 */
async function makeFile(path: string, size: number): Promise<string> {
  const file = await open(path, 'w')
  // Filled with the path, so that no two files have the same content.
  const piece = Buffer.alloc(Math.min(size, MB), path)
  for (let at = 0; at < size; at += piece.length) {
    // The offset in the first eight bytes makes the pieces of a file differ from each other. The
    // buffer is reused, so each write must be over before the next change.
    piece.writeDoubleLE(at)
    await file.write(piece)
  }
  await file.close()
  await wroteWhole(path)
  return path
}

/** Seconds from the first share to the last file fetched. */
async function throughRelay(folder: string, paths: string[]): Promise<number> {
  const relay = await RelayProgram.start(join(folder, 'relay'))
  const { room, editorKey: key } = await relay.createSession()
  const place = { url: relay.url, room: room.id, key }
  const ann = new EngineProcess({ ...place, home: join(folder, 'ann') })
  const ben = new EngineProcess({ ...place, home: join(folder, 'ben') })
  // An answer from both shows that the processes are up, which keeps their start out of the time.
  await Promise.all([ann.peakBytes(), ben.peakBytes()])
  const fetched: Promise<string>[] = []
  // Each file is fetched as soon as it is announced, while others are still being shared. The
  // listener has to be there before the first share.
  ann.on('ready', (ref) => fetched.push(ben.fetch(ref)))
  const start = performance.now()
  await Promise.all(paths.map((path) => ann.share(path)))
  // Counts distinct results, so a file that was never announced or that was fetched twice fails
  // the run instead of making it look fast.
  assert.equal(new Set(await Promise.all(fetched)).size, paths.length)
  const seconds = (performance.now() - start) / 1000
  ann.stop()
  ben.stop()
  await relay.end('SIGTERM')
  return seconds
}

async function bare(folder: string, paths: string[]): Promise<number> {
  const receiver = fork(join(import.meta.dirname, 'transfer', 'bare-receiver.ts'), [folder])
  const [port] = await once(receiver, 'message')
  // Connections are kept and reused, so 5,000 small files do not each pay for a new one.
  const agent = new Agent({ keepAlive: true })
  const send = async (path: string): Promise<void> => {
    const sending = request({ host: '127.0.0.1', port, method: 'PUT', agent })
    // Listens before anything is sent, so that neither an early response nor an error of the
    // request is missed.
    const answered = once(sending, 'response')
    const hash = createHash('sha256')
    const file = createReadStream(path, { highWaterMark: BLOCK_BYTES })
    // Each block is hashed and also written to the request; pipe pauses the file when the socket
    // is full, so a file of 1 GB is never held in memory whole.
    file.on('data', (block) => hash.update(block)).pipe(sending)
    const [response] = await answered
    // The receiver has to answer with the hex hash of what it got.
    assert.equal(await text(response), hash.digest('hex'))
  }
  // One iterator shared by the three loops below: each takes the next path when it is done with
  // its last, so every path is sent once and at most three are under way.
  const queue = paths.values()
  const start = performance.now()
  await Promise.all(
    Array.from({ length: AT_ONCE }, async () => {
      for (const path of queue) await send(path)
    }),
  )
  const seconds = (performance.now() - start) / 1000
  agent.destroy()
  receiver.disconnect()
  return seconds
}

const compare = (size: number, count: number) =>
  inMemoryFolder(async (folder) => {
    const paths: string[] = []
    for (let i = 0; i < count; i++) paths.push(await makeFile(join(folder, `${i}.wav`), size))
    const best = { bare: Infinity, relay: Infinity }
    // Both ways take turns on the same source files, so that a slow spell of the computer is less
    // likely to hit just one. Each gets a folder of its own that is deleted afterwards, so copies
    // of 1 GB do not pile up in memory.
    for (let round = 0; round < ROUNDS; round++) {
      best.bare = Math.min(best.bare, await inFolder((place) => bare(place, paths), folder))
      best.relay = Math.min(
        best.relay,
        await inFolder((place) => throughRelay(place, paths), folder),
      )
    }
    return best
  })

const large = await compare(LARGE_BYTES, 1)
report(
  'a file of 1 GB from one engine to another',
  (100 * large.bare) / large.relay,
  '% of a bare hashed stream',
  { atLeast: 50, beside: `${amount(large.relay, 's')}; bare: ${amount(large.bare, 's')}` },
)
/**
 * 100 MB in all, a tenth of the large file, so the cost of each single file weighs far more here
 * than the bytes.
 */
const small = await compare(SAMPLE_BYTES, SAMPLES)
report('5,000 files of 20 KB', small.relay, 's', {
  atMost: 10,
  beside: `bare: ${amount(small.bare, 's')}`,
})
