// What a copy has of its original that Live doesn't tell: the sound of a plug-in that it lacks, and a clip's file.
import { isFileRef, isPluginKnobKey, parseNestedSoundKey } from '@vantoro/core'
import type { Doc, FileRef, Props } from '@vantoro/core'
import type { LiveNode } from '../live/index.ts'
import { devicesBefore, lacksPlugin } from './originals.ts'
import { innerPlugins } from './plugin-words.ts'
import type { SyncContext } from './sync-context.ts'

const SOUND_KEYS: ReadonlySet<string> = new Set([
  'pluginState',
  'pluginId',
  'pluginSig',
  'x:configure',
])

/** Of `known`, the keys of the sounds that this Live can't tell: of a plug-in that it lacks, also inside a rack. */
export function lackedSounds(live: LiveNode, known: Props): Props {
  const { _pmissing, _nsig } = live.props
  const inside = new Set(innerPlugins(live).flatMap(({ path, missing }) => (missing ? path : [])))
  const isLacked = (key: string): boolean => {
    const inner = parseNestedSoundKey(key)
    if (inner) return inner.sig === _nsig && inside.has(inner.path)
    return _pmissing === true && (SOUND_KEYS.has(key) || isPluginKnobKey(key))
  }
  return Object.fromEntries(Object.entries(known).filter(([key]) => isLacked(key)))
}

/** What the document says of the original's sounds that this Live can't tell. */
export function copiedSound(
  { shadow, ids }: Pick<SyncContext, 'shadow' | 'ids'>,
  live: LiveNode,
  doc: Pick<Doc, 'get'>,
): Props {
  const originals = lacksPlugin(live) ? devicesBefore(shadow, live) : []
  const sounds = originals.map(({ id }) => {
    const known = doc.get(ids.toDoc(id))?.props
    return known && known.insertName === live.props.insertName ? lackedSounds(live, known) : {}
  })
  return sounds.find((one) => Object.keys(one).length > 0) ?? {}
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
