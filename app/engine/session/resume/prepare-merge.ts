// Makes the two documents of a return's merge out of Live's mirror at the point and now, so that they
// differ in exactly what the person did.
import { SONG_ID, isFileRef } from '@vantoro/core'
import type { Doc, DocNode, DocOp, DocSnapshot, Props } from '@vantoro/core'
import { copiedFile, copiedSound, groupedOutput } from '../../context/index.ts'
import type { SyncContext } from '../../context/index.ts'
import { liveDevicesReady } from '../../live/index.ts'
import { NOT_KNOWN, presetTogether, setBase, soundTogether } from '../../return/index.ts'
import type { ReturnRead } from '../../return/index.ts'
import type { ResumePoint } from '../store/index.ts'
import {
  baseAsConfirmed,
  clearedKeys,
  deletedAsConfirmed,
  firstReadBase,
  holdsAsAgreed,
  lanesAsSaved,
  movedChainsAsAgreed,
  renameLanesInRacks,
  knobsInSounds,
  newKnobsAsSession,
  nothingAsSession,
  onTheWay,
  otherChainsApart,
  putValue,
  same,
  savedBetween,
  sharedByNobody,
  toldLate,
  toldOnlyNow,
  untoldAsBefore,
} from './corrections.ts'
import type { MergeDocs } from './corrections.ts'
import type { LastMoments } from './last-moments.ts'
import { recordsInto, versionKept } from './point-records.ts'
import type { PointRecord } from './point-records.ts'
import { previewsApart } from './previews-apart.ts'
import type { Preview } from './previews-apart.ts'

export interface MergeSources {
  point: ResumePoint
  last: LastMoments
  records: ReadonlyMap<string, PointRecord>
  /** The records among them whose decision is still to be merged. */
  decided: ReadonlySet<string>
  /** Those of the point's previews whose record the session has, or had. */
  recorded: ReadonlySet<string>
  /** The previews that are held now. */
  previews: ReadonlyMap<string, DocOp[]>
  /** Live was started again, perhaps with a Set from before those previews. */
  restarted: boolean
  /** Live is exactly the file of the save that the point is of. */
  untouched: boolean
  read: Pick<ReturnRead, 'mine' | 'base' | 'racks' | 'plays'>
  /** By Live id. */
  helperFirst: ReadonlyMap<string, Props>
  /** Of grooves and clips that were made while away. */
  files: ReadonlyMap<string, Props[string]>
  keptKeys: [docId: string, keys: string[]][]
  /** The Set's file was saved somewhere between this and the point. */
  former: Doc | undefined
  /** Puts the automation lanes into the documents; false when they take no part. */
  putLanes(base: Doc, mine: Doc, point: Doc): boolean
}

type Context = Pick<SyncContext, 'bridge' | 'client' | 'shadow' | 'ids' | 'log'>

/** Changes `docs.base` and `docs.mine`. `edited`: the records whose previews the person edited over. */
export function prepareMerge(
  ctx: Context,
  docs: MergeDocs,
  sources: MergeSources,
): { edited: string[]; withLanes: boolean } {
  const { client, ids, log } = ctx
  const { base, mine, session } = docs
  const { point, read, last } = sources
  const arrived = last.arrived(docs)
  if (!liveDevicesReady(ctx.bridge.welcome)) untoldAsBefore(docs)
  if (sources.untouched) toldOnlyNow(docs, point.pending)
  for (const [liveId, first] of sources.helperFirst)
    firstReadBase(docs, ids.toDoc(liveId), first, log)
  const held = holdsAsAgreed(docs, point)
  const newKnobs = newKnobsAsSession(docs)
  knobsInSounds(docs)
  putFiles(ctx, docs, sources)
  otherChainsApart(docs)
  movedChainsAsAgreed(docs)
  const known = { get: (id: string) => session.get(id) ?? mine.get(id) }
  for (const live of ctx.shadow.exceptNotes()) {
    const id = ids.toDoc(live.id)
    if (base.has(id) || session.has(id) || !mine.has(id)) continue
    for (const [key, value] of Object.entries(copiedSound(ctx, live, known)))
      putValue(mine, id, key, value)
    const file = copiedFile(ctx, live, mine)
    if (file) putValue(mine, id, 'file', file)
  }
  outputsGrouped(ctx, docs)
  const sent = last.putArrived(docs, arrived)
  const late = onTheWay({ ...docs, point: sent }, point)
  const withLanes = sources.putLanes(base, mine, docs.point)
  renameLanesInRacks(docs, last.shared)
  last.putLanes(docs, arrived)
  if (sources.untouched) lanesAsSaved(docs)
  if (sources.former) savedBetween(docs, sources.former, log)
  deletedAsConfirmed({ ...docs, point: last.shared })
  const previews = allPreviews(sources)
  const edited = previewsApart(docs, previews, read.plays)
  const cleared = clearedKeys(docs)
  toldLate(docs)
  const nothings = nothingAsSession(docs, client.doc)
  sharedByNobody(docs)
  const records = recordsInto(docs, sources.records)
  // Work that couldn't be read is work all the same: its object must not go without a conflict.
  const kept = [...sources.keptKeys, ...unheardTakes(docs, point.last?.doc)].filter(
    ([id]) => !session.has(id),
  )
  for (const [id, keys] of [...kept, ...read.racks.whole]) {
    const sides = [mine.get(id)?.props, session.get(id)?.props]
    const unknown = Object.fromEntries(keys.map((key) => [key, NOT_KNOWN]))
    if (mine.has(id)) setBase(base, id, unknown, sides, log)
  }
  // The person had heard both versions: theirs was decided over what the session had then.
  for (const id of sources.decided) baseAsConfirmed(docs, versionKept(sources.records, id))
  const sounds = soundTogether(base, mine, session, same, log)
  const presets = presetTogether(base, mine, session, same, log)
  if (previews.size > 0) {
    log.info('resume: the previews of open conflicts kept apart from the offline work', {
      kept: previews.size - edited.length,
      edited: edited.length,
    })
  }
  log.info('resume: the merge is prepared', {
    cleared: cleared.length,
    firstCleared: cleared.slice(0, 6),
    objectsOnTheWay: late.ids.length,
    valuesOnTheWay: late.values.length,
    firstOnTheWay: late.values.slice(0, 6),
    held,
    newKnobs,
    nothings,
    records,
    sounds,
    presets,
  })
  return { edited, withLanes }
}

/** What the person has grouped while away, and this Live can't play, plays through the group all the same. */
function outputsGrouped({ shadow, ids }: Context, { base, mine, session }: MergeDocs): void {
  for (const live of shadow.children(SONG_ID, 'track')) {
    const id = ids.toDoc(live.id)
    const [was, now, node] = [base, mine, session].map((doc) => doc.get(id))
    const group = now?.props.group
    if (!was || !node || group === undefined || group === was.props.group) continue
    const outType = groupedOutput(node, live, group)
    if (!outType) continue
    putValue(base, id, 'outType', node.props.outType)
    putValue(mine, id, 'outType', outType)
  }
}

/** Nobody else saw these clips: the session has them, but never had their sound. `last`: the session as the app left it. */
function unheardTakes(
  { base, mine, point }: MergeDocs,
  last: DocSnapshot | undefined,
): [docId: string, keys: string[]][] {
  const isUnheard = ({ type, props }: DocNode): boolean =>
    type === 'clip' && props.kind === 'audio' && !isFileRef(props.file)
  // What was merged from home got its sound only after the point.
  const left = last && new Set(last.nodes.filter(isUnheard).map(({ id }) => id))
  return mine
    .all()
    .filter(({ id }) => base.has(id) && point.has(id) && isUnheard(point.get(id)!))
    .filter(({ id }) => !left || left.has(id))
    .map(({ id }) => [id, ['length']])
}

function putFiles(
  { log }: Context,
  { base, mine, session }: MergeDocs,
  { read, files }: MergeSources,
): void {
  for (const [id, values] of read.mine) {
    for (const [key, value] of Object.entries(values)) putValue(mine, id, key, value)
    const agreed = read.base.get(id) ?? {}
    setBase(base, id, agreed, [values, session.get(id)?.props], log)
    base.unset(
      id,
      Object.keys(values).filter((key) => !(key in agreed)),
    )
  }
  for (const [id, file] of files) if (!base.has(id)) putValue(mine, id, 'file', file)
}

function allPreviews({
  point,
  previews,
  recorded,
  decided,
  restarted,
}: MergeSources): Map<string, Preview> {
  const all = new Map<string, Preview>()
  const add = (id: string, ops: DocOp[], inBase: boolean): void => {
    const current = previews.has(id)
    const atPoint = inBase || restarted
    all.set(id, { ops, inBase, atPoint, current, recorded: current || recorded.has(id) })
  }
  for (const [id, ops] of previews) add(id, ops, false)
  for (const [id, ops] of Object.entries(point.previews ?? {})) {
    if (ops.length > 0 && !decided.has(id)) add(id, ops, true)
  }
  return all
}
