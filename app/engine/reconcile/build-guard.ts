// While a session is first written into a joining peer's Live, Live reports all that is made there back
// as changes. The guard holds those echoes out of the session until the Reconciler has stayed quiet. It
// also records when the person last edited in Live, for the whole session.
import type { Cancel, Clock, DocOp } from '@vantoro/core'
import type { InStep } from '../context/index.ts'
import type { LiveInput } from '../live/index.ts'
import { increment } from './lookups.ts'

const BUILD_QUIET_MS = 3000
const BUILD_PERSON_MS = 4000
/** What Live's answer brings is looked at by then. */
const ANSWERED_MS = 250
const BUILD_MAX_MS = 30 * 60_000
const REWRITES = 3
const LAST_PASSES = 3
const LOOK_MS = 250

export interface BuildGuardDeps {
  clock: Clock
  /** Nothing while Live is disconnected. */
  input(): LiveInput | null | undefined
  /** When Live began with the commands that it answered last, and when it did. */
  commands?(): { beganAt: number; appliedAt: number }
  idle(): boolean
  /** Has every node planned again. */
  again(): void
  ended?(held: number, ms: number): void
}

export interface BuildGuardOptions {
  /** How long the Reconciler must stay idle before a last pass or the end. */
  quietMs?: number
  /** A hand seen this recently makes an operation the person's. */
  personMs?: number
  maxMs?: number
}

interface Build {
  readonly since: number
  quietSince: number | null
  passes: number
  heldAtPass: number
  /** Nodes that this peer created during the build. */
  readonly mine: Set<string>
}

type Has = (id: string) => boolean

export class BuildGuard {
  private readonly deps: BuildGuardDeps
  private readonly options: Required<BuildGuardOptions>
  private build: Build | null = null
  private cancelLooks: Cancel | null = null
  private count = 0
  private readonly rewrites = new Map<string, number>()
  private personAt = -Infinity
  private handAt = -Infinity
  private grabbedAt = -Infinity
  private previous = { busy: false, held: false }
  /** A hand was seen when Live told of what is being shared at this instant. */
  private wasSeen = false
  /** How much of what the person asked for outside Live is still being done in it. */
  private asked = 0

  constructor(deps: BuildGuardDeps, options: BuildGuardOptions = {}) {
    const { quietMs = BUILD_QUIET_MS, personMs = BUILD_PERSON_MS, maxMs = BUILD_MAX_MS } = options
    this.deps = deps
    this.options = { quietMs, personMs, maxMs }
  }

  get active(): boolean {
    return this.build !== null
  }

  /** The session stands in Live, and is only checked once more. */
  get lastPass(): boolean {
    return (this.build?.passes ?? 0) > 0
  }

  /** How many operations this build has held. */
  get held(): number {
    return this.count
  }

  begin(): void {
    this.build = { since: this.now(), quietSince: null, passes: 0, heldAtPass: 0, mine: new Set() }
    this.count = 0
    this.rewrites.clear()
    this.cancelLooks ??= this.deps.clock.every(LOOK_MS, () => this.look())
  }

  stop(): void {
    this.build = null
    this.cancelLooks?.()
    this.cancelLooks = null
  }

  end(): void {
    const { build } = this
    this.stop()
    if (build) this.deps.ended?.(this.count, this.now() - build.since)
  }

  look(): void {
    const { build } = this
    if (!build) return
    const now = this.now()
    if (now - build.since > this.options.maxMs) return this.end()
    const { quietSince } = build
    build.quietSince = this.deps.idle() ? (quietSince ?? now) : null
    if (quietSince === null || build.quietSince === null) return
    if (now - quietSince < this.options.quietMs) return
    const heldMore = this.count > build.heldAtPass && build.passes < LAST_PASSES
    if (build.passes > 0 && !heldMore) return this.end()
    build.quietSince = null
    build.passes++
    build.heldAtPass = this.count
    this.deps.again()
  }

  // ---- operations ----

  noteMade(id: string): void {
    this.build?.mine.add(id)
  }

  madeHere(id: string): boolean {
    return this.build?.mine.has(id) ?? false
  }

  /** Whether the whole operation is an echo of the build. */
  holds(op: DocOp, has: Has): boolean {
    return this.active && !this.wasSeen && !this.handSeen() && this.holdsMaking(op, has)
  }

  /** Whether the keys that Live set by itself are held: the person's activity doesn't release those. */
  holdsMaking(op: DocOp, has: Has): boolean {
    const holds = this.active && op.op !== 'create' && has(op.id) && !this.madeHere(op.id)
    if (holds) this.count++
    return holds
  }

  /** Whether the session's value is written over a held echo once more. */
  rewrite(id: string): boolean {
    return increment(this.rewrites, id) <= REWRITES
  }

  // ---- the person ----

  /** To be called on every input report: what the previous one said lasted until now. */
  notePerson(): void {
    this.stamp(this.previous)
    const wasHeld = this.previous.held
    this.previous = this.report()
    if (this.previous.held && !wasHeld) this.grabbedAt = this.now()
    this.seen()
  }

  /** What Live does meanwhile is the person's doing, though they aren't at work in Live itself. */
  async asPerson<Result>(work: () => Promise<Result>): Promise<Result> {
    this.asked++
    try {
      return await work()
    } finally {
      this.seen()
      this.asked--
    }
  }

  seen(): void {
    const { busy, held } = this.report()
    this.stamp({ busy: busy || this.asked > 0, held })
  }

  /** Null when Live doesn't report input. */
  personAgo(): number | null {
    this.seen()
    return this.deps.input()?.says ? this.since(this.personAt) : null
  }

  handAgo(): number | null {
    this.seen()
    return this.deps.input()?.says ? this.since(this.handAt) : null
  }

  grabAgo(): number {
    return this.since(this.grabbedAt)
  }

  handSeen(): boolean {
    this.seen()
    const { beganAt, appliedAt } = this.deps.commands?.() ?? { beganAt: 0, appliedAt: -Infinity }
    // Live tells what somebody did while it carried out commands only after those.
    const toldLateBy = this.since(appliedAt) <= ANSWERED_MS ? this.since(beganAt) : 0
    return this.since(this.handAt) <= Math.max(this.options.personMs, toldLateBy)
  }

  /** What Live tells now may be shared only later, as once it has saved a rack: then `share` has it count as made now. */
  handNow(): InStep {
    const isSeen = this.handSeen()
    return (share) => {
      const before = this.wasSeen
      this.wasSeen = isSeen
      try {
        return share()
      } finally {
        this.wasSeen = before
      }
    }
  }

  private report(): { busy: boolean; held: boolean } {
    const input = this.deps.input()
    return input?.says ? { busy: input.busy, held: input.held } : { busy: false, held: false }
  }

  private stamp({ busy, held }: { busy: boolean; held: boolean }): void {
    if (busy) this.personAt = this.now()
    if (held) this.handAt = this.now()
  }

  private since(at: number): number {
    return this.now() - at
  }

  /** Whole milliseconds that never go back. */
  private now(): number {
    return Math.floor(this.deps.clock.monotonic())
  }
}
