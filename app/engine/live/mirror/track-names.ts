// The names under which a Live shows its tracks: it tells by them which track a device listens to.
import { textOf } from '@vantoro/core'
import type { Shadow } from './shadow.ts'

export class TrackNames {
  private readonly shadow: Pick<Shadow, 'get' | 'orders'>

  constructor(shadow: TrackNames['shadow']) {
    this.shadow = shadow
  }

  nameOf(liveId: string): string {
    return textOf(this.shadow.get(liveId)?.props.name)
  }

  /** The track's id in Live; none where several have the name. */
  idOf(name: string): string | undefined {
    const { orders } = this.shadow
    const tracks = ['tracks', 'returns'].flatMap((list) => orders.get(list) ?? [])
    const found = tracks.filter((id) => this.nameOf(id) === name)
    return found.length === 1 ? found[0] : undefined
  }
}
