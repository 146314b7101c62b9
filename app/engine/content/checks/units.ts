// The plug-ins of the document that have a state: devices, and plug-ins inside racks, read alike.
import {
  SONG_ID,
  checkContentSummary,
  innerPluginId,
  isFileRef,
  nestedSoundKey,
} from '@vantoro/core'
import type { Doc, DocNode, FileRef, Json } from '@vantoro/core'
import { innerSlot, textProp } from '../../context/index.ts'
import { innerOf, innerPowerKey, innerSoundsOf, isPluginDevice } from '../../render/index.ts'
import type { ContentSummary, InnerSound } from '../../render/index.ts'

export const UNNAMED = 'the plug-in'

export interface ContentUnit {
  id: string
  /** The id under which its authorship is kept. */
  slot: string
  /** The node that its notices attach to: the device, or the rack. */
  nodeId: string
  trackId: string | null
  /** Of a plug-in inside a rack. */
  place: { path: string; sig: string } | undefined
  name: string
  pluginId: string
  /** The plug-in's id in Live's word, also while the device is kept out of Live. */
  named?: string
  state: FileRef
  /** The signature of its sound. */
  sig: string | undefined
  /** Not necessarily valid, nor of this state. */
  pcontent: Json | undefined
  /** In the session. */
  switchedOff: boolean
}

/** What the person calls a plug-in device. */
export const pluginName = (device: DocNode): string | undefined =>
  textProp(device, 'insertName') || textProp(device, 'name')

function deviceUnit(device: DocNode): ContentUnit | undefined {
  const { id, parent, props } = device
  const pluginId = textProp(device, 'pluginId')
  if (!isPluginDevice(device) || !pluginId || !isFileRef(props.pluginState)) return undefined
  return {
    id,
    slot: id,
    nodeId: id,
    trackId: parent,
    place: undefined,
    name: pluginName(device) || UNNAMED,
    pluginId,
    state: props.pluginState,
    sig: textProp(device, 'pluginSig') || undefined,
    pcontent: props.pcontent,
    switchedOff: props['p:0'] === 0,
  }
}

function innerUnit(rack: DocNode, sound: InnerSound): ContentUnit | undefined {
  const { path, sig, name = UNNAMED, pluginId, state, said } = sound
  const id = innerPluginId(rack.id, path)
  if (!id) return undefined
  return {
    id,
    slot: innerSlot(rack.id, path),
    nodeId: rack.id,
    trackId: rack.parent,
    place: { path, sig },
    name,
    pluginId,
    state,
    sig: said,
    pcontent: rack.props[nestedSoundKey(sig, path, 'c')],
    switchedOff: rack.props[innerPowerKey(sound)] === 0,
  }
}

/** Without a walk over clips and notes. */
export const devicesOf = (doc: Doc): DocNode[] =>
  doc.children(SONG_ID).flatMap(({ id }) => doc.children(id, 'device'))

export const unitsOf = (doc: Doc): ContentUnit[] =>
  devicesOf(doc).flatMap(
    (device) =>
      deviceUnit(device) ??
      innerSoundsOf(device).flatMap((sound) => innerUnit(device, sound) ?? []),
  )

export function unitOf(doc: Doc, id: string): ContentUnit | undefined {
  const device = doc.get(id)
  if (device) return deviceUnit(device)
  const inner = innerOf(doc, id)
  return inner && !inner.arrives ? innerUnit(inner.rack, inner.sound) : undefined
}

/** Two states with one signature count as one sound. */
export const soundOf = ({ sig, state }: ContentUnit): string =>
  sig ? `sig:${sig}` : `sha:${state.sha256}`

/** The author's summary, of whichever state. */
export const summaryOn = ({
  pcontent,
}: Pick<ContentUnit, 'pcontent'>): ContentSummary | undefined =>
  pcontent && checkContentSummary(pcontent) === null ? (pcontent as ContentSummary) : undefined

/** The summary of this state, or of another one with the same sound. */
export function refOf(unit: ContentUnit): ContentSummary | undefined {
  const summary = summaryOn(unit)
  const fits = summary?.state === unit.state.sha256 || (summary?.sig && summary.sig === unit.sig)
  return fits ? summary : undefined
}
