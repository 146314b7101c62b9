// The contents of a Live node that come back only as files. Live shows a short word for each, which
// changes when the content does.
import { nestedSoundKey } from '@vantoro/core'
import type { DocOp, Json, Props } from '@vantoro/core'
import { fileHash, innerLabels, innerPlugins, innerSlot, textProp } from '../../context/index.ts'
import type { ShareKind } from '../../context/index.ts'
import { isMaxClass } from '../../live/index.ts'
import type { LiveNode } from '../../live/index.ts'
import { hashOf } from '../merge-base.ts'

export type FileKind = Exclude<ShareKind, 'groove'>

export interface FileSlot {
  /** The kind, or "np:<path>" for a plug-in inside a rack. */
  slot: string
  kind: FileKind
  /** The document's keys; the first holds the `FileRef`. */
  keys: readonly [string, ...string[]]
  word: string | undefined
  /** Of a plug-in inside a rack. */
  inner?: { path: string; name: string; labels: Props }
}

const KINDS: Record<FileKind, { keys: FileSlot['keys']; word: string }> = {
  blob: { keys: ['blob', 'blobSig'], word: '_blobsig' },
  loop: { keys: ['loop', 'loopSig'], word: '_loop' },
  preset: { keys: ['preset', 'presetFiles'], word: '_digest' },
  sample: { keys: ['file'], word: '_path' },
  sound: { keys: ['pluginState', 'pluginId', 'pluginSig'], word: '_pstate' },
}
/** Begins the slot of a plug-in inside a rack. */
export const INNER = 'np:'

const FILE_KEYS = new Set(Object.values(KINDS).flatMap(({ keys }) => keys))
const isFileKey = (key: string): boolean => FILE_KEYS.has(key) || key.startsWith(INNER)

export const isSlotName = (name: string): boolean =>
  Object.hasOwn(KINDS, name) || name.startsWith(INNER)

/** Names one slot, or one key, of one node. */
export const slotKey = (docId: string, slot: string): string => `${docId} ${slot}`

/** The name under which the content managers know the slot. */
export const managerSlot = (docId: string, { inner }: FileSlot): string =>
  inner ? innerSlot(docId, inner.path) : docId

export const mayHaveFiles = ({ type, props }: LiveNode): boolean =>
  type === 'device' || (type === 'clip' && props.kind === 'audio')

function kindsOf(live: LiveNode): FileKind[] {
  const { className, _recording, _pmissing } = live.props
  const tells = (file: FileKind): boolean => textProp(live, KINDS[file].word) !== undefined
  // A clip whose file Live doesn't find says nothing of it: that is no change of the person's.
  if (live.type === 'clip') return textProp(live, '_path') && _recording !== true ? ['sample'] : []
  const has: Record<FileKind, boolean> = {
    blob: tells('blob') || isMaxClass(className),
    loop: tells('loop') || className === 'Looper',
    preset: tells('preset'),
    sample: tells('sample'),
    sound: tells('sound') && _pmissing !== true,
  }
  return (Object.keys(has) as FileKind[]).filter((file) => has[file])
}

function innerFile(path: string, live: LiveNode | undefined): Pick<FileSlot, 'slot' | 'keys'> {
  const sig = textProp(live, '_nsig') ?? ''
  return {
    slot: INNER + path,
    keys: [nestedSoundKey(sig, path, 's'), nestedSoundKey(sig, path, 'v')],
  }
}

export function filesOf(live: LiveNode | undefined): FileSlot[] {
  if (!live || !mayHaveFiles(live)) return []
  const slots = kindsOf(live).map((kind): FileSlot => ({
    slot: kind,
    kind,
    keys: KINDS[kind].keys,
    word: textProp(live, KINDS[kind].word),
  }))
  const sig = textProp(live, '_nsig')
  if (!sig) return slots
  for (const plugin of innerPlugins(live)) {
    const { path, name, value, missing } = plugin
    if (missing) continue
    const inner = { path, name, labels: innerLabels({ sig, path }, plugin) }
    slots.push({ ...innerFile(path, live), kind: 'sound', word: value, inner })
  }
  return slots
}

/** Without the plug-in's kind its sound can't be checked, and would never enter a Live again. */
export const lackingLabels = ({ inner }: FileSlot, session: Props): Props =>
  Object.fromEntries(Object.entries(inner?.labels ?? {}).filter(([key]) => session[key] == null))

/** Live tells the word of a new device's contents a moment after the device, and none without its helper. */
export const untoldFile = (kind: 'preset' | 'sound'): FileSlot => ({
  slot: kind,
  kind,
  keys: KINDS[kind].keys,
  word: undefined,
})

export const slotOf = (live: LiveNode | undefined, slot: string): FileSlot | undefined =>
  filesOf(live).find((file) => file.slot === slot)

/** The slot's word on another picture of the node. */
export const wordOn = (live: LiveNode | undefined, { kind, inner }: FileSlot): string | undefined =>
  inner
    ? innerPlugins(live).find(({ path }) => path === inner.path)?.value
    : textProp(live, KINDS[kind].word)

/** The slot that a share is for; `path` is that of a plug-in inside a rack. */
export function shareFileOf(
  kind: ShareKind,
  path: string | undefined,
  live: LiveNode | undefined,
): Pick<FileSlot, 'slot' | 'keys'> | null {
  if (kind === 'groove') return null
  return kind === 'sound' && path ? innerFile(path, live) : { slot: kind, keys: KINDS[kind].keys }
}

/** Those of the slot's keys that the props have. */
export const slotValues = ({ keys }: FileSlot, props: Props = {}): Props =>
  Object.fromEntries(keys.flatMap((key) => (props[key] === undefined ? [] : [[key, props[key]]])))

/**
 * A file may be known by its hash alone. Its name, and what else goes with it, such as its samples, are those of the same
 * file in one of the `known` props.
 */
export function completedFile(
  file: FileSlot,
  values: Props,
  known: readonly (Props | undefined)[],
): Props {
  const [first] = file.keys
  const sha = hashOf(values[first])
  const same =
    sha === undefined ? undefined : known.find((props) => fileHash(props?.[first]) === sha)
  return same ? { ...slotValues(file, same), ...values, [first]: same[first]! } : values
}

/** By `slotKey` of node and key: the files that the operations set last. The rest may be thousands of notes. */
export function valuesSetBy(ops: Iterable<DocOp>): Map<string, Json> {
  const values = new Map<string, Json>()
  for (const op of ops) {
    if (op.op !== 'set') continue
    for (const [key, value] of Object.entries(op.props))
      if (isFileKey(key)) values.set(slotKey(op.id, key), value)
  }
  return values
}

/** The same of versions of conflicts, which may make an object with its files. */
export const valuesInVersions = (versions: Iterable<readonly DocOp[]>): Map<string, Json> =>
  valuesSetBy([...versions].flat().map((op) => (op.op === 'create' ? { ...op, op: 'set' } : op)))

/** Of the versions of open conflicts, the one that is to play there. A rack's has the sounds inside. */
export const versionFor = (
  versions: ReadonlyMap<string, Json>,
  docId: string,
  { keys, inner }: FileSlot,
  isInRack = true,
): Json | undefined => {
  const own = versions.get(slotKey(docId, keys[0]))
  // Null is a version, too: the contents emptied.
  if (!inner) return own
  return own ?? (isInRack ? versions.get(slotKey(docId, 'preset')) : undefined)
}
