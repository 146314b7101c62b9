// An edition of Live holds so many tracks, returns and scenes, and Live Lite and Intro link no tracks.
import { Refusal } from '../set/objects.ts'
import type { Habit } from './habit.ts'

const LISTS = { track: 'tracks', return: 'returns', scene: 'scenes' } as const

export const editionLimits: Habit = {
  start: true,
  refuse: (set, act) => {
    const { limits, linkedTracks } = set.options.rig.edition
    if (act.do === 'set' && act.object.type === 'track' && act.props.link && !linkedTracks) {
      throw new Refusal('link_limited', 'This edition of Live links no tracks')
    }
    if (act.do !== 'create' || !(act.type in LISTS)) return
    const type = act.type as keyof typeof LISTS
    const most = limits[LISTS[type]]
    if (most !== null && set.tree.order(LISTS[type]).length >= most) {
      throw new Refusal(`${type}_limit`, `This edition of Live holds ${most} ${LISTS[type]}`)
    }
  },
}
