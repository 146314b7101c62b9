// Problem reports for the account service: equal events are counted, sent every ten minutes, and kept in
// a file while they can't be. Nothing is noted unless the person has agreed.
import { renameSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { Pauses, isPlainObject, listOf, timeoutSignal } from '@vantoro/core'
import type { Cancel, Logger } from '@vantoro/core'
import { readRecordSync, withoutTrailingSlashes } from '../../live/index.ts'
import type { Computer } from '../../live/index.ts'
import type { ProblemReport } from '../base/index.ts'
import { FIELD_MAX, scrubDetail, telemetryField } from './scrub.ts'

const TELEMETRY_EVERY_MS = 600_000
const MAX_EVENTS_PER_REPORT = 100
const MAX_WAITING = 400
const MAX_COUNT = 1_000_000
const KEPT_MS = 7 * 86_400_000
const SEND_TIMEOUT_MS = 15_000
const CLOSE_WAIT_MS = 3000
/** The report is malformed or too large: sending it again wouldn't help. */
const REFUSED: ReadonlySet<number> = new Set([400, 413])

export interface TelemetryEvent {
  kind: string
  where: string
  code: string
  detail: string
  count: number
  first: number
  last: number
}

export interface TelemetryContext {
  app: string
  platform: string
  os?: string | undefined
  live?: string | undefined
  script?: string | undefined
  helper?: number | undefined
  protocol: number
}

export interface TelemetryOptions {
  computer: Pick<Computer, 'clock' | 'fetch' | 'homeDir' | 'dataDir'>
  /** Of the account service. */
  url(): string | null
  context(): TelemetryContext
  log?: Logger
}

/** Events that differ only in numbers and quoted texts have the same one. */
function fingerprintOf({ kind, where, code, detail }: TelemetryEvent): string {
  const shape = detail
    .replaceAll(/0x(?:[\da-f]+|…)/gi, '#')
    .replaceAll(/\d+(?:\.\d+)?/g, '#')
    .replaceAll(/'[^']*'/g, '…')
  return [kind, where, code, shape].join('\n')
}

function asEvent(saved: unknown): TelemetryEvent | undefined {
  if (!isPlainObject(saved)) return undefined
  const { kind, where, code, detail = '', count, first, last } = saved
  if (typeof kind !== 'string' || typeof where !== 'string' || typeof code !== 'string') return
  if (typeof detail !== 'string' || typeof count !== 'number' || typeof last !== 'number') return
  return { kind, where, code, detail, count, first: typeof first === 'number' ? first : last, last }
}

export class Telemetry {
  private readonly options: TelemetryOptions
  private readonly file: string
  /** By fingerprint, in the order of first noting. */
  private readonly waiting = new Map<string, TelemetryEvent>()
  private install: string | undefined
  private loaded = false
  private stopTimer: Cancel | undefined
  private sending: Promise<void> | undefined

  constructor(options: TelemetryOptions) {
    this.options = options
    this.file = join(options.computer.dataDir, 'telemetry.json')
  }

  get on(): boolean {
    return this.install !== undefined
  }

  setEnabled(on: boolean, install: string | undefined): void {
    this.install = (on && install) || undefined
    if (!this.on) {
      this.clearTimer()
      this.waiting.clear()
      return this.writeFile()
    }
    if (!this.loaded) this.load()
    const { clock } = this.options.computer
    this.stopTimer ??= clock.every(TELEMETRY_EVERY_MS, () => void this.flush(), true)
  }

  note({ kind, where, code, detail = '' }: ProblemReport): void {
    if (!this.on) return
    const { clock, homeDir } = this.options.computer
    const now = clock.now()
    this.add({
      kind,
      where: telemetryField(where),
      code: telemetryField(scrubDetail(code, homeDir)),
      detail: scrubDetail(detail, homeDir),
      count: 1,
      first: now,
      last: now,
    })
  }

  /** Never fails. */
  flush(): Promise<void> {
    return (this.sending ??= this.send().finally(() => (this.sending = undefined)))
  }

  async close(waitMs = CLOSE_WAIT_MS): Promise<void> {
    this.clearTimer()
    if (!this.on) return
    const limit = new Pauses(this.options.computer.clock)
    await Promise.race([this.flush(), limit.wait(waitMs)])
    limit.end()
    this.saveSync()
  }

  /** Synchronous, since it also runs when the process crashes; the file is small. */
  saveSync(): void {
    if (this.on) this.writeFile()
  }

  private add(event: TelemetryEvent): void {
    const fingerprint = fingerprintOf(event)
    const known = this.waiting.get(fingerprint)
    if (known) {
      known.count = Math.min(known.count + event.count, MAX_COUNT)
      known.last = event.last
      known.detail = event.detail || known.detail
    } else if (this.waiting.size < MAX_WAITING) this.waiting.set(fingerprint, event)
  }

  private async send(): Promise<void> {
    const url = this.options.url()
    if (!this.on || this.waiting.size === 0 || !url) return
    const batch = [...this.waiting].slice(0, MAX_EVENTS_PER_REPORT)
    const sent = batch.map(([fingerprint, event]) => ({ fingerprint, event, count: event.count }))
    const response = await this.post(
      url,
      batch.map(([, event]) => event),
    ).catch(() => undefined)
    if (!response || !(response.ok || REFUSED.has(response.status))) return this.saveSync()
    if (!response.ok) {
      this.options.log?.warn('telemetry: the cloud refused a report', { status: response.status })
    }
    // What was noted again meanwhile goes with a later report.
    for (const { fingerprint, event, count } of sent) {
      event.count -= count
      if (event.count <= 0 && this.waiting.get(fingerprint) === event)
        this.waiting.delete(fingerprint)
    }
  }

  private async post(url: string, events: readonly TelemetryEvent[]): Promise<Response> {
    const { clock, fetch } = this.options.computer
    const { app, platform, os, live, script, helper, protocol } = this.options.context()
    const report = {
      v: 1,
      install: this.install,
      app: telemetryField(app).slice(0, 32),
      platform,
      os: os?.slice(0, FIELD_MAX),
      live: live?.slice(0, FIELD_MAX),
      script: script?.slice(0, FIELD_MAX),
      helper,
      protocol,
      events: events.map((event) => ({ ...event, detail: event.detail || undefined })),
    }
    const response = await fetch(`${withoutTrailingSlashes(url)}/api/telemetry`, {
      method: 'POST',
      headers: { 'Content-Type': 'application/json' },
      body: JSON.stringify(report),
      signal: timeoutSignal(clock, SEND_TIMEOUT_MS),
    })
    await response.body?.cancel().catch(() => {})
    return response
  }

  private writeFile(): void {
    const { file, waiting } = this
    try {
      if (waiting.size === 0) return rmSync(file, { force: true })
      writeFileSync(`${file}.tmp`, JSON.stringify({ events: [...waiting.values()] }))
      renameSync(`${file}.tmp`, file)
    } catch {
      // Reports are never worth a failure of the app.
    }
  }

  private load(): void {
    this.loaded = true
    const oldest = this.options.computer.clock.now() - KEPT_MS
    const saved = listOf(readRecordSync(this.file).events)
    for (const event of saved.map(asEvent)) if (event && event.last >= oldest) this.add(event)
  }

  private clearTimer(): void {
    this.stopTimer?.()
    this.stopTimer = undefined
  }
}
