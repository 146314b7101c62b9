// Changes of clips in words.
import { isPlainObject, valuesEqual } from '../base/index.ts'
import type { Json } from '../base/index.ts'
import type { Doc, DocNode } from '../document/index.ts'
import { SCALE_NAMES } from '../schema/index.ts'
import { CLIP_SETTING_LABELS } from './key-labels.ts'
import { kindAndName } from './node-labels.ts'
import { NOTE_NAMES, entry, fmt } from './phrases.ts'
import { grooveName } from './song-lines.ts'

/**
 * What each wording gets to choose from; most need only `clip` and `value`.
 */
interface ClipChange {
  doc: Doc
  node: DocNode
  /** 'clip “Intro”' */
  clip: string
  value: Json | undefined
  prev: Json | undefined
}
type ClipLine = (change: ClipChange) => string

const program: ClipLine = ({ clip }) => `changed the program change of ${clip}`

/** Reads the clip, not the change: root and scale give one line. */
const scale: ClipLine = ({ node, clip }) => {
  // A clip without the property counts as 0, the first entry of the table. A value outside the
  // table, or one that is no number, reads "?".
  const root = NOTE_NAMES[Number(node.props['scale.root'] ?? 0)] ?? '?'
  const name = SCALE_NAMES[Number(node.props['scale.name'] ?? 0)] ?? '?'
  return `set the scale of ${clip} to ${root} ${name}`
}

const groove = (clip: string, name: string | null): string =>
  name === null ? `took the groove off ${clip}` : `gave ${clip} the groove ${name}`

/**
 * Looked up by the whole key before the families in `clipLine`, so "ws:leader" gets its own
 * wording and not that of a "ws:" setting.
 */
const CLIP_LINES: Readonly<Record<string, ClipLine>> = {
  'ws:leader': ({ clip, value }) =>
    value ? `made ${clip} the tempo leader` : `made ${clip} follow the tempo`,
  // Says "a clip" because `clip` is made from the node, which already has the new name; "renamed
  // clip “Intro” to “Intro”" would tell nothing.
  name: ({ value }) => `renamed a clip to ${fmt(value)}`,
  bank: program,
  subBank: program,
  program,
  // Only null means that the edited transients were given up; other values count as an edit.
  onsets: ({ clip, value }) =>
    value === null
      ? `put the transients of ${clip} back to Live's own`
      : `edited the transients of ${clip}`,
  'scale.on': ({ clip, value }) => `switched ${value === true ? 'on' : 'off'} the scale of ${clip}`,
  'scale.root': scale,
  'scale.name': scale,
  info: ({ clip }) => `edited the info text of ${clip}`,
  groove: ({ clip, value }) => groove(clip, typeof value === 'string' ? fmt(value) : null),
  grooveId: ({ doc, clip, value }) => groove(clip, grooveName(doc, value)),
  fades: ({ clip, value, prev }) => fadesLine(clip, value, prev),
}

export function clipLine(
  doc: Doc,
  node: DocNode,
  key: string,
  value: Json | undefined,
  prev: Json | undefined,
): string {
  const clip = kindAndName(node, doc)
  const line = entry(CLIP_LINES, key)
  if (line) return line({ doc, node, clip, value, prev })
  if (key.startsWith('fa.')) return `changed the follow action of ${clip}`
  // For a key outside "ws:" this is false, and for an unknown setting it is empty too; both end in
  // the plain "edited" line, so a raw key never shows.
  const setting = key.startsWith('ws:') && entry(CLIP_SETTING_LABELS, key.slice('ws:'.length))
  return setting ? `changed ${setting} of ${clip}` : `edited ${clip}`
}

const FADE_SIDES = [
  { length: 'in', curve: 'inCurve', name: 'fade-in' },
  { length: 'out', curve: 'outCurve', name: 'fade-out' },
] as const

function fadesLine(clip: string, value: Json | undefined, prev: Json | undefined): string {
  // Anything but an object counts as no fades, so null and a missing value compare alike.
  const now = isPlainObject(value) ? value : {}
  const before = isPlainObject(prev) ? prev : {}
  // A crossfade that came or went is told first and hides changes of length or curve in the same
  // edit. `Boolean` makes a missing flag equal to false.
  if (Boolean(now.xfadeIn) !== Boolean(before.xfadeIn)) {
    return now.xfadeIn
      ? `crossfaded ${clip} with the clip before it`
      : `removed the crossfade into ${clip}`
  }
  // Lengths are compared directly, curves by content, with a missing curve equal to null.
  const changed = FADE_SIDES.filter(
    ({ length, curve }) =>
      now[length] !== before[length] || !valuesEqual(now[curve] ?? null, before[curve] ?? null),
  )
  const [side] = changed
  // One line covers both sides when both changed or when no difference was found. It says "reset"
  // only if earlier fades were replaced by null.
  if (!side || changed.length > 1) {
    const reset = value === null && prev !== undefined && prev !== null
    return `${reset ? 'reset' : 'changed'} the fades of ${clip}`
  }
  // Exactly one side is left here. From { in: 1, out: 2 } to { out: 2 }, only the fade-in differs
  // and its length is gone: "reset the fade-in". If the length is the same as before, the curve
  // must be what changed.
  if (now[side.length] === undefined) return `reset the ${side.name} of ${clip}`
  return now[side.length] === before[side.length]
    ? `changed the ${side.name} curve of ${clip}`
    : `changed the ${side.name} of ${clip}`
}
