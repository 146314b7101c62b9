// The last filter of a plug-in's new word, alike for a device and for a plug-in inside a rack.
import { innerPluginPlace, innerSlot, soundLoopMessage } from '../../context/index.ts'
import type { InnerPlugin } from '../../context/index.ts'
import type { CaptureScope } from '../scope.ts'

export interface SoundChange {
  docId: string
  inner?: InnerPlugin
  word: string
  /** The plug-in's window is open. */
  attended: boolean
  /** An earlier change of the slot is settling or being exported. */
  sharing: boolean
}

/** Whether the change is to be shared. One that is the plug-in's answer to the session becomes known. */
export function isSoundEdit(scope: CaptureScope, change: SoundChange): boolean {
  const { docId, inner, word, attended, sharing } = change
  const { plugins } = scope.managers
  const slot = inner ? innerSlot(docId, inner.path) : docId
  const verdict = plugins.judge(slot, attended, word)
  // Noting the word now would swallow the edit that waits.
  if (verdict === 'edit' || (verdict === 'own' && sharing)) return true
  if (verdict === 'own') plugins.noteKnown(slot, word)
  else if (verdict === 'pause') {
    const plugin = inner ? 'a plug-in inside a rack' : 'a plug-in'
    scope.ctx.log.warn(`the sound of ${plugin} keeps changing by itself: not shared for a while`, {
      node: docId,
      path: inner?.path,
    })
    const where = inner ? innerPluginPlace(scope.pathOf(docId), inner.name) : scope.pathOf(docId)
    scope.ctx.problem({ nodeId: docId, code: 'plugin_state', message: soundLoopMessage(where) })
  }
  return false
}
