// What is inside a rack is one value of the document. Where two people have changed other chains of it, both changes
// can be kept apart, and either can be taken back.
import { isFileRef, listOf, valuesEqual } from '@vantoro/core'
import type { Doc, DocChange, FileRef, Json } from '@vantoro/core'
import type { PackFileRef, PreparedPreset, SharedRack } from '../../../context/index.ts'
import { takeBackIn } from '../../../sets/index.ts'

/** `layout`: of a rack's contents: the layout of the former ones. */
export type UndoneChange = DocChange & { layout?: string }

export interface SharedRackParts {
  doc: Doc
  /** Null when it can't be had. */
  textOf: (preset: FileRef) => Promise<string | null>
  /** `listed`: the files that the session has, or had, for the rack. */
  share: (rack: string, xml: string, listed: PackFileRef[]) => Promise<PreparedPreset>
}

const filesIn = (value: Json | undefined): PackFileRef[] => listOf(value).filter(isFileRef)

/**
 * The session's contents of the rack, but for what one change to `after` did there: that is as `before`. Null when it
 * can't be taken apart from what others did, or the session has one of the two.
 */
export async function takeBackBeside(
  rack: string,
  [before, after]: [before: Json | undefined, after: Json | undefined],
  filesBefore: Json | undefined,
  { doc, textOf, share }: SharedRackParts,
): Promise<SharedRack | null> {
  const { preset: now, presetFiles } = doc.get(rack)?.props ?? {}
  if (!isFileRef(now) || !isFileRef(before) || !isFileRef(after)) return null
  if ([before, after].some((one) => valuesEqual(one, now))) return null
  const [text, was, became] = await Promise.all([now, before, after].map(textOf))
  const taken = text && was && became ? takeBackIn(text, was, became) : null
  if (!taken) return null
  const made = await share(rack, taken.xml, [...filesIn(presetFiles), ...filesIn(filesBefore)])
  return { ...made, from: now, keepsLayout: taken.keepsLayout }
}

/** By change: as if it had been made now. */
export async function besideOthers(
  changes: readonly UndoneChange[],
  parts: SharedRackParts,
): Promise<Map<UndoneChange, UndoneChange>> {
  const beside = new Map<UndoneChange, UndoneChange>()
  const settings = changes.filter((change) => change.kind === 'set')
  for (const contents of settings.filter(({ key }) => key === 'preset')) {
    const { id, value, prev } = contents
    const files = settings.find((one) => one.id === id && one.key === 'presetFiles')
    const { presetFiles = [] } = parts.doc.get(id)?.props ?? {}
    const rack = await takeBackBeside(id, [prev, value], files?.prev, parts)
    if (!rack) continue
    const { layout, ...asNow } = { ...contents, value: rack.from, prev: rack.preset }
    beside.set(contents, rack.keepsLayout || !layout ? asNow : { ...asNow, layout })
    if (files) beside.set(files, { ...files, value: presetFiles, prev: rack.files })
  }
  return beside
}
