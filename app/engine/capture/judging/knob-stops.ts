// A plug-in's knob that keeps moving by itself isn't shared step by step: only where it stops.
import { isPluginKnobKey } from '@vantoro/core'
import type { Cancel, DocOp, Json } from '@vantoro/core'
import { sameValue } from '../../context/index.ts'
import type { CaptureScope } from '../scope.ts'
import { LISTED_KNOB } from './key-families.ts'

const CHECK_MS = 1000

const knobOf = (docId: string, key: string): string => `${docId}\n${key}`

export class KnobStops {
  private readonly scope: CaptureScope
  private readonly lastValues = new Map<string, Json>()
  private cancelCheck: Cancel | undefined

  constructor(scope: CaptureScope) {
    this.scope = scope
    scope.holdsBack(() => this.heldEdits())
  }

  watchMotions(docId: string, key: string, value: Json): void {
    this.lastValues.set(knobOf(docId, key), value)
    if (!this.cancelCheck) this.checkLater()
  }

  stop(): void {
    this.cancelCheck?.()
    this.cancelCheck = undefined
    this.lastValues.clear()
  }

  private heldEdits(): DocOp[] {
    return Array.from(this.lastValues, ([knob, value]) => {
      const [id = '', key = ''] = knob.split('\n')
      return { op: 'set', id, props: { [key]: value } }
    })
  }

  private checkLater(): void {
    this.cancelCheck = this.scope.ctx.clock.after(CHECK_MS, () => this.check(), true)
  }

  private check(): void {
    const { plugins } = this.scope.managers
    for (const { docId, key } of plugins.motions.motionsStopped()) this.shareStopped(docId, key)
    if (plugins.motions.anyMotion()) this.checkLater()
    else this.stop()
  }

  private shareStopped(docId: string, key: string): void {
    const { scope } = this
    if (!this.lastValues.delete(knobOf(docId, key))) return
    const [node, live] = [scope.doc.get(docId), scope.liveOf(docId)]
    // Not the last value seen here: a hand may have moved it since, or it went back to what the session has.
    const value = live && scope.docProps(live)[key]
    if (value === undefined || !node || sameValue(value, node.props[key], key) || !scope.mayShare)
      return
    scope.set(docId, { [key]: value })
    const listed = LISTED_KNOB.test(key) ? 1 : 0
    scope.managers.plugins.knobs.noteKnobEdit(docId, { listed, own: isPluginKnobKey(key) })
    scope.ctx.log.info('a knob a plug-in moved by itself stood still: shared where it stopped', {
      node: docId,
      key,
    })
  }
}
