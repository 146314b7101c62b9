// Property changes that nobody made by hand, or that say nothing to a musician.
import { SONG_ID, textOf } from '../base/index.ts'
import type { Json } from '../base/index.ts'
import { chainPlaceOf, movedTargets } from '../document/index.ts'
import type { Doc, DocChange, DocNode } from '../document/index.ts'
import {
  PASSAGE_PREFIX,
  SCALE_NAMES,
  SONG_DOC_KEYS,
  isClipCopyKey,
  isNestedSoundKey,
  isNoteToolKey,
  isRenderKey,
  isSourceTrackKey,
  isStacksChordsKey,
  parseNestedSoundKey,
  sourceNameKey,
} from '../schema/index.ts'
import type { NodeType } from '../schema/index.ts'
import type { PropertyChange } from './property-lines.ts'

/** What a plug-in's sound needs besides itself, and the list of the knobs that Live shows. */
const CONTENT_KEYS: ReadonlySet<string> = new Set(['pcontent', 'pshare', 'params'])

const HEAL_KEYS = ['preset', 'presetFiles', 'presetSig']
/** What follows a new device once its maker's Live has written it to a file. */
const FOLLOWING_KEYS: ReadonlySet<string> = new Set(
  HEAL_KEYS.concat(
    'pluginState',
    'pluginId',
    'pluginSig',
    'pluginBase',
    'pcontent',
    'blob',
    'blobSig',
  ),
)

/** Of a plug-in inside a rack: its kind, its name and what it needs. Its sound is reported. */
const NESTED_SOUND_NOTES = 'knc'

/** A device's way from or to a track: one choice changes several of these. */
const ROUTING = /routing_(?:type|channel|track)$/

/** What Live gives each new object, and reports a moment after it. */
const START_VALUES: ReadonlyMap<string, Json> = new Map<string, Json>([
  ['frozen', false],
  ['tuned', true],
  ['link', null],
  ['info', null],
  ['pre', false],
  ['delay', 0],
  ['delaySamples', false],
  ['bank', -1],
  ['subBank', -1],
  ['program', -1],
  ['fa.on', false],
  ['fa.time', 4],
  ['fa.linked', true],
  ['fa.loops', 1],
  ['fa.a', 4],
  ['fa.b', 0],
  ['fa.chance', 100],
  ['fa.jumpA', 1],
  ['fa.jumpB', 1],
])

/** Nobody did that. A new return gives every track and return a send to it, and a new clip has the song's scale. */
function isGiven(doc: Doc, { type }: DocNode, { key, value }: PropertyChange): boolean {
  if (key.startsWith('send:')) return true
  if (key.startsWith('sendOn:')) return value === (type !== 'return')
  const { rootNote = 0, scaleName = SCALE_NAMES[0], scaleMode = false } = doc.get(SONG_ID)!.props
  if (key === 'scale.on') return value === scaleMode
  if (key === 'scale.root') return value === rootNote
  if (key === 'scale.name') return SCALE_NAMES[Number(value)] === scaleName
  if (ROUTING.test(key)) return /^(?:No (?:In|Out)put)?$/.test(textOf(value))
  return START_VALUES.get(key) === value
}

/** Live gives a MIDI track its way to the Main track with an instrument, and takes it away with that. */
const isInstrumentsRouting = ({ type, props }: DocNode, { key, value, prev }: PropertyChange) =>
  type === 'track' &&
  props.kind === 'midi' &&
  key === 'outType' &&
  ((prev === 'none' && value === 'main') || (prev === 'main' && value === 'none'))

/** Keys whose first value Live reports by itself, some time after the Set was opened. */
function isReportedLate(type: NodeType, key: string): boolean {
  if (type === 'song') {
    return isNoteToolKey(key) || isStacksChordsKey(key) || SONG_DOC_KEYS.has(key)
  }
  return type === 'clip' && (/^(?:fades|onsets|file)$/.test(key) || key.startsWith('ws:'))
}

/** Live numbers tracks anew whenever one comes, goes or moves. */
const isRenumbered = ({ type }: DocNode, { key, value, prev }: PropertyChange): boolean => {
  const [now, before] = [value, prev].map((name) => /^\d+([ -].*)$/.exec(textOf(name))?.[1])
  return type === 'track' && key === 'name' && now !== undefined && now === before
}

const isFirstInside = (change: DocChange): boolean =>
  change.kind === 'set' &&
  change.prev === undefined &&
  /^[cnx]:/.test(change.key) &&
  !ROUTING.test(change.key)

/**
 * Live reports several settings of a device for the first time: it has read them late or, after a change of
 * a rack's layout, all that this holds under new keys. A person sets one.
 */
function devicesReadAnew(changes: readonly DocChange[]): Set<string> {
  const [once, again] = [new Set<string>(), new Set<string>()]
  for (const change of changes) {
    if (change.kind !== 'set' || !isFirstInside(change)) continue
    if (once.has(change.id)) again.add(change.id)
    once.add(change.id)
  }
  return again
}

/** The devices' keys that name a track which they listened to before, and which is called otherwise now. */
function renamedSources(changes: readonly DocChange[]): Set<string> {
  const trackOf = (value: unknown): string | undefined => textOf(value).split(' ', 1)[0]
  return new Set(
    changes.flatMap((change) =>
      change.kind === 'set' &&
      isSourceTrackKey(change.key) &&
      trackOf(change.prev) === trackOf(change.value)
        ? `${change.id} ${sourceNameKey(change.key)}`
        : [],
    ),
  )
}

const isRenamedInside = (key: string): boolean =>
  chainPlaceOf(key) !== undefined || isNestedSoundKey(key)

/** The changes that somebody made; `doc` is the document after them. */
export function reportedChanges(doc: Doc, changes: readonly DocChange[]): DocChange[] {
  const idsWith = (key: string): Set<string> =>
    new Set(
      changes.flatMap((change) => (change.kind === 'set' && change.key === key ? change.id : [])),
    )
  const [healed, refilled] = [idsWith('presetSig'), idsWith('preset')]
  const movedLanes = new Set(
    movedTargets(changes).flatMap(({ rack, from, to }) => [`${rack}:${from}`, `${rack}:${to}`]),
  )
  const readAnew = devicesReadAnew(changes)
  const renamed = renamedSources(changes)
  return changes.filter((change) => {
    if ('node' in change) return !movedLanes.has(textOf(change.node.props.target))
    if (change.kind !== 'set') return true
    // Whoever adds or deletes a chain gives the others new numbers, and the plug-ins' sounds new keys.
    if (refilled.has(change.id) && isRenamedInside(change.key)) return false
    if (readAnew.has(change.id) && isFirstInside(change)) return false
    if (renamed.has(`${change.id} ${change.key}`)) return false
    if (healed.has(change.id) && HEAL_KEYS.includes(change.key)) return false
    const node = doc.get(change.id)
    return !node || !isUnreported(doc, node, change)
  })
}

function isUnreported(doc: Doc, node: DocNode, change: PropertyChange): boolean {
  const { key, prev } = change
  if (key.startsWith(PASSAGE_PREFIX)) return true
  if (prev === undefined && (FOLLOWING_KEYS.has(key) || isNestedSoundKey(key))) return true
  if (prev === undefined && (isGiven(doc, node, change) || isReportedLate(node.type, key)))
    return true
  if (isInstrumentsRouting(node, change) || isRenumbered(node, change)) return true
  if (node.type === 'clip') return isRenderKey(key) || isClipCopyKey(key)
  if (node.type !== 'device') return false
  const nested = parseNestedSoundKey(key)
  if (CONTENT_KEYS.has(key) || isSourceTrackKey(key)) return true
  return nested !== null && NESTED_SOUND_NOTES.includes(nested.what)
}
