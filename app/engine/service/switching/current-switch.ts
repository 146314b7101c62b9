// The one switch of Live to a session's Set that is under way, and its record in the state.
import { Pauses } from '@vantoro/core'
import type { Welcome } from '../../live/index.ts'
import type { SessionCheck } from '../../storage/index.ts'
import type { Flow, ServiceContext } from '../base/index.ts'
import type { SwitchTarget } from '../live/known-lives.ts'
import type { Opening } from '../types/index.ts'

export type FoundSession = Pick<SessionCheck, 'name' | 'kind' | 'liveMajor'> &
  Partial<Pick<SessionCheck, 'role' | 'comesAsSet'>>

export interface SwitchRequest {
  session: Opening['session']
  /** What runs once Live holds the Set. */
  after: { kind: 'resume' } | { kind: 'rejoin' | 'join'; link: string; found: FoundSession }
  /** The Set to open; null for a new one. */
  path: string | null
  /** Where the session's Set was, when only the person can find it; null when nobody knows. */
  missing?: string | null
  /** The name that a new Set takes, and the files that it must not. */
  newName: string
  avoid: string[]
  /** Another Live to start in place of the running one. */
  to: SwitchTarget | null
}

/** A Set whose work the session can take, if it is of the same song. */
export interface Mergeable {
  name: string
  /** Unless it is open. */
  path?: string
  /** The other session that it comes from. */
  former?: string | undefined
  /** It lies beside the Set of this session, which is asked about next if this is another song. */
  beside?: string
  /** Its person has said that this one is of another song. */
  isApart?: true
}

export interface SwitchPlan extends SwitchRequest {
  /** The factory Set, for a new Set. */
  template: string | undefined
  merges?: Mergeable | undefined
  /** What the person confirms in place of a switch. */
  confirmed?: () => Promise<void>
  view: Opening
  liveKey: string
  cancelled: boolean
}

/** Stages that mean nothing any more once Live holds something else. */
const WITHDRAWN: readonly Opening['stage'][] = ['ask', 'elsewhere', 'waiting', 'manual', 'missing']

/** Stages that are the pending step. */
const isRunning = ({ view }: SwitchPlan): boolean =>
  view.stage === 'opening' || view.stage === 'closing'

const liveKeyOf = (welcome: Welcome | null): string =>
  `${welcome?.instance ?? ''}|${welcome?.set.path ?? ''}`

export class CurrentSwitch implements Flow {
  readonly onStop = { timers: () => this.end() }

  private readonly ctx: ServiceContext
  private readonly pauses: Pauses
  private switching: SwitchPlan | undefined
  private openings = 0

  constructor(ctx: ServiceContext) {
    this.ctx = ctx
    this.pauses = new Pauses(ctx.computer.clock)
    ctx.events.on('liveChanged', () => {
      const plan = this.switching
      if (
        plan &&
        WITHDRAWN.includes(plan.view.stage) &&
        plan.liveKey !== liveKeyOf(ctx.live.welcome)
      )
        this.end(plan)
    })
    ctx.events.on('sessionChanged', (run) => run && this.end())
  }

  /** It takes the place of any other, and isn't shown yet. */
  begin(
    request: SwitchRequest,
    view: Omit<Opening, 'id' | 'session'>,
    template?: string,
  ): SwitchPlan {
    this.end()
    return (this.switching = {
      ...request,
      template,
      view: { id: ++this.openings, session: request.session, ...view },
      liveKey: liveKeyOf(this.ctx.live.welcome),
      cancelled: false,
    })
  }

  /** A switch that has nothing to run. */
  showStage(session: Opening['session'], view: Omit<Opening, 'id' | 'session'>): SwitchPlan {
    const nothing = { path: null, newName: session.name, avoid: [], to: null }
    const plan = this.begin({ session, after: { kind: 'resume' }, ...nothing }, view)
    this.show(plan)
    return plan
  }

  show(plan: SwitchPlan, change: Partial<Opening> = {}): void {
    Object.assign(plan.view, change)
    if (plan !== this.switching) return
    this.ctx.state.opening = plan.view
    this.ctx.store.changed()
  }

  showStillOpen(plan: SwitchPlan): void {
    if (plan !== this.switching) return
    plan.liveKey = liveKeyOf(this.ctx.live.welcome)
    this.show(plan, { stage: 'stillOpen' })
    this.ctx.store.clearPending()
  }

  withId(id: unknown): SwitchPlan | undefined {
    return this.switching?.view.id === id ? this.switching : undefined
  }

  isWanted(plan: SwitchPlan): boolean {
    return plan === this.switching && !plan.cancelled && !this.ctx.stopping
  }

  /** Cut short by a cancel or an end. */
  wait(ms: number): Promise<void> {
    return this.pauses.wait(ms)
  }

  /** One that runs ends by itself, at its next look. */
  cancel(plan: SwitchPlan): void {
    plan.cancelled = true
    if (isRunning(plan)) this.pauses.end()
    else this.end(plan)
  }

  endWait(): void {
    if (this.switching?.view.stage === 'waiting') this.end()
  }

  end(plan = this.switching): void {
    if (!plan || plan !== this.switching) return
    const { state, store } = this.ctx
    this.switching = undefined
    this.pauses.end()
    delete state.opening
    if (isRunning(plan)) store.clearPending()
    store.changed()
  }
}
