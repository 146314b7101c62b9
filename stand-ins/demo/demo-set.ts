// Ann's song: the virtual Live's demo Set, with names and colours that look like somebody's work.
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import type { Live } from '../live/index.ts'

const NAME = 'Night Drive'

/** A clip without a name is deleted. */
const TRACKS = [
  { name: 'Drums', color: 0xf0865f, volume: 0.85, clips: ['Intro', 'Groove', 'Groove B', 'Fill'] },
  { name: 'Bass', color: 0xe9b44c, volume: 0.78, clips: ['', 'Root', 'Walk', 'Drop'] },
  { name: 'Keys', color: 0x3fc9b0, volume: 0.68, clips: ['Chords', 'Stabs', '', 'Arp'] },
  { name: 'Pad', color: 0x9d8cf5, volume: 0.56, clips: ['Swell', '', 'Wide', ''] },
]

export async function makeDemoSong(live: Live, homeDir: string): Promise<void> {
  const { tree } = live.set
  const edits = tree.order('tracks').flatMap((id, i) => {
    const { clips, ...props } = TRACKS[i]!
    const slots = tree.children(id, 'clip').filter((clip) => clip.props.view === 'session')
    return [
      live.do.set({ id, props }),
      // A fader that automation holds is the wrong one to try first.
      live.do.draw({ id, target: 'mixer:volume', points: null }),
      ...slots.map(({ id: clip }, slot) =>
        clips[slot]
          ? live.do.set({ id: clip, props: { name: clips[slot], color: props.color } })
          : live.do.erase({ id: clip }),
      ),
    ]
  })
  await Promise.all(edits)
  const folder = join(homeDir, 'Music', `${NAME} Project`)
  mkdirSync(folder, { recursive: true })
  await live.do.save({ path: join(folder, `${NAME}.als`) })
}
