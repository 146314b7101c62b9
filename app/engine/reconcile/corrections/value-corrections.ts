// Live doesn't always hold what it was asked to: it clamps values, cuts their precision and keeps some
// settings of its own. For each value that was written, this decides whether the session takes Live's
// over, so that every peer ends with the same, or whether it is written or looked at again.
import { ROUTING_KEYS, nodePath } from '@vantoro/core'
import type { DocNode, Json, Props } from '@vantoro/core'
import {
  heldPreset,
  isRouteKey,
  isViewer,
  liveName,
  sameReturnName,
  sameValue,
} from '../../context/index.ts'
import type { SyncContext } from '../../context/index.ts'
import { docKeys } from '../../live/index.ts'
import type { LiveNode } from '../../live/index.ts'
import { compareLive, newestLive } from '../../setup/index.ts'
import { isStrip, liveOf, valuesOf } from '../lookups.ts'
import type { Managers } from '../options.ts'
import { CorrectionLimit } from './correction-limit.ts'
import type { ValueRechecks } from './value-rechecks.ts'

/** They follow from the warp markers. */
const REGION_KEYS = ['looping', 'loopStart', 'loopEnd', 'startMarker', 'endMarker', 'length']
const GROOVE_KEYS = ['groove', 'grooveId']
const SONG_KEYS = ['defaultGroove', 'defaultGrooveId', 'tuning']
const ROUTE_TYPE_OF: ReadonlyMap<string, string> = new Map([
  ['inCh', 'inType'],
  ['outCh', 'outType'],
])

/** One value that was written, and what Live holds now. */
interface Written {
  node: DocNode
  key: string
  asked: Json
  /** All of Live's values, now and before the batch. */
  live: Props
  before: () => Props
  automated: ReadonlySet<string>
  /** Live didn't take the clip's warp markers. */
  offTime: boolean
  /** This peer has an unconfirmed write of the key. */
  pending: () => boolean
  olderLive: () => boolean
  /** This Live has yet to load the session's contents of the device. */
  otherContents: () => boolean
}

type Verdict = 'leave' | 'take over' | 'edge' | 'kept' | 'older'

const stillWanted = ({ node, key, asked }: Written): boolean =>
  sameValue(node.props[key], asked, key)

/** A channel that was left behind when its routing was set to none. */
function isStaleChannel(written: Written): boolean {
  const { node, key, asked, live } = written
  const typeKey = ROUTE_TYPE_OF.get(key)
  if (typeKey === undefined || node.props[typeKey] !== 'none' || live[typeKey] !== 'none') {
    return false
  }
  const named = typeof asked === 'string' && asked !== ''
  return live[key] === '' && named && stillWanted(written) && !written.pending()
}

/** These name other objects: Live differs for as long as it lacks them, and the session is right. */
const isReference = ({ node: { type }, key }: Written): boolean =>
  GROOVE_KEYS.includes(key) ||
  (type === 'song' && SONG_KEYS.includes(key)) ||
  ROUTING_KEYS.includes(key) ||
  key === 'monitor' ||
  key === 'noStop' ||
  (type === 'device' && isRouteKey(key))

const isNameAsLiveShowsIt = ({ node: { type }, key, asked, live }: Written): boolean =>
  (key === 'name' || key === 'nameOwn') &&
  isStrip(type) &&
  typeof asked === 'string' &&
  (live[key] === liveName(asked) || (type === 'return' && sameReturnName(live[key], asked)))

/** The first that applies decides; when none does, the session takes Live's value over. */
const RULES: readonly [applies: (written: Written) => boolean, verdict: Verdict][] = [
  [({ key, automated }) => automated.has(key), 'leave'],
  [({ key, offTime }) => key === 'warps' || (offTime && REGION_KEYS.includes(key)), 'leave'],
  [isStaleChannel, 'take over'],
  [isReference, 'leave'],
  [({ key, asked, live }) => live[key] === undefined || sameValue(live[key], asked, key), 'leave'],
  [isNameAsLiveShowsIt, 'leave'],
  [(written) => !stillWanted(written), 'leave'],
  // The macros of a rack's former contents may move other knobs. The new ones bring the session's values.
  [({ key, otherContents }) => key.startsWith('n:') && otherContents(), 'leave'],
  [({ key }) => key === 'length' || key === 'start', 'edge'],
  [({ key, live, before }) => sameValue(live[key], before()[key], key), 'kept'],
  [({ pending }) => pending(), 'leave'],
  [({ olderLive }) => olderLive(), 'older'],
]

type Context = Pick<
  SyncContext,
  'bridge' | 'client' | 'shadow' | 'ids' | 'submit' | 'problem' | 'log'
>

export class ValueCorrections {
  private readonly ctx: Context
  private readonly rechecks: ValueRechecks
  private readonly presets: Managers['presets']
  private readonly limit = new CorrectionLimit()
  /** Remembered, because a peer who has left may have written the session's values. */
  private newestSeen: string | null = null

  constructor(ctx: Context, rechecks: ValueRechecks, presets: Managers['presets']) {
    this.ctx = ctx
    this.rechecks = rechecks
    this.presets = presets
  }

  /** Live carried out a `set` of these values, given as the document's. */
  checkNormalized(id: string, values: Props, objectBefore: LiveNode | undefined): void {
    const { ctx } = this
    const node = ctx.client.doc.get(id)
    const object = liveOf(ctx, id)
    if (!node || !object || isViewer(ctx)) return
    const live = valuesOf(ctx, object)
    const offTime =
      'warps' in values && 'warps' in live && !sameValue(live.warps, values.warps, 'warps')
    if (offTime && sameValue(node.props.warps, values.warps, 'warps')) this.tellOffTime(id)

    let propsBefore: Props | undefined
    const before = (): Props => (propsBefore ??= objectBefore ? valuesOf(ctx, objectBefore) : {})
    const olderLive = (): boolean => this.olderThanSession()
    const otherContents = (): boolean => heldPreset(this.presets.records, node).behind === 'wholly'
    const facts = { node, live, before, olderLive, otherContents, offTime }
    const automated = docKeys(ctx.ids, object, object.props._automated)
    const props: Props = {}
    for (const [key, asked] of Object.entries(values)) {
      const pending = (): boolean => ctx.client.hasPendingWrite(id, key)
      const written = { ...facts, automated, key, asked, pending }
      const verdict = RULES.find(([applies]) => applies(written))?.[1] ?? 'take over'
      if (verdict !== 'take over') this.follow(verdict, written)
      else if (this.limit.spend(id, key)) props[key] = live[key]!
    }
    if (Object.keys(props).length > 0) this.rechecks.takeOver(id, props, values)
  }

  /** Live keyed a rack's inner knobs anew: `moved` gives the new key for each former one. */
  translated({ id, props }: DocNode, moved: Readonly<Record<string, string>>): void {
    const knobs: Props = {}
    for (const [from, to] of Object.entries(moved)) {
      const value = props[from]
      if (to.startsWith('n:') && typeof value === 'number' && props[to] !== value) knobs[to] = value
    }
    const count = Object.keys(knobs).length
    if (count === 0 || isViewer(this.ctx)) return
    this.ctx.log.info(
      "a knob turned under a rack's key of before is given the session under its key now",
      { node: id, knobs: count },
    )
    this.ctx.submit({ op: 'set', id, props: knobs }, 'sync')
  }

  private follow(verdict: Verdict, { node, key, asked, live }: Written): void {
    const { log } = this.ctx
    const fields = { node: node.id, key, session: asked, here: live[key] }
    switch (verdict) {
      case 'edge':
        return this.rechecks.edgeLater(node.id, key, asked)
      case 'kept':
        log.debug(
          "Live kept its own value where the session's was written: the session's stays",
          fields,
        )
        return this.rechecks.keptLater(node, key, asked)
      case 'older':
        log.debug('a value this older Live adjusted is kept in the session as it is', fields)
    }
  }

  private tellOffTime(nodeId: string): void {
    const message = `${nodePath(this.ctx.client.doc, nodeId)} didn't get the session's warp markers (Seg. BPM) here, so it may play at another tempo: set them by hand to match`
    this.ctx.problem({ nodeId, code: 'warps', message })
  }

  /** An older Live's ranges must not narrow what a newer one can hold. */
  private olderThanSession(): boolean {
    const own = this.ctx.bridge.welcome?.live.version
    if (own === undefined) return false
    const others = this.ctx.client.peers.map(({ live }) => live?.version)
    this.newestSeen = newestLive([own, this.newestSeen, ...others])
    return compareLive(own, this.newestSeen) === -1
  }
}
