// A document as it is stored: the gzip of its snapshot's JSON.
import { once } from 'node:events'
import { buffer } from 'node:stream/consumers'
import { createGzip, gunzipSync, gzipSync } from 'node:zlib'
import type { DocSnapshot } from '@vantoro/core'

const LEVEL = { level: 6 }
// About 40 KB of JSON, written in a fraction of a millisecond.
const NODES_AT_ONCE = 250

export function encodeSnapshot(snapshot: DocSnapshot): Buffer {
  return gzipSync(JSON.stringify(snapshot), LEVEL)
}

/** Compresses in the background. The JSON may come in pieces, each made when its turn comes. */
export async function encodeSnapshotAsync(json: string | Iterable<string>): Promise<Buffer> {
  const gzip = createGzip(LEVEL)
  const write = async (): Promise<void> => {
    for (const piece of typeof json === 'string' ? [json] : json) {
      if (!gzip.write(piece)) await once(gzip, 'drain')
    }
    gzip.end()
  }
  const [data] = await Promise.all([buffer(gzip), write()])
  return data
}

/** The snapshot's JSON piece by piece, so that a large document doesn't block the event loop. */
export function* snapshotJson({ schema, nodes }: DocSnapshot): Generator<string> {
  yield `{"schema":${schema},"nodes":[`
  for (let i = 0; i < nodes.length; i += NODES_AT_ONCE) {
    const list = JSON.stringify(nodes.slice(i, i + NODES_AT_ONCE))
    yield (i === 0 ? '' : ',') + list.slice(1, -1)
  }
  yield ']}'
}

export function decodeSnapshot(data: Uint8Array): DocSnapshot {
  return JSON.parse(gunzipSync(data).toString())
}
