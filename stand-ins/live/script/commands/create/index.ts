// Making objects, a line for each type. What Live can't take of one comes back as warnings.
import { addLocator, addReturn, addScene, addTake } from '../../../actions/objects.ts'
import type { Live } from '../../../live.ts'
import { Refusal } from '../../../set/objects.ts'
import {
  given,
  maybeNumber,
  propsOf,
  routingWarnings,
  text,
  withWarnings,
  type Command,
  type Result,
} from '../fields.ts'
import { createClip } from './clip.ts'
import { createDevice } from './device.ts'
import { createGroove } from './groove.ts'
import { createTrack } from './track.ts'

/**
 * Returns its warnings, or nothing if it has none to tell.
 */
type Create = (live: Live, command: Command) => string[] | void

/**
 * The keys are the values that a command's `type` may have; each maker reads the other fields
 * itself.
 */
const TYPES: Record<string, Create> = {
  track: createTrack,
  return: ({ set }, command) =>
    void addReturn(set, { id: text(command, 'id'), props: propsOf(command) }),
  scene: ({ set }, command) => {
    // An absent index is left out of the wish by `given`, not passed on as `undefined`.
    const index = maybeNumber(command, 'index')
    addScene(set, { id: text(command, 'id'), props: propsOf(command), ...given({ index }) })
  },
  locator: ({ set }, command) =>
    void addLocator(set, { id: text(command, 'id'), props: propsOf(command) }),
  take: ({ set }, command) => {
    const track = set.get(text(command, 'parent'), 'track')
    addTake(set, track, { id: text(command, 'id'), props: propsOf(command) })
  },
  device: createDevice,
  clip: createClip,
  groove: createGroove,
}

export function create(live: Live, command: Command): Result {
  const type = text(command, 'type')
  const id = text(command, 'id')
  // The sender chooses the id, so a taken one is refused before a maker runs and can touch the
  // Set.
  if (live.set.tree.has(id)) throw new Refusal('exists', 'There is an object of this id')
  // Only the table's own keys count: a type such as “constructor” would otherwise find an
  // inherited function and be called as a maker.
  const make = Object.hasOwn(TYPES, type) ? TYPES[type] : undefined
  if (!make) throw new Refusal('protocol', `Live makes no “${type}”`)
  const warnings = make(live, command) ?? []
  // Fetched after the making, to compare what the object has with what was asked.
  const made = live.set.tree.get(id)
  const asked = propsOf(command)
  // If `outType` was asked as one value and the object holds another, the key is missed and
  // becomes a warning. `inCh` and `outCh` don't end in `Type` and aren't compared; other keys that
  // do are dropped by `routingWarnings`.
  const missed = Object.keys(asked).filter(
    (key) => made && key.endsWith('Type') && made.props[key] !== asked[key],
  )
  return withWarnings([...warnings, ...routingWarnings(asked, missed)])
}
