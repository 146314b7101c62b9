// Live can't turn a MIDI track into an audio track in place: the script replaces it, and only devices and
// take lanes can follow.
import type { DocNode, Json } from '@vantoro/core'
import { textProp } from '../../context/index.ts'
import type { LiveNode, RetypeCommand } from '../../live/index.ts'
import { planned } from './plan-result.ts'
import type { PlannedCommand } from './plan-result.ts'
import { isPeersKey } from './planned-keys.ts'
import type { Planning } from './planning.ts'
import { deferRouting } from './routing.ts'

const KIND_WORDS = { midi: 'a MIDI track', audio: 'an audio track' }
const THING_WORDS = new Map([
  ['clip', 'a clip'],
  ['take', 'a take lane'],
  ['device', 'a device'],
])
/** These are written once the new track stands. */
const LATER_KEYS: ReadonlySet<string> = new Set(['kind', 'group', 'frozen', 'link'])

const isPlainKind = (kind: Json | undefined): kind is 'midi' | 'audio' =>
  kind === 'midi' || kind === 'audio'

/** Whether the track is MIDI on one side and audio on the other. */
export const kindDiffers = ({ type, props: { kind } }: DocNode, ln: LiveNode): boolean =>
  type === 'track' && kind !== ln.props.kind && isPlainKind(kind) && isPlainKind(ln.props.kind)

/** For a track whose kind differs; null while it can't be changed. */
export function planRetype(
  p: Planning,
  dn: DocNode,
  ln: LiveNode,
): PlannedCommand<RetypeCommand> | null {
  const [kind, was] =
    dn.props.kind === 'midi' ? (['midi', 'audio'] as const) : (['audio', 'midi'] as const)
  const stays =
    `“${textProp(dn, 'name') || 'A track'}” is ${KIND_WORDS[kind]} in the session, and stays ` +
    `${KIND_WORDS[was]} here`
  if (!p.deps.retype) {
    const message =
      `${stays}: Vantoro in this Live is out of date and can't change a track's kind (restart ` +
      'Live to finish updating it)'
    p.notice({ docId: dn.id, code: 'retype_native', message })
    return null
  }

  const held = p.shadow.children(ln.id).filter(({ type }) => THING_WORDS.has(type))
  const unknown = held.filter(({ id }) => !p.docOf(id))
  const own = unknown.filter(
    ({ id, type }) =>
      !p.removed.has(p.ids.toDoc(id)) && (type === 'clip' || p.deps.localOnly.has(id)),
  )
  if (own.length > 0) {
    const [what, them] =
      own.length > 1 ? [`${own.length} things`, 'them'] : [THING_WORDS.get(own[0]!.type), 'it']
    const message = `${stays} while it holds ${what} the session hasn't got: move or delete ${them} to have it follow`
    p.notice({ docId: dn.id, code: 'retype_wait', message })
    return null
  }
  if (unknown.length > 0 || held.some(({ type }) => type === 'clip')) {
    p.defer(dn.id)
    return null
  }

  const props = p.liveProps(dn, (key) => LATER_KEYS.has(key) || isPeersKey(dn, key))
  return planned(dn.id, {
    c: 'retype',
    id: ln.id,
    kind,
    props: deferRouting(p, dn, props),
    keep: held.map(({ id }) => id),
  })
}
