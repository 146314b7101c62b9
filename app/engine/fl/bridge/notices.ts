// The short notices that FL shows about the others' edits and the connection, paced to stay readable.
import type { Cancel } from '@vantoro/core'
import type { Change } from '../relay/client.ts'
import type { Person } from '../script-link.ts'
import { textOf } from '../values.ts'
import type { BridgeContext } from './context.ts'
import { describe } from './describe.ts'
import { personOf } from './people.ts'

const PACE_MS = 250

export type NoticeListener = (text: string, who?: Person) => void

export class Notices {
  private readonly ctx: BridgeContext
  private readonly onNotice: NoticeListener | undefined
  private shownAt = -Infinity
  private isLost = false
  private cancelWaiting: Cancel | undefined

  constructor(ctx: BridgeContext, onNotice: NoticeListener | undefined) {
    this.ctx = ctx
    this.onNotice = onNotice
  }

  /** About the first operation of another peer's batch. */
  edited({ ops: [op], from }: Change): void {
    const { relay, keys } = this.ctx
    if (!op) return
    const peer = relay.peers.find(({ id }) => id === from)
    const name = peer?.name ?? 'Somebody'
    if (op.op === 'delete')
      return this.paced(`${name}: ${keys.tokOf(op.id) ? 'a channel' : 'something'} deleted`)
    if (op.type === 'channel')
      return this.paced(`${name}: a channel added (${textOf(op.props?.name)})`)
    const [prop] = Object.keys(op.props ?? {})
    const key = prop && keys.keyOf(op.id, prop)
    if (key) this.paced(`${name}: ${this.describe(key)}`, key, peer && personOf(peer))
  }

  undone(by: string | undefined, key: string | undefined): void {
    this.show(
      `${by ?? 'Somebody'} is changing ${key ? this.describe(key) : 'that'}: yours was undone`,
    )
  }

  /** Also each attempt to reconnect ends so. */
  connectionLost(): void {
    const { gone } = this.ctx.relay
    if (gone) return this.show('The session has ended: your project stays here')
    if (this.isLost) return
    this.isLost = true
    this.ctx.log('the connection to the session is down: changes here wait, and go once it is back')
    this.show('Connection to the session lost: your changes wait here')
  }

  back(lostKey: string | undefined): void {
    this.isLost = false
    this.ctx.log('back in the session')
    const lost = lostKey
      ? `: ${this.describe(lostKey)} was changed by somebody else meanwhile, theirs stays`
      : ''
    this.show(`Back in the session${lost}`)
  }

  private describe(key: string): string {
    return describe(
      key,
      (token) => textOf(this.ctx.mirror.local.get(`ch.${token}.name`)) || undefined,
    )
  }

  private paced(text: string, key?: string, who?: Person): void {
    const { timers } = this.ctx
    const wait = this.shownAt + PACE_MS - timers.monotonic()
    if (wait <= 0) return this.show(text, key, who)
    this.cancelWaiting?.()
    this.cancelWaiting = timers.after(wait, () => this.show(text, key, who))
  }

  private show(text: string, key?: string, who?: Person): void {
    const { fl, timers } = this.ctx
    if (timers.stopped || fl.closed) return
    this.cancelWaiting?.()
    this.shownAt = timers.monotonic()
    fl.notice(text, key, who)
    this.onNotice?.(text, who)
  }
}
