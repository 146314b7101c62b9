// What an account's sessions keep on the hosted relay. It opens to a storage pass, which the account
// service hands out.
import { randomUUID } from 'node:crypto'
import type { RunningRelay } from '@vantoro/relay'
import { bearerOf, refusal } from '../route.ts'
import type { CloudResponse, Route } from '../route.ts'

const GiB = 2 ** 30
const FREE_PLAN = { plan: 'free', maxBytes: 5 * GiB, maxSessions: 10, sessionBytes: 2 * GiB }

export class AccountStorage {
  readonly routes: Route[] = [
    this.route('GET', /^\/api\/account\/storage$/, (account) => this.report(account)),
    this.route('DELETE', /^\/api\/account\/storage\/([^/]+)$/, (account, room) =>
      this.remove(account, room),
    ),
  ]
  private readonly relay: () => RunningRelay
  /** The account of each pass, and of each room. */
  private readonly passes = new Map<string, string>()
  private readonly owners = new Map<string, string>()
  /** By room: the files that were sent, whether or not the relay took them. */
  private readonly sent = new Map<string, Set<string>>()

  constructor(relay: () => RunningRelay) {
    this.relay = relay
  }

  issuePass(account: string): string {
    const pass = randomUUID()
    this.passes.set(pass, account)
    return pass
  }

  expirePasses(): void {
    this.passes.clear()
  }

  /** The room's files count towards this account. */
  assign(room: string, account: string): void {
    this.owners.set(room, account)
  }

  noteFile(room: string, sha256: string): void {
    this.sent.set(room, (this.sent.get(room) ?? new Set<string>()).add(sha256))
  }

  private route(
    method: Route['method'],
    path: RegExp,
    serve: (account: string, room: string) => CloudResponse,
  ): Route {
    const answer: Route['answer'] = (request) => {
      const account = this.passes.get(bearerOf(request))
      if (account === undefined) return refusal(401, 'The storage pass is not valid.')
      return serve(account, decodeURIComponent(request.params[0] ?? ''))
    }
    return { method, path, answer }
  }

  private report(account: string): CloudResponse {
    const { store } = this.relay()
    const rooms = [...this.owners].flatMap(([id, owner]) => {
      const record = owner === account && store.getRoom(id)
      if (!record) return []
      const sizes = [...(this.sent.get(id) ?? [])].flatMap(
        (hash) => store.roomHasBlob(id, hash) ?? [],
      )
      const { name, createdAt, updatedAt: activeAt } = record
      return { id, name, bytes: sum(sizes), files: sizes.length, createdAt, activeAt }
    })
    const bytes = sum(rooms.map((room) => room.bytes))
    return { status: 200, json: { ...FREE_PLAN, bytes, sessions: rooms.length, rooms } }
  }

  private remove(account: string, room: string): CloudResponse {
    if (this.owners.get(room) !== account) return refusal(404, 'The account has no such session.')
    this.owners.delete(room)
    const { rooms, store } = this.relay()
    rooms.remove(room)
    store.deleteRoom(room)
    return { status: 202, json: { deleting: true } }
  }
}

const sum = (numbers: number[]): number => numbers.reduce((total, one) => total + one, 0)
