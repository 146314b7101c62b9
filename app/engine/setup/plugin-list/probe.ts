// Has Live's own scanner read one module into a scratch database, so that Live's is never at stake.
import { cp, link, mkdir, rm, stat, symlink } from 'node:fs/promises'
import { basename, join } from 'node:path'
import type { CommandOutcome, Computer, PluginFormat } from '../../live/index.ts'
import { readProbe } from './plugin-database.ts'
import type { ProbeReading } from './plugin-database.ts'

const PROBE_GROUP = 'ktprobe'
const SCAN_MS = 90_000

export class Probe {
  private readonly folder: string
  private readonly module: string
  private readonly computer: Pick<Computer, 'platform' | 'run'>
  /** The scanner takes a folder and reads all in it: this one holds only the module. */
  private scanned: string
  private linked = false

  constructor(folder: string, module: string, computer: Probe['computer']) {
    this.folder = folder
    this.module = module
    this.computer = computer
    this.scanned = join(folder, 'root')
  }

  async prepare(): Promise<void> {
    await this.remove()
    await mkdir(this.scanned, { recursive: true })
    if (!(await stat(this.module)).isDirectory()) {
      await link(this.module, this.entry).catch(() => this.copy())
    } else if (this.computer.platform === 'darwin') {
      await symlink(this.module, this.entry, 'dir').then(
        () => (this.linked = true),
        () => this.copy(),
      )
    } else this.scanned = this.module
  }

  /** A second run gets a copy of the bundle, as not every plug-in loads through a link. */
  async scan(
    scanner: string,
    format: PluginFormat,
  ): Promise<CommandOutcome & { reading: ProbeReading | undefined }> {
    const first = await this.run(scanner, format)
    if (first.reading) return first
    if (this.linked) {
      await rm(this.entry)
        .then(() => this.copy())
        .catch(() => {})
    }
    return this.run(scanner, format)
  }

  /** Removes a link, never what it points to. */
  remove(): Promise<void> {
    return rm(this.folder, { recursive: true, force: true })
  }

  private get entry(): string {
    return join(this.folder, 'root', basename(this.module))
  }

  private copy(): Promise<void> {
    return cp(this.module, this.entry, { recursive: true, verbatimSymlinks: true })
  }

  private async run(scanner: string, format: PluginFormat): ReturnType<Probe['scan']> {
    const list = join(this.folder, 'list.db')
    for (const suffix of ['', '-wal', '-shm'])
      await rm(list + suffix, { force: true }).catch(() => {})
    const args = ['--db', list, `--${format}`, `${PROBE_GROUP}=${this.scanned}`, '--lang', 'EN']
    const outcome = await this.computer.run(scanner, args, SCAN_MS)
    return { ...outcome, reading: readProbe(list) }
  }
}
