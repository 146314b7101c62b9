// What the person switches in a running session: the shared switches, their own preferences, and
// syncing again after they kept their Set.
import { SYNC_SWITCHES } from '@vantoro/core'
import type { SyncSwitchName } from '@vantoro/core'
import type { SessionOptions } from '../../session/index.ts'
import { ServiceError } from '../base/index.ts'
import type { CallTable, Flow, Params, ServiceContext } from '../base/index.ts'
import { NO_SESSION, SHARED_LABEL, SWITCHES_NOTE } from '../texts/session-texts.ts'
import type { RunningSession } from './running-session.ts'

/** What the relay has to offer for each switch, besides "presence-switches". */
const RELAY_FEATURE: Partial<Record<SyncSwitchName, string>> = {
  play: 'presence-playback',
  record: 'presence-playback',
  launch: 'presence-launch',
  metronome: 'presence-metronome',
}

/**
 * For calls that make no sense without a session: the person gets the error text, and the caller
 * needs no null check.
 */
export function runningSession({ current }: Pick<ServiceContext, 'current'>): RunningSession {
  if (!current) throw new ServiceError(NO_SESSION)
  return current
}

/**
 * Switches shared with everyone go through the session and come back as a 'switches' event, which
 * updates the view. Preferences are this person's own and are pushed whenever one of their two
 * settings changes.
 */
export class SessionControls implements Flow {
  readonly calls: CallTable = {
    'session.switch': (params) => this.setSwitch(params),
    'session.syncAgain': () => this.syncAgain(),
  }

  private readonly ctx: ServiceContext

  constructor(ctx: ServiceContext) {
    this.ctx = ctx
    ctx.events.on('settingsChanged', (changed) => {
      if ('showSelectedTracks' in changed || 'applyDeviceChanges' in changed)
        ctx.current?.session.setPrefs(this.prefs())
    })
  }

  sessionOptions(): Partial<SessionOptions> {
    return { prefs: this.prefs() }
  }

  wire(run: RunningSession): void {
    run.on(run.session, 'switches', (switches, flips) => {
      // A copy, so later changes to the session's own object can't alter the published view
      // unannounced.
      run.view.switches = structuredClone(switches)
      for (const { name, on, mine, by } of flips) {
        // Launches follow play: that was told already.
        if (name === 'launch' && on === switches.play.on) continue
        run.tell(
          `${mine ? 'You' : by || 'Someone'} turned ${on ? 'on' : 'off'} ${SHARED_LABEL[name]} for everyone`,
        )
      }
    })
  }

  private prefs() {
    const { showSelectedTracks, applyDeviceChanges } = this.ctx.state.settings
    // The setting becomes a boolean here: 'pause' gives waitForPause true, any other value false.
    return { showSelectedTracks, waitForPause: applyDeviceChanges === 'pause' }
  }

  private setSwitch({ name: given, on }: Params): void {
    const { session } = runningSession(this.ctx)
    const name = SYNC_SWITCHES.find((known) => known === given)
    if (!name || typeof on !== 'boolean') throw new ServiceError('Unknown setting.')
    const feature = RELAY_FEATURE[name]
    // For example, 'record' needs a relay that shares switches and lists 'presence-playback'; a
    // switch without an entry in RELAY_FEATURE needs only the first.
    if (!session.sync.relayShares || (feature && !session.client.features.includes(feature))) {
      throw new ServiceError(SWITCHES_NOTE)
    }
    if (!session.setSwitch(name, on)) {
      throw new ServiceError("You're viewing this session, so you can't change what it shares.")
    }
    // Launch is set to the same value as play, which is why wire doesn't announce a launch flip
    // that agrees with play.
    if (name === 'play' && session.sync.relayLaunches) session.setSwitch('launch', on)
  }

  private syncAgain(): void {
    const { current, log } = this.ctx
    const paused = current?.phase.paused
    // Only a pause that came from keeping the Set can be ended here; for another pause the call
    // does nothing.
    if (!current || !paused?.kept) return
    // Cleared before pairing, so a phase update made meanwhile doesn't show the old pause. If
    // pairing doesn't begin, the same record is put back, and the update below publishes whichever
    // holds.
    current.phase.paused = null
    if (!current.session.pairAgain()) {
      current.phase.paused = paused
      log.info("sync again: a pairing is under way, or Live isn't there to pair with")
    }
    current.phase.update()
  }
}
