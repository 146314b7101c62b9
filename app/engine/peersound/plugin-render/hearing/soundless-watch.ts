// Reports plug-ins that don't play here and whose sound nobody has given the session.
import { isFileRef } from '@vantoro/core'
import { PLUGIN_CLASS, deviceOwners } from '../../../render/index.ts'
import { WaitTimes } from '../../base/wait-times.ts'
import { soundlessMessage } from '../../messages/index.ts'
import type { RenderScope } from '../scope.ts'

export class SoundlessWatch {
  private readonly scope: RenderScope
  private readonly soundless: WaitTimes
  private sounds = 0

  constructor(scope: RenderScope) {
    this.scope = scope
    this.soundless = new WaitTimes(scope)
  }

  look(): void {
    const { ctx, here, notices, timings } = this.scope
    const { doc } = ctx.client
    const soundless = new Set<string>()
    let sounds = 0
    for (const owner of deviceOwners(doc)) {
      for (const { id, props } of doc.children(owner.id, 'device')) {
        if (props.className !== PLUGIN_CLASS) continue
        if (isFileRef(props.pluginState)) sounds++
        else if (here.isPlaceholder(id) || (!here.plays(id) && here.live(owner.id)))
          soundless.add(id)
      }
    }
    // A large Set's sounds arrive one by one: as long as they do, this one may still come.
    if (sounds !== this.sounds) this.soundless.clear()
    this.sounds = sounds
    this.soundless.keepOnly(soundless)
    notices.keepOnly(['soundless'], soundless)
    for (const id of soundless) {
      if (!this.soundless.lasted(id, timings.soundlessGraceMs)) continue
      notices.warn(`soundless:${id}`, id, (where) =>
        soundlessMessage(where, here.isPlaceholder(id)),
      )
    }
  }

  reset(): void {
    this.soundless.clear()
  }
}
