// What people do by hand just when Live or a collaborator is at the same object.
import { existsSync } from 'node:fs'
import { pause, textOf } from '@vantoro/core'
import { unlessRefused } from './actions.ts'
import type { Action } from './actions.ts'
import type { Musician } from './musician.ts'

const SOUNDS = ['bells', 'gongs', 'waves']
/** From one object in Live to another. */
const REACH_MS = 2000
/** Takes ten seconds. */
const SLOWLY = Array.from({ length: 300 }, (_, step) => step / 300)

const isPlugin = ({ className }: Record<string, unknown>): boolean => className === 'PluginDevice'

/** Tracks out of an older version of the song, as it was when somebody first did so. */
export const bring: Action = async ({ musician: { live, computer }, hand, random }) => {
  const { tree } = live.set
  const path = `${computer.homeDir}/Older.als`
  const isOwn = (id: string): boolean => textOf(tree.get(id)!.props.name).startsWith('Own ')
  if (!existsSync(path)) {
    if (tree.order('tracks').slice(0, 2).some(isOwn)) return
    live.write(path)
  }
  await hand.bring({ path, tracks: random.pick([[0], [1], [0, 1]]) })
}

export function byHandActions(musicians: readonly Musician[]): Record<string, Action> {
  return {
    dragOut: async ({ musician, hand, any, random }) => {
      const id = any(random.pick(['clip', 'device']))
      const { parent } = musician.live.set.tree.get(id) ?? {}
      const others = musicians.filter((one) => one !== musician && one.inSession)
      if (!parent || others.length === 0 || !musician.inSession) return
      const other = random.pick(others)
      const track = other.session.sync.ids.toLive(musician.session.sync.ids.toDoc(parent))
      await unlessRefused(() => other.live.do.erase({ id: track }))
      await pause(musician.computer.clock, random.int(1500))
      await hand.move({ id, track: any('track') })
    },
    pickSound: async ({ musician, hand, any, random }) => {
      await pause(musician.computer.clock, REACH_MS)
      await hand.pickSound({ id: any('device', isPlugin), sound: random.pick(SOUNDS) })
    },
    warp: async ({ musician, hand, any, random }) => {
      await pause(musician.computer.clock, REACH_MS)
      const id = any('clip', ({ warps }) => Array.isArray(warps))
      const warps = [
        [0, 0],
        [1, 0.25 + random() / 2],
        [4, 2],
      ]
      await hand.set({ id, props: { warps } })
    },
    dragKnob: ({ hand, any }) =>
      hand.drag({ id: any('device', isPlugin), key: 'p:1', values: SLOWLY }),
    recordKnob: async ({ musician: { live, name }, hand, random }) => {
      const { tree } = live.set
      // On a fader that nobody else touches.
      const id = tree.order('tracks').find((one) => tree.get(one)!.props.name === `Own ${name}`)
      if (!id) return
      const target = random.pick(['mixer:volume', 'mixer:pan'])
      await hand.recordKnob({ id, target, values: SLOWLY, atOnce: random.chance(0.3) })
      await hand.stop()
    },
    bring,
  }
}
