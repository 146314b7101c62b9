// A clip's groove and the song's default groove are named twice, by name and by id, and can be written
// only once the groove is in Live's pool.
import { GROOVE_REFS, SONG_ID } from '@vantoro/core'
import type { Json } from '@vantoro/core'
import type { NodeDiff } from './node-diff.ts'
import { isPlanned } from './planned-keys.ts'
import type { Planning } from './planning.ts'

/** Whether the groove is one of the document's that Live is yet to make. */
export function waitsForGroove(p: Planning, name: Json | undefined, id: Json | undefined): boolean {
  if (!p.deps.groovePool) return false
  if (p.deps.grooveIds && typeof id === 'string') {
    if (p.inLive(id)) return false
    const groove = p.doc.get(id)
    return !groove || (groove.type === 'groove' && !p.hasFailed(groove))
  }
  if (typeof name !== 'string') return false
  if (p.shadow.children(SONG_ID, 'groove').some(({ props }) => props.name === name)) return false
  return p.doc
    .children(SONG_ID, 'groove')
    .some((groove) => groove.props.name === name && !p.hasFailed(groove))
}

export function planGroove(d: NodeDiff): void {
  const { p, dn, current } = d
  const keys = GROOVE_REFS[dn.type]!
  const isClip = dn.type === 'clip'
  if (!isPlanned(dn, keys.name, p.deps.held) || !(isClip || d.reports(keys.name))) return
  if (d.isKept(keys.name) || d.isKept(keys.id)) return
  const name = dn.props[keys.name]
  const id = p.deps.grooveIds && (isClip || d.reports(keys.id)) ? dn.props[keys.id] : undefined

  if (name === undefined && id === undefined) {
    if (isClip && p.deps.clipGroove && typeof current[keys.name] === 'string') {
      d.changed[keys.name] = null
    }
    return
  }
  const agrees = (wanted: Json | undefined, key: string): boolean =>
    wanted === undefined || wanted === (current[key] ?? null)
  if (agrees(name, keys.name) && agrees(id, keys.id)) return
  if (waitsForGroove(p, name, id)) return p.defer(dn.id)
  d.write(keys.name)
  if (id !== undefined) d.write(keys.id)
}
