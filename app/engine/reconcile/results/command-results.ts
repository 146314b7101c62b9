// Live's result for each command of a batch goes through two tables of rules. The first rule that applies
// decides, and the log names it for every command that Live didn't carry out.
import { textProp } from '../../context/index.ts'
import type { SyncContext } from '../../context/index.ts'
import type { CommandKind, LiveNode } from '../../live/index.ts'
import type { DirtySet, Work } from '../dirty-set.ts'
import type { DocChanges } from '../doc-changes.ts'
import { isStructural, liveOf } from '../lookups.ts'
import type { Answer } from '../run/answer-reading.ts'
import { targetOf } from '../run/batches.ts'
import type { InFlight } from '../run/batches.ts'
import type { MissingPlugins } from '../waits/missing-plugins.ts'
import type { PauseWaits } from '../waits/pause-waits.ts'
import type { Retries } from '../waits/retries.ts'
import type { WaitingSets } from '../waits/waiting-sets.ts'
import type { ContentResults } from './content-results.ts'
import { holdFolderProblems } from './folder-hold.ts'
import { isOf } from './outcome.ts'
import type { Outcome, OutcomeOf } from './outcome.ts'
import type { PluginSounds } from './plugin-sounds.ts'
import type { Refusals } from './refusals.ts'
import type { Successes } from './successes.ts'

type Context = Pick<
  SyncContext,
  'client' | 'shadow' | 'ids' | 'unpaired' | 'failed' | 'folder' | 'problem' | 'log' | 'capture'
>

interface Parts {
  dirty: DirtySet
  inFlight: InFlight
  waiting: WaitingSets
  pause: PauseWaits
  retries: Retries
  missingPlugins: MissingPlugins
  sounds: PluginSounds
  contents: ContentResults
  refusals: Refusals
  successes: Successes
  changes: Pick<DocChanges, 'forgetDelete' | 'reviewDeletes' | 'wakeDisplacedLocators'>
}

type Handler<Of extends Outcome = Outcome> = (outcome: Of, parts: Parts, ctx: Context) => void

interface Rule {
  name: string
  /** False passes the outcome on to the next rule. */
  decide(outcome: Outcome, parts: Parts, ctx: Context): boolean
  /** A result that isn't ok doesn't count as a failure. */
  harmless?: true
}

const when = (
  name: string,
  applies: (outcome: Outcome, ctx: Context) => boolean,
  handle: Handler,
): Rule => ({
  name,
  decide(outcome, parts, ctx) {
    if (!applies(outcome, ctx)) return false
    handle(outcome, parts, ctx)
    return true
  },
})

const ofKind = <Kind extends CommandKind>(kind: Kind, handle: Handler<OutcomeOf<Kind>>): Rule =>
  when(kind, (outcome) => outcome.kind === kind, handle as Handler)

const ofCode = (code: string, handle: Handler): Rule =>
  when(code, ({ result }) => result.code === code, handle)

const harmless = (rule: Rule): Rule => ({ ...rule, harmless: true })

/** Live can't take the command now, whatever files it names. */
const NOT_NOW: readonly Rule[] = [
  ofCode('recording', (outcome, { retries }) => retries.retry('recording', outcome, outcome.work)),
  ofCode('untold', (outcome, { retries }) => retries.retry('untold', outcome, outcome.work)),
  ofCode('busy', (outcome, { retries, contents }, ctx) => {
    if (isOf(outcome, 'blobset')) contents.afterBlob(outcome)
    if (retries.retry('busy', outcome, outcome.work)) return
    const why = outcome.result.error ?? 'it stayed busy'
    const message = `Live couldn't take a change for ten minutes (${why}). Vantoro keeps trying`
    ctx.problem({ nodeId: outcome.docId, code: 'busy', message })
  }),
].map(harmless)

/** Whether Live has yet to get what the command changes or fills, or the scene that it goes to. */
function lacksPlace({ cmd, node }: Outcome, ctx: Context): boolean {
  const isThere = (id: string | null | undefined): boolean =>
    !id || (liveOf(ctx, id) !== undefined && isThere(ctx.client.doc.get(id)?.parent))
  const makes = cmd.c === 'create' || cmd.c === 'envelope'
  const scene = node?.type === 'clip' ? textProp(node, 'scene') : undefined
  return !isThere(makes ? node?.parent : node?.id) || !isThere(scene)
}

const RULES: readonly Rule[] = [
  harmless({
    name: 'stale drag',
    decide: (outcome, { retries }) =>
      outcome.kind === 'reorder' &&
      outcome.result.code === 'stale' &&
      retries.retry('stale', outcome, outcome.work),
  }),
  harmless({
    name: 'frozen meanwhile',
    decide: (outcome, { retries }) =>
      outcome.kind !== 'retype' &&
      outcome.result.code === 'frozen' &&
      retries.retry('frozen', outcome, outcome.work),
  }),
  harmless({
    name: 'slot filled meanwhile',
    decide: (outcome, { retries }) =>
      outcome.result.code === 'slot_occupied' && retries.retry('slot', outcome, outcome.work),
  }),
  harmless(
    ofKind('hold', ({ cmd, docId, result }, { pause }, { log }) => {
      pause.noteSilenced(cmd.id, cmd.on)
      if (result.ok) return
      const fields = { node: docId, error: result.error }
      log.info("a device the session deleted isn't switched off here until the delete", fields)
    }),
  ),
  ofKind('link', (outcome, { refusals }) => {
    if (!outcome.result.ok) refusals.link(outcome)
  }),
  ofKind('retype', (outcome, { successes, refusals, retries, dirty }) => {
    if (outcome.result.ok) return successes.afterRetype(outcome)
    const { work, result, docId } = outcome
    if (result.code === 'unavailable') {
      refusals.remake(docId)
      return dirty.mark(docId)
    }
    refusals.retype(outcome, result.code === 'frozen' && retries.retry('frozen', outcome, work))
  }),
  ofKind('pstate', (outcome, { sounds }) => sounds.afterSound(outcome)),
  ofKind('clipcopy', (outcome, { contents }) => contents.afterClipCopy(outcome)),
  ofKind('loopset', (outcome, { contents }) => contents.afterLoop(outcome)),
  ofKind('blobset', (outcome, { contents }) => contents.afterBlob(outcome)),
  when(
    'carried out',
    ({ result }) => result.ok,
    (outcome, { sounds, refusals, successes, changes, dirty }) => {
      if (isOf(outcome, 'set')) sounds.afterKnobs(outcome)
      // It may have taken another one's place while its create was on the way.
      const isLocator = isOf(outcome, 'delete') && outcome.before?.type === 'locator'
      if (isLocator && changes.wakeDisplacedLocators()) dirty.soon()
      refusals.forget(outcome.docId)
      successes.handle(outcome)
    },
  ),
  harmless(
    when(
      'made after all',
      ({ cmd }, { shadow }) => cmd.c === 'create' && shadow.has(cmd.id),
      ({ docId }, { dirty }) => dirty.mark(docId),
    ),
  ),
  harmless(
    when(
      'deleted here meanwhile',
      ({ before, result }, { shadow }) =>
        result.code === 'missing' && before !== undefined && !shadow.has(before.id),
      ({ docId }, { dirty }) => dirty.mark(docId),
    ),
  ),
  harmless(
    when(
      "behind a create that Live didn't carry out",
      (outcome, ctx) => outcome.result.code === 'missing' && lacksPlace(outcome, ctx),
      // It comes along with that.
      () => {},
    ),
  ),
  harmless(
    when(
      "behind a retype that Live didn't carry out",
      ({ cmd, node }, ctx) =>
        cmd.c === 'create' &&
        node?.type === 'clip' &&
        liveOf(ctx, node.parent!)?.props.kind !== node.props.kind,
      () => {},
    ),
  ),
  harmless(
    when(
      'plug-in missing',
      ({ kind, result }) => kind === 'create' && result.code === 'not_installed',
      ({ docId }, { missingPlugins }) => missingPlugins.add(docId),
    ),
  ),
  when(
    'refused',
    () => true,
    (outcome, { refusals, contents, inFlight }, { failed }) => {
      refusals.other(outcome)
      contents.refused(outcome)
      // What failed was planned for the node as it was.
      if (inFlight.isOvertaken(outcome.docId)) failed.delete(outcome.docId)
    },
  ),
]

/** A clip that stepped aside for another may be back in its slot. */
function freesSlot({ cmd, before }: Outcome, { shadow }: Context): boolean {
  if (cmd.c === 'delete' || (cmd.c === 'create' && cmd.type === 'scene')) return true
  if (before?.type !== 'clip' || (cmd.c !== 'move' && cmd.c !== 'set')) return false
  const now = shadow.get(before.id)
  return now?.parent !== before.parent || now.props.scene !== before.props.scene
}

export class CommandResults {
  private readonly ctx: Context
  private readonly parts: Parts

  constructor(ctx: Context, parts: Parts) {
    this.ctx = ctx
    this.parts = parts
  }

  /** After the answer's state was folded into the mirror. Returns how many commands failed. */
  afterApply(
    { batch, results }: Answer,
    targets: ReadonlyMap<string, LiveNode>,
    work: Work,
  ): number {
    const { ctx, parts } = this
    const firstRule = (rules: readonly Rule[], outcome: Outcome): Rule | undefined =>
      rules.find((rule) => rule.decide(outcome, parts, ctx))
    const done: Outcome[] = []
    let failed = 0
    for (const [index, planned] of batch.entries()) {
      const result = results[index]
      if (!result) continue
      const { cmd, docId, kind } = planned
      const node = ctx.client.doc.get(docId)
      const before = targets.get(targetOf(cmd) ?? '')
      const outcome: Outcome = { ...planned, result, node, before, work, forFolder: false }
      const rule =
        firstRule(NOT_NOW, outcome) ??
        holdFolderProblems(ctx, outcome, (held) => {
          this.noteFinal(held)
          return firstRule(RULES, held)!
        })
      if (result.ok) {
        done.push(outcome)
        continue
      }
      if (!rule.harmless) failed++
      const fields = { node: docId, kind, code: result.code, error: result.error, rule: rule.name }
      ctx.log.debug("Live didn't carry out a command", fields)
    }
    // What has left Live by now is the person's when it shows up again: a redrawn envelope has its old id.
    parts.changes.reviewDeletes()
    if (batch.some(({ cmd }) => cmd.c === 'envelope' && cmd.points === null)) {
      for (const liveId of ctx.unpaired) if (!ctx.shadow.has(liveId)) ctx.unpaired.delete(liveId)
    }
    this.wakeAfter(done)
    return failed
  }

  /** What holds for every result that isn't a "not now". */
  private noteFinal({ cmd, docId, result, before }: Outcome): void {
    const { retries, waiting } = this.parts
    if (result.ok) {
      retries.reset(docId, 'recording', 'busy', 'frozen', 'slot')
      if (cmd.c === 'create') retries.reset(docId, 'untold')
      if (cmd.c === 'reorder') retries.reset(docId, 'stale')
    }
    if (cmd.c !== 'delete') return
    this.parts.changes.forgetDelete(docId)
    const couldBeLast = before?.type === 'scene' || before?.type === 'track'
    if (!result.ok && result.code !== 'missing' && couldBeLast) waiting.add('last', docId)
  }

  /** What the batch as a whole has made room for. */
  private wakeAfter(done: readonly Outcome[]): void {
    const { dirty, waiting } = this.parts
    const created = new Set(done.map(({ cmd }) => (cmd.c === 'create' ? cmd.type : undefined)))
    const deleted = new Set(
      done.filter(({ kind }) => kind === 'delete').map(({ before }) => before?.type),
    )
    if ([...created, ...deleted].some(isStructural)) this.ctx.capture.structureApplied()
    if (done.some((outcome) => freesSlot(outcome, this.ctx)) && waiting.wake('slot', 'lane'))
      dirty.soon()
    if ((created.has('scene') || created.has('track')) && waiting.wake('last')) dirty.soon()
    for (const type of deleted) if (isStructural(type)) waiting.wake(`room:${type}`)
  }
}
