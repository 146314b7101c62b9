// How a new device is made: from its preset, as a plug-in or Max for Live device, or by its name.
import { isFileRef, nodePath } from '@vantoro/core'
import type { DocNode, Props } from '@vantoro/core'
import { AUDIO_TO_RE, isInstrument, pluginFormatOf, textProp } from '../../context/index.ts'
import { externalKind, isMaxClass, liveOwnDevice, maxNamed } from '../../live/index.ts'
import type { CreateDeviceCommand } from '../../live/index.ts'
import { deviceName, editionNotice, missingDeviceMessage } from '../../setup/index.ts'
import type { FoundDevice } from '../../setup/index.ts'
import { pathOrFetch, reportPreset } from './content-loads.ts'
import type { Unsupported } from './plan-result.ts'
import { DEVICE_CONTENT_KEYS } from './planned-keys.ts'
import type { Planning } from './planning.ts'

/**
 * Only `props` is there from the start. The others are added when their way of making the device
 * applies, so a field that is absent means that way isn't used.
 */
type DeviceFields = Pick<
  CreateDeviceCommand,
  'props' | 'preset' | 'keep' | 'plugin' | 'max' | 'path'
>

/** Null when the device can't be made, or not yet. */
export function deviceFields(p: Planning, dn: DocNode, liveProps: Props): DeviceFields | null {
  const { deps } = p
  const className = textProp(dn, 'className') ?? ''
  const name = textProp(dn, 'insertName')
  // Notes why the device can't be made and gives null, so that a caller can stop in one statement.
  const refuse = (code: Unsupported['code'], message: string): null => {
    p.result.unsupported.push({ docId: dn.id, code, message })
    return null
  }
  const tooNew = missingDeviceMessage(nodePath(p.doc, dn.id), className, deps.liveVersion)
  if (tooNew) return refuse('live_version', tooNew)

  const loadsMax = deps.maxLoad && maxNamed(dn.props)
  const shared = isFileRef(dn.props.preset) ? deps.presets?.(dn) : undefined
  // A Max preset that can't be loaded ends the matter only if the device can't be loaded by its
  // name either. Otherwise nothing is reported, and the device goes on to the branch without a
  // preset.
  if (shared?.kind === 'error' && shared.code === 'max_unloadable') {
    if (!loadsMax) return refuse(shared.code, shared.message)
  } else if (shared && shared.kind !== 'path') reportPreset(p, dn, shared)
  if (shared?.kind === 'need') {
    p.defer(dn.id)
    return null
  }

  const fields: DeviceFields = { props: {} }
  if (shared?.kind === 'path') {
    fields.preset = shared.path
    if (shared.beyond) editionNotices(p, dn, shared.beyond.found, !shared.beyond.own)
    // Counts the document's instruments beside this one, itself included: with one, `keep` stays
    // absent, and from two on it is set.
    const instruments = p.doc.children(dn.parent!, 'device').filter(isInstrument)
    if (isInstrument(dn) && instruments.length > 1) fields.keep = true
  } else {
    if (deps.devicesOff?.has(className) && !isMaxClass(className)) {
      editionNotices(p, dn, [{ key: `class:${className}`, name: deviceName(className) }], false)
    }
    if (!name) return refuse('unsupported', `${className} cannot be recreated by name`)
  }

  // A routing key stays out only if a preset is loaded and `routeEdited` answers exactly false.
  // Without that function the answer is undefined, and the key is sent.
  const isPresetsOwn = (key: string): boolean =>
    fields.preset !== undefined && AUDIO_TO_RE.test(key) && deps.routeEdited?.(dn.id, key) === false
  for (const [key, value] of Object.entries(liveProps)) {
    if (!DEVICE_CONTENT_KEYS.has(key) && !isPresetsOwn(key)) fields.props[key] = value
  }
  const renames = (liveOwnDevice(className) && deps.renames?.pairs(className)) || []
  if (renames.length > 0) fields.props._renames = renames.map((pair) => [...pair])

  if (name && deps.pluginLoad && externalKind(className) === 'plug-in') {
    const format = pluginFormatOf(dn.props)
    fields.plugin = { name, ...(format && { format }) }
  }
  if (name && loadsMax) fields.max = { name }
  const { file } = dn.props
  // The device is made without its sample, which follows when the file has come.
  const path = deps.deviceSamples && isFileRef(file) && pathOrFetch(p, dn, file)
  if (path) fields.path = path
  return fields
}

/** Tells of the devices that this edition lacks, each once. */
function editionNotices(
  p: Planning,
  dn: DocNode,
  found: readonly FoundDevice[],
  inside: boolean,
): void {
  const { editionLabel, editionTold, closesBox = false } = p.deps
  // Drops what was told before and what this plan already tells, so a second device with the same
  // lack adds no notice.
  const fresh = found.filter(({ key }) => !editionTold?.has(key) && !p.hasNotice(key))
  const [first, ...more] = fresh
  if (!first || !editionLabel) return
  // An empty name falls back too, which `??` wouldn't do.
  const device = textProp(dn, 'name') || first.name
  p.notice({
    docId: dn.id,
    code: 'edition_device',
    keys: fresh.map(({ key }) => key),
    message: editionNotice(device, [first, ...more], editionLabel, inside, closesBox),
  })
}
