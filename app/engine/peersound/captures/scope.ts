// What the components of one `DeviceCapture` share.
import type { Samples } from '../../capture/index.ts'
import type { SyncContext } from '../../context/index.ts'
import type { LiveChanges } from '../../live/index.ts'
import type { RenderChain, RenderModel } from '../../render/index.ts'
import type { FileSync } from '../../storage/index.ts'
import type { CommandChannel } from '../passes/command-channel.ts'
import type { PassLoop } from '../passes/pass-loop.ts'
import type { LostFiles } from '../base/lost-files.ts'
import type { OnceNotices } from '../base/once-notices.ts'
import type { DryPlace } from '../base/ports.ts'
import { peersListing } from '../base/render-words.ts'

const EVENTS_KEPT = 200
const MOST_DECIDED = 4000

/** How long a tap stays after the last pass that wanted it. */
const KEEP_TAP_MS = 60_000
/** How often an arm file is written again. */
const ARM_MS = 30_000
/** How long a collaborator's edit may take to be in this Live. */
const STEADY_MS = 500
const CHUNK_KEEP_MS = 180_000
const PUT_RETRY_MS = 30_000
/** How long nobody must make a bus plug-in's sound outside Live before it is captured. */
const UNMADE_MS = 15_000
/** The wait for the Player's effect to say whether it records. */
const FX_WORD_MS = 15_000

export const CAPTURE_TIMINGS = {
  evalMs: 300,
  beatMs: 2000,
  keepMs: KEEP_TAP_MS,
  armMs: ARM_MS,
  steadyMs: STEADY_MS,
  chunkKeepMs: CHUNK_KEEP_MS,
  putRetryMs: PUT_RETRY_MS,
  unmadeMs: UNMADE_MS,
  fxWordMs: FX_WORD_MS,
}

export interface DeviceCaptureOptions extends Partial<typeof CAPTURE_TIMINGS> {
  /** The person's setting. */
  capture?: boolean
  /** Asks for a capture even where the render program could make the sound. */
  forceCapture?: (trackId: string, unitId: string) => boolean
}

export interface DeviceCaptureHooks {
  advertise(): void
  /** The units whose sound this computer's stand-ins need. */
  needs(): readonly string[]
  dryPlaces(): readonly DryPlace[]
  /** By SHA-256: the sounds that play here in the place of a lacking plug-in. */
  playedFor(deviceId: string): ReadonlySet<string>
  /** A captured file arrived. */
  ready(): void
  /** The view changed. */
  changed(): void
  /** This computer makes the unit's sound from notes; or outside Live in any way. */
  fromNotes(unitId: string): boolean
  makes(unitId: string): boolean
  /** By client id: the computers that can render the step of a chain. */
  makersOf(chain: Extract<RenderChain, { kind: 'ok' }>, step: number): string[]
  /** The nodes that Live has otherwise than the session. Of devices it asks those on these tracks. */
  behind(trackIds: readonly string[]): ReadonlySet<string>
  /** A command's answer carried changes of Live's objects. */
  liveChanges(changes: LiveChanges): void
}

export interface DeviceCaptureDeps {
  files: FileSync | undefined
  samples: Pick<Samples, 'cachedPath'>
  model: RenderModel
  lost: LostFiles
  /** The cache folder. */
  dir: string
}

export interface CaptureScope extends Omit<DeviceCaptureDeps, 'dir'> {
  readonly ctx: SyncContext
  /** The output folder. */
  readonly dir: string
  readonly timings: typeof CAPTURE_TIMINGS
  readonly hooks: DeviceCaptureHooks
  readonly loop: PassLoop
  readonly commands: CommandChannel
  readonly notices: OnceNotices
  readonly journal: Journal
  readonly where: (id: string) => string
}

/** The sound after a unit on a track. */
export interface TapPlace {
  trackId: string
  deviceId: string
}

/** A tap or a dry recorder that is in Live. */
export interface CaptureTap extends TapPlace {
  link: number
  /** On the monotonic clock; undefined until it was first wanted, and first armed. */
  needAt?: number
  armedAt?: number
  paused?: boolean
  /** `last` is the lacking effect; `own` says that the Player's effect in its place records. */
  dry?: { last: string; own: boolean }
}

export const tapKey = ({ trackId, deviceId }: TapPlace): string => `${trackId}~${deviceId}`

export const timeOfDay = (ms: number): string => new Date(ms).toISOString().slice(11, 23)

export const needersOf = ({ client }: SyncContext, unitId: string): string[] =>
  peersListing(client.peers, 'need', unitId)
    .filter(({ clientId }) => clientId !== client.clientId)
    .map(({ name }) => name)

export const isFrozen = ({ client, shadow, ids }: SyncContext, trackId: string): boolean =>
  client.doc.get(trackId)?.props.frozen === true ||
  shadow.get(ids.toLive(trackId))?.props.frozen === true

/** What was captured and why not, for the log and for diagnostics. */
export class Journal {
  readonly events: string[] = []
  private readonly ctx: SyncContext
  private readonly decided = new Set<string>()

  constructor(ctx: SyncContext) {
    this.ctx = ctx
  }

  event(event: string): void {
    this.events.push(`${timeOfDay(this.ctx.clock.now())} ${event}`)
    if (this.events.length > EVENTS_KEPT) this.events.shift()
    this.ctx.log.info("captures of Live's own sound", { event })
  }

  /** Written once for each text; true when it is new. */
  decide(text: string): boolean {
    if (this.decided.has(text)) return false
    if (this.decided.size > MOST_DECIDED) this.decided.clear()
    this.decided.add(text)
    this.event(text)
    return true
  }
}
