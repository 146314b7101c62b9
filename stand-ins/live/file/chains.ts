// A rack's chain as a Set holds it: its name, its zones, its mixer, and the list of its devices.
import type { Chain, Props } from '../set/objects.ts'
import { asText } from '../set/objects.ts'
import { protectionNumber } from './document.ts'
import type { Targets } from './envelopes.ts'
import { CHAIN_CONTROLS, SEND, readControl, readControls, writeControl } from './mixer.ts'
import { deviceElement } from './parameters.ts'
import { fillRouting } from './routings.ts'
import { XmlElement } from './xml.ts'

const CHAIN_TAGS: Record<string, string> = {
  InstrumentGroupDevice: 'InstrumentBranch',
  DrumGroupDevice: 'DrumBranch',
  AudioEffectGroupDevice: 'AudioEffectBranch',
  MidiEffectGroupDevice: 'MidiEffectBranch',
}
const SIGNALS: Record<string, string> = {
  InstrumentBranch: 'MidiToAudio',
  DrumBranch: 'MidiToAudio',
  MidiEffectBranch: 'MidiToMidi',
}
const ZONES = {
  sel: 'BranchSelectorRange',
  key: 'ZoneSettings/KeyRange',
  vel: 'ZoneSettings/VelocityRange',
}
const ZONE_ENDS = { min: 'Min', max: 'Max', fade_min: 'CrossfadeMin', fade_max: 'CrossfadeMax' }

/** Whole numbers that stand in the file as the script reports them. */
const NUMBERS: readonly (readonly [key: string, path: string])[] = [
  ['out', 'BranchInfo/SendingNote'],
  ['choke', 'BranchInfo/ChokeGroup'],
  ...Object.entries(ZONES).flatMap(([zone, path]) =>
    Object.entries(ZONE_ENDS).map(([end, tag]) => [`z.${zone}_${end}`, `${path}/${tag}`] as const),
  ),
]
/** A pad's note is counted from the top. */
const PAD_NOTE = 'BranchInfo/ReceivingNote'
const NOTES = 128
const FIRST_PAD = 36
const SENDS = 'MixerDevice/SendInfos'

/** What the keys of a chain begin with; only those of inner racks hold the signature. */
export const chainPrefix = (signature: string, path: string): string =>
  path.includes('.') ? `c:${signature}:${path}:` : `c:${path}:`

export const chainDevices = (chain: XmlElement): readonly XmlElement[] =>
  chain.under('DeviceChain')[0]?.under('Devices') ?? []

/** The list that takes a chain's devices. */
export const deviceList = (chain: XmlElement): XmlElement =>
  chain.make(`DeviceChain/${SIGNALS[chain.tag] ?? 'AudioToAudio'}DeviceChain[0]/Devices`)

export function emptyChain(tag: string): XmlElement {
  const chain = new XmlElement(tag).put({ LomId: 0, 'Name/EffectiveName': '', 'Name/UserName': '' })
  deviceList(chain)
  return chain
}

/** `place` is the chain's among those of a rack of the class. */
export function chainElement(
  rackClass: string,
  { saved, isReturn }: Chain,
  place: number,
  minor: number,
): XmlElement {
  if (saved) return saved.clone(['Devices'])
  const chain = emptyChain(
    isReturn ? 'ReturnBranch' : (CHAIN_TAGS[rackClass] ?? 'InstrumentBranch'),
  )
  const zone = (path: string, min: number, max: number): unknown =>
    chain.make(path).put({ Min: min, Max: max, CrossfadeMin: min, CrossfadeMax: max })
  zone(ZONES.sel, 0, 0)
  chain.put({ IsSoloed: false, Color: 0, AutoColored: true })
  const mixer = deviceElement('MixerDevice')
  mixer.put({ OverwriteProtectionNumber: protectionNumber(minor) })
  const usual: Props = { mute: false, volume: Math.fround(0.85), pan: 0 }
  for (const control of CHAIN_CONTROLS) writeControl(mixer, control, usual[control.key]!)
  mixer.make('SendInfos')
  fillRouting(mixer.make('RoutingHelper/Routable'), 'AudioOut/None', 'No Output')
  chain.kids.push(mixer.put({ 'RoutingHelper/TargetEnum': 0 }))
  if (chain.tag === 'DrumBranch') {
    chain.put({ [PAD_NOTE]: NOTES - FIRST_PAD - place })
    chain.make('BranchInfo').put({ SendingNote: 60, ChokeGroup: 0 })
  } else if (chain.tag in SIGNALS) {
    zone(ZONES.key, 0, 127)
    zone(ZONES.vel, 1, 127)
  }
  return chain
}

/** Live shows a return chain's letter before its name. */
export function withLetter(name: string, place: number): string {
  const letter = `${String.fromCharCode('a'.charCodeAt(0) + place)} `
  return name.startsWith(letter) ? name : letter + name
}

/** What the script reports of the chain at a path: zones only of the outermost rack's own chains. */
export function chainProps(chain: XmlElement, path: string): Props {
  // A return chain shows its letter before what was typed.
  const [typed, shown] = [chain.valueAt('Name/UserName'), chain.valueAt('Name/EffectiveName')]
  const props: Props = {
    name: (chain.tag === 'ReturnBranch' ? shown || typed : typed || shown) ?? '',
    color: chain.numberAt('Color'),
    solo: chain.valueAt('IsSoloed') === 'true',
    ...readControls(chain.at('MixerDevice') ?? chain, CHAIN_CONTROLS),
  }
  if (chain.tag === 'ReturnBranch') return props
  for (const [key, at] of NUMBERS) {
    if (chain.at(at) && !(key.startsWith('z.') && path.includes('.')))
      props[key] = chain.numberAt(at)
  }
  if (chain.at(PAD_NOTE)) props.in = NOTES - chain.numberAt(PAD_NOTE)
  chain.under(SENDS).forEach((send, i) => (props[`send${i}`] = readControl(send, SEND) ?? 0))
  return props
}

export function fillChain(
  chain: XmlElement,
  props: Props,
  devices: readonly XmlElement[],
  isNamed: boolean,
): void {
  const list = deviceList(chain)
  for (const device of devices) list.list(device)
  const held = chainProps(chain, '')
  const changed = (key: string): boolean => key in props && key in held && props[key] !== held[key]
  const name = chain.make('Name')
  if (changed('name')) name.put({ EffectiveName: asText(props.name), UserName: '' })
  if (isNamed && !name.valueAt('UserName')) name.put({ UserName: asText(props.name) })
  if (changed('color')) chain.put({ Color: Number(props.color), AutoColored: false })
  if (changed('solo')) chain.put({ IsSoloed: props.solo === true })
  if (changed('in')) chain.put({ [PAD_NOTE]: NOTES - Number(props.in) })
  for (const [key, path] of NUMBERS) if (changed(key)) chain.put({ [path]: Number(props[key]) })
  for (const control of CHAIN_CONTROLS) {
    if (changed(control.key)) writeControl(chain.make('MixerDevice'), control, props[control.key]!)
  }
  for (const [i, send] of chain.under(SENDS).entries()) {
    if (changed(`send${i}`)) writeControl(send, SEND, props[`send${i}`]!)
  }
}

export function chainTargets(targets: Targets, chain: XmlElement, prefix: string): void {
  for (const { tag, target } of CHAIN_CONTROLS) {
    targets.addParameter(prefix + target, chain.at(`MixerDevice/${tag}`))
  }
  chain
    .under(SENDS)
    .forEach((send, i) => targets.addParameter(`${prefix}send${i}`, send.at('Send')))
}
