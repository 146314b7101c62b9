// What people do with the song as a whole each week.
import { pause } from '@vantoro/core'
import type { Action } from './actions.ts'
import { bring } from './by-hand.ts'

/** Nobody finds a line of the File menu more quickly after their last edit. */
const MENU_MS = 1000

export const SONG_ACTS: Record<string, Action> = {
  stems: ({ musician: { computer }, hand, random, beat }) => {
    const files = Array.from({ length: 2 + random.int(5) }, () => ({
      path: computer.writeFile(`Stems/${computer.newId()}.wav`, `stem ${random()}`),
    }))
    return hand.dropFiles({ files, start: beat })
  },
  midiFile: ({ hand, random, beat }) => {
    const files = Array.from({ length: 1 + random.int(3) }, (_, i) => ({
      notes: [{ pitch: 60 + i, start: random.int(4), duration: 1 }],
    }))
    return hand.dropFiles({ files, start: beat })
  },
  soloOnly: ({ hand, any }) => hand.soloOnly({ id: any('track') }),
  backToArrangement: ({ hand }) => hand.backToArrangement(),
  collect: async ({ musician: { live, computer }, hand }) => {
    await pause(computer.clock, MENU_MS)
    await hand.collectAndSave({ path: live.set.record.path ?? `${computer.homeDir}/Song.als` })
  },
  bring,
}
