// What a Set says about a return outside the return's own element, or by positions that another Set
// doesn't share: the sends from it and into it.
import { childrenAt, kid, parseTree, trackKeys, valueAttr } from '../compare/index.ts'
import type { XmlNode } from '../compare/index.ts'

/** Tracks are named by their keys in the file, and by their ids when Live is told. */
export interface ReturnFile {
  /** Whether the sends into it are taken before the mixer. */
  pre: boolean | null
  sends: { to: string; value: number; on: boolean }[]
  into: { id: string; value: number }[]
}

const PRE = new Map<string | null, boolean>([
  ['true', true],
  ['false', false],
])

/** By the return's position in the Set's track list. */
export function returnFiles(xml: string): Map<number, ReturnFile> {
  const set = kid(parseTree(xml), 'LiveSet')
  const nodes = childrenAt(set, 'Tracks')
  const keys = trackKeys(nodes)
  const tracks = nodes.map((node, index) => ({ index, key: keys[index]!, sends: sendsOf(node) }))
  const returns = tracks.filter(({ index }) => nodes[index]!.tag === 'ReturnTrack')
  const fileOf = (own: (typeof tracks)[number], k: number): ReturnFile => ({
    pre: PRE.get(valueAttr(childrenAt(set, 'SendsPre')[k])) ?? null,
    sends: returns.flatMap(({ key }, j) => {
      const send = own.sends[j]
      return j !== k && send ? { to: key, ...send } : []
    }),
    into: tracks.flatMap(({ key, sends }) => {
      const send = sends[k]
      return key !== own.key && send ? { id: key, value: send.value } : []
    }),
  })
  return new Map(returns.map((own, k) => [own.index, fileOf(own, k)]))
}

/** Undefined for a send whose value can't be read. */
function sendsOf(track: XmlNode): ({ value: number; on: boolean } | undefined)[] {
  return childrenAt(track, 'DeviceChain', 'Mixer', 'Sends')
    .filter(({ tag }) => tag === 'TrackSendHolder')
    .map((holder) => {
      const value = Number(valueAttr(holder, 'Send', 'Manual'))
      const on = valueAttr(holder, 'EnabledByUser') === 'true'
      return Number.isFinite(value) ? { value, on } : undefined
    })
}
