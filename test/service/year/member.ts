// One person of a band at one of their computers: which song they mean to have open, and what they answer
// when they are asked.
import { cpSync, existsSync, mkdirSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import type { SeededRandom } from '@vantoro/core/testing'
import type { CallArguments, CallName } from '../../../app/engine/service/index.ts'
import { PROJECT_INFO } from '../../../app/engine/setup/index.ts'
import type { App } from '../apps.ts'
import { partIn } from './songs.ts'
import type { Song, Songs } from './songs.ts'

const BACKUP = 'Backup'
const MOST_ANSWERS = 12

export const isBackup = (path: string): boolean => basename(dirname(path)) === BACKUP

const dated = (at: number): string =>
  new Date(at).toISOString().slice(0, 19).replace('T', ' ').replaceAll(':', '')

export class Member {
  readonly app: App
  song: Song | undefined
  private readonly songs: Songs
  private readonly random: SeededRandom
  /** Calls that haven't been answered yet. */
  private calls = 0

  constructor(app: App, songs: Songs, random: SeededRandom) {
    this.app = app
    this.songs = songs
    this.random = random
  }

  get name(): string {
    return this.app.name
  }

  get path(): string | undefined {
    return this.app.live.set.record.path
  }

  /** Where they keep a song. */
  pathOf({ name }: Song): string {
    return join(this.music, `${name} Project`, `${name}.als`)
  }

  get inSession(): boolean {
    return this.app.state.session !== null
  }

  get music(): string {
    return join(this.app.computer.homeDir, 'Music')
  }

  /** Of the open Set. */
  get parts(): string[] {
    const { tree } = this.app.live.set
    return tree.order('tracks').flatMap((id) => partIn(tree.get(id)?.props.name) ?? [])
  }

  trackOf(part: string): string {
    const { tree } = this.app.live.set
    return tree.order('tracks').find((id) => partIn(tree.get(id)?.props.name) === part)!
  }

  /** The former version goes into the project's Backup folder, as Live does it. */
  async save(path = this.path): Promise<void> {
    if (!path || isBackup(path)) return
    const folder = dirname(path)
    if (existsSync(path)) {
      const at = dated(this.app.computer.clock.now())
      const backup = join(folder, BACKUP, `${basename(path, '.als')} [${at}].als`)
      cpSync(path, backup, { preserveTimestamps: true })
      this.songs.file(backup, this.song!)
    }
    mkdirSync(join(folder, PROJECT_INFO), { recursive: true })
    await this.app.do.save({ path })
    this.noteFile()
  }

  async openSet(path?: string): Promise<void> {
    await this.save()
    await this.app.do.open({ ...(path && { path }), save: false })
    await this.app.computer.clock.runAsync('2 s')
  }

  noteFile(): void {
    if (this.song && this.path) this.songs.file(this.path, this.song)
  }

  async leave(): Promise<void> {
    if (this.inSession) await this.app.call('session.leave')
    await this.save()
  }

  /** Makes a call that is to lead into a session of this song. */
  async enter<Name extends CallName>(
    wanted: Song,
    name: Name,
    ...params: CallArguments<Name>
  ): Promise<void> {
    const { app } = this
    await this.save()
    const before = this.path
    this.start(name, ...params)
    await this.answerAll(wanted)
    await app.computer.clock.runAsync('20 s')
    // Whoever doesn't get in tries again another time, and is asked again.
    if (!this.inSession) app.computer.texts.news('ask: ')
    // Its Set may have been opened for a session whose host is away.
    if (!this.inSession && this.path === before) return
    this.song = wanted
    // On a Mac the app can't save the Set under the song's name, and asks for that.
    if (!this.path && this.app.live.services.devices === 'unsupported')
      await this.save(this.pathOf(wanted))
    this.noteFile()
  }

  /** Opens another Set while a session runs. If that doesn't go on in it, they leave. */
  async openInSession(path: string, song: Song, wanted: Song): Promise<void> {
    const { app } = this
    await this.openSet(path)
    this.song = song
    await app.computer.clock.runAsync('10 s')
    await this.answerAll(wanted)
    await app.computer.clock.runAsync('20 s')
    if (app.state.session?.sync !== 'in-sync') await this.leave()
  }

  /** What the band has agreed on while they were away stands. */
  async decideConflicts(): Promise<void> {
    const { session } = this.app.state
    if (session?.sync === 'in-sync' && session.conflicts.some(({ status }) => status === 'open'))
      await this.app.call('conflict.keep', { id: 'all', which: 'theirs' })
  }

  private async answerAll(wanted: Song): Promise<void> {
    const { clock } = this.app.computer
    for (let answers = 0; answers < MOST_ANSWERS; answers++) {
      await clock.until(() => this.calls === 0 || this.isAsked())
      await clock.runAsync('100 ms')
      if (!this.isAsked()) break
      await this.answer(wanted)
    }
  }

  private start<Name extends CallName>(name: Name, ...params: CallArguments<Name>): void {
    this.calls++
    // A refusal is told to the person, who then does something else.
    void this.app.service
      .call(name, ...params)
      .catch(() => {})
      .finally(() => this.calls--)
  }

  private isAsked(): boolean {
    const { opening, session } = this.app.state
    const { replace, save, stop, stalled } = session?.joining ?? {}
    const isOpening = opening?.stage === 'opening' || opening?.stage === 'closing'
    const asked = [this.app.live.dialog.open, replace, save, stop, stalled, opening && !isOpening]
    return asked.some(Boolean)
  }

  /** Whether the Set of this name is the song's: the open one, or else another. */
  private isNamed(name: string, song: Song): boolean {
    const isIt = (path: string | undefined): boolean =>
      path !== undefined && basename(path, '.als') === name && !isBackup(path)
    if (name === 'Untitled' || isIt(this.path))
      return (this.songs.at(this.path) ?? this.song) === song
    const files = this.songs.filesIn(this.app.computer.homeDir).filter(([path]) => isIt(path))
    return files.length > 0 && files.every(([, found]) => found === song)
  }

  private async answer(wanted: Song): Promise<void> {
    const { live, state } = this.app
    const { opening } = state
    const { replace, save, stop, stalled } = state.session?.joining ?? {}
    // Live may have another Set open by now, for the session.
    const isSame = (this.songs.at(this.path) ?? this.song) === wanted
    if (live.dialog.open) {
      live.dialog.close(this.path && !isBackup(this.path) ? 'save' : 'discard')
    } else if (replace) {
      const merge = Boolean(replace.merge) && isSame
      const use = !merge && isSame && this.random.chance(0.7)
      this.start('session.replace', { id: replace.id, merge, use })
    } else if (save) {
      // The song's own Set may have been opened for it.
      this.song = this.songs.at(this.path) ?? this.song
      await this.save()
      await this.app.computer.clock.runAsync('3 s')
    } else if (stop ?? stalled) {
      this.start('session.replace', { id: (stop ?? stalled)!.id, use: false })
    } else if (opening?.merges && this.isNamed(opening.merges, wanted)) {
      this.start('opening.confirm', { id: opening.id, merge: true })
    } else if (opening?.stage === 'ask') {
      this.start('opening.confirm', { id: opening.id, merge: false })
    } else if (opening?.stage === 'missing') {
      this.start('recent.open', { id: opening.session.id, fresh: true })
    } else if (opening) {
      this.start('opening.cancel', { id: opening.id })
    }
  }
}
