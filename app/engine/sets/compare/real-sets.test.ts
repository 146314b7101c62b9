// Sets that real Lives saved.
import { deepEqual, equal, match, notEqual } from 'node:assert/strict'
import { test } from 'node:test'
import { realFiles, withReal } from '../../../../test/real-files.ts'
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
  withReal('als'),
  async (t) => {
    for (const { name, xml: read, live } of realFiles('als')) {
      await t.test(name, () => {
        const xml = read()
        const here = verifyModel(xml)
        let other = renumbered(xml)
        notEqual(other, xml)
        if (live() >= 12)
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
