// While the Arrangement records, Live writes there what the launched clips play: each as a copy of the clip, as
// long as it played.
import { Copier } from './actions/copy.ts'
import type { Live } from './live.ts'
import type { LiveObject } from './set/objects.ts'

export interface Playing {
  clip: LiveObject
  /** The beat at which it began. */
  at: number
}

export class LaunchRecorder {
  private readonly live: Live
  /** The beat at which the recording began. */
  private from: number | null = null

  constructor(live: Live) {
    this.live = live
  }

  /** The recording may have begun or ended. */
  update(playing: ReadonlyMap<string, Playing | null>): void {
    const { recording, position } = this.live.set.ui
    if (recording === (this.from !== null)) return
    if (!recording) for (const one of playing.values()) this.ended(one)
    this.from = recording ? position : null
  }

  /** Something else is launched on the track, or the recording ends. */
  ended(playing: Playing | null | undefined, end = this.live.set.ui.position): void {
    const { set } = this.live
    if (this.from === null || !playing || !set.tree.has(playing.clip.id)) return
    const start = Math.max(playing.at, this.from)
    if (end <= start) return
    const { scene: _, ...props } = structuredClone(playing.clip.props)
    set.edit('live', 'Record', () => {
      const id = set.options.newId(12)
      const place = { view: 'arrangement', start, length: end - start }
      set.tree.add({ ...playing.clip, id, props: { ...props, ...place } })
      const copier = new Copier(set, set)
      // Live makes its envelopes the track's automation, which is left out here.
      for (const child of set.tree.children(playing.clip.id))
        if (child.type !== 'envelope') copier.copy(child, id)
    })
  }
}
