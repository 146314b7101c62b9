// Keeps Live's Set saved under the session's name for it, and makes the name that the person saves
// their Set under the session's.
import { dirname } from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import { SET_NAME_KEY, SET_NAME_TITLE_KEY, messageOf } from '@vantoro/core'
import type { Cancel } from '@vantoro/core'
import type { LiveSet } from '../../live/index.ts'
import { isSessionsSet, localSetName, sameSetName } from '../../setup/index.ts'
import { UNTITLED, setNameOfPath } from '../set-names.ts'
import { SetSaver } from './set-saver.ts'
import type { SaveOutcome } from './set-saver.ts'
import { adaptedNotice, cannotSaveAs, refusedRenameLine, sameStatus, savedLine } from './texts.ts'
import type { Failure, Naming } from './texts.ts'
import type {
  SaveAbility,
  SetNameDeps,
  SetNameNotice,
  SetNameStatus,
  SetNameView,
} from './types.ts'

const SAVE_FIRST_MS = 60_000
const RETRY_MS = 5000
const FAILED_RETRY_MS = 300_000
/** Each leaves another file in the person's folders, and everybody who may edit can rename the session. */
const MOST_SAVES = 10
const SAVES_WITHIN_MS = 3_600_000

export class SetNameFollower {
  private readonly deps: SetNameDeps
  private readonly saver: SetSaver
  private readonly retryMs: number
  private readonly said = new Set<string>()
  /** Absent until it is started. */
  private role: 'host' | 'guest' | undefined
  private stopped = false
  private status: SetNameStatus = { state: 'none' }
  private failed: { name: string; mine: string | null; at: number } | undefined
  /** A name that its place cut short doesn't tell that it was followed. */
  private shortened: { name: string; path: string } | undefined
  private adopting: string | undefined
  private firstAsked: number | undefined
  private cancelLook: Cancel | undefined
  private looking = false
  private again = false
  /** When the last ones were made for a new name. */
  private saves: number[] = []

  constructor(deps: SetNameDeps) {
    this.deps = deps
    this.retryMs = deps.retryMs ?? RETRY_MS
    this.saver = new SetSaver(deps, {
      stillWanted: (current) => this.active && deps.live()?.path === current,
      saving: () => this.show({ state: 'saving' }),
    })
  }

  start(role: 'host' | 'guest', { title }: { title?: boolean | undefined } = {}): void {
    this.role = role
    if (role === 'host') {
      const { mine } = this
      // Nobody has given that name: a Set that is made for an unnamed song has it.
      const isGiven = mine && mine !== UNTITLED && !this.isSessionsName(mine)
      const props = {
        ...(isGiven && { [SET_NAME_KEY]: mine }),
        ...(title !== undefined &&
          title !== this.deps.doc().title && { [SET_NAME_TITLE_KEY]: title }),
      }
      if (Object.keys(props).length > 0) this.deps.share(props)
    }
    this.soon()
  }

  stop(): void {
    this.stopped = true
    this.cancelLook?.()
  }

  view(): SetNameView {
    const path = this.deps.live()?.path
    const { name, title } = this.deps.doc()
    const state = name === null ? 'none' : this.status.state
    return {
      ...this.status,
      state,
      name,
      mine: this.mine,
      ...(path && { folder: dirname(path) }),
      title,
    }
  }

  onDoc(): void {
    this.failed = undefined
    this.soon()
  }

  onReady(): void {
    this.saver.forgetRetry()
    this.onDoc()
  }

  retry(): void {
    this.said.clear()
    this.onReady()
  }

  onLiveSet(previous: LiveSet | undefined, { path }: LiveSet): void {
    if (!path) return
    if (this.saver.takeExpected(path)) return this.soon()
    if (previous?.path === path) return
    const { deps } = this
    const name = setNameOfPath(path)
    const moved = previous?.path !== undefined && sameSetName(setNameOfPath(previous.path), name)
    if (
      !moved &&
      !this.isSessionsName(name) &&
      deps.ready() &&
      deps.share({ [SET_NAME_KEY]: name })
    ) {
      this.failed = undefined
      this.tell(`You saved the Set as “${name}”: everyone's Live saves it under this name too.`)
      deps.log.info('set name: this person saved the Set under a new name', { name })
    }
    this.soon()
  }

  onRefused(name: string, holder: string | undefined): void {
    this.tell(refusedRenameLine(name, holder))
    this.deps.log.info("set name: this person's rename was refused (another one came first)", {
      name,
      holder,
    })
    this.soon()
  }

  /** Freezing writes files into the Set's project, so it waits a while for a guest's first save. */
  savingFirst(atMostMs = SAVE_FIRST_MS): boolean {
    if (!this.active || this.role !== 'guest' || this.failed) return false
    const path = this.deps.live()?.path
    if (path ? path !== this.adopting : this.nameToFollow() === null) {
      this.firstAsked = undefined
      return false
    }
    const now = this.now()
    return now - (this.firstAsked ??= now) < atMostMs
  }

  private get active(): boolean {
    return this.role !== undefined && !this.stopped && this.deps.ready()
  }

  private get mine(): string | null {
    const path = this.deps.live()?.path
    return path ? setNameOfPath(path) : null
  }

  private isSessionsName(mine: string): boolean {
    const { platform } = this.deps.computer
    const { name } = this.deps.doc()
    const local = name === null ? null : localSetName(name, platform)
    return local !== null && isSessionsSet(mine, local.name, platform)
  }

  private nameToFollow(): string | null {
    const unsavedGuest = this.role === 'guest' && this.mine === null
    return this.deps.doc().name ?? (unsavedGuest ? this.deps.fallback() : null)
  }

  private soon(ms = 0): void {
    this.cancelLook?.()
    if (!this.stopped)
      this.cancelLook = this.deps.computer.clock.after(ms, () => void this.run(), true)
  }

  private async run(): Promise<void> {
    this.again = true
    if (this.looking) return
    this.looking = true
    while (this.again && this.active) {
      this.again = false
      await this.look().catch((error: unknown) =>
        this.deps.log.warn('set name: a look failed', { error: messageOf(error) }),
      )
    }
    this.looking = false
  }

  private async look(): Promise<void> {
    const { deps, mine, failed, shortened } = this
    const { platform } = deps.computer
    const current = deps.live()?.path
    const name = this.nameToFollow()
    if (name === null) return this.settleIn(current, { state: 'none' })
    const local = localSetName(name, platform)
    if (!local)
      return this.show({
        state: 'differs',
        detail: `“${name}” can't be a file name on this computer`,
      })
    const followed = shortened?.name === name && shortened.path === current
    if (mine !== null && (followed || this.isSessionsName(mine))) {
      this.failed = undefined
      return this.settleIn(
        current,
        sameStatus({ ...local, ...(followed && { name: mine }) }, platform),
      )
    }
    if (failed?.name === name && failed.mine === mine) {
      const left = failed.at + (deps.failedRetryMs ?? FAILED_RETRY_MS) - this.now()
      if (left > 0) return this.soon(left)
    }
    const now = this.now()
    this.saves = this.saves.filter((at) => now - at < SAVES_WITHIN_MS)
    if (this.saves.length >= MOST_SAVES)
      return this.wait('later, as it was renamed so often', this.saves[0]! + SAVES_WITHIN_MS - now)
    const ability = await this.abilityOnceFree()
    if (!ability) return
    const naming = { name, local, mine, current }
    if (ability.saveAs) this.take(naming, await this.saver.save(naming))
    else this.fail(naming, cannotSaveAs(naming, ability))
  }

  /** The Set keeps its name; one that the app made is saved once by Live first. */
  private async settleIn(path: string | undefined, status: SetNameStatus): Promise<void> {
    if (path && (await this.saver.isToAdopt(path))) {
      this.adopting = path
      const ability = await this.abilityOnceFree()
      if (!ability) return
      if (!ability.saveAs) this.saver.giveUpAdopting(path)
      const outcome = ability.saveAs && (await this.saver.adopt(path))
      if (outcome)
        return outcome.kind === 'later' ? this.wait(outcome.detail, this.retryMs) : this.soon()
    }
    this.adopting = undefined
    this.show(status)
  }

  /** Gives nothing while a save has to wait; the next look is then due. */
  private async abilityOnceFree(): Promise<SaveAbility | void> {
    const { deps, retryMs } = this
    if (deps.busy()) return this.wait('at your next pause in Live', retryMs / 5)
    if (deps.working()) return this.wait("once the session's changes are in your Live", retryMs / 5)
    const ability = await deps.can().catch((): SaveAbility => ({}))
    if (!this.active) return
    if (!ability.saveAs && (ability.state === 'starting' || ability.state === 'lost'))
      return this.wait('Vantoro is starting in your Live', retryMs)
    return ability
  }

  private take(naming: Naming, outcome: SaveOutcome): void {
    if (outcome.kind === 'again') return this.soon()
    if (outcome.kind === 'later') return this.wait(outcome.detail, this.retryMs)
    if (outcome.kind === 'failed') return this.fail(naming, outcome)
    const { platform } = this.deps.computer
    const { place, isOwnFile } = outcome
    this.saves.push(this.now())
    this.failed = undefined
    this.shortened = place.shortened ? { name: naming.name, path: place.path } : undefined
    this.tell(savedLine(naming, place, isOwnFile))
    this.say(adaptedNotice(naming, place, platform))
    this.show(sameStatus({ ...naming.local, name: place.name }, platform))
  }

  private wait(detail: string, ms: number): void {
    this.show({ state: 'waiting', detail })
    this.soon(ms)
  }

  private fail({ name, mine }: Naming, { detail, notice }: Failure): void {
    this.failed = { name, mine, at: this.now() }
    this.say(notice)
    this.show({ state: 'differs', detail })
    // That look finds the failure, and comes again when it may be retried.
    this.soon()
  }

  private show(status: SetNameStatus): void {
    if (isDeepStrictEqual(status, this.status)) return
    this.status = status
    this.deps.report({ kind: 'changed' })
  }

  private tell(text: string): void {
    this.deps.report({ kind: 'activity', text })
  }

  private say(notice: SetNameNotice | undefined): void {
    if (!notice || this.said.has(notice.key)) return
    if (this.deps.doc().name === null)
      return this.deps.log.info("set name: a guest's Set wasn't saved under the session's name", {
        body: notice.body,
      })
    this.said.add(notice.key)
    this.deps.report({ kind: 'notice', ...notice })
  }

  private now(): number {
    return this.deps.computer.clock.monotonic()
  }
}
