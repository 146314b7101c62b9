// The control that an automation target names.
import { MODULATION_SUFFIX } from '@vantoro/core'
import { asText, type Lane, type LiveObject } from './objects.ts'
import type { Tree } from './tree.ts'

export interface Control {
  object: LiveObject
  /** The properties that show its value. */
  keys: string[]
  kind: Lane['kind']
  /** Its value now, as a lane would hold it. */
  value: number
}

type Entry = [keys: string[], kind?: Lane['kind'], value?: (...values: number[]) => number]

const EVERY_MIXER: Record<string, Entry> = {
  volume: [['volume']],
  pan: [['pan']],
  panL: [['panL']],
  panR: [['panR']],
}
const TRACK_MIXER: Record<string, Entry> = {
  ...EVERY_MIXER,
  speaker: [['mute'], 'bool', (muted) => 1 - muted],
  crossfadestate: [['xfade'], 'enum'],
}
const MAIN_MIXER: Record<string, Entry> = { ...EVERY_MIXER, crossfade: [['crossfader']] }
/** The main track automates these values of the song. */
const SONG: Record<string, Entry> = {
  Tempo: [['tempo']],
  GlobalGrooveAmount: [['groove']],
  TimeSignature: [['sigNum', 'sigDen'], 'enum', (num, den) => num - 1 + 99 * Math.log2(den)],
}

function control(object: LiveObject, [keys, kind = 'float', value = (own) => own]: Entry): Control {
  return { object, keys, kind, value: value(...keys.map((key) => Number(object.props[key]) || 0)) }
}

/** `parent`: the track or clip that holds the lane. Null when there is no such control. */
export function controlOf(tree: Tree, parent: LiveObject, target: string): Control | null {
  if (target.endsWith(MODULATION_SUFFIX)) {
    const base = controlOf(tree, parent, target.slice(0, -MODULATION_SUFFIX.length))
    return base && { ...base, keys: [], kind: 'float', value: 0 }
  }
  const track = parent.type === 'clip' ? tree.get(parent.parent!)! : parent
  const owner = target.split(':', 1)[0]!
  const name = target.slice(owner.length + 1)
  if (owner === 'clip' || owner === 'midi') {
    return parent.type === 'clip' ? { object: parent, keys: [], kind: 'float', value: 0 } : null
  }
  if (owner === 'mixer') return mixerControl(tree, track, name)
  const device = tree.get(owner)
  return device?.type === 'device' && device.parent === track.id
    ? deviceControl(device, name)
    : null
}

function mixerControl(tree: Tree, track: LiveObject, name: string): Control | null {
  const isMain = track.type === 'master'
  if (isMain && Object.hasOwn(SONG, name)) return control(tree.get('song')!, SONG[name]!)
  if (!isMain && name.startsWith('send:')) {
    return tree.get(name.slice('send:'.length))?.type === 'return' ? control(track, [[name]]) : null
  }
  const mixer = isMain ? MAIN_MIXER : TRACK_MIXER
  return Object.hasOwn(mixer, name) ? control(track, mixer[name]!) : null
}

function deviceControl(device: LiveObject, name: string): Control | null {
  if (/^[nc]:/.test(name)) {
    // The mixer of an outermost chain has the layout in its target only.
    const outer = /^c:([0-9a-f]{6}):(r?\d+:\w+)$/.exec(name.replace(/:speaker$/, ':mute'))
    if (outer && outer[1] !== device.props._nsig) return null
    const key = outer ? `c:${outer[2]}` : name.replace(/:speaker$/, ':mute')
    if (asText(device.props[key]) === '' && typeof device.props[key] !== 'boolean') return null
    return control(
      device,
      name.endsWith(':speaker') ? [[key], 'bool', (muted) => 1 - muted] : [[key]],
    )
  }
  if (!(`p:${name}` in device.props)) return null
  const info = (device.props.params as { q?: boolean; max: number }[] | undefined)?.[Number(name)]
  // A patch has no switches but the one of every device.
  const isSwitch =
    info?.max === 1 && (name === '0' || !asText(device.props.className).startsWith('MxDevice'))
  return control(device, [[`p:${name}`], info?.q ? (isSwitch ? 'bool' : 'enum') : 'float'])
}
