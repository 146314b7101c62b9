// Arrangement automation in real time, through the helper that the Remote Script runs inside Live.
import type {
  AutomationIo,
  AutomationOutcome,
  AutomationSnapshot,
  DesiredLanes,
} from '../../sets/index.ts'
import { HelperSession, NOT_IN_STEP } from './helper-session.ts'
import type { HelperBridge, LiveMemoryOptions } from './helper-session.ts'

/**
 * Holds one HelperSession at a time and passes calls on to it. Without one, nothing is read, there
 * is no news and a write fails with NOT_IN_STEP.
 */
export class LiveMemoryIO implements AutomationIo {
  readonly mode = 'live'
  readonly label = "Live's arrangement"
  private readonly bridge: HelperBridge
  private readonly options: LiveMemoryOptions
  /**
   * Null until the first start, and again after a stop or a failed start.
   */
  private session: HelperSession | null = null

  constructor(bridge: HelperBridge, options: LiveMemoryOptions) {
    this.bridge = bridge
    this.options = options
  }

  /** Whether clip envelopes travel this way. */
  get readsClips(): boolean {
    return this.session?.grants.clipsOn ?? false
  }

  get hasNews(): boolean {
    return this.session?.hasNews ?? false
  }

  async start(changed: (isUndrawn: boolean) => void): Promise<void> {
    // The helper isn't told, as the next session starts with it right away.
    this.session?.stop({ tellHelper: false })
    // Set before the wait, so that a stop during the start reaches this session.
    const session = (this.session = new HelperSession(this.bridge, this.options, changed))
    try {
      await session.start()
    } catch (error) {
      // Another start or a stop may have come during the wait; a failure of this session must not
      // end the newer one.
      if (this.session === session) this.stop()
      throw error
    }
  }

  stop(): void {
    this.session?.stop({ tellHelper: true })
    this.session = null
  }

  async read(): Promise<AutomationSnapshot | string | null> {
    return this.session?.read() ?? null
  }

  async write(desired: DesiredLanes, changed: ReadonlySet<string>): Promise<AutomationOutcome> {
    return this.session?.write(desired, changed) ?? NOT_IN_STEP
  }

  /** An owner may have become known: its lanes are to be read. */
  recheck(): void {
    this.session?.notice()
  }

  retryUnplaced(): boolean {
    return this.session?.retryUnplaced() ?? false
  }

  noteRemote(): void {
    this.session?.tellLate()
  }
}
