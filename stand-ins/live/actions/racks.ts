// Work inside a rack. What the script reports of it is keyed by the rack's layout, so a new layout gives
// every knob and chain inside a new key.
import { valuesEqual } from '@vantoro/core'
import {
  chainPlace,
  innerDevices,
  rackProps,
  rackSignature,
  shownName,
  withInner,
} from '../devices/inside-racks.ts'
import { chainPrefix } from '../file/chains.ts'
import { Refusal, asText } from '../set/objects.ts'
import type { Chain, InnerDevice, LiveObject, Props } from '../set/objects.ts'
import type { OpenSet } from '../set/open-set.ts'

/** Every chain at any depth, with its path. */
export function chainsByPath(chains: readonly Chain[]): Map<string, Chain> {
  const lists = innerDevices(chains).map(
    ([path, device]) => [`${path}.`, device.chains ?? []] as const,
  )
  return new Map(
    [['', chains] as const, ...lists].flatMap(([above, list]) =>
      list.map((chain, i) => [above + chainPlace(list, i), chain] as const),
    ),
  )
}

/** What the keys of each chain and device begin with: as properties, and as targets of automation. */
function prefixesOf(
  chains: readonly Chain[],
): Map<Chain | InnerDevice, { key: string; target: string }> {
  const signature = rackSignature(chains)
  const prefixes = new Map<Chain | InnerDevice, { key: string; target: string }>()
  for (const [path, chain] of chainsByPath(chains)) {
    prefixes.set(chain, { key: chainPrefix(signature, path), target: `c:${signature}:${path}:` })
  }
  for (const [path, device] of innerDevices(chains)) {
    const key = `n:${signature}:${path}:${device.className}:`
    prefixes.set(device, { key, target: key })
  }
  return prefixes
}

/** `edit` changes a copy of the chains in place. Values and automation stay with their devices and chains. */
export function editRack(set: OpenSet, rack: LiveObject, edit: (chains: Chain[]) => void): void {
  const className = asText(rack.props.className)
  if (!className.endsWith('GroupDevice')) throw new Refusal('failed', 'The device is no rack')
  set.ask({ do: 'load', object: rack })
  const chains = withInner(rack.inside?.chains ?? [], (device) => ({ ...device }))
  const before = prefixesOf(chains)
  edit(chains)
  const after = prefixesOf(chains)
  const moved = (as: 'key' | 'target'): Record<string, string> =>
    Object.fromEntries(
      [...before].flatMap(([part, from]) =>
        after.has(part) ? [[from[as], after.get(part)![as]]] : [],
      ),
    )

  const keys = moved('key')
  const derived = new Set(
    [...after].flatMap(([part, { key }]) => ('devices' in part && !part.name ? `${key}name` : [])),
  )
  const former = Object.entries(rack.props).filter(
    ([key, value]) => /^[cn]:/.test(key) && value !== null,
  )
  const props: Props = Object.fromEntries(former.map(([key]) => [key, null]))
  Object.assign(props, rackProps(className, chains, set.options.rig))
  for (const [key, value] of former) {
    const now = movedKey(keys, key)
    if (now && !derived.has(now)) props[now] = value
  }
  const { _nsig, _nwas, _nlist } = rack.props
  props._nlist = Number(_nlist) + 1
  if (_nsig !== props._nsig) props._nwas = [_nsig, _nwas].map(asText).filter(Boolean).join(',')

  const earlier = Object.entries(rack.inside?.moved ?? {}).flatMap(([from, to]) =>
    keys[to] ? [[from, keys[to]]] : [],
  )
  set.tree.fill(rack, {
    ...rack.inside,
    chains,
    moved: { ...Object.fromEntries(earlier), ...keys },
  })
  for (const [key, value] of Object.entries(props)) {
    if (!valuesEqual(rack.props[key], value)) set.tree.set(rack, key, value)
  }
  moveLanes(set, rack, moved('target'))
}

/** A chain's name that is written counts as typed, also when the chain showed it already. */
export function nameChains(set: OpenSet, rack: LiveObject, props: Props): Props {
  const names = Object.entries(props).filter(([key]) => /^c:.*:name$/.test(key))
  if (names.length === 0 || !rack.inside?.chains) return props
  const chains = withInner(rack.inside.chains, (device) => device)
  const byPath = chainsByPath(chains)
  const shown: Props = {}
  for (const [key, name] of names) {
    const chain = byPath.get(key.split(':').at(-2)!)
    if (!chain) continue
    chain.name = asText(name)
    shown[key] = shownName(chain)
  }
  set.tree.fill(rack, { ...rack.inside, chains })
  return { ...props, ...shown }
}

function movedKey(moved: Record<string, string>, key: string): string | undefined {
  const end = key.lastIndexOf(':') + 1
  const prefix = moved[key.slice(0, end)]
  return prefix && prefix + key.slice(end)
}

function moveLanes(set: OpenSet, rack: LiveObject, moved: Record<string, string>): void {
  const owner = `${rack.id}:`
  const { tree } = set
  const lanes = [rack.parent!, ...tree.children(rack.parent!, 'clip').map(({ id }) => id)]
    .flatMap((id) => tree.lanesOf(id))
    .filter(({ target }) => target.startsWith(owner) && /^[cn]:/.test(target.slice(owner.length)))
    .map((lane) => ({ lane, now: movedKey(moved, lane.target.slice(owner.length)) }))
    .filter(({ lane, now }) => owner + now !== lane.target)
  for (const { lane } of lanes) tree.dropLane(lane)
  for (const { lane, now } of lanes) if (now) tree.putLane({ ...lane, target: owner + now })
}

/** The present keys of those knobs among the properties that are named by a former layout. */
export function translatedKeys(rack: LiveObject, props: Props): Record<string, string> {
  const isStale = (key: string): boolean =>
    key.startsWith('n:') && !key.startsWith(`n:${asText(rack.props._nsig)}:`)
  const pairs = Object.keys(props)
    .filter(isStale)
    .map((key) => [key, movedKey(rack.inside?.moved ?? {}, key)])
  return Object.fromEntries(pairs.filter(([, now]) => now))
}
