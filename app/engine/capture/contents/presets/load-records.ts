// For each device that travels as a preset: what was loaded into it, what Live is known to hold, and
// what collaborators changed since. With these the workers distinguish Live's loads from the person's
// edits.
import type {
  BatchRecord,
  Clock,
  Doc,
  DocChange,
  DocNode,
  FileRef,
  Json,
  SyncChange,
} from '@vantoro/core'
import {
  AUDIO_TO_RE,
  CONTENTS,
  contentsShapeLoaded,
  fileHash,
  textProp,
} from '../../../context/index.ts'
import type { KnownContents, PresetRecords } from '../../../context/index.ts'
import type { IdMap, LiveNode } from '../../../live/index.ts'

/** For so long a collaborator's preset is expected to be loaded any moment. */
const CROSSING_MS = 120_000
const OLDER_KEPT = 3
const SOMEONE = 'A collaborator'

const isKept = (key: string): boolean =>
  key.startsWith('c:') || key === 'preset' || key === 'presetFiles'

type Setting = Extract<DocChange, { kind: 'set' }>

/** Facts about one run of Live. */
interface InLive {
  loaded?: string | null
  /** `loaded` stands for contents that nobody knows. */
  isAssumed?: boolean
  /** The preset of which Live took only a part. */
  short?: string | undefined
  /** The preset of which Live took nothing: the device holds what it held before. */
  refused?: string
  /** Live holds a change of the person's that a collaborator's contents are about to undo. */
  gaveWay?: boolean
  loadedAt?: number
  known?: KnownContents
  confirmed?: string | undefined
  partial?: { sha: string; left: string[] } | null
  routeEdits?: Set<string>
}

export class LoadRecords implements PresetRecords {
  private readonly clock: Clock
  private readonly doc: () => Doc
  private readonly inLive = new Map<string, InLive>()
  /** What earlier runs of Live held last: the preset, and the contents word that it had there. */
  private readonly before = new Map<string, { sha: string; digest: string }>()
  /** The last contents word of the run of Live before this one, for what had a preset. */
  private readonly lastDigests = new Map<string, string>()
  /** The preset that it held, null for none. */
  private readonly lastPresets = new Map<string, string | null>()
  private readonly settlingUntil = new Map<string, number>()
  private readonly underway = new Map<string, number>()
  private readonly marks = new Map<string, number>()
  private readonly newer = new Set<string>()
  /** The collaborator's preset that came last; null when this person or a heal has changed it since. */
  private readonly came = new Map<string, { sha: string; at: number } | null>()
  private readonly authors = new Map<string, string>()
  /** The chain settings and files that stood with superseded presets, by their SHA-256, the oldest first. */
  private readonly older = new Map<string, Map<string, Map<string, Json>>>()

  constructor(clock: Clock, doc: () => Doc) {
    this.clock = clock
    this.doc = doc
  }

  private of(id: string): InLive {
    const facts = this.inLive.get(id) ?? {}
    this.inLive.set(id, facts)
    return facts
  }

  noteLoaded(id: string, sha: string | null): void {
    const facts = this.of(id)
    Object.assign(facts, { loaded: sha, isAssumed: false, gaveWay: false })
    // What is to be loaded again is still known to be short.
    if (sha !== null) facts.short = undefined
  }

  /** The session's contents are to be loaded, also if they become those from before the person's change. */
  noteGaveWay(id: string): void {
    this.of(id).gaveWay = true
  }

  noteJoined(id: string, own: FileRef, sha: string): void {
    const former = this.older.get(id)?.get(this.inLive.get(id)?.loaded ?? '')
    this.keep(id, own.sha256, new Map([...(former ?? []), ['preset', own]]))
    this.noteLoaded(id, own.sha256)
    this.came.set(id, { sha, at: this.clock.monotonic() })
  }

  loadedOf(id: string): string | null | undefined {
    const { loaded, gaveWay } = this.inLive.get(id) ?? {}
    return gaveWay ? null : loaded
  }

  heldBefore(id: string, digest: string): string | null {
    const before = this.before.get(id)
    return before?.digest === digest ? before.sha : null
  }

  rememberRun(
    nodes: Iterable<LiveNode>,
    ids: Pick<IdMap, 'toDoc'>,
    presets: ReadonlyMap<string, string | null>,
  ): void {
    for (const live of nodes) {
      const digest = textProp(live, CONTENTS)
      if (digest !== undefined) this.lastDigests.set(ids.toDoc(live.id), digest)
    }
    for (const [id, sha] of presets) this.lastPresets.set(id, sha)
  }

  holdsOther({ id, props }: Pick<DocNode, 'id' | 'props'>, digest: string): boolean {
    const { loaded = this.lastPresets.get(id) } = this.inLive.get(id) ?? {}
    if (loaded !== undefined && loaded !== fileHash(props.preset)) return true
    const last = this.lastDigests.get(id)
    return last !== undefined && contentsShapeLoaded(last) !== contentsShapeLoaded(digest)
  }

  noteShort(id: string, sha: string): void {
    this.of(id).short = sha
  }

  isShort(id: string, sha: string): boolean {
    return this.inLive.get(id)?.short === sha
  }

  noteRefused(id: string, sha: string): void {
    const facts = this.of(id)
    facts.refused = sha
    if (facts.loaded === sha) Object.assign(facts, { loaded: null, short: undefined })
  }

  isRefused(id: string, sha: string): boolean {
    const { loaded, refused } = this.inLive.get(id) ?? {}
    return refused === sha && loaded !== sha
  }

  noteLoadSettling(id: string, until: number): void {
    this.settlingUntil.set(id, until)
    this.of(id).loadedAt = this.clock.monotonic()
  }

  loadSettling(id: string, now = this.clock.monotonic()): boolean {
    const settling = now < (this.settlingUntil.get(id) ?? now)
    if (!settling) this.settlingUntil.delete(id)
    return settling
  }

  loadedAtOf(id: string): number | undefined {
    return this.inLive.get(id)?.loadedAt
  }

  noteLoadSent(id: string): void {
    this.countLoad(id, 1)
  }

  noteLoadEnded(id: string): void {
    this.countLoad(id, -1)
  }

  private countLoad(id: string, step: number): void {
    const count = (this.underway.get(id) ?? 0) + step
    if (count > 0) this.underway.set(id, count)
    else this.underway.delete(id)
    this.marks.set(id, this.loadMarkOf(id) + 1)
  }

  loadUnderway(id: string): boolean {
    return this.underway.has(id)
  }

  loadMarkOf(id: string): number {
    return this.marks.get(id) ?? 0
  }

  noteKnown(id: string, { digest, key }: KnownContents): void {
    const facts = this.of(id)
    // A new record: callers compare it with the one they read before.
    facts.known = {
      ...facts.known,
      ...(digest !== undefined && { digest }),
      ...(key !== undefined && { key }),
    }
    if (digest !== undefined) facts.confirmed = key === undefined ? undefined : digest
  }

  knownOf(id: string): KnownContents | undefined {
    return this.inLive.get(id)?.known
  }

  confirmedDigestOf(id: string): string | undefined {
    return this.inLive.get(id)?.confirmed
  }

  notePartial(id: string, sha: string, left: string[]): void {
    this.of(id).partial = left.length > 0 ? { sha, left } : null
  }

  partialOf(id: string): { sha: string; left: string[] } | null {
    return this.inLive.get(id)?.partial ?? null
  }

  noteNewer(id: string, newer: boolean): void {
    if (newer) this.newer.add(id)
    else this.newer.delete(id)
  }

  newerOf(id: string): boolean {
    return this.newer.has(id)
  }

  /** The collaborator who last set the device's preset. */
  authorOf(id: string): string | undefined {
    return this.authors.get(id)
  }

  crossing(id: string, sha: string): { by: string; isDue: boolean } | null {
    const [came, now] = [this.came.get(id), this.clock.monotonic()]
    const loaded = this.inLive.get(id)?.loaded
    const isRefused = this.isRefused(id, sha)
    // Otherwise it came while this computer was away.
    const isOther = came !== undefined && came?.sha !== sha
    if (!isRefused && (!loaded || loaded === sha || isOther)) return null
    const isDue = !isRefused && now - (came?.at ?? now) <= CROSSING_MS
    return { by: this.authorOf(id) ?? SOMEONE, isDue }
  }

  cameAgo(id: string): number {
    return this.clock.monotonic() - (this.came.get(id)?.at ?? -Infinity)
  }

  changedBy(id: string, sha: string): string | null {
    return this.came.get(id)?.sha === sha ? (this.authorOf(id) ?? SOMEONE) : null
  }

  olderValueOf(id: string, sha: string, key: string): Json | undefined {
    return this.older.get(id)?.get(sha)?.get(key)
  }

  routeEdited(id: string, key: string): boolean {
    return this.inLive.get(id)?.routeEdits?.has(key) === true
  }

  routesLoaded(id: string): void {
    delete this.inLive.get(id)?.routeEdits
  }

  onDocChange(event: SyncChange): void {
    const { changes } = event
    for (const change of changes) {
      if (change.kind === 'delete') this.older.delete(change.node.id)
      if (change.kind !== 'set' || change.key !== 'preset') continue
      this.keepOlder(change, changes)
      if (event.origin === 'local') this.came.set(change.id, null)
      this.assumeFormer(change, changes)
    }
    if (event.origin === 'remote') this.noteCollaborator(event.batch)
    else if (event.origin === 'local') this.noteOwnRoutes(changes)
  }

  /** Loading a collaborator's contents, which may be on their way, takes them out of Live. */
  private noteOwnRoutes(changes: readonly DocChange[]): void {
    const sets = changes.filter((change) => change.kind === 'set')
    const shared = new Set(sets.flatMap(({ id, key }) => (key === 'preset' ? id : [])))
    for (const { id, key } of sets) if (!shared.has(id)) this.noteRoute(id, key)
  }

  /** What they shared also counts while the person's own, which the relay may refuse, hides it. */
  private noteCollaborator({ ops, actor: { name } }: BatchRecord): void {
    for (const op of ops) {
      if (op.op !== 'set' && op.op !== 'create') continue
      const { id, props } = op
      if ('preset' in props) {
        const sha = fileHash(props.preset)
        const isTheirs = sha !== null && !('presetSig' in props)
        if (op.op === 'set')
          this.came.set(id, isTheirs ? { sha, at: this.clock.monotonic() } : null)
        if (name) this.authors.set(id, name)
      } else if (op.op === 'set') {
        for (const key of Object.keys(props)) this.noteRoute(id, key)
      }
    }
  }

  private noteRoute(id: string, key: string): void {
    if (AUDIO_TO_RE.test(key)) (this.of(id).routeEdits ??= new Set()).add(key)
  }

  /**
   * Nothing is loaded into a device whose contents are unknown, as after Live was started again. It
   * must still follow what a collaborator, or this person's undo, changes from then on. A heal is the
   * watchdog's to decide. When the change is taken back before it was loaded, the device is given what
   * was only assumed.
   */
  private assumeFormer({ id, prev, value }: Setting, changes: readonly DocChange[]): void {
    const isHeal = changes.some(
      (change) => change.kind === 'set' && change.id === id && change.key === 'presetSig',
    )
    if (isHeal) return
    const facts = this.of(id)
    if (facts.loaded === undefined)
      Object.assign(facts, { loaded: fileHash(prev), isAssumed: true })
    else if (facts.isAssumed && facts.loaded === fileHash(value)) this.noteLoaded(id, null)
  }

  private keepOlder({ id, prev, value }: Setting, changes: readonly DocChange[]): void {
    const sha = fileHash(prev)
    const node = this.doc().get(id)
    if (!sha || sha === fileHash(value) || !node) return
    const values = new Map(Object.entries(node.props).filter(([key]) => isKept(key)))
    for (const change of changes.toReversed()) {
      if (change.kind !== 'set' || change.id !== id || !isKept(change.key)) continue
      if (change.prev === undefined) values.delete(change.key)
      else values.set(change.key, change.prev)
    }
    this.keep(id, sha, values)
  }

  private keep(id: string, sha: string, values: Map<string, Json>): void {
    const others = [...(this.older.get(id) ?? [])].filter(([kept]) => kept !== sha)
    this.older.set(id, new Map([...others, [sha, values] as const].slice(-OLDER_KEPT)))
  }

  forget(id: string): void {
    this.inLive.delete(id)
    this.before.delete(id)
    this.lastDigests.delete(id)
    this.lastPresets.delete(id)
    this.newer.delete(id)
    this.authors.delete(id)
  }

  /** Live was started again. Its Set has no more of a device than it had before. */
  reset(): void {
    for (const [id, { loaded, known, confirmed, partial }] of this.inLive) {
      if (loaded !== undefined) this.lastPresets.set(id, loaded)
      if (loaded && known?.digest !== undefined) this.lastDigests.set(id, known.digest)
      if (loaded && confirmed !== undefined) this.before.set(id, { sha: loaded, digest: confirmed })
      // Taken for the session's, what it has in place of a newer Live's contents would be sent to everyone.
      if (this.newer.has(id)) this.inLive.set(id, { loaded: null })
      else if (partial) this.inLive.set(id, { partial })
      else this.inLive.delete(id)
    }
  }
}
