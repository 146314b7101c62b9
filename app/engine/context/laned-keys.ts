// Which of a node's values an arrangement automation lane of the document drives.
import { MASTER_ID, pointsOf } from '@vantoro/core'
import type { Doc, DocNode } from '@vantoro/core'
import { isTrivial } from '../sets/index.ts'

/** By a lane's name after "mixer:", in lower case. */
const MIXER_LANE_KEYS: ReadonlyMap<string, string> = new Map([
  ['volume', 'volume'],
  ['pan', 'pan'],
  ['panl', 'panL'],
  ['panr', 'panR'],
  ['speaker', 'mute'],
  ['crossfade', 'crossfader'],
  ['crossfadestate', 'xfade'],
])

/** By the whole target of a lane of the main track, in lower case. */
const SONG_LANE_KEYS: ReadonlyMap<string, readonly string[]> = new Map([
  ['mixer:tempo', ['tempo']],
  ['song:tempo', ['tempo']],
  ['mixer:timesignature', ['sigNum', 'sigDen']],
  ['mixer:globalgrooveamount', ['groove']],
])

const NONE: ReadonlySet<string> = new Set()

export function lanedKeys(doc: Doc, node: DocNode): ReadonlySet<string> {
  switch (node.type) {
    case 'song':
      return keysOf(doc, MASTER_ID, '', (target) => SONG_LANE_KEYS.get(target.toLowerCase()))
    case 'master':
    case 'track':
    case 'return':
      return keysOf(doc, node.id, 'mixer:', (name) =>
        name.startsWith('send:') ? name : MIXER_LANE_KEYS.get(name.toLowerCase()),
      )
    case 'device':
      return keysOf(doc, node.parent ?? '', `${node.id}:`, (rest) => {
        if (/^\d+$/.test(rest)) return `p:${rest}`
        return /^[nc]:/.test(rest) ? rest : undefined
      })
    default:
      return NONE
  }
}

/** The keys that the owner's lanes drive, read from what follows `prefix` in their targets. */
function keysOf(
  doc: Doc,
  owner: string,
  prefix: string,
  driven: (rest: string) => string | readonly string[] | undefined,
): ReadonlySet<string> {
  const keys = doc.children(owner, 'lane').flatMap((lane) => {
    const { target, loop } = lane.props
    if (typeof target !== 'string' || !target.startsWith(prefix)) return []
    // Live's default point alone automates nothing.
    if (!loop && isTrivial(pointsOf(lane))) return []
    return driven(target.slice(prefix.length)) ?? []
  })
  return keys.length > 0 ? new Set(keys) : NONE
}
