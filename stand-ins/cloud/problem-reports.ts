// Takes the problem reports of people who agreed to send them, and refuses any that breaks the format.
import { isPlainObject, parseJson } from '@vantoro/core'
import { refusal } from './route.ts'
import type { CloudRequest, CloudResponse, CloudService, Route } from './route.ts'

const MOST_EVENTS = 100
const FIELD = /^[\w.:/-]{1,64}$/

export interface ReceivedReport {
  install: string
  events: { kind: string; where: string; code: string; detail?: string; count: number }[]
  [field: string]: unknown
}

const matches = (pattern: RegExp, value: unknown): boolean =>
  typeof value === 'string' && pattern.test(value)

const isEvent = (event: unknown): boolean =>
  isPlainObject(event) &&
  [event.kind, event.where, event.code].every((field) => matches(FIELD, field)) &&
  (event.detail === undefined || matches(/^.{1,300}$/, event.detail)) &&
  [event.count, event.first, event.last].every((number) => typeof number === 'number' && number > 0)

const isReport = (report: unknown): report is ReceivedReport =>
  isPlainObject(report) &&
  report.v === 1 &&
  matches(/^[\w-]{16,64}$/, report.install) &&
  matches(FIELD, report.app) &&
  typeof report.protocol === 'number' &&
  Array.isArray(report.events) &&
  report.events.every(isEvent)

export class ProblemReports implements CloudService {
  readonly received: ReceivedReport[] = []
  readonly routes: Route[] = [
    { method: 'POST', path: /^\/api\/telemetry$/, answer: (request) => this.take(request) },
  ]

  private take({ headers, body }: CloudRequest): CloudResponse {
    const report = headers['content-type'] === 'application/json' && parseJson(body.toString())
    if (!isReport(report)) return refusal(400, 'That is no report.')
    if (report.events.length > MOST_EVENTS) return refusal(413, 'The report has too many events.')
    this.received.push(report)
    return { status: 202 }
  }
}
