// A document as it is stored: the gzip of its snapshot's JSON.
import { once } from 'node:events'
import { buffer } from 'node:stream/consumers'
import { createGzip, gunzipSync, gzipSync } from 'node:zlib'
import type { Doc, DocNode, DocSnapshot } from '@vantoro/core'

const LEVEL = { level: 6 }
/** Written in about a millisecond. */
const MOST_AT_ONCE = 256 * 1024

export function encodeSnapshot(snapshot: DocSnapshot): Buffer {
  return gzipSync(JSON.stringify(snapshot), LEVEL)
}

/** Compresses in the background. The JSON may come in pieces, each made when its turn comes. */
export async function encodeSnapshotAsync(json: Iterable<Buffer>): Promise<Buffer> {
  const gzip = createGzip(LEVEL)
  const write = async (): Promise<void> => {
    for (const piece of json) {
      if (!gzip.write(piece)) await once(gzip, 'drain')
    }
    gzip.end()
  }
  const [data] = await Promise.all([buffer(gzip), write()])
  return data
}

/** What whoever joined last was sent of a part that hasn't changed since. */
const encoded = new WeakMap<readonly DocNode[], WeakRef<Buffer>>()

/**
 * The document's JSON as it is now, each piece made when its turn comes, so that a large document neither
 * blocks the event loop nor takes memory for everybody who joins.
 */
export function snapshotJson(doc: Doc): Iterable<Buffer> {
  return jsonOf(doc.snapshotInPieces())
}

/** An object's JSON with the document as its last field. */
export function* withSnapshot(fields: object, document: Iterable<Buffer>): Generator<Buffer> {
  yield Buffer.from(`${JSON.stringify(fields).slice(0, -1)},"snapshot":`)
  yield* document
  yield Buffer.from('}')
}

function* jsonOf({ schema, nodes }: ReturnType<Doc['snapshotInPieces']>): Generator<Buffer> {
  yield Buffer.from(`{"schema":${schema},"nodes":[`)
  for (const part of nodes) {
    const known = encoded.get(part)?.deref()
    if (known) yield known
    else yield* jsonOfPart(part)
  }
  yield Buffer.from(']}')
}

function* jsonOfPart(part: readonly DocNode[]): Generator<Buffer> {
  let text = ''
  let isWhole = true
  for (const node of part) {
    // The song comes first.
    text += (node.parent === null ? '' : ',') + JSON.stringify(node)
    if (text.length < MOST_AT_ONCE) continue
    yield Buffer.from(text)
    text = ''
    isWhole = false
  }
  const rest = Buffer.from(text)
  if (isWhole) encoded.set(part, new WeakRef(rest))
  yield rest
}

export function decodeSnapshot(data: Uint8Array): DocSnapshot {
  return JSON.parse(gunzipSync(data).toString())
}
