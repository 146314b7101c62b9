// Live may tell again and again how long a take in the Arrangement has grown, and what it has cut off older clips by that.
// Nobody edits their places: shared each time, it would keep others from moving time there. So they see a part grow every
// few seconds until they move something, and all of it once the take is whole.
import type { Clock, Props } from '@vantoro/core'
import { ACTIVITY_QUIET_MS } from '../../context/index.ts'
import type { LiveChanges, LiveNode, LiveUpsert, Shadow } from '../../live/index.ts'
import { isWarpKey } from '../judging/warp-watch.ts'

/** Whoever moves time in the instant after that is refused. After a longer break, others would read of the clip again. */
const SHOWN_EVERY_MS = ACTIVITY_QUIET_MS - 2000

const isPlaceKey = (key: string): boolean => key === 'start' || isWarpKey(key)

export class TakeGrowth {
  private readonly shadow: Shadow
  private readonly takesOn: (track: string) => readonly LiveNode[]
  private readonly clock: Clock
  private shownAt = -Infinity
  /** By Live id of the clip. Once Live is read anew, the mirror has another object in its place. */
  private readonly held = new Map<string, { clip: LiveNode; place: Props }>()

  /** `takesOn`: into which clips of a track Live was recording until now. */
  constructor(shadow: Shadow, takesOn: (track: string) => readonly LiveNode[], clock: Clock) {
    this.shadow = shadow
    this.takesOn = takesOn
    this.clock = clock
  }

  /** The changes without what is to wait, and with what has waited. `mayShow`: whether others see a part grow on the track. */
  hold(changes: LiveChanges, mayShow: (track: string) => boolean): LiveChanges {
    const upserts = changes.upserts.map((up) => this.withoutGrowth(up))
    if (this.held.size === 0) return { ...changes, upserts }
    const deleted = new Set(changes.deletes)
    const ended = changes.upserts.flatMap(({ id, props }) =>
      '_recording' in props && props._recording !== true ? id : [],
    )
    const tracks = new Set(
      [...deleted, ...ended].flatMap((id) => {
        const clip = this.shadow.get(id)
        return clip?.props._recording === true ? clip.parent : []
      }),
    )
    const now = this.clock.monotonic()
    const isDue = now - this.shownAt > SHOWN_EVERY_MS
    if (isDue) this.shownAt = now
    const isShown = ({ parent, props }: LiveNode): boolean =>
      isDue && props.kind === 'midi' && mayShow(parent!)
    const isMeant = (clip: LiveNode): boolean =>
      (tracks.has(clip.parent) || isShown(clip)) && !deleted.has(clip.id)
    const whole = this.release(isMeant)
    return { ...changes, upserts: [...upserts, ...whole] }
  }

  /** What has waited counts from now on. */
  release(isMeant: (clip: LiveNode) => boolean = () => true): LiveUpsert[] {
    return [...this.held].flatMap(([id, { clip, place }]) => {
      const isThere = this.shadow.get(id) === clip
      if (isThere && !isMeant(clip)) return []
      this.held.delete(id)
      return isThere ? { ...clip, props: place } : []
    })
  }

  private withoutGrowth(up: LiveUpsert): LiveUpsert {
    if (up.type !== 'clip') return up
    const clip = this.shadow.get(up.id)
    if (clip?.props.view !== 'arrangement') return up
    const known = this.held.get(up.id)
    const held = known?.clip === clip ? known.place : undefined
    if (up.parent !== clip.parent) {
      // The person has dragged it out of the take's way.
      this.held.delete(up.id)
      return { ...up, props: { ...held, ...up.props } }
    }
    if (!Object.keys(up.props).some(isPlaceKey) || !(held || this.isRecorded(clip, up))) return up
    const { place = [], rest = [] } = Object.groupBy(Object.entries(up.props), ([key]) =>
      isPlaceKey(key) ? 'place' : 'rest',
    )
    this.held.set(up.id, { clip, place: { ...held, ...Object.fromEntries(place) } })
    return { ...up, props: Object.fromEntries(rest) }
  }

  /** Whether Live records into the clip, or over its beginning. */
  private isRecorded({ id, parent, props }: LiveNode, up: LiveUpsert): boolean {
    const start = Number(props.start)
    const isCut = Number(up.props.start) > start
    return this.takesOn(parent!).some(
      (take) => take.id === id || (isCut && Number(take.props.start) < start),
    )
  }
}
