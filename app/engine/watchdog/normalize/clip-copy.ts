// Makes another computer's copy of a clip fit for this Live, which keeps what is its own of the clip.
import { attr, escapeXml, scanXml } from '../../live/index.ts'
import { replaceSpans } from '../../sets/index.ts'
import { CLIP_TAGS, clipRoot } from './clip.ts'
import type { ClipRoot } from './clip.ts'

/**
 * Parts of the clip that come from `mine`, whatever `theirs` holds. A part that `mine` lacks
 * becomes empty text, which removes it from the copy.
 */
const CLIP_HERE_PARTS = [
  'Envelopes',
  'GrooveSettings',
  'SampleRef',
  'TakeId',
  'CurrentStart',
  'CurrentEnd',
]

export type ClipCopyResult =
  | { refused: 'unreadable' | 'kind' | 'version' }
  /** `xml` is loaded. Its envelopes come back through their own sync: then Live holds `whole`. */
  | { xml: string; whole: string; envelopes: number }

type Span = [start: number, end: number]
/**
 * `open` spans just the opening tag, while each of the `parts` spans a whole child element.
 * Offsets count from the start of the text, with the end exclusive, as `slice` takes them.
 */
interface ClipSpans {
  tag: string
  open: Span
  parts: Map<string, Span>
}

/** The first element of one of the `tags` at that depth, and its children by their names. */
function spansOf(xml: string, root: string | null, tags: string[]): ClipSpans | null {
  const stack: { name: string; start: number }[] = []
  let found: ClipSpans | null = null
  scanXml(xml, {
    open(name, _, start, end) {
      stack.push({ name, start })
      // The element itself is already on the stack, so a length of 2 means a direct child of the
      // root.
      if (found || stack.length !== 2 || !tags.includes(name)) return
      if (root === null || stack[0]!.name === root)
        found = { tag: name, open: [start, end], parts: new Map() }
    },
    close(_, __, end) {
      const part = stack.pop()
      // After the pop, a length of 2 means that a child of some clip closed. Comparing the start
      // offset leaves out the children of a later clip with the same tag.
      if (!part || !found || stack.length !== 2 || stack[1]!.start !== found.open[0]) return
      // Live writes each part once. Of a second one, the collaborator's would come into this Live.
      if (found.parts.has(part.name)) throw new Error(`a second ${part.name}`)
      found.parts.set(part.name, [part.start, end])
    },
  })
  return found
}

const clipText = (xml: string): ClipSpans | null => spansOf(xml, 'Ableton', CLIP_TAGS)

/**
 * Turns what a reader throws into null, the error for a second part included, so that
 * `copyForHere` can refuse instead of failing.
 */
function unlessMalformed<T>(read: () => T): T | null {
  try {
    return read()
  } catch {
    return null
  }
}

/**
 * '12.0_12049' gives [12, 0, 12049] and 'Ableton Live 12.1.5' gives [12, 1, 5]. Null or a text
 * without digits gives an empty list.
 */
const versionParts = (text: string | null): number[] =>
  text
    ?.match(/\d+(?:[._]\d+)*/)?.[0]
    .split(/[._]/)
    .map(Number) ?? []

/**
 * Above zero when `a` is newer. Parts are compared as numbers, so 12.1.10 comes after 12.1.5, and
 * a missing part counts as 0.
 */
function compareVersionParts(a: number[], b: number[]): number {
  const differences = (a.length > b.length ? a : b).map((_, i) => (a[i] ?? 0) - (b[i] ?? 0))
  return differences.find((difference) => difference !== 0) ?? 0
}

function readableHere(theirs: ClipRoot, mine: ClipRoot): boolean {
  const pairs = (['minor', 'creator'] as const).map(
    (name) => [versionParts(theirs[name]), versionParts(mine[name])] as const,
  )
  if (pairs.flat().some(({ length }) => length === 0)) return false
  // The creator's version decides only between equal minor versions: 11.0_11300 passes against
  // 12.0_12049 even when its creator is 13.
  return (compareVersionParts(...pairs[0]!) || compareVersionParts(...pairs[1]!)) <= 0
}

/** `part`: a clip's `Envelopes` element, whose child of the same name is the list. */
function withoutEnvelopes(part: string): string {
  // `spansOf` looks for its element right below a root, so the part gets one for the time of the
  // search.
  const wrapped = `<_>${part}</_>`
  const list = unlessMalformed(() => spansOf(wrapped, '_', ['Envelopes']))?.parts.get('Envelopes')
  if (!list) return '<Envelopes><Envelopes /></Envelopes>'
  const [start, end] = list
  // The search starts behind the list's own `<`, so a match is the opening tag of a child. A list
  // without children leaves the part as it is.
  if (!/<[^/!?]/.test(wrapped.slice(start + 1, end))) return part
  return replaceSpans(wrapped, [{ start, end, text: '<Envelopes />' }]).slice(3, -4)
}

const envelopeCount = (text: string): number => text.match(/<ClipEnvelope[\s/>]/g)?.length ?? 0

export function copyForHere(theirs: string, mine: string): ClipCopyResult {
  // The checks go from unreadable to kind to version, and the first that fails names the refusal.
  const [there, here] = [theirs, mine].map((xml) => unlessMalformed(() => clipText(xml)))
  if (!there || !here) return { refused: 'unreadable' }
  if (there.tag !== here.tag) return { refused: 'kind' }
  const [theirRoot, myRoot] = [theirs, mine].map((xml) => unlessMalformed(() => clipRoot(xml)))
  if (!theirRoot || !myRoot) return { refused: 'unreadable' }
  if (!readableHere(theirRoot, myRoot)) return { refused: 'version' }

  const myPart = (name: string): string => mine.slice(...(here.parts.get(name) ?? [0, 0]))
  const time = attr(mine.slice(...here.open), 'Time')
  let head = theirs.slice(...there.open)
  // A replacing function keeps a `$` in the text from being read as a pattern. The space before
  // `Time` keeps longer attribute names that end in it from matching.
  if (time !== null) head = head.replace(/(?<=\sTime=")[^"]*/, () => escapeXml(time))
  // These have no place in `theirs`, so they go right behind the opening tag, in the reverse of
  // the constant's order: a groove lands before the envelopes.
  const onlyMine = CLIP_HERE_PARTS.filter((name) => !there.parts.has(name)).toReversed()
  const edits = [...there.parts]
    .filter(([name]) => CLIP_HERE_PARTS.includes(name))
    .map(([name, [start, end]]) => ({ start, end, text: myPart(name) }))
  // All offsets here refer to the unchanged `theirs`, so the replacements must be made in one
  // call.
  const whole = replaceSpans(theirs, [
    { start: there.open[0], end: there.open[1], text: head + onlyMine.map(myPart).join('') },
    ...edits,
  ])

  // The edits have moved the offsets, so the envelopes are looked up again in the new text.
  const span = unlessMalformed(() => clipText(whole))?.parts.get('Envelopes')
  const emptied = span && {
    start: span[0],
    end: span[1],
    text: withoutEnvelopes(whole.slice(...span)),
  }
  const xml = emptied ? replaceSpans(whole, [emptied]) : whole
  return { xml, whole, envelopes: envelopeCount(myPart('Envelopes')) }
}
