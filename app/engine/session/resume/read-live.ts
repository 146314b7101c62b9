// What a return reads from Live for its merge: the automation and the files, which the mirror doesn't hold.
import { SONG_ID, messageOf } from '@vantoro/core'
import type { Doc, Json, Logger } from '@vantoro/core'
import type { SyncContext } from '../../context/index.ts'
import { sameStamp } from '../../live/index.ts'
import type { LaneRecord } from '../../reconcile/index.ts'
import { RETURN_GIVEN_UP, RETURN_STALLED_MS, agreedOf, checkWanted } from '../../return/index.ts'
import type { Abort, LiveSince, ReturnRead, WaitHandle } from '../../return/index.ts'
import { setFileOf } from '../pairing/index.ts'
import type { ResumePlan } from '../pairing/index.ts'
import { pointAgreesNothing } from '../store/index.ts'
import type { ResumePoint } from '../store/index.ts'
import type { ResumerOptions } from './resumer.ts'
import { takesAcrossTime } from './takes-across-time.ts'

export interface LanesWait {
  /** Live is exactly the Set's file. */
  fileIsLive: boolean
  waiting(): void
  /** Tells the person, once Live has been silent for `stalledMs`. */
  stalled(): WaitHandle
  stalledMs: number
}

/** Live's arrangement automation, which the mirror doesn't hold. */
export interface ReturnLanes {
  /** "save": they can be read only from a newly saved Set. */
  read(point: ResumePoint, abort: Abort, how: LanesWait): Promise<boolean | 'save'>
  readSaved(abort: Abort): Promise<boolean>
  /** Gives the number of lanes that moved since the last read. */
  again(): Promise<number>
  put(base: Doc, mine: Doc, point: Doc): boolean
  asRead(): LaneRecord[] | null
  /** The return is over: merged with the lanes, or without them. */
  ended(merged: boolean): void
}

export interface LiveReads {
  read: ReturnRead
  lanes: ReturnLanes | undefined
  /** Of grooves and clips that were made while away. */
  files: Map<string, Json>
  takes: [docId: string, path: string][]
}

interface Reading extends Pick<
  ResumerOptions,
  'leavesAlone' | 'questions' | 'stalledMs' | 'waiting' | 'workers'
> {
  lanes: ReturnLanes | undefined
}

/** The Set's file is as it was at the point. */
const isFileOfPoint = ({ point, look }: ResumePlan): boolean =>
  !!look?.file &&
  (point.file ? sameStamp(look.file, point.file) : !point.consumed && look.file.mtimeMs <= point.at)

/** Live is that file: nobody has worked in the Set since. */
export const isUntouched = (plan: ResumePlan): boolean =>
  plan.look?.same === true && isFileOfPoint(plan)

function liveSince(plan: ResumePlan): LiveSince {
  if (isUntouched(plan)) return plan.sameLive ? 'idle' : 'untouched'
  if (plan.sameLive) return 'running'
  return plan.look?.sameSounds && isFileOfPoint(plan) ? 'same-sounds' : 'restarted'
}

/** `doc`: the session at the point; `former`: what Live had before the file was saved, if the point is of a later moment. */
export async function readLive(
  ctx: SyncContext,
  reading: Reading,
  plan: ResumePlan,
  docs: { doc: Doc; former: Doc | undefined },
  abort: Abort,
): Promise<LiveReads> {
  const { shadow, ids } = ctx
  const { lanes, workers } = reading
  const { returning, capture, samples } = workers
  const { point } = plan
  const skip = reading.leavesAlone?.() ?? (() => false)
  if (lanes) await readLanes(ctx, lanes, reading, plan, abort)
  checkWanted(abort)
  returning.reset(agreedOf(pointAgreesNothing(point) ? undefined : point.agreed))
  const read = await returning.read({ ...point, ...docs }, abort, skip, liveSince(plan))
  const files = new Map<string, Json>()
  for (const { id } of shadow.children(SONG_ID, 'groove')) {
    const file = docs.doc.has(ids.toDoc(id)) ? null : await capture.grooveFileOf(id, abort)
    if (file) files.set(ids.toDoc(id), file)
  }
  const takes = takesAcrossTime(ctx, docs.doc)
  for (const [id, path] of takes) {
    checkWanted(abort)
    const file = await samples.nameOf(path)
    if (file) files.set(id, file)
  }
  checkWanted(abort)
  return { read, lanes, files, takes }
}

/** A failure ends the return: after a merge without them, Live's lanes would give way to the session's. */
async function readLanes(
  ctx: SyncContext,
  lanes: ReturnLanes,
  reading: Reading,
  { point, look }: ResumePlan,
  abort: Abort,
): Promise<void> {
  const { questions, stalledMs = RETURN_STALLED_MS } = reading
  const how: LanesWait = {
    fileIsLive: look?.same === true,
    waiting: () => reading.waiting(),
    stalled: () => questions.waitTold({ why: 'helper' }),
    stalledMs,
  }
  const outcome = await lanes.read(point, abort, how)
  if (outcome === 'save') await noteSave(ctx, look, () => questions.lanesFromSave(lanes))
  else if (!outcome) throw new Error(RETURN_GIVEN_UP)
}

/**
 * The file that is saved meanwhile has all that is about to be merged. Opened again, it must not bring that a second time.
 * As soon as anything changes in Live, the two differ.
 */
async function noteSave(
  { shadow, bridge, clock }: SyncContext,
  look: ResumePlan['look'],
  save: () => Promise<unknown>,
): Promise<void> {
  let changedAt = -Infinity
  const stopListening = shadow.beforeChange(() => (changedAt = clock.now()))
  const file = await save()
    .then(() => setFileOf(bridge.welcome))
    .finally(stopListening)
  if (!look || !file || file.mtimeMs <= changedAt) return
  const before = { ...look }
  Object.assign(look, { file, same: true })
  const stopWaiting = shadow.beforeChange(() => {
    Object.assign(look, before)
    stopWaiting()
  })
}

/** The files come last: a lane that moves later is still found by the automation's next cycle. */
export async function readAgain(
  { read, lanes }: LiveReads,
  abort: Abort,
  log: Logger,
): Promise<void> {
  const moved = await lanes?.again().catch((error: unknown) => {
    log.warn("return: Live's lanes couldn't be read again: the first read stands", {
      error: messageOf(error),
    })
  })
  if (moved) log.info('return: lanes read again just before the merge', { count: moved })
  const count = await read.again(abort)
  if (count > 0) log.info('return: files read again just before the merge', { count })
}
