// Changes of devices in words: which knob or setting, on which device, on which track.
import type { Doc, DocNode } from '../document/index.ts'
import { paramName } from './key-labels.ts'
import { label, place } from './node-labels.ts'
import { entry, fmt } from './phrases.ts'
import { chainLabel, nestedLabel, nestedMaxMapLabel, nestedSetting } from './rack-labels.ts'
import { settingLabel } from './setting-label.ts'

interface DeviceChange {
  device: DocNode
  key: string
  /** '“Operator”' */
  dev: string
  /** 'track “Bass”' */
  owner: string
}
type DeviceLine = (change: DeviceChange) => string

const contents: DeviceLine = ({ dev, owner }) => `changed what is inside ${dev} on ${owner}`
const sound: DeviceLine = ({ dev, owner }) => `changed the sound of ${dev} on ${owner}`

const DEVICE_LINES: Readonly<Record<string, DeviceLine>> = {
  // Reads the name from the device and not from the change, and leaves out `dev`, which would
  // repeat the new name.
  name: ({ device, owner }) => `renamed a device on ${owner} to ${fmt(device.props.name)}`,
  info: ({ dev, owner }) => `edited the info text of ${dev} on ${owner}`,
  file: ({ dev, owner }) => `loaded a sample into ${dev} on ${owner}`,
  preset: contents,
  presetFiles: contents,
  pluginState: sound,
  pluginId: sound,
  pluginSig: sound,
  pluginBase: sound,
}

/** By the text before a key's first ":". */
const FAMILY_LINES: Readonly<Record<string, DeviceLine>> = {
  // Without a known name for the parameter, the line says only that the device was tweaked, so no
  // raw key shows.
  p: ({ device, key, dev, owner }) => {
    const name = paramName(device, key.slice('p:'.length))
    return name === null ? `tweaked ${dev} on ${owner}` : `changed ${name} on ${dev} (${owner})`
  },
  x: ({ key, dev, owner }) =>
    `changed ${settingLabel(key.slice('x:'.length))} on ${dev} (${owner})`,
  c: ({ key, dev, owner }) => `changed ${chainLabel(key)} on ${dev} (${owner})`,
  // The key holds both the setting and the nested device. When no setting can be named, "turned a
  // knob" stands in for it.
  n: ({ key, dev, owner }) => {
    const setting = nestedSetting(key)
    const what = setting === null ? 'turned a knob' : `changed ${setting}`
    return `${what} of ${nestedLabel(key)} in ${dev} (${owner})`
  },
  nm: ({ key, dev, owner }) => `changed ${nestedMaxMapLabel(key)} in ${dev} (${owner})`,
  np: ({ dev, owner }) => `changed the sound of a plug-in inside ${dev} on ${owner}`,
}

export function describeDeviceKey(doc: Doc, device: DocNode, key: string): string {
  const dev = label(device)
  const owner = device.parent === null ? 'a track' : place(doc.get(device.parent))
  const colon = key.indexOf(':')
  // A key with a colon is looked up only among the families, by the text before the first colon:
  // "n:0a1b2c:1.0:Eq8:7" gives "n", while "name" has no colon and goes to `DEVICE_LINES`. The two
  // tables can therefore share a word without a clash.
  const line = colon < 0 ? entry(DEVICE_LINES, key) : entry(FAMILY_LINES, key.slice(0, colon))
  // Families without an entry, such as "vp:" or "ov:", get this general line.
  return line ? line({ device, key, dev, owner }) : `edited ${dev} on ${owner}`
}
