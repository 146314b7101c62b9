// A device with all that is inside it, as a Set holds it. The script reports the knobs and the mixers
// inside a rack as properties of the outermost one, and automation names them so.
import { contentProps, describeDevice } from '../actions/devices.ts'
import { isPluginClass } from '../devices/contents.ts'
import {
  chainPlace,
  freshChains,
  nestedKey,
  ownKey,
  rackSignature,
  shownName,
} from '../devices/inside-racks.ts'
import { findDevice } from '../devices/library.ts'
import type { Parameter } from '../devices/parameter.ts'
import type { SetOptions } from '../set/open-set.ts'
import { startProps } from '../set/keys.ts'
import { Refusal, asText } from '../set/objects.ts'
import type { Chain, InnerDevice, Props } from '../set/objects.ts'
import type { Rename } from '../set/references.ts'
import {
  chainDevices,
  chainElement,
  chainPrefix,
  chainProps,
  chainTargets,
  fillChain,
} from './chains.ts'
import { CHAIN_LISTS, deviceProps, isRackClass, ownPatchOf } from './devices.ts'
import { readDeviceElement, writeDeviceElement, type Device } from './devices.ts'
import type { Targets } from './envelopes.ts'
import { readUnseen, writeUnseen } from './fields.ts'
import { knobsOf } from './knobs.ts'
import { readMacros, writeMacros } from './macros.ts'
import { parametersIn } from './parameters.ts'
import type { XmlElement } from './xml.ts'

/**
 * Reads a device with its nested chains into properties and contents, and writes them back as one
 * element. What lies inside a rack gets flat keys on the outermost rack, made of the rack's
 * signature, a path and, for devices, a tag. `visitInside` makes the paths for reading and for
 * naming automation targets, calling the visitor for a chain before its devices and for a device
 * before what is inside it. `writeWholeDevice` looks the same keys up again, so its paths must
 * match these exactly.
 */
interface Visitor {
  chain(path: string, element: XmlElement): void
  device(path: string, element: XmlElement): void
}

/**
 * Builds paths from places: the second device of the first chain is "0.1", and the first return
 * chain of a rack in that place is "0.1.r0". The "r" keeps the two lists apart, since each counts
 * from 0. A device without chains ends the descent.
 */
function visitInside(rack: XmlElement, visitor: Visitor, above = ''): void {
  for (const list of CHAIN_LISTS) {
    for (const [i, chain] of rack.under(list).entries()) {
      const path = `${above}${list === 'Branches' ? '' : 'r'}${i}`
      visitor.chain(path, chain)
      for (const [place, device] of chainDevices(chain).entries()) {
        visitor.device(`${path}.${place}`, device)
        visitInside(device, visitor, `${path}.${place}.`)
      }
    }
  }
}

const prefixed = (prefix: string, props: Props): Props =>
  Object.fromEntries(Object.entries(props).map(([key, value]) => [prefix + key, value]))

/** What the rack's element says of its chains and of the devices in them. */
function insideProps(rack: XmlElement, signature: string, minor: number): Props {
  const props: Props = {}
  visitInside(rack, {
    chain: (path, chain) =>
      Object.assign(props, prefixed(chainPrefix(signature, path), chainProps(chain, path))),
    device: (path, device) => {
      // Each device is read as if it stood alone, and its keys are then moved under the rack's.
      const own = deviceProps(device, minor)
      // Of a plug-in or a patch that shows no knob, only a switch that is off is reported.
      if (!findDevice(device.tag, minor) && own['p:0'] === 1 && !('p:1' in own)) return
      for (const [key, value] of Object.entries(own)) {
        // Only keys that begin with `p:` or `x:` are reported for a nested device; its name, kind
        // and the like come from `readChains` instead.
        if (!/^[px]:/.test(key)) continue
        props[`n:${signature}:${path}:${device.tag}:${nestedKey(key, value)}`] = value
      }
    },
  })
  return props
}

/**
 * Walks the same lists as `visitInside` but keeps the nesting, going into itself for a rack in a
 * chain. The chain's element is kept in `saved`.
 */
function readChains(rack: XmlElement, minor: number): Chain[] {
  return CHAIN_LISTS.flatMap((list) =>
    rack.under(list).map((chain) => ({
      name: chain.valueAt('Name/UserName') ?? '',
      ...(list !== 'Branches' && { isReturn: true }),
      saved: chain,
      devices: chainDevices(chain).map((element): InnerDevice => {
        // What the device holds is spread first, so the class, name and kind set below win over
        // it. The parameter list is kept only for a class that the library lacks, as nothing else
        // could tell its knobs.
        const { props, inside } = readDeviceElement(element, minor)
        const className = element.tag
        const path = props._path ?? ownPatchOf(element)
        return {
          ...inside,
          ...readMacros(element, minor),
          className,
          name: asText(isPluginClass(className) ? props.insertName : props.name),
          kind: asText(props.kind),
          ...(!findDevice(className, minor) && { params: props.params as Parameter[] }),
          ...(typeof path === 'string' && { path }),
          ...(isRackClass(className) && { chains: readChains(element, minor) }),
        }
      }),
    })),
  )
}

/** A device whose plug-in isn't here keeps its place and its knobs. */
export function readWholeDevice(
  element: XmlElement,
  { rig, newId }: Pick<SetOptions, 'rig' | 'newId'>,
  unmark: Rename,
): Device {
  const { props: own, inside } = readDeviceElement(element, rig.minor)
  const props = { ...startProps('device'), ...own }
  if (isRackClass(element.tag)) {
    // The signature is taken from the chains that go into `inside`, because `writeWholeDevice`
    // works it out from those same chains to find the keys.
    inside.chains = freshChains(readChains(element, rig.minor), newId)
    Object.assign(props, insideProps(element, rackSignature(inside.chains), rig.minor))
  }
  Object.assign(props, readUnseen(element, 'device', unmark))
  try {
    // Called only to learn whether the device is refused; what it returns isn't used.
    describeDevice(rig, { props, fromFile: true })
  } catch (error) {
    // A refusal isn't a failure of the reading: the device stays, with all its properties and
    // `_pmissing`. Any other error goes on to the caller.
    if (!(error instanceof Refusal)) throw error
    return { props: { ...props, _pmissing: true }, inside }
  }
  // What was read from the file is spread last, so it wins over what is derived from the contents.
  return { props: { ...contentProps(rig, props, inside), ...props }, inside }
}

/** The rack's properties by what their keys begin with, each under the rest of its key. */
function groupInside(props: Props): Map<string, Props> {
  const groups = new Map<string, Props>()
  for (const [key, value] of Object.entries(props)) {
    // A null value makes no entry, so nothing is written into the nested element for it.
    if (value === null || !/^[cn]:/.test(key)) continue
    // The last colon is where a key splits: "n:S:0.1:Reverb:3" falls under "n:S:0.1:Reverb:" with
    // the rest "3". The prefix keeps its colon, as the lookups in `writeWholeDevice` end in one.
    const end = key.lastIndexOf(':') + 1
    const [prefix, rest] = [key.slice(0, end), key.slice(end)]
    const own = key.startsWith('c:') ? rest : ownKey(rest)
    if (!groups.has(prefix)) groups.set(prefix, {})
    groups.get(prefix)![own] = value
  }
  return groups
}

/**
 * Writes the outer device, then fills in its chains from the top down, and last stores what the
 * elements have no place for. That last step compares with what can be read back, so it needs the
 * finished element.
 */
export function writeWholeDevice(
  { props, inside }: Device,
  minor: number,
  mark: Rename,
): XmlElement {
  const whole = writeDeviceElement({ props, inside }, minor)
  const signature = rackSignature(inside.chains ?? [])
  const groups = groupInside(props)

  // The groups are flat for all depths, so the recursion only has to carry the path along.
  const writeChains = (rack: XmlElement, chains: readonly Chain[], above: string): void => {
    for (const [i, chain] of chains.entries()) {
      // Must give the same place that `visitInside` gives when reading, such as "r0" for the first
      // return chain, or the lookups below find no group.
      const path = above + chainPlace(chains, i)
      const element = chainElement(rack.tag, chain, i, minor)
      rack.make(chain.isReturn ? 'ReturnBranches' : 'Branches').list(element)
      const devices = chain.devices.map((inner, place) => {
        const { className, name, kind = null, params, path: file, held } = inner
        // The reported knobs come first, so the class, name and kind of the inner device win over
        // them. A device that is `held` is written switched off, whatever its reported switch
        // says.
        const own: Props = {
          ...groups.get(`n:${signature}:${path}.${place}:${className}:`),
          className,
          kind,
          name,
          insertName: name,
          ...(params && { params }),
          ...(file !== undefined && { _path: file }),
          ...(held && { 'p:0': 0 }),
        }
        const device = writeDeviceElement({ props: own, inside: inner }, minor)
        writeMacros(device, inner, minor)
        writeChains(device, inner.chains ?? [], `${path}.${place}.`)
        return device
      })
      // A reported name replaces the shown one. The last argument tells whether the chain has a
      // name of its own or only shows one.
      const own = { name: shownName(chain), ...groups.get(chainPrefix(signature, path)) }
      fillChain(element, own, devices, chain.name !== '')
    }
  }
  writeChains(whole, inside.chains ?? [], '')

  const readBack = { ...deviceProps(whole, minor), ...insideProps(whole, signature, minor) }
  // Values of knobs and mixers stand in their elements, though in another unit or within other bounds.
  const placed = (key: string): boolean =>
    /^(?:p:|name$|n:.*:\d+$|c:.*:(?:name|volume)$)/.test(key) ||
    (key === 'params' && findDevice(whole.tag, minor) !== undefined) ||
    (/^[cn]:/.test(key) && props[key] === null)
  // Keeps what no element took. A nested key that ends in a number, such as "n:S:0:Reverb:2", is a
  // placed knob and drops out, while one with another ending stays unless its value is null.
  const unseen = Object.fromEntries(Object.entries(props).filter(([key]) => !placed(key)))
  writeUnseen(whole, { type: 'device', props: unseen }, readBack, mark)
  return whole
}

/** Names what envelopes can point at in a device of a Set. */
export function deviceTargets(
  targets: Targets,
  element: XmlElement,
  { id, props }: { id: string; props: Props },
  minor: number,
): void {
  // Taken from the properties rather than worked out from the element, so `_nsig` must be there
  // before a rack's targets are named.
  const signature = asText(props._nsig)
  const addKnobs = (device: XmlElement, prefix: string): void =>
    knobsOf(device, minor).forEach((knob, i) => targets.addParameter(prefix + i, knob.element))
  // An own knob is named by its index, as in "d1:3"; one inside a rack has the path and tag
  // between, as in "d1:n:S:0.1:Reverb:3".
  addKnobs(element, `${id}:`)
  visitInside(element, {
    chain: (path, chain) => chainTargets(targets, chain, `${id}:c:${signature}:${path}:`),
    device: (path, device) => addKnobs(device, `${id}:n:${signature}:${path}:${device.tag}:`),
  })
  // Knobs that the model of the device lacks go by their paths.
  for (const [path, knob] of parametersIn(element)) targets.addParameter(`${id}:${path}`, knob)
  // Inner devices get names by path too, with the place before the slash, such as "0.1/". The
  // chains were named in the first walk, so nothing is done for them here.
  visitInside(element, {
    chain: () => {},
    device: (at, device) => {
      for (const [path, knob] of parametersIn(device))
        targets.addParameter(`${id}:${at}/${path}`, knob)
    },
  })
}
