// Has Live save its Set: under the session's name at a place chosen for it, or, for a Set that the app
// made, where it is, so that its folder becomes a project.
import { mkdir, rename, stat } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { errorCode, messageOf } from '@vantoro/core'
import { fileExists, samePath } from '../../live/index.ts'
import {
  PROJECT_INFO,
  SET_NEED_MIN,
  dropEmptyProject,
  folderTakes,
  placeSet,
} from '../../setup/index.ts'
import type { SetPlace } from '../../setup/index.ts'
import { folderRefused, liveRefused, noPlace } from './texts.ts'
import type { Failure, Naming } from './texts.ts'
import type { SetNameDeps } from './types.ts'

const EXPECT_MS = 120_000
/** Answers of Live that are tried again later. */
const LATER = ['busy', 'recording', 'timeout', 'lost', 'cancelled']

export type SaveOutcome =
  | { kind: 'saved'; place: SetPlace; isOwnFile: boolean }
  | ({ kind: 'failed' } & Failure)
  | { kind: 'later'; detail: string }
  /** Something has changed meanwhile: the place is to be chosen anew. */
  | { kind: 'again' }

export interface SaverHooks {
  /** Asked right before Live is: it must still hold the Set that the save was planned for. */
  stillWanted(current: string | undefined): boolean
  saving(): void
}

export class SetSaver {
  private readonly deps: SetNameDeps
  private readonly hooks: SaverHooks
  private readonly adopted = new Set<string>()
  private expected: { path: string; at: number } | undefined
  /** The path for which one "exists" was retried already. */
  private existsAt: string | undefined

  constructor(deps: SetNameDeps, hooks: SaverHooks) {
    this.deps = deps
    this.hooks = hooks
  }

  forgetRetry(): void {
    this.existsAt = undefined
  }

  /** True, once, for the path of a save that was asked for here. */
  takeExpected(path: string): boolean {
    const { clock, platform } = this.deps.computer
    if (this.expected && clock.monotonic() - this.expected.at > EXPECT_MS) this.expected = undefined
    if (!this.expected || !samePath(this.expected.path, path, platform)) return false
    this.expected = undefined
    return true
  }

  async save(naming: Naming): Promise<SaveOutcome> {
    const { computer, log } = this.deps
    const { platform } = computer
    const { current, local } = naming
    const place = await placeSet({
      name: local.name,
      current,
      base: await this.deps.base(),
      platform,
    })
    if ('error' in place) return { kind: 'failed', ...noPlace(naming, place.error) }
    const need = await spaceFor(current)
    const unprepared = await this.prepareFolder(naming, place, need)
    if (unprepared) return unprepared

    const { project } = place
    let path: string | undefined
    try {
      if (!this.hooks.stillWanted(current)) return { kind: 'again' }
      path = await this.askLive(place.path, project, need)
    } catch (error) {
      const [code, message] = [errorCode(error) ?? 'failed', messageOf(error)]
      log.info("set name: Live didn't save the Set under the session's name", {
        code,
        error: message,
      })
      if (LATER.includes(code)) return later(code)
      if (code !== 'exists' || this.existsAt === place.path)
        return { kind: 'failed', ...liveRefused(naming, code, message) }
      this.existsAt = place.path
      return { kind: 'again' }
    } finally {
      if (project && !path) await dropEmptyProject(dirname(place.path))
    }
    const isOwnFile = current !== undefined && samePath(current, path, platform)
    // A file that is written under other capitals keeps its old ones.
    if (isOwnFile && basename(current) !== basename(path))
      await rename(current, path).catch(() => {})
    this.forgetRetry()
    log.info("set name: saved under the session's name", { path, project })
    return { kind: 'saved', place: { ...place, path }, isOwnFile }
  }

  /** A Set that the app copied into the sets folder, and that Live has never saved. */
  async isToAdopt(path: string): Promise<boolean> {
    const folder = dirname(path)
    return (
      !this.adopted.has(path) &&
      / Project$/i.test(folder) &&
      samePath(dirname(folder), await this.deps.base(), this.deps.computer.platform) &&
      !(await fileExists(join(folder, PROJECT_INFO)))
    )
  }

  giveUpAdopting(path: string): void {
    this.adopted.add(path)
  }

  /** Gives nothing when it is done or given up. */
  async adopt(
    path: string,
  ): Promise<Extract<SaveOutcome, { kind: 'later' | 'again' }> | undefined> {
    const { log } = this.deps
    const need = await spaceFor(path)
    if (!this.hooks.stillWanted(path)) return { kind: 'again' }
    try {
      await this.askLive(path, true, need)
      log.info('set name: the new Set for the session saved by Live as itself', { path })
    } catch (error) {
      const code = errorCode(error) ?? 'failed'
      if (LATER.includes(code)) return later(code)
      log.info("set name: Live didn't save the new Set for the session as itself", {
        code,
        error: messageOf(error),
      })
    }
    this.adopted.add(path)
    return undefined
  }

  private async prepareFolder(
    naming: Naming,
    place: SetPlace,
    need: number,
  ): Promise<SaveOutcome | undefined> {
    const { computer, log } = this.deps
    const own = dirname(place.path)
    const folder = place.project ? dirname(own) : own
    if (place.where === 'shared') await mkdir(folder, { recursive: true }).catch(() => {})
    const refusal = await folderTakes(folder, need, computer)
    if (refusal) return { kind: 'failed', ...folderRefused(naming, folder, refusal) }
    try {
      if (place.project) await mkdir(own)
      return undefined
    } catch (error) {
      if (errorCode(error) === 'EEXIST' && this.existsAt !== own) {
        // Once: a link that leads nowhere looks free each time.
        this.existsAt = own
        log.info('set name: the project folder is taken, again')
        return { kind: 'again' }
      }
      log.warn("set name: the project folder couldn't be made", {
        folder: own,
        error: messageOf(error),
      })
      return { kind: 'failed', ...folderRefused(naming, folder, 'folder') }
    }
  }

  private async askLive(path: string, project: boolean, need: number): Promise<string> {
    this.hooks.saving()
    this.expected = { path, at: this.deps.computer.clock.monotonic() }
    try {
      const saved = await this.deps.saveAs(path, { project, need })
      if (this.expected) this.expected.path = saved.path
      this.adopted.add(saved.path)
      return saved.path
    } catch (error) {
      this.expected = undefined
      throw error
    }
  }
}

const later = (code: string) =>
  ({
    kind: 'later',
    detail: code === 'recording' ? 'once Live stops recording' : 'when Live is free',
  }) as const

async function spaceFor(current: string | undefined): Promise<number> {
  const found = current === undefined ? undefined : await stat(current).catch(() => undefined)
  return Math.max(SET_NEED_MIN, 3 * (found?.size ?? 0))
}
