// Devices inside racks. Live has no object for them: the rack reports each by its path.
import { isPluginClass } from '../devices/contents.ts'
import { innerDevices, ownKey, pluginsInside, withInner } from '../devices/inside-racks.ts'
import { findDevice } from '../devices/library.ts'
import { Refusal, missing, asText, type InnerDevice, type LiveObject } from '../set/objects.ts'
import type { OpenSet } from '../set/open-set.ts'
import { contentProps, describeDevice } from './devices.ts'

/**
 * Paths are matched as whole strings against the pairs from innerDevices. A device without chains
 * gives an empty list, so asking it for a path ends in the same refusal as an unknown path.
 */
export function innerAt({ inside }: LiveObject, path: string): InnerDevice {
  const found = innerDevices(inside?.chains ?? []).find(([at]) => at === path)
  if (!found) throw missing('device in the rack')
  return found[1]
}

/** Changes the device at a path, or every one for "*". */
export function changeInner(
  set: OpenSet,
  rack: LiveObject,
  path: string,
  change: () => Partial<InnerDevice>,
): void {
  // The matching device is replaced by a copy with the changed fields laid over it. `change` runs
  // once per matching device, so "*" calls it again for each one.
  const chains = withInner(rack.inside?.chains ?? [], (device, at) =>
    path === '*' || at === path ? { ...device, ...change() } : device,
  )
  set.tree.fill(rack, { ...rack.inside, chains })
  // This property is worked out from the chains, so it has to be written again whenever they are
  // replaced.
  set.tree.set(rack, '_np', pluginsInside(chains, set.options.rig))
}

/** The device at a path as it would stand on a track, with the knobs that the rack reports. */
export function standAlone({ options }: OpenSet, rack: LiveObject, path: string): LiveObject {
  const { rig } = options
  const {
    className,
    name,
    kind,
    sound,
    blob,
    chains,
    params,
    saved,
    path: file,
  } = innerAt(rack, path)
  if (isPluginClass(className) && !rig.plugins.includes(name)) {
    throw new Refusal('fault', 'Live can’t save a plug-in that isn’t installed')
  }
  const inside = {
    ...(sound && { sound }),
    ...(blob && { blob }),
    ...(chains && { chains }),
    ...(saved && { saved }),
  }
  const wish = {
    className,
    insertName: findDevice(className, rig.minor)?.name ?? name,
    ...(kind !== undefined && { kind }),
    ...(params && { params }),
  }
  // The device counts as coming from a file only if it carries saved data.
  const { props } = describeDevice(rig, { props: wish, fromFile: saved !== undefined })
  if (!isPluginClass(className)) props.name = name
  if (file !== undefined) props._path = file
  Object.assign(props, contentProps(rig, props, inside))
  const signature = asText(rack.props._nsig)
  // With signature S, path P and class C, the rack's `n:S:P:C:X` becomes the device's own key for
  // X.
  const knobs = `n:${signature}:${path}:${className}:`
  const deeper = `n:${signature}:${path}.`
  const mixers = `c:${signature}:${path}.`
  for (const [key, value] of Object.entries(rack.props)) {
    if (key.startsWith(knobs)) {
      props[ownKey(key.slice(knobs.length))] = value
    } else if (key.startsWith(deeper)) {
      // Devices further down lose the part of the path up to this device and get its own signature
      // in place of the rack's. `_nsig` is read from the new props, so the loop has to come after
      // the contents are merged in.
      props[`n:${asText(props._nsig)}:${key.slice(deeper.length)}`] = value
    } else if (key.startsWith(mixers)) {
      const rest = key.slice(mixers.length)
      // A dot before the first colon means a chain deeper down, which keeps a signature: `a.b:x`
      // becomes `c:<signature>:a.b:x`. A chain directly in this device goes without one: `a:x`
      // becomes `c:a:x`.
      props[/^[^:]*\./.test(rest) ? `c:${asText(props._nsig)}:${rest}` : `c:${rest}`] = value
    }
  }
  return { id: options.newId(12), type: 'device', parent: null, props, inside }
}
