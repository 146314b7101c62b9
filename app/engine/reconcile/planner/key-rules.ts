// Why a key of the document isn't written into Live. The rules are tried in this order and the first that
// applies decides; a key to which none applies is written.
import {
  MACRO_VARIATIONS,
  NODE_TYPES,
  ROUTING_KEYS,
  SIMPLER_SAMPLE_KEYS,
  SONG_DOC_KEYS,
  SONG_GROOVE_DEFAULT,
  SONG_SET_NAME,
  deviceZoneKeySig,
  isChainZoneKey,
  isDeviceConfigureKey,
  isDeviceIoKey,
  isDeviceSlotKey,
  isDeviceTableKey,
  isDeviceTextKey,
  isDeviceZoneKey,
  isFileRef,
  isLiveOwnSlot,
  isMacroVariationKey,
  isMaxMapKey,
  isNestedChainKey,
  isNestedMaxMapKey,
  isNoteToolKey,
  isObjectSettingKey,
  isOverrideKey,
  isPluginKnobKey,
  isSourceNameKey,
  isSourceTrackKey,
  isStacksChordsKey,
  macroVariationPlace,
  maxParamKeySig,
  sourceTrack,
} from '@vantoro/core'
import type { Json, NodeType } from '@vantoro/core'
import {
  AUDIO_TO_RE,
  isRouteKey,
  liveName,
  sameReturnName,
  sameValue,
  textProp,
} from '../../context/index.ts'
import { notAKnobNow, paramKeyIndex } from '../../live/index.ts'
import { deviceSample } from './content-loads.ts'
import { FADES_NOT_APPLIED } from './messages.ts'
import type { NodeDiff } from './node-diff.ts'
import { PARAM_WAITS, nestedNotHere, paramNameAt } from './param-checks.ts'
import { isPlanned } from './planned-keys.ts'
import { waitsForTrack } from './routing.ts'

type Applies = (d: NodeDiff, key: string, value: Json) => boolean

interface KeyRule {
  name: string
  /** Null for all types. */
  types: readonly NodeType[] | null
  applies: Applies
}

const rule = (name: string, types: KeyRule['types'], applies: Applies): KeyRule => ({
  name,
  types,
  applies,
})

const ANY = null
const DEVICE = ['device'] as const
const MIXER = ['track', 'return'] as const

const INNER_KNOB = /^n:[0-9a-f]{6}:[^:]+:([^:]+):\d+$/
const RETURN_CHAIN_NAME = /^c:r(\d+):name$/
/** Keys whose values a load may have changed without Live having told yet. */
const SET_BY_LOAD = /^(?:name$|(?:p|x|c|n|vp):)/

export const innerKnobClass = (key: string): string | undefined => INNER_KNOB.exec(key)?.[1]
const signatureOf = (key: string): string | undefined => key.split(':', 2)[1]
const typeKeyOf = (ioKey: string): string => ioKey.replace(/routing_channel$/, 'routing_type')

const KEY_RULES: readonly KeyRule[] = [
  rule('override flag', ANY, (_, key) => isOverrideKey(key)),
  rule('parameter not in this Live', DEVICE, (d, key) => {
    const index = d.moved ? paramKeyIndex(key) : undefined
    if (index === undefined || d.moved?.toLive(index) !== -1) return false
    const name = paramNameAt(d.dn.props, index)
    if (name) d.missingParams.push(name)
    return true
  }),
  rule('no knob in this mode', DEVICE, (d, key) => notAKnobNow(d.dn.props, key)),
  rule('not planned', ANY, (d, key) => !isPlanned(d.dn, key, d.p.deps.held)),
  rule('automated', ANY, (d, key) => d.automated.has(key) && !d.isOverridden(key)),
  rule('driven by a lane', ANY, (d, key) => d.laned.has(key) && !d.isOverridden(key)),
  rule(
    'not freezable',
    ['track'],
    (d, key, value) => key === 'frozen' && !value && !d.reports(key),
  ),
  rule(
    'frozen by the person',
    ['track'],
    ({ p, dn }, key, value) => key === 'frozen' && !value && p.deps.heldBack?.(dn.id, key) === true,
  ),
  rule(
    'stretched by the person',
    ['clip'],
    ({ p, dn }, key) => p.deps.heldBack?.(dn.id, key) !== undefined,
  ),
  rule('frozen a moment ago', ['track'], ({ p, dn }, key, value) => {
    const waits = key === 'frozen' && value === true && p.deps.freezeWaits?.(dn.id) === true
    if (waits) p.defer(dn.id)
    return waits
  }),

  // These have passes of their own.
  rule('routing', MIXER, (_, key) => key === 'monitor' || ROUTING_KEYS.includes(key)),
  rule('link', ['track'], (_, key) => key === 'link'),
  rule('groove', ['clip'], (_, key) => key === 'groove' || key === 'grooveId'),
  rule('default groove', ['song'], (_, key) => Object.hasOwn(SONG_GROOVE_DEFAULT, key)),
  rule("the Set's name", ['song'], (_, key) => Object.hasOwn(SONG_SET_NAME, key)),

  // What this Live doesn't report, it can't be given.
  rule('fades not reported', ['clip'], (d, key, value) => {
    if (key !== 'fades' || d.reports(key)) return false
    if (value !== null)
      d.p.notice({ docId: d.dn.id, code: 'fades_native', message: FADES_NOT_APPLIED })
    return true
  }),
  rule('clip setting not reported', ['clip'], (d, key) => key.startsWith('ws:') && !d.reports(key)),
  rule('song setting not reported', ['song'], (d, key) => {
    return (
      !d.reports(key) && (SONG_DOC_KEYS.has(key) || isNoteToolKey(key) || isStacksChordsKey(key))
    )
  }),
  rule(
    'setting not reported',
    ANY,
    (d, key) => !d.reports(key) && isObjectSettingKey(d.dn.type, key),
  ),
  rule('device setting not reported', DEVICE, (d, key) => {
    if (d.reports(key)) return false
    if (isDeviceIoKey(key)) return !d.reports(typeKeyOf(key))
    return isDeviceTextKey(key) || isDeviceTableKey(key) || isDeviceSlotKey(key)
  }),
  // It goes with the name of its track.
  rule("the id of a routing's track", DEVICE, (_, key) => isSourceTrackKey(key)),
  rule(
    'routing to a track that Live lacks',
    DEVICE,
    ({ p, dn }, key) => isSourceNameKey(key) && waitsForTrack(p, dn, sourceTrack(dn.props, key)),
  ),
  rule('routing without channels', DEVICE, ({ current, dn }, key) => {
    if (current[key] !== null || !key.endsWith('routing_channel') || !isDeviceIoKey(key))
      return false
    return sameValue(current[typeKeyOf(key)], dn.props[typeKeyOf(key)], key)
  }),

  rule('Configure list not read', DEVICE, ({ ln }, key) => {
    return isDeviceConfigureKey(key) && ln.props._pcfg !== true
  }),
  rule("Live's own parameter", DEVICE, ({ ln }, key) => isLiveOwnSlot(ln.props, key)),
  rule('plug-in knob not writable', DEVICE, ({ ln }, key, value) => {
    return (value === null || ln.props._knobs !== true) && isPluginKnobKey(key)
  }),
  rule('moves by itself', DEVICE, ({ p, dn }, key) => p.deps.moving?.(dn.id, key) === true),
  rule("the preset's chain output", DEVICE, ({ p, dn }, key) => {
    return AUDIO_TO_RE.test(key) && isFileRef(dn.props.preset) && !p.deps.routeEdited?.(dn.id, key)
  }),

  rule('another layout of the rack', DEVICE, ({ p, dn, ln }, key) => {
    if (!key.startsWith('n:') && !isNestedChainKey(key)) return false
    const present = textProp(ln, '_nsig')
    const sig = signatureOf(key)!
    if (present === undefined) return true
    if (sig === present) return false
    // The script finds a knob of a former layout by its path and class.
    const isKnown = INNER_KNOB.test(key) && textProp(ln, '_nwas')?.split(',').includes(sig)
    return !isKnown || p.deps.formerKnob?.(dn.id, key) === false
  }),
  rule('inner knob listed otherwise', DEVICE, ({ p, dn }, key) => {
    const inner = innerKnobClass(key)
    if (inner === undefined || p.deps.nestedLayout?.(dn.id, key, inner) !== false) return false
    p.result.layoutWaits.add(dn.id)
    nestedNotHere(p, dn, inner)
    return true
  }),
  rule('Max maps not read', DEVICE, ({ ln }, key) => !ln.props._mxread && isMaxMapKey(key)),
  rule('kept by the person', ANY, (d, key) => d.isKept(key)),
  rule('inner Max maps not read', DEVICE, ({ ln, loads }, key) => {
    if (!isNestedMaxMapKey(key) || loads.presetPath !== undefined) return false
    return typeof ln.props._nmread !== 'number' || signatureOf(key) !== ln.props._nsig
  }),
  rule('hidden parameters not read', DEVICE, (d, key) => {
    if (d.ln.props._xread !== false || !key.startsWith('x:') || d.reports(key)) return false
    return !(
      isDeviceZoneKey(key) ||
      isMacroVariationKey(key) ||
      isDeviceIoKey(key) ||
      isRouteKey(key)
    )
  }),
  // Its rack's contents are yet to be loaded, or wait for a decision.
  rule('no such chain', DEVICE, (d, key) => d.lacksChain(key)),
  rule('chain zones not read', DEVICE, (d, key) => {
    return d.ln.props._zread === false && !d.reports(key) && isChainZoneKey(key)
  }),
  rule('other zones', DEVICE, ({ ln }, key) => {
    const sig = deviceZoneKeySig(key)
    return sig !== null && sig !== ln.props._zsig
  }),
  rule('another sample', DEVICE, ({ p, dn, ln, loads }, key) => {
    if (!SIMPLER_SAMPLE_KEYS.has(key) || loads.samplePath !== undefined) return false
    return deviceSample(p.deps, dn, ln) !== undefined
  }),
  rule('another Max patch', DEVICE, (d, key) => {
    const sig = maxParamKeySig(key)
    return sig !== null && (sig !== d.ln.props._mpsig || !d.reports(key))
  }),
  rule('no such macro variation', DEVICE, ({ dn, ln }, key) => {
    const place = macroVariationPlace(key)
    if (place === null) return false
    const count = dn.props[MACRO_VARIATIONS]
    const exists = place < 0 || (typeof count === 'number' && count > place)
    return typeof ln.props._mvread !== 'number' || !exists
  }),

  rule(
    'equal',
    ANY,
    (d, key, value) =>
      sameValue(shownAs(d, key, value), d.current[key], key) && !isRewritten(d, key),
  ),
  rule('equal but for the letter', ['return'], (d, key, value) => {
    return key === 'name' && sameReturnName(value, d.current.name)
  }),
  rule('equal but for spaces', MIXER, (d, key, value) => {
    return key === 'name' && typeof value === 'string' && liveName(value) === d.current.name
  }),
  rule("equal but for the chain's letter", DEVICE, (d, key, value) => {
    const chain = RETURN_CHAIN_NAME.exec(key)?.[1]
    const shown = d.current[key]
    if (chain === undefined || typeof value !== 'string' || typeof shown !== 'string') return false
    return withoutLetter(value, chain) === withoutLetter(shown, chain) && !isRewritten(d, key)
  }),
  rule('another parameter in its place', DEVICE, (d, key, value) => {
    const message = d.checkParam?.(key)
    if (!message) return false
    if (message !== PARAM_WAITS && !sameValue(value, d.current[key], key)) {
      d.p.notice({ docId: d.dn.id, code: 'param_mismatch', message })
    }
    return true
  }),
]

/** A device's source is the same track, whatever that is called here. */
const shownAs = ({ p, dn }: NodeDiff, key: string, value: Json): Json =>
  dn.type === 'device' && isSourceNameKey(key) ? p.ids.shownSource(dn.props, key) : value

/** Whether the key is written although Live shows its value. */
function isRewritten(d: NodeDiff, key: string): boolean {
  const { samplePath, presetPath, sounded } = d.loads
  if ((samplePath || presetPath || sounded) && SET_BY_LOAD.test(key)) return true
  if (presetPath && isNestedMaxMapKey(key)) return true
  return d.isToOverride(key) || asksForName(d, key)
}

/** Live lists the return chains whose names it wants again. */
function asksForName({ ln }: NodeDiff, key: string): boolean {
  const { _rnamefix: listed } = ln.props
  if (!Array.isArray(listed)) return false
  const chain = RETURN_CHAIN_NAME.exec(key)?.[1]
  return chain !== undefined && listed.includes(`r${chain}`)
}

/**
 * Live puts "a " before the name of return chain 0, or "A " in later versions, once more each time it is
 * written.
 */
function withoutLetter(name: string, chain: string): string {
  const prefix = `${String.fromCharCode('a'.charCodeAt(0) + Number(chain))} `
  let rest = name
  while (rest.toLowerCase().startsWith(prefix)) rest = rest.slice(prefix.length)
  return rest
}

const RULES_OF_TYPE = new Map(
  NODE_TYPES.map((type) => [type, KEY_RULES.filter(({ types }) => types?.includes(type) ?? true)]),
)

/** The name of the rule that leaves the key out; null when it is to be written. */
export function leftOutBy(d: NodeDiff, key: string, value: Json): string | null {
  for (const { name, applies } of RULES_OF_TYPE.get(d.dn.type)!) {
    if (applies(d, key, value)) return name
  }
  return null
}
