// The smallest engine that uses every part of a simulated computer: it mirrors Live, keeps the tempo
// the same for everyone, and announces files to the others as scenes of the document.
import { join } from 'node:path'
import { SONG_ID } from '@vantoro/core'
import type { FileRef, SyncClient } from '@vantoro/core'
import { LiveBridge, Shadow } from '../../../app/engine/live/index.ts'
import type { LiveChanges, LiveCommand } from '../../../app/engine/live/index.ts'
import { FileSync, RelayApi } from '../../../app/engine/storage/index.ts'
import type { SimComputer, SimSession, Simulation } from './index.ts'

export class SmallEngine {
  readonly computer: SimComputer
  readonly bridge: LiveBridge
  readonly client: SyncClient
  readonly files: FileSync
  readonly shadow = new Shadow()
  /** Where the announced files are, by content; null while one is on its way. */
  readonly fetched = new Map<string, string | null>()

  constructor(
    { defer }: Simulation,
    computer: SimComputer,
    { server, room, editorKey: key }: SimSession,
  ) {
    const { name, log, clock, dataDir } = computer
    const api = new RelayApi(server, { computer })
    this.computer = computer
    this.bridge = new LiveBridge({ computer, logger: log })
    this.client = api.syncClient({
      room,
      key,
      logger: log,
      identity: { name, kind: 'live' },
      peer: `peer-${name}`,
    })
    this.files = new FileSync(api, room, key, join(dataDir, 'cache'), log)

    // The handler updates the shadow before it submits, so a tempo set in Live is already in both
    // places when `reconcile` compares them, and it isn't written back to Live.
    this.bridge.on('changes', (changes) => this.capture(changes))
    this.files.on('transfer', ({ name: file, direction, state }) =>
      log.info('transfer', { file, direction, state }),
    )
    this.client.on('status', (status) => log.info('status', { status }))
    // Every 2000 simulated milliseconds; the round isn't awaited, so a slow one can still be going
    // when the next begins.
    const stopTimer = clock.every(2000, () => void this.reconcile())
    // The timer goes first, so that no new round starts on a client or bridge that is being
    // closed.
    defer(() => {
      stopTimer()
      this.files.stop()
      this.client.close()
      this.bridge.close()
    })
  }

  async start(): Promise<this> {
    this.client.connect()
    await this.bridge.connect()
    // The snapshot needs a connected bridge; it gives the shadow the whole state that later
    // changes build on.
    this.shadow.reset(await this.bridge.snapshot())
    return this
  }

  /**
   * Puts the state that Live answers with into the shadow, less what newer changes have overtaken,
   * so the next `reconcile` compares with the result.
   */
  async apply(...commands: LiveCommand[]): Promise<void> {
    const { state } = await this.bridge.apply(commands)
    this.shadow.apply(this.shadow.withoutOvertaken(state))
  }

  /**
   * The reference travels as JSON in a scene's name, which `reconcile` parses on each computer,
   * the sharing one included.
   */
  async share(path: string): Promise<FileRef> {
    const ref = (await this.files.share(path))!
    const props = { name: JSON.stringify(ref) }
    const id = this.computer.newId()
    this.client.submit([{ op: 'create', id, type: 'scene', parent: SONG_ID, order: 'a0', props }])
    return ref
  }

  private capture(changes: LiveChanges): void {
    this.shadow.apply(changes)
    const { upserts, deletes } = changes
    this.computer.log.info('changes', { upserts: upserts.map(({ id }) => id), deletes })
    const tempo = upserts.find(({ id }) => id === SONG_ID)?.props.tempo
    if (tempo !== undefined) this.client.submit([{ op: 'set', id: SONG_ID, props: { tempo } }])
  }

  private async reconcile(): Promise<void> {
    if (!this.bridge.connected || this.client.status !== 'synced') return
    // Conflicts of offline work are left to the session's side.
    for (const id of this.client.holds()) this.client.unhold(id)
    const { doc } = this.client
    for (const { props } of doc.children(SONG_ID, 'scene')) {
      const ref = JSON.parse(props.name as string) as FileRef
      // `has` also counts the null entry, so content on its way, or announced by a second scene,
      // isn't fetched twice.
      if (this.fetched.has(ref.sha256)) continue
      this.fetched.set(ref.sha256, null)
      void this.files.fetch(ref).then((path) => this.fetched.set(ref.sha256, path))
    }
    const tempo = doc.get(SONG_ID)?.props.tempo
    // With 128 in the document and 120 in the shadow, Live is told 128; once the shadow holds 128
    // too, later rounds stop here.
    if (tempo === undefined || tempo === this.shadow.prop(SONG_ID, 'tempo')) return
    await this.apply({ c: 'set', id: SONG_ID, props: { tempo } })
  }
}
