// The id by which the Remote Script knows a track stands in the track's view data, a JSON text inside
// an XML attribute.
import { replaceEach } from '../presets/index.ts'

const TRACK_ID = /(kestrin\.id(?:"|&quot;)\s*:\s*(?:"|&quot;))([^&"'<>]{1,64})(?="|&quot;)/g
const PLAIN_ID = /^[\w-]{1,64}$/

/** An id stays when `map` gives nothing that is safe to write there. */
export function rewriteTrackIds(
  xml: string,
  map: (id: string) => string | null | undefined,
): string {
  return replaceEach(xml, TRACK_ID, ([whole, before, id]) => {
    const mapped = map(id!)
    return mapped && PLAIN_ID.test(mapped) ? before + mapped : whole
  })
}

/** The id in the key of a compared track; null for a track that was keyed by its position. */
export function idOfKey(key: string): string | null {
  const id = key.slice(key.indexOf(':') + 1).replace(/~\d+$/, '')
  return PLAIN_ID.test(id) ? id : null
}
