// One person of a session in which only automation is shared: a virtual Live, the real bridge and sync
// client, and the arrangement automation between them. Everyone starts from the same song.
import { join } from 'node:path'
import { Emitter, diffDocs } from '@vantoro/core'
import type { DocOp, SyncClient } from '@vantoro/core'
import {
  IdMap,
  LiveBridge,
  Shadow,
  liveAutomationReady,
  liveToDoc,
} from '../../app/engine/live/index.ts'
import { ArrangementAutomation, LiveMemoryIO } from '../../app/engine/reconcile/index.ts'
import type { AutomationStart } from '../../app/engine/reconcile/index.ts'
import { AlsFileIO } from '../../app/engine/sets/index.ts'
import { RelayApi } from '../../app/engine/storage/index.ts'
import type { Live } from '../../stand-ins/live/index.ts'
import { automationOf } from '../world/index.ts'
import type { SimComputer, SimSession, Simulation } from '../world/index.ts'

/** Tracks, returns, their devices and clips, in an order that is the same in every Live of the song. */
function objectsOf({ set: { tree } }: Live): string[] {
  return [...tree.order('tracks'), ...tree.order('returns'), 'master'].flatMap((id) => [
    id,
    ...tree.order(`devices:${id}`),
    ...tree.children(id, 'clip').map((clip) => clip.id),
  ])
}

export class AutomationPeer extends Emitter<{ reloaded: [] }> {
  readonly computer: SimComputer
  readonly bridge: LiveBridge
  readonly client: SyncClient
  readonly automation: ArrangementAutomation
  readonly shadow = new Shadow()
  readonly ids = new IdMap()
  readonly setPath: string
  readonly problems: string[] = []
  isReady = false
  lastChangeAt = 0
  holds = 0
  private docIds: string[] = []

  constructor({ defer }: Simulation, computer: SimComputer, session: SimSession) {
    super()
    const { name, log: logger } = computer
    this.computer = computer
    this.setPath = join(computer.homeDir, 'Song.als')
    this.bridge = new LiveBridge({ computer, logger })
    this.client = new RelayApi(session.server, { computer }).syncClient({
      room: session.room,
      key: session.editorKey,
      identity: { name, kind: 'live' },
    })
    this.automation = new ArrangementAutomation(this.client, {
      computer,
      logger,
      notify: (text) => this.bridge.notify(text),
    })
    this.automation.on('problem', (text) => this.problems.push(text))
    this.automation.on('unplaced', (text) => this.problems.push(text))
    this.bridge.on('changes', (changes) => {
      this.shadow.apply(changes)
      if (changes.upserts.length > 0) this.lastChangeAt = computer.clock.now()
    })
    defer(() => {
      this.automation.stop()
      this.client.close()
      this.bridge.close()
    })
  }

  get live(): Live {
    return this.computer.live
  }

  /** Without a host, this Live's song becomes the session. */
  async start(mode: AutomationStart, host?: AutomationPeer): Promise<void> {
    const { bridge, client, computer, ids } = this
    this.docIds = host?.docIds ?? objectsOf(this.live)
    client.connect()
    await client.whenSynced()
    await this.pair()
    if (!host) {
      const song = diffDocs(client.doc, liveToDoc(this.shadow, ids, client.doc))
      client.submit(
        song.flatMap((one) =>
          one.kind === 'create' ? [{ op: 'create', ...one.node } as DocOp] : [],
        ),
      )
    }
    const logger = computer.log
    const knows = (id: string): boolean => client.doc.has(id)
    const io = liveAutomationReady(bridge.welcome)
      ? new LiveMemoryIO(bridge, { computer, ids, knows, logger, clips: true, loops: true })
      : new AlsFileIO(this.setPath, this, {
          computer,
          logger,
          openInLive: (path) => this.reopen(path),
        })
    await this.automation.start(io, mode)
    await client.whenIdle()
  }

  hold(): () => void {
    this.holds++
    return () => this.holds--
  }

  expectSetPath(): void {}

  /** What Live plays, by the document's ids. */
  lanes(): Record<string, unknown> {
    const { ids } = this
    return Object.fromEntries(
      Array.from(automationOf(this.live).values(), ({ id, target, points, loop }) => [
        `${ids.toDoc(id)} ${ids.target(target, 'toDoc')}`,
        { points, loop },
      ]),
    )
  }

  private async pair(): Promise<void> {
    await this.bridge.connect()
    this.shadow.reset(await this.bridge.snapshot())
    this.ids.clear()
    objectsOf(this.live).forEach((id, i) => this.ids.bind(id, this.docIds[i]!))
    this.isReady = true
  }

  private async reopen(path: string): Promise<void> {
    this.isReady = false
    this.bridge.once('disconnected', () => void this.pair().then(() => this.emit('reloaded')))
    this.live.openFor(path)
  }
}
