// A running Live: the program with its windows and its main thread, the Set it has open, the person in
// front of it, and the Remote Script through which the app sees all that.
import { appendFileSync, existsSync, statSync, utimesSync, writeFileSync } from 'node:fs'
import { basename } from 'node:path'
import {
  type Cancel,
  type Clock,
  type Logger,
  type NewId,
  newId,
  noopLogger,
  systemClock,
} from '@vantoro/core'
import { PlayerHost } from '../player/index.ts'
import { Dialog } from './dialog.ts'
import { markPack } from './file/file-refs.ts'
import { writeLibrary } from './file/library.ts'
import { readSet } from './file/read-set.ts'
import { replaceFile } from './file/replace-file.ts'
import type { SaveOptions } from './file/document.ts'
import { packSet } from './file/write-set.ts'
import { Habits } from './habits/index.ts'
import { InputTracker } from './input-tracker.ts'
import { install, writeProgram, type Install } from './install.ts'
import { MainThread } from './main-thread.ts'
import { leversOf, type Levers } from './levers/index.ts'
import { checkOptions, type LiveOptions } from './options.ts'
import { PlayerFeed } from './player-feed.ts'
import { PluginList } from './plugin-list.ts'
import { Refusals } from './refusals.ts'
import { editionOf, minorOf, type Rig } from './rig.ts'
import { Automation } from './script/automation.ts'
import { AddOns } from './script/add-ons.ts'
import { beat } from './script/devices-bin.ts'
import { writeDiscovery } from './script/discovery.ts'
import {
  FEATURES,
  PropertyAccess,
  SERVICES,
  type Service,
  type ServiceState,
} from './script/features.ts'
import { RemoteScript } from './script/remote-script.ts'
import { editionRecord } from './script/welcome.ts'
import { BEATS_MAX } from './set/keys.ts'
import { demoSet, freshSet, fullSet } from './set/new-set.ts'
import { OpenSet } from './set/open-set.ts'

const DEFAULTS = {
  port: 0,
  tickMs: 40,
  liveVersion: '12.4.16',
  edition: 'suite',
  nativeGen: 400,
  nativeFadesDelay: 0,
  nativeTextsPerStep: 1000,
  slowApplyTicks: 0,
  lanesDelayMs: 0,
  maxLoadSeconds: 0,
  freezeMs: 500,
  songLengthLimit: BEATS_MAX,
  localView: false,
  player: true,
} as const

type Settled = LiveOptions & { [K in keyof typeof DEFAULTS]: NonNullable<LiveOptions[K]> }

/** Something that the app told Live, kept for tests to read. */
export interface Notification {
  what: 'notify' | 'flash' | 'presence' | 'prefs' | 'command'
  said: unknown
}

/** Live's own new Set as a file, by its version and edition: tests start hundreds of Lives. */
const newSets = new Map<string, Buffer>()

export class Live {
  readonly options: Settled
  readonly clock: Clock
  readonly log: Logger
  readonly newId: NewId
  readonly pid: number
  readonly env: NonNullable<LiveOptions['env']>
  readonly rig: Rig
  readonly install: Install
  readonly habits = new Habits()
  readonly thread = new MainThread()
  readonly inputTracker = new InputTracker(this)
  readonly dialog = new Dialog(this)
  readonly refusals = new Refusals()
  readonly script: RemoteScript
  readonly automation = new Automation(this)
  readonly services: Record<Service, ServiceState>
  reach: PropertyAccess
  readonly record: Notification[] = []
  readonly pluginList: PluginList
  readonly playerHost: PlayerHost
  readonly playerFeed = new PlayerFeed(this)
  addOns: AddOns
  /** The Set holds a device that this edition doesn't include, and can't be saved. */
  demoSet = false
  undoKeys = { undo: false, redo: false }
  /** How long responses to commands are delayed. */
  lateMs = 0
  /** What a person or the computer does. */
  readonly do: Levers = leversOf(this)
  set: OpenSet
  /** The person has quit Live, or it has crashed. */
  onQuit = (): void => {}
  /** The app has written this into the status line. */
  onStatusLine = (_text: string): void => {}
  private forget: (() => void) | null = null
  private readonly waits = new Set<Cancel>()
  private readonly ended: Cancel[] = []

  constructor(options: LiveOptions = {}) {
    checkOptions(options)
    this.options = { ...DEFAULTS, ...options }
    const {
      clock = systemClock,
      log = noopLogger,
      edition,
      liveVersion,
      maxTracks,
      linksLimited,
    } = this.options
    this.clock = clock
    this.log = log
    this.newId = options.newId ?? newId
    this.pid = options.pid ?? process.pid
    this.env = options.env ?? process.env
    this.rig = {
      version: liveVersion,
      minor: minorOf(liveVersion),
      edition: editionOf(edition, { maxTracks, linksLimited }),
      plugins: [],
      max: !options.noMax,
      packs: new Map(),
    }
    for (const [id, [root, name]] of Object.entries(options.packs ?? {})) {
      markPack({ root, id, name })
      this.rig.packs.set(id, root)
    }
    const states = SERVICES.map((service) => [service, options.services?.[service] ?? 'ready'])
    this.services = Object.fromEntries(states) as Record<Service, ServiceState>
    this.reach = new PropertyAccess(options.lacks ?? [], this.services)
    for (const [name, setting] of Object.entries(options.habits ?? {})) {
      this.habits.turn(name, setting)
    }
    this.install = install(this.rig.minor, this.editionName, options.installDir)
    this.script = new RemoteScript(this, options.token)
    this.pluginList = new PluginList(this)
    this.playerHost = new PlayerHost({
      folder: this.playerFolder,
      version: options.playerVersion,
      wrote: (path) => this.wrote(path),
    })
    this.set = this.emptySet()
    this.addOns = this.savedAddOns()
  }

  get playerFolder(): string {
    return this.options.playerDir ?? this.install.player
  }

  get editionName(): string {
    const { product } = this.rig.edition
    return product[0]!.toUpperCase() + product.slice(1)
  }

  get program(): string {
    return this.options.liveProgram ?? this.install.program
  }

  get endpoint(): { port: number; token: string } {
    return { port: this.script.port, token: this.script.token }
  }

  async start(): Promise<this> {
    const { setFile, discoveryFile, devicesFile, port } = this.options
    const saved = setFile !== undefined && existsSync(setFile)
    this.take(this.load(saved ? setFile : undefined))
    if (setFile !== undefined && !saved) this.save(setFile)
    await this.script.listen(port)
    this.writeNewSet()
    writeLibrary(this)
    writeProgram(this.install.program, this.endpoint, this.options)
    if (discoveryFile !== undefined) this.forget = writeDiscovery(discoveryFile, this)
    if (devicesFile !== undefined) this.ended.push(beat(devicesFile, this))
    this.log.info('Live runs', { port: this.script.port, set: this.set.record.path })
    return this
  }

  /** Ends silently, as a crash does when `tidy` is false: the discovery file stays. */
  async stop(tidy = true): Promise<void> {
    if (tidy) this.forget?.()
    for (const end of [...this.waits, ...this.ended]) end()
    this.inputTracker.close()
    this.automation.stop()
    this.playerFeed.stop()
    this.set.close()
    await this.script.close()
    if (!this.options.installed) this.install.remove()
  }

  /** Another Set takes the place of the open one; without a path a new one. */
  open(path?: string): void {
    const next = this.load(path)
    this.set.close()
    this.take(next)
    this.script.restart()
  }

  /** Somebody starts Live's program with a Set file. */
  openFor(path: unknown): void {
    const opened = this.do.open(typeof path === 'string' ? { path } : {})
    opened.catch((error: unknown) =>
      this.log.warn('the Set can’t be opened', { path, error: String(error) }),
    )
  }

  /** Replaces the Set's file whole, as Live does. */
  save(path = this.set.record.path): void {
    if (path === undefined) throw new Error('the Set was never saved: it needs a path')
    this.write(path)
    this.set.dirty = false
    if (path === this.set.record.path) return
    this.set.record = { ...this.set.record, path, name: basename(path, '.als') }
    this.script.push({ t: 'set', set: this.set.record })
  }

  /** A copy beside the open Set, which stays as unsaved as it was. */
  write(path: string): number {
    const part = `${path}.tmp`
    this.habits.saving(this.set)
    writeFileSync(
      part,
      packSet(this.set, path, { ...this.fileOptions, players: this.addOns.players }),
    )
    this.wrote(part)
    replaceFile(part, path)
    return statSync(path).size
  }

  /** Dates a file that Live has just written by Live's clock. */
  wrote(path: string): void {
    if (this.clock === systemClock) return
    const now = new Date(this.clock.now())
    utimesSync(path, now, now)
  }

  get fileOptions(): SaveOptions {
    const { version, minor } = this.rig
    const windows = (this.options.platform ?? process.platform) === 'win32'
    return { version, minor, windows, ...(this.options.olderSet && { older: true }) }
  }

  readonly offers = (feature: string): boolean =>
    FEATURES.includes(feature) && !this.options.lacks?.includes(feature)

  /** A part of the script starts or stops. */
  serve(service: Service, state: ServiceState): void {
    this.services[service] = state
    this.reach = new PropertyAccess(this.options.lacks ?? [], this.services)
  }

  addToRecord(what: Notification['what'], said: unknown): void {
    this.record.push({ what, said })
    const file = { flash: this.options.flashFile, presence: this.options.peersFile }[
      what as 'flash'
    ]
    if (file !== undefined) appendFileSync(file, JSON.stringify(said) + '\n')
  }

  /** Time that Live takes for something. */
  pass(ms: number): Promise<void> {
    return new Promise((resolve) => {
      const cancel = this.clock.after(ms, () => {
        this.waits.delete(cancel)
        resolve()
      })
      this.waits.add(cancel)
    })
  }

  /** A Set file, without opening it. */
  read(path: string): OpenSet {
    const set = this.emptySet()
    readSet(set, path)
    set.record = { ...set.record, path, name: basename(path, '.als') }
    return set
  }

  private load(path: string | undefined): OpenSet {
    const set = path === undefined ? this.newSet() : this.read(path)
    this.habits.opened(set)
    return set
  }

  private newSet(): OpenSet {
    const set = this.emptySet()
    if (this.options.fill) set.build(() => fullSet(set, this.options.fill!))
    else if (this.options.demo) set.build(() => demoSet(set))
    else set.build(() => freshSet(set, this.options.tracks, this.options.returns))
    return set
  }

  private take(set: OpenSet): void {
    this.set = set
    this.addOns = this.savedAddOns()
    this.demoSet = this.holdsDeviceOff()
  }

  private savedAddOns(): AddOns {
    this.playerFeed.stop()
    this.set.ui.watcher = () => this.playerFeed.update()
    this.set.ui.launcher = (what, id) => this.playerFeed.launch(what, id)
    this.set.beforeEdit = () => this.playerFeed.flush(false)
    return new AddOns(
      this.set,
      (message) => this.script.push(message),
      (players) => {
        this.playerHost.load(players)
        if (this.set.ui.playing) this.playerFeed.update()
      },
    )
  }

  private holdsDeviceOff(): boolean {
    const { tree } = this.set
    const { devicesOff } = this.options
    if (!devicesOff) return false
    return [...tree.order('tracks'), ...tree.order('returns'), 'master']
      .flatMap((owner) => tree.children(owner, 'device'))
      .some(({ props }) => devicesOff.some((className) => className === props.className))
  }

  private writeNewSet(): void {
    const set = this.emptySet()
    set.build(() => freshSet(set))
    const options = { ...this.fileOptions, older: true }
    const key = JSON.stringify([options, this.rig.edition])
    const packed = newSets.get(key) ?? packSet(set, this.install.newSet, options)
    newSets.set(key, packed)
    writeFileSync(this.install.newSet, packed)
    set.close()
  }

  private emptySet(): OpenSet {
    const { songLengthLimit, localView, nativeFadesDelay, nativeTextsPerStep, tickMs } =
      this.options
    const { clock, habits, rig } = this
    const set: OpenSet = new OpenSet({
      clock,
      newId: this.newId,
      habits,
      rig,
      songLengthLimit,
      localView,
      reading: { fadesDelay: nativeFadesDelay, textsPerStep: nativeTextsPerStep, tickMs },
      reaches: (object, key) => this.reach.has(object, key),
      arranges: () => this.services.devices === 'ready',
      changed: () => set === this.set && this.script.reporter.soon(),
      edited: (changes, by) => {
        if (set !== this.set) return
        this.automation.note(changes)
        this.addOns.note(changes, by)
        if (this.demoSet !== this.holdsDeviceOff()) {
          this.demoSet = !this.demoSet
          this.script.push({ t: 'edition', edition: editionRecord(this) })
        }
        this.addOns.makeRoom(set.tree.order('tracks').length, this.rig.edition.limits.tracks)
      },
      stepped: () => set === this.set && this.script.reporter.step(),
    })
    return set
  }
}
