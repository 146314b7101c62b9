// A clip's groove and the song's default groove are named twice, by name and by id, and can be written
// only once the groove is in Live's pool.
import { GROOVE_REFS, SONG_ID } from '@vantoro/core'
import type { Json, Props } from '@vantoro/core'
import type { NodeDiff } from './node-diff.ts'
import { isPlanned } from './planned-keys.ts'
import type { Planning } from './planning.ts'

/** 'lacking': Live couldn't load it, as an older one may not, and plays its clips without. */
export function grooveState(
  p: Planning,
  name: Json | undefined,
  id: Json | undefined,
): 'here' | 'coming' | 'lacking' {
  if (!p.deps.groovePool) return 'here'
  if (p.deps.grooveIds && typeof id === 'string') {
    const groove = p.doc.get(id)
    if (p.inLive(id) || (groove && groove.type !== 'groove')) return 'here'
    return groove && p.hasFailed(groove) ? 'lacking' : 'coming'
  }
  if (typeof name !== 'string') return 'here'
  const named = ({ props }: { props: Props }): boolean => props.name === name
  const grooves = p.doc.children(SONG_ID, 'groove').filter(named)
  if (grooves.length === 0 || p.shadow.children(SONG_ID, 'groove').some(named)) return 'here'
  return grooves.every((groove) => p.hasFailed(groove)) ? 'lacking' : 'coming'
}

export function planGroove(d: NodeDiff): void {
  const { p, dn, current } = d
  const keys = GROOVE_REFS[dn.type]!
  const isClip = dn.type === 'clip'
  if (!isPlanned(dn, keys.name, p.deps.held) || !(isClip || d.reports(keys.name))) return
  if (d.isKept(keys.name) || d.isKept(keys.id)) return
  const name = dn.props[keys.name]
  const id = p.deps.grooveIds && (isClip || d.reports(keys.id)) ? dn.props[keys.id] : undefined

  const takeOff = (): void => {
    if (isClip && p.deps.clipGroove && typeof current[keys.name] === 'string')
      d.changed[keys.name] = null
  }
  if (name === undefined && id === undefined) return takeOff()
  const agrees = (wanted: Json | undefined, key: string): boolean =>
    wanted === undefined || wanted === (current[key] ?? null)
  if (agrees(name, keys.name) && agrees(id, keys.id)) return
  const state = grooveState(p, name, id)
  if (state === 'coming') return p.defer(dn.id)
  if (state === 'lacking') return takeOff()
  d.write(keys.name)
  if (id !== undefined) d.write(keys.id)
}
