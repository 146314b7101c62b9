// Outputs follow what a track can play and where it can go: a MIDI track has sound only with an
// instrument, and a target that goes takes its routings along.
import { MONITOR_IN } from '../actions/tracks.ts'
import { asText } from '../set/objects.ts'
import type { LiveObject } from '../set/objects.ts'
import type { OpenSet } from '../set/open-set.ts'
import type { Habit } from './habit.ts'

const home = (track: LiveObject): string => (track.props.group ? 'group' : 'main')

export const routing: Habit = {
  start: true,
  keep: (set, { object, key, value }) => {
    if (key !== 'inType' && key !== 'outType') return value
    if (typeof value === 'string' && value.startsWith('t:') && !set.tree.has(value.slice(2))) {
      return undefined
    }
    if (key === 'outType' && object.props._audioOut === false) {
      const target = typeof value === 'string' ? set.tree.get(value.slice(2)) : undefined
      const takesNotes = value === 'none' || value === 'ext' || target?.props.kind === 'midi'
      return takesNotes ? value : object.props.outType
    }
    return value
  },
  settle: (set, changes) => {
    const gone = new Set<string>()
    const chains = new Set<string>()
    for (const change of changes) {
      if (change.what === 'removed' && ['track', 'return'].includes(change.object.type)) {
        gone.add(`t:${change.object.id}`)
      } else if (change.what === 'ordered' && change.key.startsWith('devices:')) {
        chains.add(change.key.slice('devices:'.length))
      } else if (change.what === 'set' && change.key === 'kind' && change.after === 'audio') {
        dropNoteRoutings(set, change.object)
      } else if (change.what === 'set' && change.key === 'monitor') {
        set.tree.set(change.object, '_monitorIn', change.after === MONITOR_IN)
      }
    }
    for (const id of chains) {
      const track = set.tree.get(id)
      if (track?.type === 'track' && track.props.kind === 'midi') wake(set, track)
    }
    if (gone.size === 0) return
    for (const id of [...set.tree.order('tracks'), ...set.tree.order('returns')]) {
      const track = set.get(id)
      const { inType, outType, _audioOut } = track.props
      if (gone.has(asText(inType)))
        set.tree.set(track, 'inType', track.type === 'track' ? 'ext' : 'none')
      if (gone.has(asText(outType))) {
        set.tree.set(track, 'outType', _audioOut === false ? 'none' : home(track))
      }
    }
  },
}

/** A track that became an audio track takes no notes any more. */
function dropNoteRoutings(set: OpenSet, target: LiveObject): void {
  for (const id of set.tree.order('tracks')) {
    const track = set.get(id)
    const { outType, _audioOut } = track.props
    if (_audioOut === false && outType === `t:${target.id}`) set.tree.set(track, 'outType', 'none')
  }
}

function wake(set: OpenSet, track: LiveObject): void {
  const sounds = set.tree
    .order(`devices:${track.id}`)
    .some((id) => set.get(id).props.kind === 'instrument')
  if (track.props._audioOut === sounds) return
  set.tree.set(track, '_audioOut', sounds)
  set.tree.set(track, 'outType', sounds ? home(track) : 'none')
}
