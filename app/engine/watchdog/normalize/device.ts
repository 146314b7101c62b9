// Reduces a device preset to the values that can be compared between two computers.
import { atOnce } from '@vantoro/core'
import { HIDDEN_PARAMS } from '../tables/device-classes.ts'
import { LEFT_OUT, setOf } from '../tables/status.ts'
import type { Status } from '../tables/status.ts'
import { COLLAPSED, judge } from './device-status.ts'
import type { Verdict } from './device-status.ts'
import { normValue, signed, SLICE } from './members.ts'
import type { NormalizeOptions, Steps, WatchMember, WatchNorm } from './members.ts'
import { below, eachValue, familyOf, placedKids, TOP } from './places.ts'
import type { Place } from './places.ts'
import { parseXmlTree, WatchElement } from './xml-tree.ts'

/**
 * The first group is the class without the ending: 'DrumBranchPreset' and 'DrumBranch' are both
 * judged as 'DrumBranch'.
 */
const CHAIN = /^((?:Instrument|AudioEffect|MidiEffect|Drum|Return)Branch)(Preset)?$/
/**
 * Neither the values of these elements nor anything below them are read.
 */
const SKIPPED = setOf('Blob Buffer Data')
const OWN_COLOR = setOf('DocumentColorIndex Color')
/**
 * What a chain's keys carry. A name or colour that Live chose by itself counts as the person's once it was
 * written into a collaborator's Live, and would make each healthy rack differ.
 */
const CHAIN_KEYS = setOf('Name Name/UserName AutoColored DocumentColorIndex Color')
const COARSE = setOf('MacroDefaults.N')
/** By class and family: Live moves the value by itself while this switch is on. */
const OWN_WHILE = new Map([
  [
    'SpectrumAnalyzer',
    new Map([
      ['ScaleYRange', 'AutoScaleY'],
      ['ScaleYBegin', 'AutoScaleY'],
    ]),
  ],
])

/**
 * The device or chain whose values are being collected. `autoColored` is read once at its start,
 * because the colour may come before the switch in the text.
 */
interface Holder {
  obj: string
  cls: string
  autoColored: boolean
}
/**
 * Holds what stands beside the device in a preset. Its `obj` isn't empty, so the chains found
 * there get places such as '(preset)/BranchPresets/DrumBranchPreset[0]'.
 */
const WRAPPER: Holder = { obj: '(preset)', cls: '(preset)', autoColored: false }

/**
 * Tells a device by its children and not by its tag, so classes that no table knows are found too.
 */
const isDevice = ({ kids }: WatchElement): boolean =>
  kids.filter(({ tag }) => tag === 'LockedScripts' || tag === 'On').length >= 2

/** Live names a sample's part after its file, which lies under another name on each computer. */
const isFileName = ({ tag }: WatchElement, part: WatchElement): boolean =>
  tag === 'Name' && part.tag === 'MultiSamplePart'

/**
 * A chain preset is known by its tag alone, while a chain inside a rack must also have an `Id`.
 */
function chainClass(element: WatchElement): string | undefined {
  const [, cls, isPreset] = CHAIN.exec(element.tag) ?? []
  return cls && (isPreset || element.attrs.has('Id')) ? cls : undefined
}

/**
 * Channel 16 stands for a macro here; a mapping on another channel is a person's own MIDI mapping
 * and gives an empty list. A missing range leaves undefined values, which `addParameter` drops.
 */
function macroMapping(parameter: WatchElement): [suffix: string, value: string | undefined][] {
  const key = parameter.child('KeyMidi')
  if (key?.value('Channel') !== '16' || key.value('IsNote') === 'true') return []
  if (key.value('PersistentKeyString')) return []
  const range = parameter.child('MidiControllerRange') ?? parameter.child('MidiCCOnOffThresholds')
  return [
    ['@macro', key.value('NoteOrController') ?? ''],
    ['@macroMin', range?.value('Min')],
    ['@macroMax', range?.value('Max')],
  ]
}

/**
 * One walk serves one copy. Its members, verdicts and count of visited elements are shared by all
 * objects in the copy, however deep they lie.
 */
class DeviceWalk {
  readonly members: WatchMember[] = []
  private readonly verdicts = new Map<string, Verdict>()
  private readonly options: NormalizeOptions
  private visited = 0

  constructor(options: NormalizeOptions) {
    this.options = options
  }

  /**
   * The returned generator does nothing until it is run with `yield*`. Paths start again at `TOP`,
   * so a nested device has the same paths as one that stands alone.
   */
  object(element: WatchElement, obj: string, cls: string): Steps<void> {
    const autoColored = element.value('AutoColored') === 'true'
    return this.visit(element, { obj, cls, autoColored }, TOP)
  }

  *visit(parent: WatchElement, holder: Holder, at: Place): Steps<void> {
    if (parent.tag === 'DevicePresets') this.addOrder(parent, holder, at)
    for (const [kid, place] of placedKids(parent, at)) {
      if (++this.visited % SLICE === 0) yield
      // Chains are tested before devices. Either becomes an object of its own, and its values no
      // longer belong to the holder around it.
      const nested = chainClass(kid) ?? (isDevice(kid) ? kid.tag : undefined)
      if (nested) yield* this.object(kid, below(holder.obj, place.path), nested)
      else if (kid.child('Manual', 'AutomationTarget')) this.addParameter(kid, holder, place)
      else if (!SKIPPED.has(kid.tag) && !isFileName(kid, parent)) {
        eachValue(kid, place, (where, value) => this.addMember(holder, where, value))
        if (kid.kids.length > 0) yield* this.visit(kid, holder, place)
      }
    }
  }

  /** Paths number what a chain holds among its like: none tells whether a plug-in comes before a device of Live's. */
  private addOrder({ kids }: WatchElement, { obj, cls }: Holder, { path, shape }: Place): void {
    const value = kids.map(({ tag }) => tag).join(' ')
    this.members.push({ obj, cls, path, family: shape, value, status: 'content' })
  }

  /** A knob's value is none of the members: keys carry it. */
  private addParameter(element: WatchElement, { obj, cls }: Holder, { path, shape }: Place): void {
    const [mapping, hidden] = [macroMapping(element), HIDDEN_PARAMS.get(cls)]
    // Most knobs of a class without hidden parameters end here, before a family is built for them.
    if (mapping.length === 0 && !hidden) return
    const family = familyOf(shape.split('/'), COLLAPSED)
    const add = (suffix: string, text: string | undefined, status: Status): void => {
      if (text === undefined) return
      const value = normValue(text)
      this.members.push({ obj, cls, path: path + suffix, family: family + suffix, value, status })
    }
    for (const [suffix, value] of mapping) add(suffix, value, 'content')
    // The hidden parameters are listed without '/Manual'. For `TuningFreq` in a `Tuner` this adds
    // 'TuningFreq/Manual' as untracked.
    if (hidden?.has(family)) add('/Manual', element.value('Manual'), 'untracked')
  }

  private addMember({ obj, cls, autoColored }: Holder, { path, shape }: Place, text: string): void {
    // The class belongs to the key because the same shape can have another status in another
    // class.
    const key = `${cls} ${shape}`
    let verdict = this.verdicts.get(key)
    if (!verdict) this.verdicts.set(key, (verdict = judge(cls, shape, this.options.untracked)))
    const { family, status, isFileFact } = verdict
    if (LEFT_OUT.has(status) || (isFileFact && text === '0')) return
    // Compares the path and not the family, so just the holder's own colour is left out and none
    // that lies deeper.
    if (autoColored && OWN_COLOR.has(path)) return
    // A chain loses its name and colours. Of the devices, just the outermost loses its `UserName`;
    // one inside a chain keeps it.
    if (cls.endsWith('Branch') ? CHAIN_KEYS.has(family) : obj === '' && path === 'UserName') return
    const value = normValue(text, COARSE.has(family) ? 3 : 5)
    this.members.push({ obj, cls, path, family, value, status })
  }
}

/**
 * Runs after the walk, since a switch may stand behind the values it governs. The switch must be
 * on in the same object: another analyzer's doesn't count.
 */
function withoutLivesOwn(members: WatchMember[]): WatchMember[] {
  const switches = members.filter(({ cls, value }) => value === 'true' && OWN_WHILE.has(cls))
  return members.filter(({ obj, cls, family }) => {
    const name = OWN_WHILE.get(cls)?.get(family)
    return !name || !switches.some((on) => on.obj === obj && on.path === name)
  })
}

export function* deviceSteps(xml: string, options: NormalizeOptions): Steps<WatchNorm | null> {
  const document = yield* parseXmlTree(xml)
  // The text may come with or without the `Ableton` root. The first element is either the device
  // itself or a preset whose `Device` holds it.
  const [first] = (document.child('Ableton') ?? document).kids
  const device = first && (isDevice(first) ? first : first.child('Device')?.kids.find(isDevice))
  if (!device) return null
  const walk = new DeviceWalk(options)
  yield* walk.object(device, '', device.tag)
  for (const kid of device === first ? [] : first.kids) {
    if (kid.tag === 'Device') continue
    // `visit` walks the children of what it is given. A parent made for one child lets the rest of
    // the preset be walked without `Device`, whose content is already collected.
    const alone = new WatchElement(first.tag)
    alone.kids.push(kid)
    yield* walk.visit(alone, WRAPPER, TOP)
  }
  // What Live moves by itself is taken out before signing, so it affects neither signature.
  return yield* signed(device.tag, withoutLivesOwn(walk.members))
}

/** Null when the text holds no device. */
export const normalizeDevice = (xml: string, options: NormalizeOptions = {}): WatchNorm | null =>
  atOnce(deviceSteps(xml, options))
