// What is inside a rack, and what the script reports of it: the layout with its signature, each chain's
// mixer, every knob under the signature, the path and the device's class, and the plug-ins by path.
import { basename } from 'node:path'
import { type NewId, fnv1a64 } from '@vantoro/core'
import { chainElement, chainPrefix, chainProps } from '../file/chains.ts'
import { factsOf } from '../file/file-refs.ts'
import type { Rig } from '../rig.ts'
import type { Chain, InnerDevice, Props } from '../set/objects.ts'
import { contentsDigest, firstSound, isPluginClass, pluginId, stateDigest } from './contents.ts'
import { findDevice, listParameters } from './library.ts'

/** A chain's part of a path: return chains are counted apart, as "r0", "r1". */
export const chainPlace = (chains: readonly Chain[], index: number): string =>
  chains[index]?.isReturn
    ? `r${index - chains.findIndex(({ isReturn }) => isReturn)}`
    : String(index)

const shapeOf = (chains: readonly Chain[]): string[] =>
  chains.flatMap(({ devices }, i) => [
    `[${chainPlace(chains, i)}`,
    ...devices.flatMap(({ className, chains: inner }) => [
      className,
      ...(inner ? shapeOf(inner) : []),
    ]),
    ']',
  ])

/** Every device in the chains with its path, those of inner racks behind them. */
export const innerDevices = (chains: readonly Chain[], above = ''): [string, InnerDevice][] =>
  chains.flatMap(({ devices }, chain) =>
    devices.flatMap((device, place): [string, InnerDevice][] => {
      const path = `${above}${chainPlace(chains, chain)}.${place}`
      return [[path, device], ...innerDevices(device.chains ?? [], `${path}.`)]
    }),
  )

/** The chains with some of their devices changed. */
export const withInner = (
  chains: readonly Chain[],
  change: (device: InnerDevice, path: string) => InnerDevice,
  above = '',
): Chain[] =>
  chains.map((chain, i) => ({
    ...chain,
    devices: chain.devices.map((device, place) => {
      const path = `${above}${chainPlace(chains, i)}.${place}`
      const changed = change(device, path)
      if (!changed.chains) return changed
      return { ...changed, chains: withInner(changed.chains, change, `${path}.`) }
    }),
  }))

/** Devices that have just been made: each has an id of its own, and a plug-in has a sound. */
export const freshChains = (chains: readonly Chain[], newId: NewId): Chain[] =>
  withInner(chains, (device) => ({
    ...(isPluginClass(device.className) && { sound: firstSound(device.name) }),
    ...device,
    id: newId(8),
  }))

/** The plug-ins inside; one that isn't installed here is silent. */
export function pluginsInside(chains: readonly Chain[], { plugins }: Rig): Props {
  const inside: Props = {}
  for (const [path, { className, name, id, kind, sound, held, editor }] of innerDevices(chains)) {
    if (!isPluginClass(className)) continue
    const missing = !plugins.includes(name)
    inside[path] = {
      name,
      i: id ?? '',
      k: kind ?? 'audio_effect',
      e: editor === true,
      ...(missing ? { m: true } : sound && { v: stateDigest(pluginId(name), sound) }),
      ...(held && { h: true }),
      // No knob of a virtual plug-in takes steps.
      ...(!missing && { q: {} }),
      // Zones and MIDI effects aren't played here: only the plainest route is reported.
      ...(!missing && kind === 'instrument' && /^\d+\.0$/.test(path) && { r: 'p' }),
    }
  }
  return inside
}

/** How the key of a knob or setting ends once its device is in a rack: "e." for what is no number. */
export const nestedKey = (key: string, value: unknown): string =>
  key.startsWith('p:') ? key.slice(2) : `${typeof value === 'number' ? 'x' : 'e'}.${key.slice(2)}`

/** The other way round. */
export const ownKey = (ending: string): string =>
  /^[xe]\./.test(ending) ? `x:${ending.slice(2)}` : `p:${ending}`

export const shownName = ({ name, devices }: Chain): string =>
  name || devices.map((device) => device.name).join(' | ')

export const rackSignature = (chains: readonly Chain[]): string =>
  fnv1a64(shapeOf(chains).join(' ')).toString(16).padStart(16, '0').slice(0, 6)

/** Another file of the same name is another sample. */
function sampleWord(path: string): string {
  const { size, crc } = factsOf(path) ?? {}
  return [basename(path), size, crc].join(' ').trimEnd()
}

export function rackProps(rackClass: string, chains: readonly Chain[], rig: Rig): Props {
  const shape = shapeOf(chains)
  const devices = innerDevices(chains).map(([, device]) => device)
  const madeOf = devices.flatMap(({ className, name, path = '', macros }) => [
    isPluginClass(className) ? name : sampleWord(path),
    ...(macros ? [JSON.stringify(macros)] : []),
  ])
  const signature = rackSignature(chains)
  const props: Props = {
    _nsig: signature,
    _nshape: shape,
    _nlist: 1,
    _np: pluginsInside(chains, rig),
    _nmax: devices.some(({ className }) => className.startsWith('MxDevice')),
    _digest: contentsDigest(
      [...shape, ...madeOf],
      devices.flatMap(({ blob }) => blob ?? []),
    ),
  }
  // A new chain is reported with what its file would say, so that loading a rack adds no keys.
  const reportChains = (rack: string, of: readonly Chain[], above: string): void => {
    for (const [i, chain] of of.entries()) {
      const path = above + chainPlace(of, i)
      const own = {
        ...chainProps(chainElement(rack, chain, i, rig.minor), path),
        name: shownName(chain),
      }
      for (const [key, value] of Object.entries(own))
        props[chainPrefix(signature, path) + key] = value
    }
  }
  reportChains(rackClass, chains, '')
  for (const [path, { className, chains: deeper }] of innerDevices(chains)) {
    const knobs = `n:${signature}:${path}:${className}:`
    const model = findDevice(className, rig.minor)
    for (const [i, { value }] of (model ? listParameters(model, rig.minor) : []).entries()) {
      props[knobs + i] = Math.fround(value)
    }
    // Whatever knobs a plug-in has, it has a switch.
    if (isPluginClass(className)) props[`${knobs}0`] = 1
    for (const [name, value] of Object.entries(model?.settings ?? {})) {
      props[knobs + nestedKey(`x:${name}`, value)] = value
    }
    if (deeper) reportChains(className, deeper, `${path}.`)
  }
  return props
}
