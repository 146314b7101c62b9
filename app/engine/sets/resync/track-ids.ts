// The id by which the Remote Script knows a track stands in the track's view data, a JSON text inside
// an XML attribute.
import { replaceEach } from '../presets/index.ts'

const TRACK_ID = /(kestrin\.id(?:"|&quot;)\s*:\s*(?:"|&quot;))([^&"'<>]{1,64})(?="|&quot;)/g
const PLAIN_ID = /^[\w-]{1,64}$/

export const trackIdsIn = (xml: string): string[] =>
  Array.from(xml.matchAll(TRACK_ID), ([, , id]) => id!)

/** An id stays when `ids` has nothing for it that is safe to write there. */
export const rewriteTrackIds = (
  xml: string,
  ids: ReadonlyMap<string, string | null | undefined>,
): string =>
  replaceEach(xml, TRACK_ID, ([whole, before, id]) => {
    const mapped = ids.get(id!)
    return mapped && PLAIN_ID.test(mapped) ? before + mapped : whole
  })

/** The id in the key of a compared track; null for a track that was keyed by its position. */
export function idOfKey(key: string): string | null {
  const id = key.slice(key.indexOf(':') + 1).replace(/~\d+$/, '')
  return PLAIN_ID.test(id) ? id : null
}
