// What is inside a rack is one value of the document. Where others have changed other chains of it since, an Undo takes
// back what its person did in theirs.
import { isFileRef, listOf, valuesEqual } from '@vantoro/core'
import type { Doc, DocChange, FileRef, Json } from '@vantoro/core'
import type { PackFileRef, PreparedPreset } from '../../../context/index.ts'
import { takeBackIn } from '../../../sets/index.ts'

/** `layout`: of a rack's contents: the layout of the former ones. */
export type UndoneChange = DocChange & { layout?: string }

interface Parts {
  doc: Doc
  /** Null when it can't be had. */
  textOf: (preset: FileRef) => Promise<string | null>
  /** `listed`: the files that the session has, or had, for the rack. */
  share: (rack: string, xml: string, listed: PackFileRef[]) => Promise<PreparedPreset>
}

const filesIn = (value: Json | undefined): PackFileRef[] => listOf(value).filter(isFileRef)

/** By change: as if it had been made now. */
export async function besideOthers(
  changes: readonly UndoneChange[],
  { doc, textOf, share }: Parts,
): Promise<Map<UndoneChange, UndoneChange>> {
  const beside = new Map<UndoneChange, UndoneChange>()
  const settings = changes.filter((change) => change.kind === 'set')
  for (const contents of settings.filter(({ key }) => key === 'preset')) {
    const { id, value, prev } = contents
    const { preset, presetFiles = [] } = doc.get(id)?.props ?? {}
    const presets = [preset, prev, value].filter(isFileRef)
    const isAsBefore = [prev, value].some((one) => valuesEqual(one, preset))
    if (isAsBefore || presets.length < 3) continue
    const [now, before, after] = await Promise.all(presets.map(textOf))
    const rack = now && before && after ? takeBackIn(now, before, after) : null
    if (!rack) continue
    const files = settings.find((one) => one.id === id && one.key === 'presetFiles')
    const made = await share(id, rack.xml, [...filesIn(presetFiles), ...filesIn(files?.prev)])
    const { layout, ...asNow } = { ...contents, value: preset!, prev: made.preset }
    beside.set(contents, rack.keepsLayout || !layout ? asNow : { ...asNow, layout })
    if (files) beside.set(files, { ...files, value: presetFiles, prev: made.files })
  }
  return beside
}
