// The Players that are loaded in one Live. Each meets the app only through the files of its link.
import { mkdirSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { Recorder } from './recorder.ts'
import { readScore } from './score.ts'
import type { ScoredClip } from './score.ts'

export interface PlayerInstance {
  link: number
  kind: 'instrument' | 'effect' | 'tap' | 'dry'
}

export interface PlayerHostOptions {
  folder: string
  version?: string | undefined
  /** Dates a file by Live's clock. */
  wrote: (path: string) => void
}

export class PlayerHost {
  private readonly options: PlayerHostOptions
  private readonly loaded = new Map<
    number,
    { scoreTime?: number; clips: ScoredClip[]; recorder: Recorder }
  >()

  constructor(options: PlayerHostOptions) {
    this.options = options
  }

  /** These are the Set's Players now. */
  load(players: readonly PlayerInstance[]): void {
    for (const link of this.loaded.keys()) {
      if (!players.some((player) => player.link === link)) this.loaded.delete(link)
    }
    for (const player of players) {
      if (this.loaded.has(player.link)) continue
      const recorder = new Recorder(this.options.folder, player.link, this.options.wrote)
      this.loaded.set(player.link, { clips: [], recorder })
      this.writeStatus(player)
    }
  }

  recorderOf(link: number): Recorder | undefined {
    return this.loaded.get(link)?.recorder
  }

  /** What a Player plays. It notices a new score only by the file's modification time. */
  clipsOf(link: number): ScoredClip[] {
    const player = this.loaded.get(link)
    if (!player) return []
    const path = join(this.options.folder, 'scores', `${link}.txt`)
    const time = statSync(path, { throwIfNoEntry: false })?.mtimeMs
    if (time !== undefined && time !== player.scoreTime) {
      player.clips = readScore(readFileSync(path, 'utf8'))
      player.scoreTime = time
    }
    return player.clips
  }

  private writeStatus({ link, kind }: PlayerInstance): void {
    const { folder, version = '1.3.0', wrote } = this.options
    const path = join(folder, 'status', `${link}.txt`)
    mkdirSync(join(folder, 'status'), { recursive: true })
    writeFileSync(path, `version\t${version}\n${kind === 'effect' ? 'records\t1\n' : ''}`)
    wrote(path)
  }
}
