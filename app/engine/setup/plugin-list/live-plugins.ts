// Puts a plug-in that is on this computer into Live's plug-in list, and takes it out again when it is
// gone or Live has found it by itself. No connection is held between two operations.
import { existsSync } from 'node:fs'
import { basename, join } from 'node:path'
import { Queue, messageOf, noopLogger } from '@vantoro/core'
import type { Logger } from '@vantoro/core'
import type { Computer, PluginFormat } from '../../live/index.ts'
import { liveDbPath, liveScannerPath } from './places.ts'
import { PluginDatabase, groupOf, isOurs } from './plugin-database.ts'
import type { GroupedModule, ProbeReading } from './plugin-database.ts'
import { fingerprintOf, libraryOf } from './plugin-module.ts'
import { Probe } from './probe.ts'

const OUTPUT_LOGGED = 600

export interface LivePluginsOptions {
  computer: Pick<Computer, 'platform' | 'env' | 'homeDir' | 'pid' | 'run'>
  /** The scratch folder. */
  work: string
  db?: () => string | undefined
  scanner?: () => Promise<string | undefined>
  log?: Logger
}

interface NotAdded {
  ok: false
  code: 'missing' | 'unavailable' | 'unreadable' | 'failed' | 'busy'
  reason: string
}

export type AddPluginResult =
  | { ok: true; already: boolean; plugins: { name: string; vendor: string; device: string }[] }
  | NotAdded

const notAdded = (code: NotAdded['code'], reason: string): NotAdded => ({ ok: false, code, reason })

/** Live names a bundle by its folder or by its binary. */
function isAmong(module: string, listed: readonly GroupedModule[]): boolean {
  const paths = [module.toLowerCase(), libraryOf(module).toLowerCase()]
  return listed.some(({ path }) => paths.includes(path.toLowerCase()))
}

export class LivePlugins {
  private readonly options: LivePluginsOptions
  private readonly log: Logger
  private readonly adds = new Queue()
  private probes = 0

  constructor(options: LivePluginsOptions) {
    this.options = options
    this.log = options.log ?? noopLogger
  }

  dbPath(): string | undefined {
    const { db, computer } = this.options
    return db ? db() : liveDbPath(computer)
  }

  scannerPath(): Promise<string | undefined> {
    const { scanner, computer } = this.options
    return scanner ? scanner() : liveScannerPath(computer)
  }

  has(module: string): boolean {
    return this.read((db) => isAmong(module, db.listed()), false)
  }

  /** The plug-ins that Live hides while its custom folder is switched off. */
  customOff(format: PluginFormat): string[] {
    return this.read((db) => db.customOff(format), [])
  }

  ours(): GroupedModule[] {
    return this.read((db) => db.ours(), [])
  }

  /** One at a time, in the order of the calls. */
  add(module: string, format: PluginFormat): Promise<AddPluginResult> {
    return this.adds.run(() => this.addNow(module, format))
  }

  remove(module: string): boolean {
    try {
      const remove = (db: PluginDatabase): number =>
        db.transaction(() => db.removeGroup(groupOf(module)))
      return (this.open(false, remove) ?? 0) > 0
    } catch (error) {
      const fields = { module, error: messageOf(error) }
      this.log.warn("could not take a plug-in out of Live's plug-in list", fields)
      return false
    }
  }

  /** Returns how many of the app's entries it took out. */
  tidy(): number {
    try {
      return this.open(false, (db) => this.removeGone(db)) ?? 0
    } catch (error) {
      this.log.warn("could not tidy Live's plug-in list", { error: messageOf(error) })
      return 0
    }
  }

  private removeGone(db: PluginDatabase): number {
    const livesOwn = db.listed().filter(({ group }) => !isOurs(group))
    const gone = db.ours().filter(({ path }) => !existsSync(path) || isAmong(path, livesOwn))
    if (gone.length === 0) return 0
    const count = db.transaction(() => gone.filter(({ group }) => db.removeGroup(group) > 0).length)
    const paths = gone.map(({ path }) => path)
    this.log.info("took plug-ins Kestrin had added out of Live's plug-in list", { paths })
    return count
  }

  private async addNow(module: string, format: PluginFormat): Promise<AddPluginResult> {
    if (!existsSync(module)) return notAdded('missing', `${module} isn't there`)
    const scanner = await this.scannerPath()
    const fingerprint = fingerprintOf(module)
    if (!scanner || !fingerprint || !this.read(() => true, false)) {
      return notAdded('unavailable', "Live 12's plug-in list or its scanner isn't on this computer")
    }
    if (this.has(module)) return { ok: true, already: true, plugins: [] }
    const reading = await this.scan(scanner, module, format)
    return 'ok' in reading ? reading : this.write(module, fingerprint, reading)
  }

  private async scan(
    scanner: string,
    module: string,
    format: PluginFormat,
  ): Promise<ProbeReading | NotAdded> {
    const { work, computer } = this.options
    const probe = new Probe(join(work, `probe-${computer.pid}-${++this.probes}`), module, computer)
    try {
      await probe.prepare()
      const { reading, code, stdout, stderr = '' } = await probe.scan(scanner, format)
      if (reading && reading.plugins.length > 0) return reading
      const out = (stdout + stderr).slice(-OUTPUT_LOGGED)
      this.log.warn("Live's plug-in scanner could not read a plug-in", { module, code, out })
      return notAdded(
        'unreadable',
        `Live's plug-in scanner could not read ${basename(module)} (it isn't a ${format.toUpperCase()} plug-in this computer can run, or it crashed the scanner)`,
      )
    } catch (error) {
      const why = messageOf(error)
      return notAdded('failed', `the plug-in could not be got ready for Live's scanner: ${why}`)
    } finally {
      await probe.remove().catch(() => {})
    }
  }

  private write(module: string, fingerprint: string, reading: ProbeReading): AddPluginResult {
    const group = groupOf(module)
    try {
      const written = this.open(false, (db) =>
        db.transaction(() => {
          db.removeGroup(group)
          db.insert(module, fingerprint, reading)
          return true
        }),
      )
      if (!written) return notAdded('unavailable', "Live's plug-in list can't be written")
    } catch (error) {
      const why = messageOf(error)
      return /busy|locked/i.test(why)
        ? notAdded('busy', "Live's plug-in list was busy")
        : notAdded('failed', `Live's plug-in list could not be written: ${why}`)
    }
    const plugins = reading.plugins.map(({ name, vendor, dev }) => ({ name, vendor, device: dev }))
    const names = plugins.map(({ name }) => name)
    this.log.info("added a plug-in to Live's plug-in list", { module, group, plugins: names })
    return { ok: true, already: false, plugins }
  }

  private read<T>(work: (db: PluginDatabase) => T, otherwise: T): T {
    try {
      return this.open(true, work) ?? otherwise
    } catch {
      return otherwise
    }
  }

  /** Undefined when the database can't be used. */
  private open<T>(readOnly: boolean, work: (db: PluginDatabase) => T): T | undefined {
    const db = PluginDatabase.open(this.dbPath(), readOnly)
    try {
      return db && work(db)
    } finally {
      db?.close()
    }
  }
}
