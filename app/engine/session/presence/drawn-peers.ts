// Draws the other peers in Live: their selection, playhead and ranges, under Live's ids.
import { SHA256_RE } from '@vantoro/core'
import type { BeatRange, Cancel, Focus, PeerInfo } from '@vantoro/core'
import type { SyncContext } from '../../context/index.ts'

/** A short drop of the connection doesn't make everyone vanish and come back. */
const OFFLINE_PRESENCE_MS = 5000

type Context = Pick<SyncContext, 'bridge' | 'client' | 'ids' | 'status' | 'clock'>

export interface DrawnPeersOptions {
  notifyInLive?: boolean
  /** The folder of the peers' pictures as pixels. */
  avatars?: string
}

export class DrawnPeers {
  private readonly ctx: Context
  private readonly options: DrawnPeersOptions
  private sent = ''
  private offlineTimer: Cancel | undefined

  constructor(ctx: Context, options: DrawnPeersOptions) {
    this.ctx = ctx
    this.options = options
  }

  send(peers: readonly PeerInfo[]): void {
    const { bridge, status } = this.ctx
    if (this.options.notifyInLive === false || !status.ready) return
    const list = peers
      .toSorted((a, b) => (a.clientId < b.clientId ? -1 : 1))
      .map((peer) => this.entryOf(peer))
    const text = JSON.stringify(list)
    if (text === this.sent) return
    this.sent = text
    bridge.presence(list, this.options.avatars)
  }

  /** A Live that was just paired knows of nobody. */
  sendAgain(): void {
    this.sent = ''
    this.send(this.ctx.client.peers)
  }

  clearSoon(): void {
    const clear = (): void => {
      this.offlineTimer = undefined
      this.send([])
    }
    this.offlineTimer ??= this.ctx.clock.after(OFFLINE_PRESENCE_MS, clear, true)
  }

  cancelClear(): void {
    this.offlineTimer?.()
    this.offlineTimer = undefined
  }

  /** After a refusal the session stays open until the person leaves it, and draws nobody any more. */
  stop(): void {
    this.cancelClear()
    this.send([])
  }

  private entryOf({ clientId, name, color, picture, joinedAt, focus }: PeerInfo): object {
    const inLive = focus ? this.focusInLive(focus) : {}
    return {
      id: clientId,
      name,
      color,
      ...(picture && SHA256_RE.test(picture) && { picture }),
      joinedAt,
      ...(Object.keys(inLive).length > 0 && { focus: inLive }),
    }
  }

  private focusInLive(focus: Focus): object {
    const { ids, client } = this.ctx
    const { trackId, clipId, deviceId, playing, recording, playhead, view, cursor, range, drag } =
      focus
    const since = playhead?.t === undefined ? null : client.fromRelayTime(playhead.t)
    const rangeInLive = ({ start, end, trackIds = [] }: BeatRange): object => ({
      start,
      end,
      ...(trackIds.length > 0 && { trackIds: trackIds.map((id) => ids.toLive(id)) }),
    })
    const moving = playing && playhead
    return {
      ...(trackId && { trackId: ids.toLive(trackId) }),
      ...(clipId && { clipId: ids.toLive(clipId) }),
      ...(deviceId && { deviceId: ids.toLive(deviceId) }),
      ...(playing && { playing }),
      ...(recording && { recording }),
      ...(moving && {
        playhead: { at: moving.at, bpm: moving.bpm, since: since ?? undefined, loop: moving.loop },
      }),
      ...(view && { view }),
      ...(cursor !== undefined && { cursor }),
      ...(range && { range: rangeInLive(range) }),
      ...(range && drag && { drag: rangeInLive(drag) }),
    }
  }
}
