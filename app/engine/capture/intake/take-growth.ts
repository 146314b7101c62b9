// Live may tell again and again how long a take in the Arrangement has grown, and what it has cut off older clips by that.
// Nobody edits their places: shared, it would keep others from moving time there. So it counts once the take is whole.
import type { Props } from '@vantoro/core'
import type { LiveChanges, LiveNode, LiveUpsert, Shadow } from '../../live/index.ts'
import { isWarpKey } from '../judging/warp-watch.ts'

const isPlaceKey = (key: string): boolean => key === 'start' || isWarpKey(key)

export class TakeGrowth {
  private readonly shadow: Shadow
  private readonly takesOn: (track: string) => readonly LiveNode[]
  /** By Live id of the track and of the clip. */
  private readonly held = new Map<string, Map<string, Props>>()

  /** `takesOn`: into which clips of a track Live was recording until now. */
  constructor(shadow: Shadow, takesOn: (track: string) => readonly LiveNode[]) {
    this.shadow = shadow
    this.takesOn = takesOn
  }

  /** The changes without what is to wait, and with what has waited. */
  hold(changes: LiveChanges): LiveChanges {
    const upserts = changes.upserts.map((up) => this.withoutGrowth(up))
    const ended = changes.upserts.filter(({ props }) => props._recording === false)
    return { ...changes, upserts: [...upserts, ...ended.flatMap(({ id }) => this.release(id))] }
  }

  private withoutGrowth(up: LiveUpsert): LiveUpsert {
    const { place, rest } = Object.groupBy(Object.entries(up.props), ([key]) =>
      isPlaceKey(key) ? 'place' : 'rest',
    )
    const clip = this.shadow.get(up.id)
    if (!place || clip?.props.view !== 'arrangement' || !this.isRecorded(clip, up)) return up
    const held = this.held.get(clip.parent!) ?? new Map<string, Props>()
    this.held.set(clip.parent!, held)
    held.set(up.id, { ...held.get(up.id), ...Object.fromEntries(place) })
    return { ...up, props: Object.fromEntries(rest ?? []) }
  }

  /** Whether Live records into the clip, or over its beginning. */
  private isRecorded({ id, parent, props }: LiveNode, up: LiveUpsert): boolean {
    const start = Number(props.start)
    const isCut = Number(up.props.start) > start
    return this.takesOn(parent!).some(
      (take) => take.id === id || (isCut && Number(take.props.start) < start),
    )
  }

  private release(take: string): LiveUpsert[] {
    const track = this.shadow.get(take)?.parent ?? ''
    const held = this.held.get(track) ?? []
    this.held.delete(track)
    return [...held].flatMap(([id, props]) => {
      const clip = this.shadow.get(id)
      return clip ? { ...clip, props } : []
    })
  }
}
