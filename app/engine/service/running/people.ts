// Who is in the session: the view's list, the lines about who came and went, and the notice about Lives
// that differ.
import { nodePath, valuesEqual } from '@vantoro/core'
import type { LiveInfo, PeerInfo } from '@vantoro/core'
import { TOLD_LIVES } from '../../live/index.ts'
import type { Actor } from '../../session/index.ts'
import { liveInfoOf, newestLive, peerLiveView, versionNotice } from '../../setup/index.ts'
import type { PersonLive } from '../../setup/index.ts'
import type { ServiceContext } from '../base/index.ts'
import type { PeerView } from '../types/index.ts'
import type { RunningSession } from './running-session.ts'

export const actorOf = ({
  name,
  color,
  picture,
}: Pick<PeerInfo, 'name' | 'color' | 'picture'>): Actor => ({
  name,
  color,
  ...(picture && { picture }),
  me: false,
})

export class People {
  /** The client ids of those whom the host removed: their going isn't told as leaving. */
  readonly removed = new Set<string>()

  private readonly ctx: Pick<ServiceContext, 'state' | 'store' | 'live' | 'log' | 'config'>
  private readonly run: Pick<
    RunningSession,
    'view' | 'session' | 'hosting' | 'pushActivity' | 'notice'
  >
  /** By client id; null before the first list, which announces nobody. */
  private known: Map<string, Actor> | null = null
  private versions: { id: string; body: string } | undefined
  /** The Lives that the person read about in earlier sessions. */
  private readonly told: readonly string[]

  constructor(ctx: People['ctx'], run: People['run']) {
    this.ctx = ctx
    this.run = run
    this.told = ctx.config.current.toldLives ?? []
  }

  updatePeers(peers: readonly PeerInfo[] = this.run.session.client.peers): void {
    const { view, session } = this.run
    const others = peers.filter(({ clientId }) => clientId !== session.client.clientId)
    this.announce(new Map(others.map((peer) => [peer.clientId, actorOf(peer)])))

    const mine = liveInfoOf(this.ctx.live.welcome) ?? session.client.identity.live
    const lives: PersonLive[] = [
      ...(mine ? [{ name: this.ctx.state.profile.name, me: true, live: mine }] : []),
      ...others.flatMap(({ name, live }) => (live ? [{ name, me: false, live }] : [])),
    ]
    const newest = newestLive(lives.map(({ live }) => live.version))
    others.sort((a, b) => a.joinedAt - b.joinedAt)
    const entries = [
      this.ownEntry(mine, newest),
      ...others.map((peer) => this.entryOf(peer, newest)),
    ]
    this.noteVersions(lives)
    if (valuesEqual(view.peers, entries)) return
    view.peers = entries
    this.ctx.store.changed()
  }

  private announce(now: Map<string, Actor>): void {
    const before = this.known ?? now
    this.known = now
    const gone = [...before].filter(([id]) => !now.has(id) && !this.removed.has(id))
    const come = [...now].filter(([id]) => !before.has(id))
    // Whoever only has another connection, as all have once a relay was away, was here all along.
    const tell = (kind: 'left' | 'joined', some: typeof gone, others: typeof gone): void => {
      for (const [, actor] of some) {
        if (others.some(([, other]) => valuesEqual(other, actor))) continue
        this.run.pushActivity({ kind, actor, text: `${kind} the session` })
      }
    }
    tell('left', gone, come)
    tell('joined', come, gone)
  }

  private ownEntry(live: LiveInfo | undefined, newest: string | null): PeerView {
    const {
      session: { client },
      hosting,
      view,
    } = this.run
    const version = this.ctx.live.welcome?.live.version
    return {
      id: client.clientId ?? 'me',
      ...this.ctx.state.profile,
      ...(hosting?.record.ownerKey && { host: true }),
      me: true,
      kind: 'live',
      role: client.role ?? 'editor',
      ...(version && { app: `Ableton Live ${version}` }),
      ...(live && { live: peerLiveView(live, newest, true) }),
      joinedAt: view.startedAt,
    }
  }

  private entryOf(peer: PeerInfo, newest: string | null): PeerView {
    const { clientId, host, kind, role, app, live, focus, joinedAt } = peer
    const { doc } = this.run.session.client
    const node = focus?.clipId ?? focus?.deviceId ?? focus?.trackId
    return {
      id: clientId,
      ...actorOf(peer),
      ...(host && { host }),
      kind,
      role,
      ...(app && { app }),
      ...(live && { live: peerLiveView(live, newest, false) }),
      ...(node && doc.get(node) && { focus: nodePath(doc, node) }),
      ...(focus?.playing && { playing: true }),
      ...(focus?.recording && { recording: true }),
      joinedAt,
    }
  }

  private noteVersions(lives: PersonLive[]): void {
    const { store, log, config } = this.ctx
    const lines = lives.map(
      ({ name, live }) => `${name}: ${live.version}, helper ${live.helper ?? 'unknown'}`,
    )
    const isNews = lines.some((line) => !this.told.includes(line))
    const notice = isNews ? versionNotice(lives) : null
    if (notice?.body === this.versions?.body) return
    store.dismiss(this.versions?.id)
    this.versions = undefined
    if (!notice) return
    log.info("the session's Lives are of several versions", { lives: lines })
    this.versions = { id: this.run.notice({ level: 'info', ...notice }), body: notice.body }
    const toldLives = (told: readonly string[] = []): string[] =>
      [...new Set([...told, ...lines])].slice(-TOLD_LIVES)
    // Unwritten, it is only told once more.
    config.save((stored) => ({ toldLives: toldLives(stored.toldLives) })).catch(() => {})
  }
}
