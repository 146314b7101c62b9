// The frames of serve mode: two lengths, a head, binary data.

export interface Request {
  word: string
  id: number
  fields: string[]
  lines: string[]
  data: Buffer
}

export type Send = (head: object, data?: Uint8Array) => void

export function frame(head: object, data: Uint8Array = new Uint8Array()): Buffer {
  // Encoded first because the lengths count bytes, not characters: an "é" in the head counts as
  // two.
  const json = Buffer.from(JSON.stringify(head))
  const lengths = new Uint32Array([json.length, data.length])
  return Buffer.concat([new Uint8Array(lengths.buffer), json, data])
}

export async function* requestsOf(input: AsyncIterable<Buffer>): AsyncIterable<Request> {
  let bytes = Buffer.alloc(0)
  for await (const piece of input) {
    bytes = Buffer.concat([bytes, piece])
    // One piece may complete several frames or none. With a head of 10 bytes and 4 of data, `end`
    // is 22, and nothing is yielded until 22 bytes are there.
    while (bytes.length >= 8) {
      const headEnd = 8 + bytes.readUInt32LE(0)
      const end = headEnd + bytes.readUInt32LE(4)
      if (bytes.length < end) break
      const [first = '', ...lines] = bytes.toString('utf8', 8, headEnd).split('\n')
      const [word = '', id, ...fields] = first.split('\t')
      // `data` is a view, which stays intact because later pieces are joined into a new buffer.
      yield { word, id: Number(id), fields, lines, data: bytes.subarray(headEnd, end) }
      bytes = bytes.subarray(end)
    }
  }
}
