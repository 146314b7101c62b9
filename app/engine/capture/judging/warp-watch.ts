// Distinguishes the person's warp markers from those that Live sets while it analyses the file of a
// clip that it made from the session. While Live's analysis file may still appear, the markers are held
// back.
import { isFileRef } from '@vantoro/core'
import type { DocNode, DocOp, Json } from '@vantoro/core'
import { KeyedTimers, sameValue, textProp } from '../../context/index.ts'
import type { LiveNode } from '../../live/index.ts'
import type { CaptureScope } from '../scope.ts'
import { NOT_ANALYSED, analysedAt, writesAnalysisFiles } from './analysis-files.ts'
import type { FirstReads } from './first-reads.ts'
import { TIMED_KEYS } from './key-families.ts'
import type { PersonActivity } from './person-activity.ts'

/** For so long after its making, a clip that nobody works on may still be auto-warped. */
const AUTO_WARP_MS = 180_000
/** Past this age a warp change is Live's own only during the build. */
const AUTO_WARP_QUIET_MS = 1_800_000
const ANALYSED_JUST_MS = 6000
/** Live's markers come with the file: what a hand on the clip does after either is the person's. */
const ANALYSED_NOW_MS = 250
/** A file's date may lie this far ahead of our clock. */
const ANALYSED_AHEAD_MS = 2000
/** An older analysis file is no first analysis. */
const ANALYSED_FIRST_MS = 120_000
/** How long a first analysis, once seen, keeps counting. */
const ANALYSED_BURST_MS = 3000
const ANALYSIS_COMING_MS = 3000
/** For so long after the making, a missing analysis file may still come. */
const ANALYSIS_LATE_MS = 600_000

export const isWarpKey = (key: string): boolean => key === 'warps' || TIMED_KEYS.has(key)
/** Envelopes move along with their clip's markers. */
const followsWarps = (key: string): boolean => isWarpKey(key) || key === 'points'

export class WarpWatch {
  private readonly scope: CaptureScope
  private readonly person: PersonActivity
  private readonly reads: FirstReads
  private readonly holds: KeyedTimers
  /**
   * By clip: the keys that Live has told of since it is held, with what the session had then. In others it may be yet to
   * follow the session, and what a collaborator has changed since is the later edit.
   */
  private readonly told = new Map<string, ReadonlyMap<string, Json | undefined>>()
  private readonly ownWarps = new Map<string, Json>()
  private readonly ownCameAt = new Map<string, number>()
  private readonly firstAnalysisSeen = new Map<string, number>()

  constructor(scope: CaptureScope, person: PersonActivity, reads: FirstReads) {
    this.scope = scope
    this.person = person
    this.reads = reads
    this.holds = new KeyedTimers(scope.ctx.clock)
    scope.holdsBack(() => this.holds.keys().flatMap((docId) => this.editOf(docId)))
  }

  liveAnalysing(docId: string): boolean {
    if (!this.scope.fromSession(docId)) return false
    if (this.reads.madeByBuild(docId) && !this.person.holds(docId, followsWarps)) return true
    if (this.analysedJustNow(docId)) return true
    const age = this.reads.madeAgo(docId)
    const isLeftAlone = this.person.nobodyAtWork() && !this.person.workedMeanwhile()
    if (age <= AUTO_WARP_MS && isLeftAlone) return true
    return age <= AUTO_WARP_QUIET_MS && this.person.isAway()
  }

  liveWarped(clip: DocNode): boolean {
    return clip.props.warps !== undefined && this.liveAnalysing(clip.id)
  }

  /** Whether the clip's markers in Live are Live's own. */
  liveWarpedClip(clipId: string | null): boolean {
    const clip = clipId === null ? undefined : this.scope.doc.get(clipId)
    return clip?.type === 'clip' && (this.ownWarpsStill(clip.id) || this.liveWarped(clip))
  }

  /** Whether the clip's loop, markers and length follow warp markers of Live's own. */
  liveTimed(clip: DocNode, { props: { warps } }: LiveNode): boolean {
    return (
      warps !== undefined &&
      !sameValue(warps, clip.props.warps, 'warps') &&
      this.liveWarpedClip(clip.id)
    )
  }

  /** Whether the verdict on the clip's markers has to wait for Live's analysis file. */
  waits(clip: DocNode, reported: Json | undefined): boolean {
    if (this.holds.has(clip.id)) return true
    if (reported === undefined || sameValue(reported, clip.props.warps, 'warps')) return false
    return !this.liveWarped(clip) && this.analysisComing(clip)
  }

  noteOwn(docId: string, warps: Json): void {
    this.ownWarps.set(docId, warps)
    this.ownCameAt.set(docId, this.scope.now())
  }

  holdWarps(docId: string, { id: liveId, props }: LiveNode): void {
    const before = this.holds.has(docId) ? this.told.get(docId) : undefined
    const session = this.scope.doc.get(docId)?.props
    const now = Object.keys(props).map((key) => [key, session?.[key]] as const)
    this.told.set(docId, new Map([...(before ?? []), ...now]))
    // Live's own would have come with the file, and may still replace these.
    if (this.person.holds(docId, followsWarps)) {
      this.person.noteEdits(docId, ['warps'])
      this.holds.cancel(docId)
      this.shareEdit(docId, true)
    } else if (!this.holds.has(docId)) {
      this.holds.set(docId, ANALYSIS_COMING_MS, () => this.decide(docId, liveId))
    }
  }

  forget(docId: string): void {
    for (const known of [this.told, this.ownWarps, this.ownCameAt, this.firstAnalysisSeen])
      known.delete(docId)
  }

  stop(): void {
    this.holds.clear()
  }

  private decide(docId: string, liveId: string): void {
    const { scope } = this
    const live = scope.ctx.shadow.get(liveId)
    const warps = live?.props.warps
    if (live?.type !== 'clip' || !scope.doc.has(docId) || !scope.mayShare) return
    if (this.analysedMeanwhile(docId)) {
      if (warps !== undefined) this.noteOwn(docId, warps)
      return scope.giveBack(docId)
    }
    this.shareEdit(docId, false)
  }

  private shareEdit(docId: string, byHand: boolean): void {
    for (const op of this.editOf(docId)) this.scope.ctx.submit(op, 'edit', undefined, byHand)
  }

  /** What the clip's warping in Live has beyond the session's. */
  private editOf(docId: string): DocOp[] {
    const { scope } = this
    const [live, clip, told] = [scope.liveOf(docId), scope.doc.get(docId), this.told.get(docId)]
    if (!live || !clip || !told) return []
    const isOwn = (key: string): boolean =>
      isWarpKey(key) && told.has(key) && sameValue(told.get(key), clip.props[key], key)
    const changed = Object.entries(scope.docProps(live)).filter(
      ([key, value]) => isOwn(key) && !sameValue(value, clip.props[key], key),
    )
    return changed.length > 0 ? [{ op: 'set', id: docId, props: Object.fromEntries(changed) }] : []
  }

  /** The analysis came during the hold, or is still to come in a folder where Live writes them. */
  private analysedMeanwhile(docId: string): boolean {
    const paths = this.samplePaths(docId)
    const at = analysedAt(paths)
    if (typeof at === 'number') {
      const age = this.scope.since(this.scope.fromWallTime(at))
      return age <= ANALYSIS_COMING_MS + ANALYSED_JUST_MS
    }
    const mayCome = at === NOT_ANALYSED && this.reads.madeAgo(docId) <= ANALYSIS_LATE_MS
    return mayCome && writesAnalysisFiles(paths)
  }

  private analysisComing({ id, props }: DocNode): boolean {
    if (this.reads.madeAgo(id) > AUTO_WARP_QUIET_MS || props.warps === undefined) return false
    return analysedAt(this.samplePaths(id)) === NOT_ANALYSED
  }

  private analysedJustNow(docId: string): boolean {
    const madeAgo = this.reads.madeAgo(docId)
    if (madeAgo > AUTO_WARP_QUIET_MS) return false
    const at = analysedAt(this.samplePaths(docId))
    if (typeof at !== 'number') return false
    const age = this.scope.since(this.scope.fromWallTime(at))
    if (age < -ANALYSED_AHEAD_MS) return false
    const hasCome = this.scope.since(this.ownCameAt.get(docId)) <= age && !this.ownWarpsStill(docId)
    if ((age > ANALYSED_NOW_MS || hasCome) && this.person.holds(docId, followsWarps)) return false
    const isJustNow = age <= ANALYSED_JUST_MS
    if (!isJustNow && (age >= madeAgo || age > ANALYSED_FIRST_MS)) return false
    if (!this.firstAnalysisSeen.has(docId)) this.firstAnalysisSeen.set(docId, this.scope.now())
    return isJustNow || this.scope.since(this.firstAnalysisSeen.get(docId)) <= ANALYSED_BURST_MS
  }

  private ownWarpsStill(docId: string): boolean {
    const own = this.ownWarps.get(docId)
    if (own === undefined) return false
    if (sameValue(own, this.scope.liveOf(docId)?.props.warps, 'warps')) return true
    this.ownWarps.delete(docId)
    return false
  }

  /** Where the clip's sample lies, or may lie while Live hasn't said. */
  private samplePaths(docId: string): string[] {
    const { ctx, doc, managers } = this.scope
    const reported = textProp(this.scope.liveOf(docId), '_path')
    if (reported) return [reported]
    const file = doc.get(docId)?.props.file
    const copies = isFileRef(file)
      ? [managers.samples.localPath(file), managers.samples.cachedPath(file)]
      : []
    return [...new Set([ctx.clipPaths.get(docId), ...copies].flatMap((path) => path || []))]
  }
}
