// Sets that real Lives saved, from the folder that LIVE_FILES names.
import { deepEqual, equal, match, notEqual } from 'node:assert/strict'
import { readFileSync, readdirSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { readAls } from '../../live/index.ts'
import { withRealFiles } from '../presets/preset.testing.ts'
import { compareModels, formatReport, verifyModel } from './index.ts'
import { renumbered } from './sets.testing.ts'

/** By their names, not by the drop tables: scroll positions, selections, folds and sizes. */
const VIEW_MEMBER =
  /(?<=<(?:\w*Scroll\w*|\w*RelativePosition|LeftTime|RightTime|CurrentZoom|\w*Selected\w*|Selection|AnchorTime|OtherTime|Highlighted\w*|\w*Folded|TrackUnfolded|\w*IsExpanded|LaneHeight|ViewState\w+) (?:Value|X)=")[^"]*/g

function withMovedFader(xml: string): string {
  const volume = xml.indexOf('<Volume>', xml.indexOf('<Mixer>'))
  return xml.slice(0, volume) + xml.slice(volume).replace(/(?<=<Manual Value=")[^"]*/, '0.4321')
}

test(
  'a real Set equals itself with other ids and another view, but for a moved fader',
  withRealFiles,
  async (t) => {
    const folder = join(process.env.LIVE_FILES!, 'sets')
    for (const name of readdirSync(folder)) {
      await t.test(name, () => {
        const xml = readAls(readFileSync(join(folder, name)))
        const here = verifyModel(xml)
        let other = renumbered(xml)
        notEqual(other, xml)
        if (name.startsWith('12.'))
          other = other.replace(VIEW_MEMBER, (was) =>
            was === 'true' ? 'false' : was === 'false' ? 'true' : '77',
          )
        const same = compareModels(here, verifyModel(other))
        deepEqual(formatReport(same).slice(1), [])

        const moved = compareModels(here, verifyModel(withMovedFader(other)))
        const diffs = moved.elements.flatMap((element) => element.diffs)
        equal(diffs.length, 1)
        match(diffs[0]!.place, /^DeviceChain\/Mixer\/Volume$/)
      })
    }
  },
)
