// What the demo shows of a virtual Live, and the few things that a visitor can do in it.
import { textOf } from '@vantoro/core'
import type { Live } from '../live/index.ts'

const SCENES_SHOWN = 4

export interface ClipView {
  id: string
  name: string
  color: string | null
  plays: boolean
}

export interface TrackView {
  id: string
  name: string
  color: string | null
  volume: number
  mute: boolean
  /** By scene; null is an empty slot. */
  clips: (ClipView | null)[]
}

export interface LiveView {
  set: string
  tempo: number
  plays: boolean
  tracks: TrackView[]
  /** The last thing that the app had Live's status bar say. */
  status: string
  /** What Live asks before it closes a Set with unsaved work. */
  question: string | null
}

export type LiveEdit =
  | { do: 'addTrack' }
  | { do: 'answer'; answer: 'save' | 'discard' | 'cancel' }
  | { do: 'launch'; id: string }
  | { do: 'stop' }
  | { do: 'rename'; id: string; name: string }
  /** `begins`: the hand has just taken the fader. */
  | { do: 'volume'; id: string; volume: number; begins?: boolean }
  | { do: 'mute'; id: string; mute: boolean }

const colorOf = (value: unknown): string | null =>
  typeof value === 'number' ? `#${value.toString(16).padStart(6, '0')}` : null

export function viewOf({ set, record, dialog, playerFeed }: Live): LiveView {
  const scenes = set.tree.order('scenes').slice(0, SCENES_SHOWN)
  const tracks = set.tree.order('tracks').map((id): TrackView => {
    const { name, color, volume, mute } = set.get(id).props
    const clips = set.tree.children(id, 'clip')
    const plays = set.ui.playing && playerFeed.launched.get(id)?.clip
    return {
      id,
      name: textOf(name),
      color: colorOf(color),
      volume: Number(volume),
      mute: mute === true,
      clips: scenes.map((scene) => {
        const clip = clips.find(({ props }) => props.scene === scene)
        if (!clip) return null
        const { name, color } = clip.props
        return { id: clip.id, name: textOf(name), color: colorOf(color), plays: plays === clip }
      }),
    }
  })
  return {
    set: set.record.name ?? 'Untitled',
    tempo: Number(set.get('song').props.tempo),
    plays: set.ui.playing,
    tracks,
    question: dialog.state.line ?? null,
    status: textOf(record.findLast(({ what }) => what === 'notify')?.said),
  }
}

/** A whole drag is one step for Undo. */
function drag({ set, do: levers }: Live, { id, volume, begins }: LiveEdit & { do: 'volume' }) {
  const last = set.history.top('undo')?.changes.at(-1)
  const goesOn =
    !begins && last?.what === 'set' && last.object === set.get(id) && last.key === 'volume'
  return levers.drag({ id, key: 'volume', values: [volume], goesOn })
}

export function edit(live: Live, wish: LiveEdit): Promise<unknown> {
  switch (wish.do) {
    case 'addTrack':
      return live.do.addTracks({})
    case 'answer':
      return Promise.resolve(live.dialog.close(wish.answer))
    case 'launch':
      return live.do.launch({ what: 'clip', id: wish.id })
    case 'stop':
      return live.do.stop()
    case 'rename':
      return live.do.rename({ id: wish.id, name: wish.name })
    case 'volume':
      return drag(live, wish)
    case 'mute':
      return live.do.set({ id: wish.id, props: { mute: wish.mute } })
  }
}
