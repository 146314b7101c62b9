// A Set may have had a session before the one that it is in now. Whoever opens the former one would work there
// alone, so its host tells them that the song goes on. The way there is for a person to hand out.
import { isPlainObject, messageOf, parseJson } from '@vantoro/core'
import { samePath } from '../../live/index.ts'
import { RelayApi, checkSession } from '../../storage/index.ts'
import type { Flow, ServiceContext } from '../base/index.ts'
import type { HostedRecord } from '../records/records.ts'
import type { RunningSession } from './running-session.ts'

const LOOK_MS = 30_000
/** Longer ones are others': the pictures of a lent plug-in come the same way. */
const LONGEST_BYTES = 100

export class FormerSessions implements Flow {
  private readonly ctx: ServiceContext

  constructor(ctx: ServiceContext) {
    this.ctx = ctx
  }

  wire(run: RunningSession): void {
    const { client } = run.session
    run.defer(client.on('direct', (from, body) => this.hear(run, from, body)))
    /** By room: who was there at the last look. */
    const seen = new Map<string, string>()
    let looking = false
    const look = async (): Promise<void> => {
      if (looking || !run.phase.ready) return
      looking = true
      for (const former of await this.formerOf(run).catch(() => []))
        await this.tell(run, former, seen)
      looking = false
    }
    run.defer(this.ctx.computer.clock.every(LOOK_MS, () => void look(), true))
  }

  /** Those that this computer hosted. Nobody gets into a private one while it doesn't. */
  private async formerOf({ link }: RunningSession): Promise<HostedRecord[]> {
    const { records, computer } = this.ctx
    const { hosted, joined } = await records.load()
    const set = [...hosted, ...joined].find(({ room }) => room === link.room)?.set
    const isFormer = (record: HostedRecord): boolean =>
      !!set &&
      !!record.set &&
      record.room !== link.room &&
      samePath(record.set, set, computer.platform)
    return hosted.filter((record) => record.ownerKey && !record.private && isFormer(record))
  }

  /** A session that can't be reached has nobody to tell. */
  private async tell(
    run: RunningSession,
    { server, room, editorKey: key, ownerKey: owner }: HostedRecord,
    seen: Map<string, string>,
  ): Promise<void> {
    const { computer, state, log } = this.ctx
    try {
      const api = new RelayApi(server, { computer })
      const { peers, people } = await checkSession({ server, room, key }, api)
      const who = peers.join('\n')
      if (who === seen.get(room) || !run.isCurrent) return
      seen.set(room, who)
      // They may have opened it on another computer.
      if (!who || people.some(({ host }) => host)) return
      const identity = { ...state.profile, kind: 'live' } as const
      const reconnect = { enabled: false }
      const client = api.syncClient({ room, key, identity, reconnect, ...(owner && { owner }) })
      try {
        client.connect()
        await client.whenSynced()
        for (const { clientId } of client.peers)
          client.sendDirect(clientId, Buffer.from(JSON.stringify({ goesOn: true })))
        log.info('people in a former session of the Set were told that it goes on', { room })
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
    const host = run.session.client.peers.find(({ clientId }) => clientId === from)
    if (!isPlainObject(said) || !said.goesOn || !host?.host) return
    const title = `There is a newer session of “${run.view.name}”`
    const text = `${host.name} works there now, with the same Set. Ask ${host.name} for its link.`
    // The host says so again whenever somebody comes or goes.
    this.ctx.store.removeNotices((notice) => notice.title === title && notice.body !== text)
    run.notice({ level: 'warning', title, body: text })
  }
}
