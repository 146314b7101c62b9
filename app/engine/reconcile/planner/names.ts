// Live derives the name that a track shows from the name as typed (`nameOwn`), its place and what it
// holds. Writing the derived name would make it a typed one.
import { NAME_OWN, SONG_ID } from '@vantoro/core'
import type { Doc, DocNode } from '@vantoro/core'
import { isInstrument, liveName, textProp } from '../../context/index.ts'
import type { NodeDiff } from './node-diff.ts'

const RETURN_LETTERS = 'ABCDEFGHIJKL'

/** The name that Live derives for a track or a return track of the document; null when not known. */
function expectedName(doc: Doc, dn: DocNode): string | null {
  const own = textProp(dn, NAME_OWN)
  if (own === undefined) return null
  const place = doc.children(SONG_ID, dn.type).findIndex(({ id }) => id === dn.id)
  if (dn.type === 'return') {
    const letter = RETURN_LETTERS[place]
    const rest = own || nameOr(doc.children(dn.id, 'device')[0], 'Return')
    return letter && rest ? `${letter}-${rest}` : null
  }
  const number = String(place + 1)
  if (own) return own.replace(/^#+/, (marks) => number.padStart(marks.length, '0'))
  const rest = namedAfter(doc, dn)
  return rest === undefined ? null : `${number}-${rest}`
}

const nameOr = (node: DocNode | undefined, otherwise: string): string | undefined =>
  node ? textProp(node, 'name') : otherwise

function namedAfter(doc: Doc, track: DocNode): string | undefined {
  if (track.props.kind === 'group') return 'Group'
  if (track.props.kind === 'midi') {
    return nameOr(doc.children(track.id, 'device').find(isInstrument), 'MIDI') || undefined
  }
  const clips = doc.children(track.id, 'clip')
  if (clips.length < 2) return nameOr(clips[0], 'Audio')
  return /^\d+-(.*)$/s.exec(textProp(track, 'name') ?? '')?.[1]
}

export function planNameOwn(d: NodeDiff): void {
  const { p, dn, current, changed } = d
  delete changed[NAME_OWN]
  const own = textProp(dn, NAME_OWN)
  const name = textProp(dn, 'name')
  if (own === undefined) return
  const ownHere = current[NAME_OWN]
  const typedAlike = ownHere === own || ownHere === liveName(own)

  if (name === undefined || !('name' in changed)) {
    p.deps.nameSettled?.(dn.id)
    if (name === undefined || typeof ownHere !== 'string' || typedAlike) return
    if (d.isKept('name') || d.isKept(NAME_OWN)) return
  } else if (typedAlike) {
    if (p.deps.nameSettles?.(dn.id, name)) {
      delete changed.name
      return p.defer(dn.id)
    }
    const expected = expectedName(p.doc, dn)
    if (expected !== null && current.name === expected && name !== expected) {
      delete changed.name
      return p.deps.nameBehind?.(dn.id, expected)
    }
    if (p.deps.nameTried?.(dn.id)) {
      delete changed.name
      return
    }
  }
  changed.name = name
  changed[NAME_OWN] = own
}
