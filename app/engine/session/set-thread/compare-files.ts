// Compares a copy of Live's open Set with the Set's file. It blocks for seconds on a large Set.
import { readFileSync } from 'node:fs'
import { systemClock } from '@vantoro/core'
import type { Clock } from '@vantoro/core'
import { readAls } from '../../live/index.ts'
import { sameJsonSound } from '../../return/index.ts'
import { compareModels, verifyModel } from '../../sets/index.ts'
import type { ElementReport, SetModel } from '../../sets/index.ts'

const DIFFS_PER_ELEMENT = 3
const FIRST_TEXTS = 6
const STATE_TEXT =
  /(?:^|\/)(?:Au)?PluginDevice(?:\[\d+\])?\/(?:.*\/)?(?:ProcessorState|ControllerState|Buffer)#text$/

export interface FileComparison {
  same: boolean
  /** The plug-ins sound alike in both, whatever else differs. */
  sameSounds: boolean
  /** Up to six texts that name the first differences. */
  first: string[]
  ms: number
}

export function compareSetToFile(
  copy: string,
  file: string,
  clock: Clock = systemClock,
): FileComparison {
  const began = clock.monotonic()
  let sameSounds = true
  const { equal, elements } = compareModels(modelOf(copy), modelOf(file), {
    maxDiffs: DIFFS_PER_ELEMENT,
    sameValue(place, here, there) {
      if (!isPluginState(place)) return false
      const isSame = samePluginState(here, there)
      sameSounds &&= isSame
      return isSame
    },
  })
  const first = elements.flatMap(differencesOf).slice(0, FIRST_TEXTS)
  // What only one of the versions of Live writes may as well be what the person has added or deleted.
  const isWhole = elements.every(({ build }) => build === 0)
  return { same: equal && isWhole, sameSounds, first, ms: Math.round(clock.monotonic() - began) }
}

const modelOf = (path: string): SetModel => verifyModel(readAls(readFileSync(path)))

const isPluginState = (place: string): boolean => STATE_TEXT.test(place)

/** Some plug-ins write one sound in other words at every save. The model has removed white space. */
function samePluginState(here: string, there: string): boolean {
  const isHex = (text: string): boolean => text.length % 2 === 0 && !/[^0-9a-f]/i.test(text)
  if (!isHex(here) || !isHex(there)) return false
  return sameJsonSound(Buffer.from(here, 'hex'), Buffer.from(there, 'hex'))
}

function differencesOf({ key, name, state, diffs }: ElementReport): string[] {
  if (state === 'only-here' || state === 'only-there') return [`${name || key} ${state}`]
  return diffs.map(({ place }) => `${name || key} ${place}`)
}
