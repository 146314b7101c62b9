// A document as it is stored: the gzip of its snapshot's JSON.
import type { DocSnapshot } from '@vantoro/core'
import { promisify } from 'node:util'
import { gunzipSync, gzip, gzipSync } from 'node:zlib'

const LEVEL = { level: 6 }
const gzipInBackground = promisify(gzip)

export function encodeSnapshot(snapshot: DocSnapshot): Buffer {
  return gzipSync(JSON.stringify(snapshot), LEVEL)
}

/** Compresses in the background. */
export function encodeSnapshotAsync(jsonText: string): Promise<Buffer> {
  return gzipInBackground(jsonText, LEVEL)
}

export function decodeSnapshot(data: Uint8Array): DocSnapshot {
  return JSON.parse(gunzipSync(data).toString())
}
