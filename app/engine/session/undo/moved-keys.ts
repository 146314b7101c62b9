// A rack's chains, and the sounds of the plug-ins inside, are named by their places. When the rack is
// rearranged, the steps from before go on to mean the same chains and plug-ins.
import { followChain, isFileRef, parseNestedSoundKey } from '@vantoro/core'
import type { DocChange, DocNode, SyncChange } from '@vantoro/core'
import { chainsMovedBy } from '../../context/index.ts'
import type { ChainsClient } from '../../context/index.ts'
import { idOfChange } from './changes.ts'
import type { HistoryStep } from './step-lists.ts'

type Setting = Extract<DocChange, { kind: 'set' }>

/** The key under which the same is said now; undefined for a chain that is gone. */
type KeyNow = (key: string) => string | undefined

const hashOf = (value: unknown): string | null => (isFileRef(value) ? value.sha256 : null)
const placeOf = (key: string): string => key.slice(0, key.lastIndexOf(':'))

/** By the former places of the rack's sounds: their new ones. */
function movedSounds(settings: readonly Setting[]): Map<string, string> {
  const sounds = settings.filter(
    ({ key, value, prev }) =>
      parseNestedSoundKey(key)?.what === 's' && hashOf(value) !== hashOf(prev),
  )
  const arrived = sounds.filter(({ value }) => hashOf(value))
  const moved = new Map<string, string>()
  for (const { key, prev } of sounds) {
    const at = arrived.findIndex(({ value }) => hashOf(value) === hashOf(prev))
    if (at >= 0) moved.set(placeOf(key), placeOf(arrived.splice(at, 1)[0]!.key))
  }
  return moved
}

/** By the racks that the change rearranged. */
export function movedKeys(event: SyncChange, client: ChainsClient): Map<string, KeyNow> {
  const settings = event.changes.filter((change) => change.kind === 'set')
  const ofRacks = settings.filter(({ key }) => key === 'preset' || parseNestedSoundKey(key))
  const chains = ofRacks.length > 0 ? chainsMovedBy(event, { client }) : new Map<string, never>()
  const moved = new Map<string, KeyNow>()
  for (const [id, ofRack] of Map.groupBy(ofRacks, (change) => change.id)) {
    const [moves, sounds] = [chains.get(id), movedSounds(ofRack)]
    if (!moves && sounds.size === 0) continue
    moved.set(id, (key) => {
      const place = sounds.get(placeOf(key))
      if (place) return place + key.slice(key.lastIndexOf(':'))
      return moves ? followChain(key, moves) : key
    })
  }
  return moved
}

export function followKeys(step: HistoryStep, moved: ReadonlyMap<string, KeyNow>): void {
  step.changes = step.changes.flatMap((change) => {
    const keyNow = change.kind === 'set' && moved.get(change.id)
    if (!keyNow) return change
    const key = keyNow(change.key)
    return key === undefined ? [] : { ...change, key }
  })
}

/** `moved`: by the former id of automation inside a rack: what it is now. */
export function followLanes(step: HistoryStep, moved: ReadonlyMap<string, DocNode>): void {
  step.changes = step.changes.map((change) => {
    const now = moved.get(idOfChange(change))
    if (!now) return change
    if (!('node' in change)) return { ...change, id: now.id }
    const props = { ...change.node.props, target: now.props.target! }
    return { ...change, node: { ...change.node, id: now.id, props } }
  })
}
