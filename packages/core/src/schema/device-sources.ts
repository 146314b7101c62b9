// Which track a device listens to, or sends to. Live says so by the name that it shows for that track, which changes
// as tracks come and go; so the track's id stands beside it. An app that doesn't know of ids changes the name alone:
// the id counts for the name with which it was written.
import { routingTarget } from './track-checks.ts'

type Props = Readonly<Record<string, unknown>>

const NAME = 'routing_type'
const TRACK = 'routing_track'

export const isSourceNameKey = (key: string): boolean => key.endsWith(NAME)
export const isSourceTrackKey = (key: string): boolean => key.endsWith(TRACK)

/** The key of the name, by either key. */
export const sourceNameKey = (key: string): string => key.replace(TRACK, NAME)

/** The key of the track's id, by that of its name. */
export const sourceTrackKey = (nameKey: string): string => nameKey.replace(NAME, TRACK)

/** What stands there. */
export const sourceTrackValue = (id: string, name: string): string => `t:${id} ${name}`

/** The id of the track that the device names under either key; null where only the name can tell. */
export function sourceTrack(props: Props, key: string): string | null {
  const name = props[sourceNameKey(key)]
  const track = props[sourceTrackKey(key)]
  if (typeof track !== 'string') return null
  const [routing = ''] = track.split(' ', 1)
  return track.slice(routing.length + 1) === name ? routingTarget(routing) : null
}
