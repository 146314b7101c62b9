// Which nodes of a Set are objects of their own. Each has a class, the name under which its drop rules
// are found.
import { PLAYER_CLASS_ID } from '../presets/index.ts'
import { attrOf, valueAttr } from './xml-tree.ts'
import type { XmlNode } from './xml-tree.ts'

const words = (text: string): ReadonlySet<string> => new Set(text.split(' '))

const TRACKS = words('AudioTrack MidiTrack GroupTrack ReturnTrack MainTrack PreHearTrack')
const CLIPS = words('AudioClip MidiClip')
/** Objects only where they have an id: the same tags also wrap or name them. */
const LISTED = words('ClipSlot Scene Locator TakeLane AutomationEnvelope ClipEnvelope Groove')
const CHAINS = words('InstrumentBranch AudioEffectBranch MidiEffectBranch DrumBranch ReturnBranch')
/** Parts of a track that are written like devices. */
const PARTS = new Map([
  ['Mixer', 'Mixer'],
  ['MainSequencer', 'MainSequencer'],
  ['FreezeSequencer', 'FreezeSequencer'],
  ['AudioSequencer', 'FreezeSequencer'],
])
/** The mixer's class by its track's. */
const MIXERS = new Map([
  ['MainTrack', 'MainMixer'],
  ['PreHearTrack', 'PreHearMixer'],
])

const hasId = (node: XmlNode): boolean => attrOf(node, 'Id') !== null

function isDevice({ kids }: XmlNode): boolean {
  let marks = 0
  for (const { tag } of kids) if (tag === 'LockedScripts' || tag === 'On') marks++
  return marks === 2
}

export const isParam = ({ kids }: XmlNode): boolean =>
  kids.some(({ tag }) => tag === 'Manual' || tag === 'AutomationTarget')

export const isDeviceOrChain = (node: XmlNode): boolean =>
  (CHAINS.has(node.tag) && hasId(node)) || isDevice(node)

/** The class of an object of the Set that is no device, when `node` is one. */
export function setClassOf(node: XmlNode, outerClass: string): string | undefined {
  const { tag } = node
  if (TRACKS.has(tag) || CLIPS.has(tag)) return tag
  if (LISTED.has(tag) && hasId(node)) {
    return tag === 'ClipSlot' && outerClass === 'FreezeSequencer' ? 'FreezeClipSlot' : tag
  }
  const part = PARTS.get(tag)
  if (part === undefined || (tag !== 'AudioSequencer' && !isDevice(node))) return undefined
  return (tag === 'Mixer' && MIXERS.get(outerClass)) || part
}

const isPlayer = (device: XmlNode): boolean =>
  PLAYER_CLASS_ID.slice(0, 3).every((word, i) => {
    const uid = ['PluginDesc', 'Vst3PluginInfo', 'Uid', `Fields.${i}`]
    return valueAttr(device, ...uid) === String(word | 0)
  })

/** The app puts Players into a Set and takes them out again. */
export const withoutPlayers = (devices: readonly XmlNode[]): readonly XmlNode[] =>
  devices.filter((device) => !isPlayer(device))
