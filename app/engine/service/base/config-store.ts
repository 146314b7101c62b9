// app.json as the service knows it: the last record loaded or written.
import { Queue } from '@vantoro/core'
import { loadAppConfig, updateAppConfig } from '../../live/index.ts'
import type { AppConfig, AppConfigPatch, Computer } from '../../live/index.ts'

export class ConfigStore {
  private readonly computer: Computer
  private record: AppConfig = {}
  private readonly writes = new Queue()

  constructor(computer: Computer) {
    this.computer = computer
  }

  get current(): Readonly<AppConfig> {
    return this.record
  }

  async load(): Promise<void> {
    this.record = await loadAppConfig(this.computer.dataDir, this.computer)
  }

  /** Writes run in the order of the calls, each on the file as it is then. Undefined removes a key. */
  save(patch: AppConfigPatch | ((stored: AppConfig) => AppConfigPatch)): Promise<void> {
    const { computer } = this
    // An empty record may be that of a file that couldn't be read at the start.
    const known = () => (Object.keys(this.record).length > 0 ? this.record : undefined)
    return this.writes.run(async () => {
      this.record = await updateAppConfig(patch, computer.dataDir, computer, known)
    })
  }

  /** This installation's id among its peers, made on first use. */
  async peerId(): Promise<string> {
    if (this.record.peer) return this.record.peer
    const made = this.computer.newId()
    await this.save(({ peer = made }) => ({ peer }))
    return this.record.peer ?? made
  }

  written(): Promise<void> {
    return this.writes.idle()
  }
}
