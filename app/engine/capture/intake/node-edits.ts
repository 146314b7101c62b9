// A report about an object that the document holds: its move, the values that the rules let through,
// and the contents whose signature changed.
import {
  isFileRef,
  GROOVE_REFS,
  LOOP_ENDS,
  OVERRIDE_PREFIX,
  SONG_ID,
  diffPoints,
  isNestedChainKey,
  isOverrideKey,
  isPluginKnobKey,
  listOf,
  pointsOf,
  valuesEqual,
} from '@vantoro/core'
import type { DocNode, Props } from '@vantoro/core'
import { groupedOutput, pluginIdOf, samePoint, sameValue, textProp } from '../../context/index.ts'
import { docKeys, isMaxClass, liveGrooveIdsReady, orderKeyFor } from '../../live/index.ts'
import type { LiveNode } from '../../live/index.ts'
import { fileToShare } from '../../storage/index.ts'
import type { Judge } from '../judging/judge.ts'
import type { ParamLists } from '../judging/param-lists.ts'
import type { BatchFacts, Report } from '../judging/report.ts'
import { baseValue, showsSessionName } from '../judging/rules.ts'
import type { Trackers } from '../judging/rules.ts'
import type { CaptureScope } from '../scope.ts'
import type { Shares } from '../sharing/shares.ts'
import type { Creates } from './creates.ts'

const HANDS_PREFIX = '_hands.'

export interface NodeEditsDeps extends Trackers {
  judge: Pick<Judge, 'judge'>
  params: Pick<ParamLists, 'paramsGrown' | 'paramsStayHere'>
  shares: Pick<Shares, 'chainsReported' | 'deviceReported'>
  creates: Pick<Creates, 'lackedInstruments' | 'makeWay'>
}

export class NodeEdits {
  private readonly scope: CaptureScope
  private readonly deps: NodeEditsDeps

  constructor(scope: CaptureScope, deps: NodeEditsDeps) {
    this.scope = scope
    this.deps = deps
  }

  share(node: DocNode, live: LiveNode, up: LiveNode, facts: BatchFacts): void {
    const { scope, deps } = this
    const movedInMaking = scope.ctx.changedInMaking.get(live.id)?.has('parent')
    if (facts.moved || movedInMaking) this.shareMove(node, live)
    if ('_automated' in up.props) scope.giveBack(node.id)
    // No command takes a sample out of the others' devices.
    if (up.props._path === null && isFileRef(node.props.file)) scope.giveBack(node.id)

    deps.person.noteTouched(node.id, docKeys(scope.ctx.ids, live, handsKeys(up)))
    const isDevice = node.type === 'device'
    const props = isDevice ? deps.shares.chainsReported(live, up.props, facts.before) : up.props
    const unlisted: string[] = []
    const values = scope.docProps({ ...up, props }, unlisted)
    scope.placeInSession(node, values, scope.placeBefore(live, facts.before))
    const report = this.report(node, live, up, facts, values)
    const grown = node.type === 'device' ? this.noteLayout(report, unlisted) : undefined
    const { change, mineFirst, inside } = deps.judge.judge(report, values)
    if (!facts.inBuild) this.holdDerivedName(node, live, change)
    // An envelope moves along with its clip's warp markers.
    const edited = node.type === 'envelope' ? node.parent! : node.id
    deps.person.noteEdits(edited, Object.keys(change))
    if (Object.keys(mineFirst).length > 0) scope.ctx.firstReadMine(node.id, mineFirst)

    this.completeGroove(node, values, change)
    this.shareBaseValues(node, up, change)
    this.shareOwnOperations(node, change)
    this.completeName(node, live, change)
    this.completeLoop(node, live, change)
    completeOutput(node, live, change)
    const making = deps.echoes.madeNotChanged(report, change, grown)
    this.completeOverrides(node, live, change, making)
    // The document takes the value of a new knob only after the list that has it.
    const shared = { ...grown, ...change }
    if (Object.keys(shared).length > 0) {
      const op = { op: 'set', id: node.id, props: shared } as const
      scope.ctx.submit(op, 'edit', unlessEmpty(making), false, unlessEmpty(inside))
    }

    if (node.type === 'device') this.noteKnobs(node.id, live, change)
    const path = fileToShare(live, up.props)
    if (path && this.isNoChoice(node, path, facts)) scope.giveBack(node.id)
    else if (path) scope.managers.samples.share(node.id, path)
    if (node.type === 'device') deps.shares.deviceReported(live, up.props)
    deps.person.noteTouched(node.id, new Set())
  }

  /**
   * Live repeats the sample of an object that it has just made, or an offline one is back as a file of the
   * session's. The session may name another by now.
   */
  private isNoChoice({ props }: DocNode, path: string, { before }: BatchFacts): boolean {
    if (!before || !isFileRef(props.file)) return false
    const isBack = before._path === '' && this.scope.managers.samples.copyOf(path) !== null
    return isBack || before._path === path
  }

  private shareMove({ id, type, parent: was }: DocNode, live: LiveNode): void {
    const { ids, shadow, pauseWaits, submit } = this.scope.ctx
    const parent = ids.toDoc(live.parent)
    if (parent === null || parent === was || pauseWaits.has(id)) return
    if (type === 'clip') submit({ op: 'move', id, parent })
    else if (type === 'device') {
      const { creates } = this.deps
      const replaced = creates.lackedInstruments(live)
      const order = replaced[0]?.order ?? orderKeyFor(ids, shadow, this.scope.doc, live)
      submit({ op: 'move', id, parent, order })
      creates.makeWay(replaced, id)
    }
  }

  private report(
    node: DocNode,
    live: LiveNode,
    up: LiveNode,
    facts: BatchFacts,
    values: Props,
  ): Report {
    const { scope, deps } = this
    const { ctx } = scope
    const { ids } = ctx
    const fromSession = scope.fromSession(node.id)
    const newKeys = docKeys(ids, live, facts.first.keys)
    deps.reads.noteFirstRead(node, up, newKeys)
    let previewed: boolean | undefined
    return {
      ...facts,
      node,
      live,
      up,
      newKeys,
      notTaken: docKeys(ids, live, up.props._took),
      repeated: docKeys(ids, live, repeatedKeys(up, facts.before)),
      changedInMaking: docKeys(ids, live, [...(ctx.changedInMaking.get(live.id)?.keys() ?? [])]),
      fromSession,
      isPlugin: pluginIdOf(live) !== '',
      waitsForWarps: node.type === 'clip' && deps.warps.waits(node, values.warps),
      previewed: () => (previewed ??= ctx.contentsPreviewed(node.id)),
    }
  }

  /** Takes in a device's parameter list and inner layout. Gives what the session's list grows by. */
  private noteLayout({ node, live, up }: Report, unlisted: string[]): Props | undefined {
    const { params, patches, reads } = this.deps
    const { params: list, _nsig: signature, _nlist: layoutReads } = up.props
    const grown = params.paramsGrown(node, live)
    if (unlisted.length > 0 && !grown && !list) params.paramsStayHere(node, live, unlisted)
    if (list && isMaxClass(node.props.className) && reads.madeByBuild(node.id)) {
      patches.noteListed(node.id)
    }
    if (typeof signature === 'string' || typeof layoutReads === 'number')
      this.scope.giveBack(node.id)
    return grown
  }

  /** A groove's name travels with its id: alone, it would clear the id in the document. */
  private completeGroove({ type }: DocNode, values: Props, change: Props): void {
    const keys = GROOVE_REFS[type]
    if (!keys || !(keys.name in change) || keys.id in change) return
    const reported = values[keys.id]
    if (reported !== undefined) change[keys.id] = reported
    else if (!liveGrooveIdsReady(this.scope.ctx.bridge.welcome)) {
      const [only, another] = this.scope.doc
        .children(SONG_ID, 'groove')
        .filter(({ props }) => props.name === change[keys.name])
      change[keys.id] = only && !another ? only.id : null
    }
  }

  /** The first edit of a key inside a rack follows the value it had, so that it can be undone. */
  private shareBaseValues({ id, props }: DocNode, up: LiveNode, change: Props): void {
    if (up.props._nbase === undefined) return
    const bases: Props = {}
    for (const key of Object.keys(change)) {
      if (props[key] !== undefined || !(key.startsWith('n:') || isNestedChainKey(key))) continue
      const base = baseValue(up, key)
      if (base !== undefined && typeof base !== 'object') bases[key] = base
    }
    this.scope.set(id, bases, 'sync')
  }

  /** Takes out of the change what travels as an operation of its own. */
  private shareOwnOperations(node: DocNode, change: Props): void {
    const { id, type } = node
    // The document may refuse a kind, and would refuse all that came with it.
    if (type === 'track' && change.kind !== undefined) {
      this.scope.set(id, { kind: change.kind })
      delete change.kind
    }
    if (type === 'envelope' && change.points !== undefined) {
      const splice = diffPoints(pointsOf(node), pointsOf({ ...node, props: change }), samePoint)
      if (splice) this.scope.ctx.submit({ op: 'splice', id, ...splice })
      delete change.points
    }
  }

  /** A typed name takes the shown name along. */
  private completeName(node: DocNode, live: LiveNode, change: Props): void {
    if (typeof change.nameOwn !== 'string') return
    this.deps.holds.cancelName(node.id)
    const name = textProp(live, 'name')
    if (name !== undefined && !showsSessionName(node, live)) change.name ??= name
  }

  /** A loop is one thing: beside the other end that the session has by now, this one may lie on the wrong side. */
  private completeLoop({ type }: DocNode, live: LiveNode, change: Props): void {
    if (type !== 'clip' || !LOOP_ENDS.some((end) => end in change)) return
    const values = this.scope.docProps(live)
    for (const end of LOOP_ENDS) if (values[end] !== undefined) change[end] = values[end]
  }

  /**
   * A collaborator's value isn't written into Live where a lane moves the control. If the person now
   * overrides the lane with the value that this Live still has, Live reports the override alone.
   */
  private completeOverrides(
    { props }: DocNode,
    live: LiveNode,
    change: Props,
    making: readonly string[],
  ): void {
    const flags = Object.keys(change).filter(
      (key) => isOverrideKey(key) && change[key] === true && !making.includes(key),
    )
    if (flags.length === 0) return
    const values = this.scope.docProps(live)
    for (const flag of flags) {
      const key = flag.slice(OVERRIDE_PREFIX.length)
      const value = values[key]
      if (key in change || value === undefined || sameValue(value, props[key], key)) continue
      change[key] = value
    }
  }

  /** A shown name that changed without the typed one is Live's numbering. */
  private holdDerivedName(node: DocNode, live: LiveNode, change: Props): void {
    const [name, own] = [textProp({ props: change }, 'name'), textProp(live, 'nameOwn')]
    if (name === undefined || own === undefined || 'nameOwn' in change) return
    this.deps.holds.holdName(node.id, live.id, name, own)
    delete change.name
  }

  private noteKnobs(docId: string, live: LiveNode, change: Props): void {
    const { plugins } = this.scope.managers
    const keys = Object.keys(change)
    const listed = keys.filter((key) => key.startsWith('p:')).length
    // A preset from Live's browser gives the plug-in its name.
    const own = keys.some(isPluginKnobKey) || ('name' in change && '_pstate' in live.props)
    if (listed > 0 || own) {
      plugins.knobs.noteKnobEdit(docId, { listed, own })
      plugins.knobs.noteKnobsHeld(docId, change)
    }
    if (live.props._pedit === true) plugins.knobs.noteWindow(docId)
  }
}

function completeOutput(node: DocNode, live: LiveNode, change: Props): void {
  if (change.group === undefined || 'outType' in change) return
  const outType = groupedOutput(node, live, change.group)
  if (outType) change.outType = outType
}

/** The keys that the person changed while Live first read the device. */
const handsKeys = ({ props }: LiveNode): unknown[] =>
  Object.entries(props).flatMap(([key, keys]) => (key.startsWith(HANDS_PREFIX) ? listOf(keys) : []))

const repeatedKeys = ({ props }: LiveNode, before: Props = {}): string[] =>
  Object.keys(props).filter((key) => key in before && valuesEqual(props[key], before[key]))

const unlessEmpty = (keys: string[]): string[] | undefined => (keys.length > 0 ? keys : undefined)
