// Override keys: "ov:" and the key whose automation someone overrides in Live.
import { isValidId } from '../base/index.ts'
import { CHAIN_SETTING, INDEX, NESTED_CHAIN_SETTING, TO_99 } from './device-grammar.ts'
import { BOOLEAN } from './specs.ts'
import type { KeyFamily, NodeType } from './types.ts'

export const OVERRIDE_PREFIX = 'ov:'
const OVERRIDE_MIXER: readonly string[] = ['volume', 'pan', 'panL', 'panR']
export const SEND_PREFIX = 'send:'

const PARAMETER = new RegExp(`^p:${INDEX}$`)
const CHAIN_KEY = new RegExp(`^c:(?:${CHAIN_SETTING}|${NESTED_CHAIN_SETTING})$`)
/**
 * Looks only at the end of a key and would accept any text before the colon, so it has to be
 * paired with CHAIN_KEY, which checks the whole key.
 */
const AUTOMATED_CHAIN_FIELD = new RegExp(`:(?:mute|volume|pan|send${TO_99})$`)

export const isOverrideKey = (key: string): boolean => key.startsWith(OVERRIDE_PREFIX)

/** Whether nodes of the type may have an override of the key. */
function isOverridable(type: NodeType, key: string): boolean {
  switch (type) {
    case 'song':
      return key === 'tempo'
    case 'master':
      return OVERRIDE_MIXER.includes(key) || key === 'crossfader'
    case 'track':
    case 'return':
      // A send is decided here by its id alone. "sendOn:" doesn't start with "send:", so it falls
      // through to the mixer names and is refused.
      if (key.startsWith(SEND_PREFIX)) return isValidId(key.slice(SEND_PREFIX.length))
      return OVERRIDE_MIXER.includes(key) || key === 'mute'
    case 'device':
      return PARAMETER.test(key) || (CHAIN_KEY.test(key) && AUTOMATED_CHAIN_FIELD.test(key))
    default:
      return false
  }
}

export const overrides = (type: NodeType): KeyFamily => ({
  prefix: OVERRIDE_PREFIX,
  // `key` arrives without "ov:", so for a song "ov:tempo" is judged as "tempo".
  suffix: (key) => isOverridable(type, key),
  spec: BOOLEAN,
})
