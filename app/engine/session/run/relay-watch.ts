// Knows whether the relay is reached and, when it isn't, why: from how the connection closed, from what
// the relay said last, and from a probe now and then.
import { messageOf } from '@vantoro/core'
import type { Logger, SyncClient, SyncError } from '@vantoro/core'
import { offlineReason, offlineText, probeRelay } from '../../storage/index.ts'
import type { OfflineReason, OfflineRefusal, RelayApi, RelayProbe } from '../../storage/index.ts'

const PROBE_EVERY_MS = 15_000
const JOIN_TIMED_OUT = 'could not join the session within'
/** Enough for a relay that answers its probe, yet lets nobody in, to count as blocked. */
const FAILED_JOINS = 2

export interface OfflineInfo {
  since: number
  reason: OfflineReason
  text: string
  host?: string
}

/** One stretch without the relay. */
interface Outage {
  told: OfflineInfo
  probe: RelayProbe | null
  probedAt: number
  /** Failed connections since a probe found the relay there. */
  failedSinceProbe: number
}

export interface RelayWatchOptions {
  api: RelayApi
  client: Pick<SyncClient, 'lastClose' | 'key'>
  log: Logger
  changed(info: OfflineInfo | null): void
}

export class RelayWatch {
  hostName: string | undefined
  private readonly options: RelayWatchOptions
  private outage: Outage | null = null
  private refusal: OfflineRefusal | null = null
  private probing = false
  private stopped = false

  constructor(options: RelayWatchOptions) {
    this.options = options
  }

  stop(): void {
    this.stopped = true
  }

  onError({ code, fatal }: SyncError): void {
    if (code === 'version_mismatch' && !fatal) this.refusal = 'updating'
    else if (code === 'host_left') this.refusal = 'host-left'
    else return
    this.noteOffline()
  }

  noteOffline(): void {
    if (this.stopped) return
    const { clock } = this.options.api.computer
    const outage = (this.outage ??= {
      told: { since: clock.now(), reason: 'unknown', text: '' },
      probe: null,
      probedAt: -Infinity,
      failedSinceProbe: 0,
    })
    if (outage.probe?.http === 'ok') outage.failedSinceProbe++
    this.explain()
    // A relay that is going answers a while longer, and what fails then would seem blocked by the network.
    if (!outage.probe && outage.told.reason === 'restarting') outage.probedAt = clock.monotonic()
    if (this.probing || clock.monotonic() - outage.probedAt < PROBE_EVERY_MS) return
    outage.probedAt = clock.monotonic()
    void this.probeFor(outage)
  }

  backOnline(): void {
    const { api, log } = this.options
    this.refusal = null
    if (!this.outage) return
    const offlineMs = api.computer.clock.now() - this.outage.told.since
    log.info('the session server is reached again', { offlineMs })
    this.outage = null
    this.options.changed(null)
  }

  /** Puts a join that timed out into words; any other failure has its own. */
  async joinError(error: unknown): Promise<unknown> {
    if (!messageOf(error).startsWith(JOIN_TIMED_OUT)) return error
    const { api, log } = this.options
    const reason = this.reasonFor(await this.probe(), FAILED_JOINS)
    log.warn('could not join the session', { reason, error: messageOf(error) })
    const why = offlineText(reason, api.baseUrl)
    return new Error(`Couldn't join the session: ${why} Vantoro tries again when you join again.`)
  }

  private probe(): Promise<RelayProbe> {
    const { api, client } = this.options
    return probeRelay(api.baseUrl, { key: client.key, computer: api.computer })
  }

  private async probeFor(outage: Outage): Promise<void> {
    this.probing = true
    const probe = await this.probe()
    this.probing = false
    if (probe.http !== 'ok' || outage.probe?.http !== 'ok') outage.failedSinceProbe = 0
    outage.probe = probe
    if (!this.stopped) this.explain()
  }

  private reasonFor(probe: RelayProbe | null, failures: number): OfflineReason {
    const { api, client } = this.options
    const closeCode = client.lastClose?.code ?? null
    const passageFailure = api.transport.liveFailure?.failure ?? null
    return offlineReason(closeCode, probe, this.refusal, failures, passageFailure, api.isPrivate)
  }

  private explain(): void {
    const { outage, hostName: host } = this
    if (!outage) return
    const { since } = outage.told
    const reason = this.reasonFor(outage.probe, outage.failedSinceProbe)
    const text = offlineText(reason, this.options.api.baseUrl, host)
    if (reason === outage.told.reason && text === outage.told.text) return
    outage.told = { since, reason, text, ...(host && { host }) }
    this.options.log.info("the session server can't be reached", { reason, since })
    this.options.changed(outage.told)
  }
}
