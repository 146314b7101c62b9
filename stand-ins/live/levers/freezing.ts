import { addClip, endOf, startOf } from '../actions/clips.ts'
import { change } from '../actions/change.ts'
import { remove } from '../actions/remove.ts'
import type { Live } from '../live.ts'
import type { Props } from '../set/objects.ts'
import { byHand, writeSample } from './lever.ts'

/** Freezing takes as long as rendering the track; thawing is done at once. */
export async function freeze(
  live: Live,
  { id, on = true }: { id: string; on?: boolean },
): Promise<void> {
  if (on) await live.pass(live.options.freezeMs)
  byHand(
    live,
    'Freeze Track',
    () => void change(live.set, live.set.get(id, 'track'), { frozen: on }),
  )
}

/** What was rendered stays, as audio; the devices and clips that made it go. */
export const flatten = (live: Live, { id }: { id: string }): void =>
  byHand(live, 'Flatten Track', () => {
    const { set } = live
    const track = set.get(id, 'track')
    const clips = set.tree.children(id, 'clip').map((clip): Props => {
      const { view, scene, name, color } = clip.props
      const place =
        view === 'session'
          ? { scene: scene!, length: clip.props.length! }
          : { start: startOf(clip), length: endOf(clip) - startOf(clip) }
      return { view: view!, name: name!, color: color!, ...place }
    })
    set.tree.set(track, 'frozen', false)
    for (const child of [...set.tree.children(id, 'clip'), ...set.tree.children(id, 'device')])
      remove(set, child)
    set.tree.set(track, 'kind', 'audio')
    if (track.props._audioOut === false) {
      set.tree.set(track, '_audioOut', true)
      set.tree.set(track, 'outType', 'main')
    }
    for (const props of clips) {
      addClip(set, { track, props, path: writeSample(live, 'Processed/Freeze', 'rendered') })
    }
  })
