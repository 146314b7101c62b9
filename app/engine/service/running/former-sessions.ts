// A Set may have had a session before the one that is hosted from it now. Whoever opens the former one
// would work there alone, so they are told where its people are.
import { messageOf, parseJson, isPlainObject } from '@vantoro/core'
import { parseLink } from '../../access/index.ts'
import type { LinkParts } from '../../access/index.ts'
import { samePath } from '../../live/index.ts'
import { RelayApi, checkSession } from '../../storage/index.ts'
import type { Flow, ServiceContext } from '../base/index.ts'
import type { RunningSession } from './running-session.ts'

const LOOK_MS = 30_000
/** Longer ones are others': the pictures of a lent plug-in come the same way. */
const LONGEST_BYTES = 10_000

export class FormerSessions implements Flow {
  private readonly ctx: ServiceContext

  constructor(ctx: ServiceContext) {
    this.ctx = ctx
  }

  wire(run: RunningSession): void {
    const { client } = run.session
    run.defer(client.on('direct', (from, body) => this.hear(run, from, body)))
    if (!run.hosting) return
    /** By room: who was there at the last look. */
    const seen = new Map<string, string>()
    let looking = false
    const look = async (): Promise<void> => {
      if (looking || !run.phase.ready) return
      looking = true
      for (const link of await this.formerOf(run).catch(() => [])) await this.tell(run, link, seen)
      looking = false
    }
    run.defer(this.ctx.computer.clock.every(LOOK_MS, () => void look(), true))
  }

  private async formerOf({ hosting, link }: RunningSession): Promise<LinkParts[]> {
    const { records, computer } = this.ctx
    const { set } = hosting!.record
    const { hosted, joined } = await records.load()
    const isFormer = (record: { room: string; set?: string }): boolean =>
      !!set &&
      !!record.set &&
      record.room !== link.room &&
      samePath(record.set, set, computer.platform)
    // Nobody gets into a private session that this computer doesn't host now.
    const open = hosted.filter((record) => !record.private && isFormer(record))
    return [
      ...open.map(({ server, room, editorKey: key }) => ({ server, room, key })),
      ...joined.filter(isFormer).flatMap((record) => parseLink(record.link) ?? []),
    ]
  }

  /** A session that can't be reached has nobody to tell. */
  private async tell(
    run: RunningSession,
    link: LinkParts,
    seen: Map<string, string>,
  ): Promise<void> {
    const { computer, state, log } = this.ctx
    const { server, room, key } = link
    try {
      const api = new RelayApi(server, { computer })
      const { peers } = await checkSession(link, api)
      const who = peers.join('\n')
      if (who === seen.get(room) || !run.isCurrent) return
      seen.set(room, who)
      if (!who) return
      const identity = { ...state.profile, kind: 'live' } as const
      const client = api.syncClient({ room, key, identity, reconnect: { enabled: false } })
      try {
        client.connect()
        await client.whenSynced()
        const { edit, view } = run.view.invite
        for (const { clientId, role } of client.peers) {
          const goesOn = role === 'viewer' ? view : edit
          client.sendDirect(clientId, Buffer.from(JSON.stringify({ goesOn })))
        }
        log.info('people in a former session of the Set were told of this one', { room })
      } finally {
        client.close()
      }
    } catch (error) {
      log.debug("a former session of the Set wasn't reached", { room, error: messageOf(error) })
    }
  }

  private hear(run: RunningSession, from: string, body: Uint8Array): void {
    if (body.length > LONGEST_BYTES) return
    const said = parseJson(Buffer.from(body).toString())
    const url = isPlainObject(said) ? said.goesOn : undefined
    if (typeof url !== 'string' || !parseLink(url)) return
    const host = run.session.client.peers.find(({ clientId }) => clientId === from)?.name
    const title = `There is a newer session of “${run.view.name}”`
    this.ctx.store.removeNotices((notice) => notice.title === title)
    run.notice({
      level: 'warning',
      title,
      body: `${host ?? 'Somebody'} has started it from the same Set, and works there now. What you do here stays here.`,
      action: { label: 'Show it', command: 'link.open', params: { url } },
    })
  }
}
