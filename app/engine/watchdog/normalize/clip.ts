// Reduces a clip's copy to the values that can be compared between two computers.
import { atOnce } from '@vantoro/core'
import { CLIP_CLASSES } from '../tables/clip-classes.ts'
import { LEFT_OUT, setOf, tablesOf } from '../tables/status.ts'
import { canonicalize } from './clip-order.ts'
import { normValue, signed, SLICE } from './members.ts'
import type { NormalizeOptions, Steps, WatchMember, WatchNorm } from './members.ts'
import {
  attributeAt,
  below,
  eachValue,
  familyOf,
  FILE_PLACE,
  isOfFileRef,
  lastBareName,
  placedKids,
  TOP,
} from './places.ts'
import type { Place } from './places.ts'
import { parseXmlTree } from './xml-tree.ts'
import type { WatchElement } from './xml-tree.ts'

export const CLIP_TAGS = ['MidiClip', 'AudioClip']
const LIST_TAGS = setOf('MidiNoteEvent OnsetEvent PerNoteEvent')
const CLIP_COLLAPSED = setOf('{SourceContext,LastPresetRef}{,[]}')
const CLIP_INTERNAL_LEAF = setOf('LomId LomIdView LastModDate')
/** Ids that hold only inside one Set. */
const SET_RELATIVE = tablesOf({
  MidiClip: { l: 'GrooveSettings/GrooveId' },
  AudioClip: { l: 'GrooveSettings/GrooveId' },
  ClipEnvelope: { i: 'EnvelopeTarget/PointeeId' },
})
/** By class: where a list stands, so that its only element is indexed as one of several would be. */
const LIST_PLACES = new Map(
  [...CLIP_CLASSES].map(([cls, table]) => {
    // A family 'A/B[]/C[]' gives the places 'A/B' and 'A/B[]/C': the text before each pair of
    // brackets, with the outer brackets kept.
    const places = [...table.keys()].flatMap((family) =>
      [...family.matchAll(/\[\]/g)].map(({ index }) => family.slice(0, index)),
    )
    return [cls, new Set(places)]
  }),
)

export interface ClipRoot {
  clip: WatchElement
  creator: string | null
  minor: string | null
}

/**
 * Reads the whole text in one go. `copyForHere` takes the two version texts from it.
 */
export const clipRoot = (xml: string): ClipRoot | null => rootOf(atOnce(parseXmlTree(xml)))

/**
 * Null without an `Ableton` root or without a clip directly in it, so a bare clip element isn't
 * accepted.
 */
function rootOf(document: WatchElement): ClipRoot | null {
  const root = document.child('Ableton')
  const clip = root?.child(...CLIP_TAGS)
  if (!root || !clip) return null
  const { attrs } = root
  return { clip, creator: attrs.get('Creator') ?? null, minor: attrs.get('MinorVersion') ?? null }
}

type Verdict = Pick<WatchMember, 'family' | 'status'>

/**
 * Internal places are settled first, so `untracked` can't bring them back. After that `untracked`
 * beats both tables, the ids of one Set beat the class's table, and what no table lists counts as
 * untracked.
 */
function judge(cls: string, shape: string, untracked?: ReadonlySet<string>): Verdict {
  const steps = shape.split('/')
  const family = familyOf(steps, CLIP_COLLAPSED)
  if (CLIP_INTERNAL_LEAF.has(lastBareName(steps)) || isOfFileRef(steps, FILE_PLACE)) {
    return { family, status: 'internal' }
  }
  const listed = SET_RELATIVE.get(cls)?.get(family) ?? CLIP_CLASSES.get(cls)?.get(family)
  return { family, status: (!untracked?.has(family) && listed) || 'untracked' }
}

export function* clipSteps(xml: string, { untracked }: NormalizeOptions): Steps<WatchNorm | null> {
  const clip = rootOf(yield* parseXmlTree(xml))?.clip
  if (!clip) return null
  // Must come before the walk: paths number the elements of a list, and the same note has to get
  // the same number on both computers.
  yield* canonicalize(clip)
  const members: WatchMember[] = []
  // Shared by the clip and its envelopes, so that many short envelopes also lead to a pause.
  let visited = 0

  // Collects the members of one object, with paths that start anew at the object. `obj` says where
  // it lies and is empty for the clip itself.
  function* walkObject(element: WatchElement, obj: string): Steps<void> {
    const cls = element.tag
    // One verdict for each shape, so that the notes of a long clip don't each go through the
    // tables.
    const verdicts = new Map<string, Verdict>()
    const add = ({ path, shape }: Place, text: string): void => {
      let verdict = verdicts.get(shape)
      if (!verdict) verdicts.set(shape, (verdict = judge(cls, shape, untracked)))
      const { family, status } = verdict
      if (!LEFT_OUT.has(status))
        members.push({ obj, cls, path, family, value: normValue(text), status })
    }
    function* visit(parent: WatchElement, at: Place): Steps<void> {
      const isList = (tag: string): boolean =>
        LIST_TAGS.has(tag) || LIST_PLACES.get(cls)!.has(below(at.shape, tag))
      for (const [kid, place] of placedKids(parent, at, isList)) {
        if (++visited % SLICE === 0) yield
        // An envelope becomes an object of its own, and its values don't count again among the
        // clip's. The test of `cls` keeps an envelope from opening further objects inside itself.
        if (kid.tag === 'ClipEnvelope' && kid.attrs.has('Id') && cls !== 'ClipEnvelope') {
          yield* walkObject(kid, below(obj, place.path))
          continue
        }
        eachValue(kid, place, add)
        if (kid.kids.length > 0) yield* visit(kid, place)
      }
    }
    for (const [name, value] of element.attrs) {
      // The clip's own attributes are added here because the visit below starts with its children.
      if (name !== 'Id' && name !== 'LomId') add(attributeAt(TOP, name), value)
    }
    yield* visit(element, TOP)
  }

  yield* walkObject(clip, '')
  return yield* signed(clip.tag, members)
}

/** Null when the text holds no clip. */
export const normalizeClip = (xml: string, options: NormalizeOptions = {}): WatchNorm | null =>
  atOnce(clipSteps(xml, options))
