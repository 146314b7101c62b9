// A musician's storage folder on a drive that can be unplugged, watched by the real storage service.
import { existsSync, renameSync } from 'node:fs'
import { join } from 'node:path'
import type { StoredStorage } from '../../../app/engine/live/index.ts'
import { StorageService } from '../../../app/engine/storage/index.ts'
import type { SimComputer } from '../simulation/index.ts'

export class Drive {
  readonly storage: StorageService
  plugged = true
  private readonly computer: SimComputer
  private readonly folder: string

  constructor(computer: SimComputer, cameBack: () => void) {
    const nothing = (): void => {}
    let stored: StoredStorage = {}
    this.computer = computer
    this.folder = join(computer.homeDir, 'Drive')
    this.storage = new StorageService(
      {
        log: computer.log,
        notice: () => '',
        dismiss: nothing,
        changed: nothing,
        settings: () => ({ cap: 'none', keepDays: 30, auto: false }),
        stored: () => stored,
        save: async (update) => void (stored = update(stored)),
        running: () => null,
        live: () => null,
        sessionName: () => undefined,
        listedSessions: async () => new Set<string>(),
        placeChanged: (now, before) => before.missing && !now.missing && cameBack(),
        placeFree: nothing,
      },
      { computer, cacheDir: join(computer.dataDir, 'cache') },
    )
  }

  /** Needs a running clock. */
  async start(): Promise<void> {
    await this.storage.start()
    await this.storage.move(this.folder, false, true)
  }

  setPlugged(plugged: boolean): void {
    if (plugged === this.plugged) return
    const away = `${this.folder} away`
    if (plugged) renameSync(away, this.folder)
    else renameSync(this.folder, away)
    this.plugged = plugged
  }

  /** A Set that was opened without the drive has offline clips, until Live is told to look again. */
  async findMissingFiles(): Promise<void> {
    const { live } = this.computer
    for (const { id, inside } of Array.from(live.set.tree.all()))
      if (inside?.lost && existsSync(inside.lost)) await live.do.sample({ id, path: inside.lost })
  }
}
