// Reads an HTTP answer into memory. A link may lead to any server, so no answer may fill it.

const MAX_BYTES = 8 * 1024 ** 2

export class BodyTooLarge extends Error {
  override message = 'the answer is too large'
}

export async function readBody(
  body: AsyncIterable<Uint8Array> | null,
  maxBytes = MAX_BYTES,
): Promise<Buffer<ArrayBuffer>> {
  const chunks: Uint8Array[] = []
  let size = 0
  // Leaving the loop cancels the rest.
  for await (const chunk of body ?? []) {
    size += chunk.length
    if (size > maxBytes) throw new BodyTooLarge()
    chunks.push(chunk)
  }
  return Buffer.concat(chunks)
}

export const readText = async (body: AsyncIterable<Uint8Array> | null): Promise<string> =>
  (await readBody(body)).toString()
