// The last check whether a plug-in's changed state is the person's edit, the same for a device and for
// a plug-in inside a rack.
import { KeyedTimers, innerPluginPlace, innerSlot, soundLoopMessage } from '../../context/index.ts'
import type { InnerPlugin } from '../../context/index.ts'
import type { PersonActivity } from '../judging/person-activity.ts'
import type { CaptureScope } from '../scope.ts'

/** Long enough for the sound to arrive that a collaborator's knob turns have made. */
const SECOND_LOOK_MS = 8000
const PAUSE_LOOK_MS = 5000
/** Most plug-ins have answered by then to a sound that they were given. */
const ANSWER_MS = 1500

export interface SoundChange {
  docId: string
  inner?: InnerPlugin
  word: string
  /** The plug-in's window is open. */
  isOpen: boolean
  /** An earlier change of the slot is settling or being exported. */
  sharing: boolean
  /** Shares the sound although its word is known. */
  shareAfterAll: () => void
}

type Person = Pick<
  PersonActivity,
  'justWorked' | 'justWorkedOn' | 'mayChangeInBuild' | 'hasTouched' | 'nobodyAtWork'
>

export class SoundVerdicts {
  private readonly scope: CaptureScope
  private readonly person: Person
  private readonly secondLooks: KeyedTimers
  private readonly pauseWaits: KeyedTimers

  constructor(scope: CaptureScope, person: Person) {
    this.scope = scope
    this.person = person
    this.secondLooks = new KeyedTimers(scope.ctx.clock)
    this.pauseWaits = new KeyedTimers(scope.ctx.clock)
  }

  /** While the session is first written into Live, a plug-in answers to that. */
  isBuildEcho(docId: string): boolean {
    return this.scope.ctx.building() && !this.person.mayChangeInBuild(docId)
  }

  /** A sound, of which Live tells by that key, was picked before Live first read the device. */
  wasPicked(docId: string, word: '_pstate' | '_np'): boolean {
    return this.person.hasTouched(docId, (key) => key === word)
  }

  /** The plug-in's sound may just have been picked outside its window, from Live's browser. */
  mayBePicked(docId: string): boolean {
    return this.person.justWorkedOn(docId)
  }

  /** Whether the change is to be shared. One that is the plug-in's answer to the session becomes known. */
  isEdit(change: SoundChange): boolean {
    const { docId, inner, word, isOpen, sharing } = change
    const mayBePicked = isOpen ? this.person.justWorked() : this.mayBePicked(docId)
    const attended = isOpen || mayBePicked
    const { plugins } = this.scope.managers
    const slot = inner ? innerSlot(docId, inner.path) : docId
    const verdict = plugins.judge(slot, attended, word, this.person.nobodyAtWork())
    // Noting the word now would swallow the edit that waits.
    if (verdict === 'edit' || (verdict === 'own' && sharing)) return true
    if (verdict === 'pause') this.tellPaused(change)
    if (verdict === 'own') {
      plugins.noteKnown(slot, word)
      if (mayBePicked) this.lookAgain(slot, change)
      // They also worked on something else. A plug-in that answers again and again is paused all the same.
      else if (this.person.justWorked() && !plugins.setLately(slot, ANSWER_MS))
        this.lookAgain(slot, change, () => plugins.judge(slot, false, word) === 'edit')
    } else if (attended) this.shareAfterPause(slot, change)
    else if (!this.pauseWaits.has(slot)) {
      // While its word is news, the plug-in would never be given a collaborator's sound again.
      plugins.noteKnown(slot, word)
      this.scope.giveBack(docId)
    }
    return false
  }

  /** The slot's word is known, but may yet turn out to be the person's pick. */
  inDoubt(slot: string): boolean {
    return this.secondLooks.has(slot)
  }

  stop(): void {
    this.secondLooks.clear()
    this.pauseWaits.clear()
  }

  /**
   * The person was at the plug-in when it answered, so the answer may be their pick. Unless another
   * sound has come by then, it is shared: else it would stay in this Live alone, and nobody would know.
   */
  private lookAgain(
    slot: string,
    { word, shareAfterAll }: SoundChange,
    isEdit = (): boolean => true,
  ): void {
    const { plugins } = this.scope.managers
    const applied = plugins.appliedOf(slot)
    this.secondLooks.set(slot, SECOND_LOOK_MS, () => {
      const stands = plugins.knownOf(slot) === word && plugins.appliedOf(slot) === applied
      if (stands && plugins.appliedWordOf(slot) !== word && isEdit()) shareAfterAll()
    })
  }

  private shareAfterPause(slot: string, change: SoundChange): void {
    const { plugins } = this.scope.managers
    this.pauseWaits.set(slot, PAUSE_LOOK_MS, () => {
      if (plugins.paused(slot)) this.shareAfterPause(slot, change)
      else if (plugins.knownOf(slot) !== undefined) change.shareAfterAll()
    })
  }

  private tellPaused({ docId, inner }: SoundChange): void {
    const { scope } = this
    const plugin = inner ? 'a plug-in inside a rack' : 'a plug-in'
    scope.ctx.log.warn(`the sound of ${plugin} keeps changing by itself: not shared for a while`, {
      node: docId,
      path: inner?.path,
    })
    const where = inner ? innerPluginPlace(scope.pathOf(docId), inner.name) : scope.pathOf(docId)
    scope.ctx.problem({ nodeId: docId, code: 'plugin_state', message: soundLoopMessage(where) })
  }
}
