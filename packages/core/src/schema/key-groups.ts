// Kinds of keys that the engine treats apart: sounds rendered for peers, copies of a clip's file, what
// describes a device's file, and settings of Live's objects, which are only written to a Live that
// reports them.
import { FOLLOW_ACTION } from './clip-keys.ts'
import { nestedSoundKey, parseNestedSoundKey } from './nested-sounds.ts'
import { SEND_SWITCH_PREFIX } from './track-keys.ts'
import type { NodeType } from './types.ts'

const RENDER_KEY = /^(?:render$|renderSig$|render@|renderSig@|cap@|capSig@|pas@)/

export const isRenderKey = (key: string): boolean => RENDER_KEY.test(key)

export const isClipCopyKey = (key: string): boolean => key === 'copy' || key === 'copySig'

const FILE_COMPANIONS: ReadonlyMap<string, readonly string[]> = new Map([
  ['preset', ['presetFiles']],
  ['pluginState', ['pluginSig', 'pluginBase']],
  ['blob', ['blobSig']],
  ['loop', ['loopSig']],
])

/** The keys of a device that describe the file in `key`, and are wrong beside any other file. */
export function fileCompanions(key: string): readonly string[] {
  const sound = parseNestedSoundKey(key)
  if (sound?.what === 's') return [nestedSoundKey(sound.sig, sound.path, 'v')]
  return FILE_COMPANIONS.get(key) ?? []
}

const followAction = Object.keys(FOLLOW_ACTION)

const OBJECT_SETTINGS: Readonly<Record<NodeType, readonly string[]>> = {
  track: ['delay', 'delaySamples', 'tuned', 'link', 'info'],
  master: ['delay', 'delaySamples', 'info'],
  return: ['delay', 'delaySamples', 'pre', 'info'],
  clip: [
    'bank',
    'subBank',
    'program',
    ...followAction,
    'scale.on',
    'scale.root',
    'scale.name',
    'onsets',
    'info',
  ],
  scene: [...followAction, 'info'],
  song: ['info', 'tuning'],
  locator: ['info'],
  groove: ['info'],
  take: ['info'],
  note: ['expr'],
  device: [],
  envelope: [],
  lane: [],
  conflict: [],
}

export const isObjectSettingKey = (type: NodeType, key: string): boolean =>
  OBJECT_SETTINGS[type].includes(key) ||
  ((type === 'track' || type === 'return') && key.startsWith(SEND_SWITCH_PREFIX))
