// Some of a session's peers, on a thread of their own. The first is an editor: it keeps a few batches
// in flight, or sends one at every beat of a clock. All report when each batch reached them.
import { parentPort, workerData } from 'node:worker_threads'
import { type RawData, WebSocket } from 'ws'

export interface PeersJob {
  url: string
  /** What each peer says first; null for the bare server, which greets nobody. */
  hellos: (object | null)[]
  editor: number
  editors: number
  nodes: number
  /** Milliseconds between two batches, or null to send as fast as the answers come. */
  every: number | null
  ms: number
}

export interface PeersReport {
  received: number
  /** Batch number to the time it was sent and to the time the last peer here had it. */
  sent: [n: number, at: number][]
  heard: [n: number, at: number][]
}

const IN_FLIGHT = 8
const SETS = 10

const job = workerData as PeersJob
const now = (): number => Number(process.hrtime.bigint()) / 1e6
const sent = new Map<number, number>()
const heard = new Map<number, number>()
let received = 0
let running = false
let count = 0

function nextBatch(): string {
  const n = count++ * job.editors + job.editor
  const share = Math.floor(job.nodes / job.editors)
  const ops = Array.from({ length: SETS }, (_, i) => ({
    op: 'set',
    id: `note${job.editor * share + ((count * SETS + i) % share)}`,
    props: { velocity: 1 + ((count + i) % 126), start: count / 16 },
  }))
  sent.set(n, now())
  return JSON.stringify({ t: 'ops', b: `batch-${n}`, ops })
}

function onMessage(ws: WebSocket, isEditor: boolean, data: RawData): void {
  const text = (data as Buffer).toString('latin1', 0, 200)
  const n = /"b":"batch-(\d+)"/.exec(text)?.[1]
  if (n === undefined) return
  received++
  if (job.every !== null) heard.set(Number(n), now())
  else if (running && isEditor && Number(n) % job.editors === job.editor) ws.send(nextBatch())
}

const sockets = await Promise.all(
  job.hellos.map(async (hello, i) => {
    const ws = new WebSocket(job.url, { perMessageDeflate: false })
    ws.on('message', (data) => onMessage(ws, i === 0, data))
    await new Promise((resolve) => ws.once('open', resolve))
    if (hello) {
      const welcomed = new Promise((resolve) => ws.once('message', resolve))
      ws.send(JSON.stringify(hello))
      await welcomed
    }
    return ws
  }),
)
parentPort!.postMessage('ready')
parentPort!.once('message', () => {
  running = true
  received = 0
  const editor = sockets[0]!
  let beat: NodeJS.Timeout | undefined
  if (job.every === null) for (let i = 0; i < IN_FLIGHT; i++) editor.send(nextBatch())
  else beat = setInterval(() => editor.send(nextBatch()), job.every)
  setTimeout(() => {
    running = false
    clearInterval(beat)
    const report: PeersReport = { received, sent: [...sent], heard: [...heard] }
    setTimeout(() => {
      report.heard = [...heard]
      parentPort!.postMessage(report)
      for (const ws of sockets) ws.terminate()
    }, 200)
  }, job.ms)
})
