// What a clip's envelope may automate.
import {
  CHAIN_TARGET_MARK,
  CLIP_ENVELOPE_NAMES,
  NESTED_TARGET_MARK,
  chainTarget,
  envelopeBaseTarget,
  isMidiCtrlTarget,
  isModulationTarget,
  nestedTarget,
} from '../base/index.ts'
import type { NodeStore } from './node-store.ts'
import { isReturn } from './references.ts'
import type { DocNode } from './types.ts'

const CLIP = 'clip:'
const MIDI = 'midi:'
const SEND = 'mixer:send:'
const MIXER: ReadonlySet<string> = new Set([
  'mixer:volume',
  'mixer:pan',
  'mixer:panL',
  'mixer:panR',
])

/**
 * Prefixes are tested from the most specific kind of target down to the last case, a device's own
 * parameter. The checks for nested and chain targets only refuse: what passes them must still name
 * a device below.
 */
export function targetExists(store: NodeStore, clip: DocNode, target: string): boolean {
  const kind = clip.props['kind']
  if (target.startsWith(CLIP)) {
    return kind === 'audio' && CLIP_ENVELOPE_NAMES.includes(target.slice(CLIP.length))
  }
  if (target.startsWith(MIDI)) return kind === 'midi' && isMidiCtrlTarget(target)
  const base = envelopeBaseTarget(target)
  const modulates = isModulationTarget(target)
  if (MIXER.has(base)) return true
  if (base === 'mixer:speaker') return !modulates
  // For `mixer:send:r1` the id `r1` must belong to a return.
  if (base.startsWith(SEND)) return isReturn(store, base.slice(SEND.length))
  if (base.includes(NESTED_TARGET_MARK) && !nestedTarget(base)) return false
  if (base.includes(CHAIN_TARGET_MARK)) {
    const chain = chainTarget(base)
    if (!chain || (modulates && chain.key.endsWith(':speaker'))) return false
  }
  const colon = base.indexOf(':')
  // Refuses both a target without a colon (-1) and one with nothing before it (0). `dev1:gain`
  // gives 4, so the id is `dev1`.
  if (colon < 1) return false
  const device = store.get(base.slice(0, colon))
  // The device must share the clip's parent. The part behind the colon isn't checked against the
  // device here.
  return device?.type === 'device' && device.parent === clip.parent
}
