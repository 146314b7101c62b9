// A return is merged: what the merge didn't take of the person's versions is kept, and the workers hear what was done
// without them.
import { valuesEqual } from '@vantoro/core'
import type { DocNode } from '@vantoro/core'
import type { SyncContext } from '../../context/index.ts'
import { UNSEEN, isUnseen } from '../../watchdog/index.ts'
import type { ResumePlan } from '../pairing/index.ts'
import { watchOf } from '../store/index.ts'
import type { WatchBaseline } from '../store/index.ts'
import type { MergeDocs } from './corrections.ts'
import type { MergeSources } from './prepare-merge.ts'
import { isUntouched } from './read-live.ts'
import type { LiveReads } from './read-live.ts'
import type { ResumerOptions } from './resumer.ts'
import { keepUnplaced } from './unplaced.ts'
import { keepFormer } from './unsaved-work.ts'

export interface MergedReturn {
  plan: ResumePlan
  docs: MergeDocs
  sources: Pick<MergeSources, 'last' | 'point' | 'previews'>
  reads: Pick<LiveReads, 'files' | 'takes'>
  /** The records whose previews the person edited over. */
  edited: readonly string[]
  /** What the person made while away. */
  made: readonly DocNode[]
  /** What the merge took out of their version, as others had cut or covered it. */
  cutAway: ReadonlySet<string>
}

type Options = Pick<ResumerOptions, 'returned' | 'workers'>

export function afterMerge(ctx: SyncContext, options: Options, merged: MergedReturn): void {
  const { docs, sources, reads, made, cutAway } = merged
  const { capture, samples, reconciler } = options.workers
  keepVersions(ctx, options, merged)
  keepUnplaced(ctx, docs, cutAway)
  const madeOf = (isOne: (node: DocNode) => boolean): string[] =>
    made.filter(isOne).map(({ id }) => id)
  // Any other is shared after the pairing, as it has no file in the session.
  for (const [id, path] of reads.takes) if (reads.files.has(id)) samples.share(id, path)
  capture.shareGroovesMade(madeOf(({ type, props }) => type === 'groove' && !props.file))
  const isLacked = ({ id, type }: DocNode): boolean =>
    type === 'device' && !docs.mine.has(id) && !docs.base.has(id)
  const lacked = docs.point.all().filter(isLacked)
  capture.noteMadeAway({
    made: new Set(madeOf(() => true)),
    lacked: new Set(lacked.map(({ id }) => id)),
  })
  const baselines = baselinesOf(ctx, merged)
  const { nodes } = sources.point.doc
  const mayBeEdited = ({ id }: DocNode): boolean => baselines.has(id) || !isUntouched(merged.plan)
  options.returned?.({
    objects: nodes.filter(mayBeEdited).map(({ id }) => id),
    baselines,
    at: sources.point.at,
    made: madeOf(({ type }) => type === 'device' || type === 'clip'),
  })
  reconciler.markAll()
  reconciler.noteReturn()
  sources.last.tellLostEdits(reconciler)
}

function keepVersions(
  ctx: SyncContext,
  { workers: { conflicts } }: Options,
  { plan, sources, edited }: MergedReturn,
): void {
  // A record that this merge has opened anew holds the edited version, which is still to be decided.
  const reopened = new Set(
    ctx.client
      .unconfirmedEdits()
      .map((op) => op.op === 'set' && op.props.status === 'open' && op.id),
  )
  for (const id of edited) if (!reopened.has(id)) conflicts.keptByEdit(id)
  const former = [...sources.previews].filter(([id]) => reopened.has(id))
  if (!plan.sameLive) keepFormer(ctx, conflicts, sources.point, former)
}

/** What the watchdog goes by to find what the person changed in an object and no key carries. */
function baselinesOf(
  { client }: SyncContext,
  { plan, docs, sources: { point } }: MergedReturn,
): Map<string, WatchBaseline> {
  const { base, mine, session } = docs
  const baselines = watchOf(point)
  // As the session began, the watchdog was yet to look at anything: what others have changed since is theirs.
  if (plan.via === 'saved' && !point.watch)
    for (const { id, props } of point.doc.nodes)
      if (!valuesEqual(props, session.get(id)?.props)) baselines.set(id, UNSEEN)
  // Whoever has edited an object may also have changed in it what only the watchdog sees.
  for (const { id } of client.unconfirmedEdits())
    for (const one of [id, (mine.get(id) ?? base.get(id))?.parent ?? id])
      if (isUnseen(baselines.get(one))) baselines.delete(one)
  return baselines
}
