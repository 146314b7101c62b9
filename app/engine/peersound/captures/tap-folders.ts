// The files through which the app and a recording Player meet, in the folder of its link.
import {
  existsSync,
  mkdirSync,
  readFileSync,
  rmSync,
  statSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { join } from 'node:path'
import { messageOf } from '@vantoro/core'
import { namesIn } from '../../live/index.ts'
import { PlayerScores } from '../scores/player-scores.ts'
import { playerFolderOf } from '../sound/clip-captures.ts'
import { WAV_HEADER } from '../sound/wav.ts'
import { CHUNK_FRAME, parseSessionLog, parseTapIndex } from '../taps/tap-index.ts'
import type { SessionLaunch, TapIndex } from '../taps/tap-index.ts'
import type { CaptureScope } from './scope.ts'

const ARM_TEXT = 'Kestrin: record what goes through this tap\n'
const FX_STATUS_FRESH_MS = 20_000
const LINK_DRAWS = 1000

export interface TapChunk {
  name: string
  wav: string
  index: TapIndex
  /** Wall time. */
  writtenAt: number
}

type KnownChunk = Pick<TapChunk, 'writtenAt'> & { whole?: TapChunk }

export class TapFolders {
  private readonly scope: CaptureScope
  private readonly scores: PlayerScores
  private lastFolder: string | undefined
  /**
   * By link and name: when each chunk was written, and the chunk once it was read whole. They are many, and
   * every pass asks for them.
   */
  private readonly chunks = new Map<number, Map<string, KnownChunk>>()

  constructor(scope: CaptureScope) {
    this.scope = scope
    this.scores = new PlayerScores(() => playerFolderOf(scope.ctx), scope.ctx.computer)
  }

  /** A link that has no recordings of another Set. */
  newLink(used: ReadonlySet<number>): number {
    for (let draws = 0; ; draws++) {
      const link = this.scores.newLink(used)
      if (draws === LINK_DRAWS || !existsSync(this.dirOf(link) ?? '')) return link
    }
  }

  arm(link: number): boolean {
    const { clock, log } = this.scope.ctx
    const dir = this.dirOf(link)
    if (!dir) return false
    try {
      const now = new Date(clock.now())
      mkdirSync(dir, { recursive: true })
      writeFileSync(join(dir, 'arm'), ARM_TEXT)
      utimesSync(join(dir, 'arm'), now, now)
      return true
    } catch (error) {
      log.warn("could not arm a capture of a plug-in's sound", { error: messageOf(error) })
      return false
    }
  }

  disarm(link: number): void {
    const dir = this.dirOf(link)
    try {
      if (dir) rmSync(join(dir, 'arm'), { force: true })
    } catch (error) {
      this.scope.ctx.log.warn("could not disarm a capture of a plug-in's sound", {
        error: messageOf(error),
      })
    }
  }

  /** Whether the Player's effect of that link records; an old status file doesn't tell. */
  fxRecords(link: number): boolean | undefined {
    if (!this.folder) return undefined
    const path = join(this.folder, 'status', `${link}.txt`)
    try {
      if (/^records\t1\r?$/m.test(readFileSync(path, 'utf8'))) return true
      return this.scope.ctx.clock.now() - statSync(path).mtimeMs <= FX_STATUS_FRESH_MS
        ? false
        : undefined
    } catch {
      return undefined
    }
  }

  /** The names of its chunks in the order of recording, once the old ones are deleted. */
  chunkNames(link: number, keptMs: number): string[] {
    const { ctx } = this.scope
    const dir = this.dirOf(link)
    if (!dir) return []
    const names = namesIn(dir).flatMap((name) => (name.endsWith('.idx') ? [name.slice(0, -4)] : []))
    const before = this.chunks.get(link)
    const known = new Map<string, KnownChunk>()
    this.chunks.set(link, known)
    return names.sort().filter((name) => {
      try {
        const chunk = before?.get(name) ?? { writtenAt: writtenAt(dir, name) }
        const isKept = ctx.clock.now() - chunk.writtenAt <= keptMs
        if (isKept) known.set(name, chunk)
        else removeChunk(dir, name)
        return isKept
      } catch {
        // In use or gone: the next pass looks again.
        return false
      }
    })
  }

  readChunks(link: number, names: readonly string[]): TapChunk[] {
    const dir = this.dirOf(link)
    const known = this.chunks.get(link)
    return names.flatMap((name) => {
      try {
        const whole = known?.get(name)?.whole ?? (dir && this.readChunk(dir, link, name))
        if (whole) known?.set(name, { writtenAt: whole.writtenAt, whole })
        return whole || []
      } catch {
        return []
      }
    })
  }

  sessionLog(link: number): SessionLaunch[] {
    const dir = this.dirOf(link)
    try {
      return dir ? parseSessionLog(readFileSync(join(dir, 'session.log'), 'utf8')) : []
    } catch {
      return []
    }
  }

  private readChunk(dir: string, link: number, name: string): TapChunk | undefined {
    const skip = (why: string): undefined =>
      void this.scope.journal.decide(`the tap's chunk ${name} ${why}`)
    const wav = join(dir, `${name}.wav`)
    const index = parseTapIndex(readFileSync(join(dir, `${name}.idx`), 'utf8'))
    if (!index) return skip("can't be read: its index isn't one")
    if (index.link !== link) return skip(`can't be read: it is link ${index.link}'s`)
    const size = statSync(wav, { throwIfNoEntry: false })?.size
    if (size === undefined) return skip("can't be read: its WAV isn't there")
    const expected = WAV_HEADER + index.frames * CHUNK_FRAME
    if (size === expected) return { name, wav, index, writtenAt: writtenAt(dir, name) }
    removeChunk(dir, name)
    return skip(`is damaged (${size} bytes, ${expected} written: a disk that filled up?): not used`)
  }

  /** Kept while Live is away: its arm files must still be deleted. */
  private get folder(): string | undefined {
    return (this.lastFolder = playerFolderOf(this.scope.ctx) ?? this.lastFolder)
  }

  private dirOf(link: number): string | undefined {
    return this.folder && join(this.folder, 'taps', String(link))
  }
}

const writtenAt = (dir: string, name: string): number => statSync(join(dir, `${name}.idx`)).mtimeMs

function removeChunk(dir: string, name: string): void {
  for (const ending of ['wav', 'idx']) rmSync(join(dir, `${name}.${ending}`), { force: true })
}
