// One device as an element of a Set, without a rack's chains. A device that came from a file keeps its
// element: what was changed since is written into a copy of it, and all else stays as Live wrote it.
import { basename } from 'node:path'
import { valuesEqual } from '@vantoro/core'
import { isPluginClass } from '../devices/contents.ts'
import { findDevice } from '../devices/library.ts'
import type { Parameter } from '../devices/parameter.ts'
import { asText, type Inside, type Props } from '../set/objects.ts'
import { protectionNumber } from './document.ts'
import { scalarOf } from './fields.ts'
import { FROM, referTo } from './file-refs.ts'
import { readHidden, writeHidden } from './hidden-setting.ts'
import { settingPaths } from './knob-paths.ts'
import { isMaxClass, knobValue, knobsOf, listKnobs, putKnob } from './knobs.ts'
import { completed, newDevice } from './new-devices.ts'
import { describePlugin, pluginKind, pluginName, putState, stateOf } from './plugins.ts'
import { deviceRoutings, fillRouting } from './routings.ts'
import type { Scalar, XmlElement } from './xml.ts'

/**
 * Turns a device's XML element into plain props plus the data that props can't show, and turns
 * both back into an element. Reading goes through deviceProps, which numbers the knobs in the
 * order that knobsOf lists them; writing relies on the same order. Writing starts from a copy of
 * the saved element or from a newly built one, reads that back as a baseline, then lays names,
 * knobs, settings, the file and binary data over it. The saved element travels in `inside`, so a
 * device that was read can be written again with what props don't cover.
 */
export interface Device {
  props: Props
  inside: Inside
}

/**
 * Handed to `clone` when a saved device is copied, and made as empty lists in a new rack.
 */
export const CHAIN_LISTS = ['Branches', 'ReturnBranches']

const BLOB = 'BlobSlot/Value/MxDBlob[0]'
const LOOP = 'SavedBuffer/Data'
const SAMPLE_PARTS = 'Player/MultiSampleMap/SampleParts'
const SAMPLES: Record<string, string> = {
  OriginalSimpler: `${SAMPLE_PARTS}/MultiSamplePart[0]/SampleRef`,
  DrumCell: 'UserSample/Value/SampleRef[0]',
}
const INSTRUMENTS = /Instrument|^(?:MultiSampler|LoungeLizard|StringStudio|Collision|DrumCell)$/

export const isRackClass = (className: string): boolean => className.endsWith('GroupDevice')

/** `MxDPatchRef` in Live 11. */
const patchOf = (device: XmlElement): XmlElement | undefined => device.under('PatchSlot/Value')[0]

/** The file of a Max device that doesn't come with Live. */
export function ownPatchOf(device: XmlElement): string | undefined {
  // A patch that comes with Live, or one without a whole path, gives undefined.
  const file = patchOf(device)?.at('FileRef')
  if (file?.numberAt('RelativePathType') === FROM.live) return undefined
  return file?.valueAt('Path') || undefined
}

/**
 * Only the last extension goes: `Kick.v2.wav` gives `Kick.v2`.
 */
const stemOf = (path: string): string => basename(path).replace(/\.[^.]*$/, '')

function identify(device: XmlElement): { kind: string; insertName: string } {
  const { tag } = device
  if (isPluginClass(tag)) return { kind: pluginKind(device), insertName: pluginName(device) }
  const model = findDevice(tag, Infinity)
  // The model counts only if its class is exactly this tag; otherwise kind and name are worked out
  // from the tag and the patch file.
  if (model?.className === tag) return { kind: model.kind, insertName: model.name }
  const effect = tag.includes('Midi') ? 'midi_effect' : 'audio_effect'
  const patch = patchOf(device)?.at('FileRef')
  // The relative path serves where there is no whole one: `Devices/Foo.amxd`, as newElement writes
  // it, gives back the name `Foo`.
  const file = patch && (patch.valueAt('Path') || patch.valueAt('RelativePath'))
  return {
    kind: INSTRUMENTS.test(tag) ? 'instrument' : effect,
    insertName: file ? stemOf(file) : tag,
  }
}

export const nameOf = (device: XmlElement): string =>
  device.valueAt('UserName') || identify(device).insertName

/** What the element says in Live's own words. */
export function deviceProps(device: XmlElement, minor: number): Props {
  const { kind, insertName } = identify(device)
  const knobs = knobsOf(device, minor)
  const props: Props = {
    className: device.tag,
    kind,
    insertName,
    name: device.valueAt('UserName') || insertName,
    info: device.valueAt('Annotation') || null,
    params: knobs.map(({ info }) => info),
  }
  // `p:2` belongs to `params[2]`; writeKnobs finds values by this index, so both must come from
  // the same list.
  knobs.forEach((knob, i) => (props[`p:${i}`] = knobValue(knob)))
  const paths = settingPaths(device.tag)
  for (const [name, first] of Object.entries(findDevice(device.tag, minor)?.settings ?? {})) {
    const text = paths[name] === undefined ? undefined : device.valueAt(paths[name])
    // The model's first value stands in when the setting has no path or the element lacks it.
    // Otherwise the text is converted: `true` becomes a boolean, `3` a number.
    props[`x:${name}`] = text === undefined ? first : scalarOf(text)
  }
  Object.assign(props, deviceRoutings(device))
  if (isRackClass(device.tag)) {
    props['x:variations'] = device.under('MacroVariations/MacroSnapshots').length
  }
  const sample = device.valueAt(`${SAMPLES[device.tag] ?? 'SampleRef'}/FileRef/Path`)
  // With several sample parts no `_path` is given, so writing these props back doesn't point the
  // device at one single file.
  if (device.under(SAMPLE_PARTS).length > 1) props._multisample = true
  else if (sample) props._path = sample
  return props
}

export function readDeviceElement(saved: XmlElement, minor: number): Device {
  // Empty data is left out of `inside` below, so a missing `blob` or `loop` means that there was
  // none.
  const [blob, loop] = [saved.bytesAt(`${BLOB}/Blob`), saved.bytesAt(LOOP)]
  return {
    props: deviceProps(saved, minor),
    inside: {
      saved,
      ...readHidden(saved),
      ...(isPluginClass(saved.tag) && { sound: stateOf(saved) }),
      ...(blob.length > 0 && { blob }),
      ...(loop.length > 0 && { loop }),
    },
  }
}

function newElement({ props, inside }: Device, minor: number): XmlElement {
  const { className, insertName, kind } = props
  const device = newDevice(asText(className))
  const name = asText(insertName)
  if (isPluginClass(className)) describePlugin(device, { name, kind, state: inside.sound }, minor)
  else device.put({ OverwriteProtectionNumber: protectionNumber(minor) })
  if (isMaxClass(device.tag)) {
    // Named without a file, it is one that comes with Live.
    const patch = device.make('PatchSlot/Value/MxPatchRef[0]')
    // This replaces the patch's children and sets the place to `FROM.nowhere`, so it must run
    // before the next line names Live as the place.
    referTo(patch, '')
    patch.make('FileRef').put({ RelativePathType: FROM.live, RelativePath: `Devices/${name}.amxd` })
    device.make('ParameterList/ParameterList')
    device.make(`${BLOB}/Blob`)
    // Live says so of a patch without data, too.
    device.put({ [`${BLOB}/HasData`]: true })
    if (device.tag !== 'MxDeviceMidiEffect') {
      const routables = device.make('Routables')
      fillRouting(routables.make('InRoutings/MxDInRoutable[0]/Routable'), 'AudioIn/None', '')
      fillRouting(routables.make('OutRoutings/MxDOutRoutable[0]/Routable'), 'AudioOut/None', '')
    }
  }
  if (isRackClass(device.tag)) for (const list of CHAIN_LISTS) device.make(list)
  return device
}

/**
 * Knobs are matched by `on` where they have it, so a changed `n` doesn't break the match.
 */
const namesOf = (params: readonly Parameter[]): string[] => params.map(({ n, on }) => on ?? n)

function writeKnobs(device: XmlElement, props: Props, minor: number, isNew: boolean): void {
  const params = props.params as Parameter[] | undefined
  const external = isPluginClass(device.tag) || isMaxClass(device.tag)
  let knobs = knobsOf(device, minor)
  const here = namesOf(knobs.map(({ info }) => info))
  if (params && external && !valuesEqual(namesOf(params), here)) {
    // Splitting an empty text yields one empty piece, which Number would turn into the id 0; the
    // filter drops it.
    const ids = asText(props['x:configure']).split(' ').filter(Boolean).map(Number)
    listKnobs(device, params, ids)
    // Read again, because the list has just been rewritten and the earlier knobs describe the old
    // one.
    knobs = knobsOf(device, minor)
  }
  // A device that is still loading lists only some of its knobs.
  const listed = params && params.length < knobs.length ? namesOf(params) : null
  for (const [i, knob] of knobs.entries()) {
    // If props list A and C while the element has A, B and C, then C at 2 takes `p:1`. B gets -1,
    // finds no `p:-1` and keeps the value it has.
    const at = listed ? listed.indexOf(here[i]!) : i
    const value = props[`p:${at}`]
    const info = (external && params?.[i]) || knob.info
    putKnob(device, { ...knob, info }, typeof value === 'number' ? value : knobValue(knob), isNew)
    const macro = /^Macro (\d+)$/.exec(here[i] ?? '')
    if (macro && isRackClass(device.tag)) {
      // Macros count from 1 in their names and from 0 here: `Macro 3` sets `MacroDisplayNames.2`.
      device.put({ [`MacroDisplayNames.${Number(macro[1]) - 1}`]: (params?.[at] ?? info).n })
    }
  }
}

function writeFile(device: XmlElement, path: string): void {
  const ref = patchOf(device) ?? device.make(SAMPLES[device.tag] ?? 'SampleRef')
  // referTo leaves this array alone when the path is already the same and assigns a new one
  // otherwise, so comparing identity afterwards tells whether the file changed.
  const { kids } = ref
  referTo(ref, path)
  const part = device.at(`${SAMPLE_PARTS}/MultiSamplePart`)
  // Must come before the name is put below, as a missing Name is what marks a part that was just
  // made. An existing part keeps its root key.
  if (part && !part.at('Name')) part.put({ IsActive: true, RootKey: 60 })
  // Another sample brings its own name.
  if (part && ref.kids !== kids) part.put({ Name: stemOf(path) })
}

export function writeDeviceElement({ props, inside }: Device, minor: number): XmlElement {
  const { saved, sound, blob, loop } = inside
  // A copy is changed, never `saved` itself, which `inside` still holds for the next write.
  const device = saved ? completed(saved.clone(CHAIN_LISTS)) : newElement({ props, inside }, minor)
  // writeUnseen only appends such elements, so one left over from the copy could stand beside its
  // newer value.
  device.remove('Setting')
  // Taken before anything is written: the name is compared with it, and settings that props lack
  // come from it.
  const held = deviceProps(device, minor)
  if (props.name !== held.name) {
    // A name equal to insertName clears UserName, since nameOf falls back to insertName anyway.
    device.put({ UserName: props.name === held.insertName ? '' : asText(props.name) })
  }
  if (props.info !== undefined) device.put({ Annotation: asText(props.info) })
  writeKnobs(device, props, minor, !saved)
  for (const [name, path] of Object.entries(settingPaths(device.tag))) {
    // `held` also carries the model's first values, so a setting that the element lacked is
    // written out too.
    const value = props[`x:${name}`] ?? held[`x:${name}`]
    if (value !== undefined) device.put({ [path]: value as Scalar })
  }
  if (asText(props._path)) writeFile(device, asText(props._path))
  writeHidden(device, inside)
  if (sound) putState(device, sound)
  // Also where a Looper was cleared since its Set was opened.
  if (loop || device.bytesAt(LOOP).length > 0) device.putBytes(LOOP, loop ?? new Uint8Array())
  // Without a blob the element keeps the data it has, unlike the loop above, which is emptied.
  if (blob) device.putBytes(`${BLOB}/Blob`, blob)
  return device
}
