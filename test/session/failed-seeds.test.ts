// Evenings that once went wrong, where no smaller scenario shows the fault. A seed holds only while the
// simulation draws its chances as it does now.
import { test } from 'node:test'
import { runRandomBand } from '../world/index.ts'

const EVENINGS: [title: string, options: Parameters<typeof runRandomBand>[0]][] = [
  ['a session in which somebody lacks a plug-in falls quiet', { seed: 300_015 }],
  [
    "a plug-in's sound that its rack's former layout had barred is loaded once that is gone",
    { seed: 4_008_773 },
  ],
  [
    "a sound in a rack isn't barred by the half of another one that the missing drive kept",
    { seed: 204_000_272, troubles: true },
  ],
  [
    "a rack that was changed on a full disk takes the session's contents, also those from before",
    { seed: 224_000_050, troubles: true },
  ],
  [
    'a sample whose upload ended with its app and its Live is told as missing',
    { seed: 315_248, away: true, actions: 16 },
  ],
  [
    'a group that Live dropped with its last track is made again for a new one',
    { seed: 2060, settings: true, everyWorker: false },
  ],
]

for (const [title, options] of EVENINGS) {
  test(`${title} (seed ${options.seed})`, () => runRandomBand({ everyWorker: true, ...options }))
}
