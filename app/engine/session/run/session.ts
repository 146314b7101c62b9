// One joined or hosted session on this computer, from its start until the person leaves. It owns the
// connections to the relay and to Live and everything that runs between them.
import { join } from 'node:path'
import { Emitter, Queue, messageOf, noopLogger } from '@vantoro/core'
import type {
  Cancel,
  Logger,
  SessionKind,
  SyncClient,
  SyncError,
  SyncStatus,
  SyncSwitchName,
} from '@vantoro/core'
import type { SwitchesView } from '../../context/index.ts'
import { LiveBridge, ParamRenames, liveTakeReader } from '../../live/index.ts'
import { EditionRefusedError, liveInfoOf } from '../../setup/index.ts'
import { FileSync, NetWatch, RelayApi } from '../../storage/index.ts'
import { LiveSync, NOTE_LENGTH } from '../live-sync/index.ts'
import { takesBegun } from '../resume/index.ts'
import { KnownSessions, SessionStore, batchDatesOf } from '../store/index.ts'
import type { ResumePoint } from '../store/index.ts'
import type { UndoHistory } from '../undo/index.ts'
import { BusyWatch } from './busy-watch.ts'
import { joinFromCopy } from './join-from-copy.ts'
import type { JoinCopyDeps } from './join-from-copy.ts'
import { LiveFit } from './live-fit.ts'
import { LiveReconnector } from './live-reconnector.ts'
import { FORWARDED } from './options.ts'
import type { LivePrefs, SessionEvents, SessionOptions } from './options.ts'
import { PictureSharing } from './picture-sharing.ts'
import { RelayWatch } from './relay-watch.ts'
import { SessionReturnLanes } from './return-lanes.ts'
import { outdatedScriptMessage } from './script-check.ts'
import { SessionAutomation } from './session-automation.ts'

const KIND_TIMEOUT_MS = 5000
const LAST_BATCHES_MS = 3000
const SHARE_KNOWN_MS = 60_000

const DEFAULT_PREFS: LivePrefs = {
  syncTransport: false,
  syncPlay: false,
  syncRecord: false,
  syncLaunch: false,
  waitForPause: true,
}

const NET_CHANGES = { wake: 'the computer woke up', network: "the computer's network changed" }

export class Session extends Emitter<SessionEvents> {
  readonly opts: SessionOptions
  readonly api: RelayApi
  readonly bridge: LiveBridge
  readonly client: SyncClient
  readonly files: FileSync | undefined
  readonly pictures: PictureSharing | undefined
  readonly store: SessionStore | undefined
  readonly sync: LiveSync
  readonly undo: UndoHistory
  readonly automation: SessionAutomation | undefined
  /** Why the session stopped working with this Live. */
  refusedFor: string | null = null
  /** The relay names the session that the open Set comes from, as it has all of that one's song. */
  isFormerKnown = false

  private readonly log: Logger
  private readonly prefs: LivePrefs
  private readonly fit = new LiveFit()
  private readonly netWatch: NetWatch
  private readonly busyWatch: BusyWatch
  private readonly relayWatch: RelayWatch
  private readonly reconnector: LiveReconnector
  private readonly sharingKnown = new Queue()
  private stopSharingKnown: Cancel | undefined
  private readonly stopSignal = Promise.withResolvers<undefined>()
  private stopping: Promise<void> | undefined
  private offline = false

  constructor(opts: SessionOptions) {
    super()
    const { computer, link, peer, address = link.server, logger: log = noopLogger } = opts
    const { clock } = computer
    this.opts = opts
    this.log = log
    this.prefs = { ...DEFAULT_PREFS, ...opts.prefs }
    const api = (this.api = new RelayApi(link.server, { computer }))
    const bridge = (this.bridge = new LiveBridge({ computer, logger: log, ...opts.bridge }))
    const client = (this.client = this.buildClient())
    const cacheDir = opts.cacheDir ?? join(computer.dataDir, 'cache')
    this.files = opts.files === false ? undefined : this.buildFiles(cacheDir)
    this.pictures =
      opts.pictures &&
      new PictureSharing(client, { api, room: link.room, cache: opts.pictures, clock, log })
    const ownStore =
      peer === undefined ? undefined : SessionStore.forRoom(link.room, computer, log, address)
    this.store = (opts.state ?? ownStore) || undefined
    const sync = (this.sync = this.buildSync(cacheDir))
    this.undo = sync.undo

    this.busyWatch = new BusyWatch({
      bridge,
      clock,
      log,
      changed: (since) => this.emit('liveBusy', since),
    })
    this.relayWatch = new RelayWatch({
      api,
      client,
      log,
      changed: (info) => this.emit('offline', info),
    })
    this.netWatch = new NetWatch((what) => {
      client.checkConnection(NET_CHANGES[what])
      this.files?.retryNow()
      if (what === 'network') this.emit('networkChanged')
    }, computer)
    this.reconnector = new LiveReconnector({
      clock,
      log,
      connected: () => bridge.connected,
      ready: () => sync.isReady,
      connect: () => this.reconnectLive(),
      pair: () => this.pairLive(),
    })
    this.automation = opts.automation?.enabled === false ? undefined : this.buildAutomation()
    this.automation?.lanes.on('found', (lanes) => sync.resumer.files.lanesFound(lanes))
    sync.resumer.lanes =
      this.automation && new SessionReturnLanes(this.automation, { computer, log, bridge })
    this.listenToRelay()
    this.listenToSync()
  }

  get stopped(): boolean {
    return this.stopping !== undefined
  }

  get kind(): SessionKind | null {
    return this.fit.kind
  }

  /** Resolves when the session runs. Whoever gets a rejection calls `stop`. */
  async start(): Promise<void> {
    const { bridge, client, sync } = this
    await this.connectLive()
    this.checkMayGoOn()
    this.fit.learn(await this.askRoom())
    this.checkMayGoOn()
    bridge.on('edition', () => this.checkLive())
    bridge.on('modal', (dialog) => this.emit('liveWaits', dialog))
    this.greetLive()
    const version = bridge.welcome?.live.version
    if (version && !client.identity.app) client.setApp(`Ableton Live ${version}`)

    const point = await this.store?.loadLatest({ starting: true })
    this.checkMayGoOn()
    if (point) await this.restore(point)
    this.checkMayGoOn()
    this.pictures?.start()
    client.connect()
    this.netWatch.start()
    await client.whenSynced().catch(async (error: unknown) => {
      throw await this.relayWatch.joinError(error)
    })
    this.fit.learn(client.room)
    this.checkMayGoOn()
    this.busyWatch.start()
    const workedIn = await this.joinFromCopy()
    this.checkMayGoOn()

    await sync.start({ workedIn })
    sync.lanesSource = () => this.automation?.lanes
    await this.startLanes()
    // A return has read the Set's file, and not yet looked for what others drew meanwhile.
    if (this.automation?.isRealTime === false) this.automation.lanes.refresh()
    this.keepSharingKnown()
    bridge.on('disconnected', (reason) => this.liveWent(reason))
    if (!bridge.connected) this.liveWent('Live went while the session started')
  }

  /** `discard` forgets the room's state on this computer. */
  stop({ discard = false } = {}): Promise<void> {
    return (this.stopping ??= this.shutDown(discard))
  }

  setPrefs(prefs: Partial<LivePrefs>): void {
    Object.assign(this.prefs, prefs)
    if (prefs.waitForPause !== undefined) this.sync.setPauseApply(prefs.waitForPause)
    this.bridge.prefs(this.prefs)
  }

  /** Null removes it. */
  async setPicture(sha256: string | null): Promise<void> {
    await this.pictures?.set(sha256)
  }

  useKey(key: string): void {
    this.client.setKey(key)
    this.files?.setKey(key)
    this.api.useKey(key)
  }

  /** False for a viewer. */
  setSwitch(name: SyncSwitchName, on: boolean): boolean {
    return this.sync.setSwitch(name, on, this.client.identity.name)
  }

  /** At the person's request, after syncing paused; false when it can't start now. */
  pairAgain(): boolean {
    return this.reconnector.pairAgain()
  }

  /** The storage folder can be reached again. */
  folderBack(): void {
    if (this.stopped || this.refusedFor !== null) return
    this.files?.retryNow()
    const waits = this.sync.isReady
      ? "for the session to be wholly in Live (the end of the join's build)"
      : 'for Live to be paired with the session'
    const fields = this.sync.folderBack() ?? { waits }
    this.log.info("Vantoro's files can be reached again during the session", fields)
  }

  private buildClient(): SyncClient {
    const { computer, link, identity, peer, peerWord, appVersion, owner, account } = this.opts
    const { platform } = computer
    return this.api.syncClient({
      room: link.room,
      key: link.key,
      identity,
      logger: this.log,
      ...(peer && { peer, ...(peerWord && { peerWord }) }),
      ...(appVersion && { appVersion }),
      ...(appVersion && (platform === 'win32' || platform === 'darwin') && { os: platform }),
      ...(owner && { owner }),
      ...(account && { account }),
      ...this.opts.client,
    })
  }

  private buildFiles(cacheDir: string): FileSync {
    const { computer, link, transfers } = this.opts
    const readLocked = liveTakeReader(() => this.bridge.welcome?.pid, this.log, computer)
    const options = { ...(readLocked && { readLocked }), ...transfers }
    const files = new FileSync(this.api, link.room, link.key, cacheDir, this.log, options)
    files.on('waiting', ({ name }) =>
      this.note(`Vantoro: waiting for Live to release ${name} to share it`),
    )
    return files
  }

  private buildSync(presetsDir: string): LiveSync {
    const { opts, store, files, log } = this
    const { computer, link, identity, peer } = opts
    const { files: _, former, ...passedOn } = opts
    const renamesFile = peer === undefined ? null : join(computer.dataDir, 'param-renames.json')
    return new LiveSync(this.bridge, this.client, {
      ...passedOn,
      ...(store && { store }),
      ...(former && { former: SessionStore.forRoom(former, computer, log) }),
      ...(files && { files }),
      presetsDir,
      shareKnown: () => this.shareKnown(),
      marker: { room: link.room, server: link.server },
      me: { name: identity.name, ...(peer && { peer }) },
      paramRenames: opts.paramRenames ?? new ParamRenames(renamesFile, log, computer.clock),
      pause: { ...opts.pause, on: this.prefs.waitForPause },
      pauseLanes: () => this.automation?.pause(),
      clipEnvelopesKept: () => this.automation?.readsClips ?? false,
      lanesLive: () => this.automation?.isRealTime ?? false,
    })
  }

  private keepSharingKnown(): void {
    if (this.stopped) return
    void this.shareKnown()
    const { clock } = this.opts.computer
    this.stopSharingKnown = clock.every(SHARE_KNOWN_MS, () => void this.shareKnown(), true)
  }

  /** Never fails. The relay may be gone before the song goes on elsewhere, so everyone gets to know the same. */
  private shareKnown(): Promise<void> {
    const { store, api, client, log } = this
    const share = async (): Promise<void> => {
      if (!store || client.status !== 'synced') return
      const author = client.role === 'viewer' ? undefined : client.identity.name
      const at = { api, key: client.key, ...(author !== undefined && { author }) }
      const known = new KnownSessions(store, log)
      await known.exchange(at)
      const { former } = this.opts
      if (this.isFormerKnown || !former || !(await known.rooms()).has(former)) return
      this.isFormerKnown = true
      this.emit('formerKnown')
    }
    return this.sharingKnown.run(share).catch((error: unknown) => {
      log.warn("what the session has of the song's other ones wasn't shared", {
        error: messageOf(error),
      })
    })
  }

  private buildAutomation(): SessionAutomation {
    const { log, bridge, client, sync, opts } = this
    return new SessionAutomation(
      {
        computer: opts.computer,
        log,
        bridge,
        client,
        sync,
        report: (report) => this.emit('automation', report),
        problem: (problem) => this.emit('problem', problem),
        captured: () => {
          this.files?.lookAgain()
          sync.lookForSave()
        },
      },
      opts.automation,
    )
  }

  private listenToRelay(): void {
    const { client } = this
    client.on('key', (key) => this.useKey(key))
    client.on('status', (status, { error }) => this.onRelayStatus(status, error))
    client.on('error', (error) => this.onRelayError(error))
    client.on('merged', (merged) => {
      const note = mergedNote(merged.applied, merged.conflicts.length)
      if (note) this.note(note)
      for (const move of merged.movedToLanes)
        this.emit('takeMoved', { ...move, isInDeletedTime: true })
      this.emit('merged', merged)
    })
    client.on('peers', (peers) => {
      this.relayWatch.hostName = peers.find(({ host }) => host)?.name ?? this.relayWatch.hostName
      this.emit(
        'peers',
        peers.map(({ name }) => name),
      )
    })
  }

  private listenToSync(): void {
    const { sync } = this
    sync.on('ready', () => (this.undo.takesBegun = undefined))
    for (const event of FORWARDED) sync.on(event, (...args) => this.emit(event, ...args))
    sync.on('switches', (view, flips) => {
      this.followSwitches(view)
      this.emit('switches', view, flips)
    })
    sync.on('setChanged', (change) => {
      this.automation?.stop()
      this.emit('setChanged', change)
    })
    sync.on('setSaved', () => {
      this.files?.lookAgain()
      this.automation?.startInBackground('saved')
    })
  }

  private followSwitches({ transport, play, record, launch }: SwitchesView): void {
    const wanted = {
      syncTransport: transport.on,
      syncPlay: play.on,
      syncRecord: record.on,
      syncLaunch: launch.on || play.on,
    }
    const names = Object.keys(wanted) as (keyof typeof wanted)[]
    if (names.some((name) => this.prefs[name] !== wanted[name])) this.setPrefs(wanted)
  }

  private onRelayStatus(status: SyncStatus, error: string | undefined): void {
    if (status === 'offline') {
      if (!this.offline && this.sync.isReady) {
        const [does, then] =
          this.client.role === 'viewer'
            ? ['you watch', "what you change isn't kept"]
            : ['keep working', "your changes merge when it's back"]
        this.note(`Vantoro: offline — ${does}, ${then}`)
      }
      this.offline = true
      this.relayWatch.noteOffline()
    } else if (status === 'synced') {
      this.offline = false
      this.relayWatch.backOnline()
    }
    this.emit('relay', status, error)
  }

  private onRelayError(error: SyncError): void {
    this.relayWatch.onError(error)
    if (error.fatal) this.halt(error.message)
    if (error.removed) for (const part of [this.files, this.pictures]) part?.stop()
    this.emit('relayError', error)
  }

  private async connectLive(): Promise<void> {
    await this.bridge.connectWithRetry(({ message }) => this.emit('waitingForLive', message))
  }

  /** The room's kind and major version, to refuse an unfit Live before the relay is joined. */
  private async askRoom(): Promise<Parameters<LiveFit['learn']>[0]> {
    const { computer, link } = this.opts
    const timeout = Promise.withResolvers<undefined>()
    const cancel = computer.clock.after(KIND_TIMEOUT_MS, () => timeout.resolve(undefined), true)
    const asked = this.api.roomInfo(link.room, link.key).then(
      ({ room }) => room,
      () => undefined,
    )
    return Promise.race([asked, timeout.promise, this.stopSignal.promise]).finally(cancel)
  }

  /** True when the Set that is open afterwards may hold work of the person's. */
  private async joinFromCopy(): Promise<boolean> {
    const { computer, joinCopy, mode, take } = this.opts
    if (!joinCopy || mode !== 'join' || !take || !this.files) return false
    const { log, bridge, client } = this
    let mayHoldWork = false
    const deps: JoinCopyDeps = {
      computer,
      log,
      bridge,
      client,
      resync: this.sync.resync,
      stopped: () => this.stopped,
      whenStopped: this.stopSignal.promise,
      report: (event) => this.emit('joinCopy', event),
      reconnect: async () => {
        this.emit('waitingForLive', 'Live is opening the Set.')
        await this.connectLive()
        this.checkMayGoOn()
        this.greetLive()
      },
      mayHoldWork: () => (mayHoldWork = true),
    }
    const copy = await joinFromCopy(deps, joinCopy)
    this.sync.openedCopy(copy)
    if (copy?.sounds && this.automation) this.automation.lanes.sharesForGiver = true
    return mayHoldWork
  }

  /** After each wait of the start. */
  private checkMayGoOn(): void {
    if (this.stopped) throw new Error('You left the session.')
    if (this.refusedFor !== null) throw new EditionRefusedError(this.refusedFor)
    const refusal = this.fit.refusal(this.bridge.welcome)
    if (refusal) throw refusal
  }

  /** Joining then fetches only what came after the point. */
  private async restore(point: ResumePoint): Promise<void> {
    try {
      const { doc: snapshot, seq } = point
      this.client.restore({ snapshot, seq, batchDates: batchDatesOf(point) })
      this.sync.restore(point)
      this.undo.takesBegun = await takesBegun(point, this.store!)
    } catch (error) {
      this.log.warn("the stored point's document can't be used", { error: messageOf(error) })
    }
  }

  /** What every Live that the session accepts is told, and what is told of it. */
  private greetLive(): void {
    const { welcome } = this.bridge
    if (!welcome) return
    const [version, set] = [welcome.live.version, welcome.set.name]
    this.tellLive()
    this.emit('liveConnected', { ...(version && { version }), ...(set && { set }) })
    const message = outdatedScriptMessage(welcome)
    if (message) {
      this.emit('problem', { nodeId: '', code: 'script_outdated', message })
      if (this.opts.notifyInLive !== false) this.bridge.notify(`Vantoro: ${message}`)
    }
    this.bridge.prefs(this.prefs)
  }

  private tellLive(): void {
    const live = liveInfoOf(this.bridge.welcome)
    if (live) this.client.setLive(live)
  }

  /** False when the session can't go on with the Live that is there now. */
  private checkLive(): boolean {
    if (this.stopped || this.refusedFor !== null) return false
    const refusal = this.fit.refusal(this.bridge.welcome)?.message
    if (refusal === undefined) {
      this.tellLive()
      return true
    }
    this.refusedFor = refusal
    this.log.warn('stopped for this Live (its edition or version)', { message: refusal })
    this.halt(refusal)
    this.emit('refused', refusal)
    return false
  }

  private liveWent(reason: string): void {
    if (this.stopped) return
    this.emit('liveDisconnected', reason)
    this.reconnector.reconnect()
  }

  private async reconnectLive(): Promise<boolean> {
    await this.connectLive()
    if (!this.checkLive()) return false
    this.greetLive()
    return true
  }

  private async startLanes(): Promise<void> {
    const { sharedLiveSet, resumer } = this.sync
    const resumed = resumer.resumedLanes !== undefined
    await this.automation?.start(sharedLiveSet ? 'host' : resumed ? 'union' : 'join')
  }

  private async pairLive(): Promise<void> {
    await this.sync.resyncWithLive()
    await this.startLanes()
    if (this.sync.isReady) this.automation?.lanes.refresh()
  }

  /** Nothing is synced any more, and the session waits for the person to leave. */
  private halt(why: string): void {
    this.reconnector.stop()
    this.sync.stop()
    this.files?.leave()
    this.automation?.stop()
    this.bridge.notify(`Vantoro stopped: ${why}`.slice(0, NOTE_LENGTH))
  }

  private note(text: string): void {
    if (this.opts.notifyInLive !== false) this.bridge.notify(text.slice(0, NOTE_LENGTH))
  }

  private async shutDown(discard: boolean): Promise<void> {
    const warn = (message: string) => (error: unknown) =>
      this.log.warn(message, { error: messageOf(error) })
    const notSaved = warn("could not save the session's state")
    this.stopSignal.resolve(undefined)
    // Live drops the automation of what it loads, and nobody would write it again.
    this.sync.hold()
    const { reconnector, netWatch, busyWatch, relayWatch, undo, automation } = this
    for (const part of [reconnector, netWatch, busyWatch, relayWatch, undo, automation])
      part?.stop()
    this.stopSharingKnown?.()
    this.pictures?.stop()
    this.files?.leave()
    if (discard) this.files?.stop()
    else await this.sync.flush().catch(notSaved)
    await this.sync.release().catch(warn('could not end the captures'))
    this.sync.stop()
    // Live stayed paired during those waits: a start or a save may have started it again.
    automation?.stop()
    if (!discard) await this.sync.noteEnd().catch(notSaved)
    if (discard) await this.store?.clear().catch(warn("could not forget the session's state"))
    else if (
      this.client.status !== 'closed' &&
      (this.client.pendingOps > 0 || this.client.isMerging)
    )
      await this.client.whenIdle(LAST_BATCHES_MS).catch(() => {})
    if (!discard) {
      await this.sync.confirmSave().catch(notSaved)
      await this.store?.layBeside()
    }
    this.client.close()
    this.bridge.close()
  }
}

function mergedNote(applied: number, conflicts: number): string | undefined {
  if (conflicts > 0) {
    const edits = conflicts === 1 ? 'edit' : 'edits'
    return `Vantoro: ${conflicts} offline ${edits} collided with others' — you hear your version; decide in the Vantoro window (conflicts)`
  }
  return applied > 0 ? 'Vantoro: back in sync — your offline changes were merged' : undefined
}
