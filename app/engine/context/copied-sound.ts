// What a copy has of its original that Live doesn't tell: the sound of a plug-in that it lacks, and a clip's file.
import { isFileRef, isPluginKnobKey } from '@vantoro/core'
import type { Doc, FileRef, Props } from '@vantoro/core'
import { Shadow } from '../live/index.ts'
import type { LiveNode } from '../live/index.ts'
import type { SyncContext } from './sync-context.ts'

const SOUND_KEYS: ReadonlySet<string> = new Set(['pluginState', 'pluginId', 'pluginSig'])

/**
 * What the document says of the original's sound; nothing for any other device. Live puts a copy right after
 * its original: a device on its track, or a track with all its devices.
 */
export function copiedSound(
  { shadow, ids }: Pick<SyncContext, 'shadow' | 'ids'>,
  { id, parent, props: { insertName, _pmissing } }: LiveNode,
  doc: Pick<Doc, 'get'>,
): Props {
  if (_pmissing !== true || !parent) return {}
  const devicesOn = (track: string): readonly string[] =>
    shadow.orders.get(Shadow.orderKey('device', track)!) ?? []
  const namesOn = (track: string): string =>
    JSON.stringify(devicesOn(track).map((device) => shadow.prop(device, 'insertName')))
  const tracks = shadow.orders.get('tracks') ?? []
  const before = tracks[tracks.indexOf(parent) - 1]
  const index = devicesOn(parent).indexOf(id)
  const isTrackCopy = before !== undefined && namesOn(parent) === namesOn(before)
  const original = isTrackCopy ? devicesOn(before)[index] : devicesOn(parent)[index - 1]
  const known = original && doc.get(ids.toDoc(original))?.props
  if (!known || known.insertName !== insertName) return {}
  const isOfSound = (key: string): boolean => SOUND_KEYS.has(key) || isPluginKnobKey(key)
  return Object.fromEntries(Object.entries(known).filter(([key]) => isOfSound(key)))
}

/** The file of a clip that was split or copied. Without one, the session would take it for a new recording. */
export function copiedFile(
  { shadow, ids }: Pick<SyncContext, 'shadow' | 'ids'>,
  { id, type, parent, props: { _path: path } }: LiveNode,
  doc: Pick<Doc, 'get'>,
): FileRef | undefined {
  if (type !== 'clip' || !path) return undefined
  return shadow
    .children(parent!, 'clip')
    .filter((other) => other.id !== id && other.props._path === path)
    .map((other) => doc.get(ids.toDoc(other.id))?.props.file)
    .find(isFileRef)
}
