// All that a resync has to know of two Sets. Finding it out blocks for seconds when they are large.
import { readFileSync } from 'node:fs'
import { readAls } from '../../live/index.ts'
import { compareModels, formatReport, verifyModel } from '../compare/index.ts'
import type { SetCompareReport, SetElement, SetModel } from '../compare/index.ts'
import { withoutPluginStates } from '../presets/index.ts'
import { returnFiles } from './return-files.ts'
import type { ReturnFile } from './return-files.ts'

/** A Set's elements by their keys, without what they hold. */
export type SetOutline = ReadonlyMap<string, OutlinedElement>

interface OutlinedElement extends Pick<SetElement, 'key' | 'kind'> {
  index?: number | undefined
  group?: string | null | undefined
}

export interface ComparedSets {
  report: SetCompareReport
  /** The report in English. */
  lines: string[]
  mine: SetOutline
  theirs: SetOutline
  /** Theirs, by the return's position in their Set. */
  returns: ReadonlyMap<number, ReturnFile>
}

const outlineOf = ({ elements }: SetModel): SetOutline =>
  new Map(
    Array.from(elements.values(), ({ key, kind, index, group }) => [
      key,
      { key, kind, index, group },
    ]),
  )

export function compareSets(mine: string, theirs: string): ComparedSets {
  const [here = '', there = ''] = [mine, theirs].map((path) => readAls(readFileSync(path)))
  // The copy may come without what the plug-ins hold.
  const isBare = withoutPluginStates(there) === there
  const own = verifyModel(isBare ? withoutPluginStates(here) : here)
  const others = verifyModel(there)
  const report = compareModels(own, others)
  return {
    report,
    lines: formatReport(report),
    mine: outlineOf(own),
    theirs: outlineOf(others),
    returns: returnFiles(there),
  }
}
