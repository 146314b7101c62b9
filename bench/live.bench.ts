// A large Set on its way from Live into the engine's mirror, and a change in it afterwards.
import { once } from 'node:events'
import type { AddressInfo } from 'node:net'
import { connect } from 'node:net'
import { Worker } from 'node:worker_threads'
import { Doc } from '@vantoro/core'
import { IdMap, LiveBridge, Shadow, liveToDoc } from '../app/engine/live/index.ts'
import type { LiveChanges, LiveNode } from '../app/engine/live/index.ts'
import { amount, fastest, report, timed } from './tools/index.ts'

const [TRACKS, CLIPS, NOTES] = [300, 5000, 200_000]
const CHANGES = 100_000

/**
 * Shared by all runs, so a later run on the same mirror doesn't reuse an earlier one's ids.
 */
let ids = 0

async function mirroring(): Promise<void> {
  const snapshot = largeSet()
  // The newline ends the message, and the bare reader below relies on it.
  const text = JSON.stringify({ t: 'snapshot', rid: 1, ...snapshot }) + '\n'
  const worker = new Worker(new URL('live/script.ts', import.meta.url), { workerData: text })
  // The address arrives once the server listens, so connecting any earlier isn't possible.
  const [address] = (await once(worker, 'message')) as [AddressInfo]

  // The same bytes through a bare socket, parsed and put into a bare map.
  let from = performance.now()
  const socket = connect(address.port, address.address)
  socket.write('{"t":"snapshot"}\n')
  const chunks: Buffer[] = []
  for await (const chunk of socket) {
    chunks.push(chunk as Buffer)
    // 10 is the newline. JSON text escapes newlines inside strings, so the only one is at the very
    // end, and looking at each chunk's last byte is enough. Leaving the loop also destroys the
    // socket.
    if ((chunk as Buffer).at(-1) === 10) break
  }
  const { nodes } = JSON.parse(Buffer.concat(chunks).toString()) as { nodes: LiveNode[] }
  const bare = new Map(nodes.map((node) => [node.id, node]))
  const bareMs = performance.now() - from

  const bridge = new LiveBridge({
    endpoint: { port: address.port, token: 'x' },
    devicesFile: false,
  })
  from = performance.now()
  await bridge.connect()
  // The measured time covers connecting, fetching the snapshot and building the mirror from it.
  const shadow = Shadow.from(await bridge.snapshot())
  report(`${bare.size} objects, connected and mirrored`, performance.now() - from, 'ms', {
    atMost: 2000,
    beside: `a bare socket and map: ${amount(bareMs)}`,
  })
  bridge.close()
  await worker.terminate()

  report(
    'as a document',
    timed(() => liveToDoc(shadow, new IdMap(), Doc.empty())),
    'ms',
  )

  // The first 12 objects are the song, the master and ten tracks, among them `track1`, whose fader
  // the changes move.
  const small = Shadow.from({ nodes: nodes.slice(0, 12), orders: {} })
  // Microseconds for one change, from the fastest of three runs: 200 ms for 100,000 changes are 2
  // µs.
  const each = (mirror: Shadow): number => (1000 * fastest(3, () => changeOften(mirror))) / CHANGES
  // The limit is relative to this, so it tells whether the cost of a change grows with the size of
  // the Set, whatever the machine's speed.
  const inSmall = each(small)
  report('a change in it', each(shadow), 'µs', {
    atMost: 2 * inSmall,
    beside: `in a small Set: ${amount(inSmall, 'µs')}`,
  })
}

/** A fader moves, and a note comes and goes. */
function changeOften(mirror: Shadow): void {
  const orders = {}
  // One pass makes four changes, so 100,000 changes take 25,000 passes. The note is deleted in the
  // pass that adds it, so the mirror doesn't grow from run to run.
  for (let change = 0; change < CHANGES; change += 4) {
    // No id ever comes twice.
    const id = `new${ids++}`
    const note: LiveNode = { id, type: 'note', parent: 'clip0', props: { pitch: 60 } }
    const fader = { id: 'track1', type: 'track', parent: 'song', props: { volume: change } }
    const batches: LiveChanges[] = [
      { upserts: [fader], deletes: [], orders, seq: change },
      { upserts: [note], deletes: [], orders, seq: change + 1 },
      { upserts: [fader], deletes: [], orders, seq: change + 2 },
      { upserts: [], deletes: [id], orders, seq: change + 3 },
    ]
    for (const batch of batches) mirror.apply(mirror.withoutOvertaken(batch))
  }
}

/**
 * With these counts it has 205,302 objects: 200,000 notes, 5,000 clips, 300 tracks, the song and
 * the master. Parents come before their children in the list.
 */
function largeSet() {
  const nodes: LiveNode[] = [
    { id: 'song', type: 'song', parent: null, props: { tempo: 120 } },
    { id: 'master', type: 'master', parent: 'song', props: {} },
  ]
  const add = (type: string, id: string, parent: string, props: LiveNode['props']): string => {
    nodes.push({ id, type, parent, props })
    return id
  }
  const tracks = Array.from({ length: TRACKS }, (_, at) =>
    add('track', `track${at}`, 'song', { kind: 'midi', name: `Track ${at}`, volume: 0.85, pan: 0 }),
  )
  for (let at = 0; at < CLIPS; at++) {
    // The clips go round the tracks, and each round starts where the last one ended: clip 301 lies
    // on track 1 from 16 to 32.
    const place = { view: 'arrangement', start: Math.floor(at / TRACKS) * 16, length: 16 }
    const loop = { loopStart: 0, loopEnd: 16, startMarker: 0, endMarker: 16, looping: true }
    add('clip', `clip${at}`, tracks[at % TRACKS]!, {
      kind: 'midi',
      name: 'Clip',
      ...place,
      ...loop,
    })
  }
  for (let at = 0; at < NOTES; at++) {
    const sound = { velocity: 100, velDev: 0, relVel: 64, probability: 1, mute: false }
    // Each clip gets 40 notes. Starts run from 0 to 15.75, so with a length of 0.25 every note
    // ends within the clip's 16 beats. Note 70 has pitch 58 and starts at 1.5.
    const place = { pitch: 36 + (at % 48), start: (at % 64) / 4, duration: 0.25 }
    add('note', `note${at}`, `clip${at % CLIPS}`, { ...place, ...sound })
  }
  return { nodes, orders: { tracks } }
}

await mirroring()
