// The files that the document names as captures and passages, with where this computer may have made them.
import { join } from 'node:path'
import { PASSAGE_PREFIX, isFileRef } from '@vantoro/core'
import type { DocNode, FileRef } from '@vantoro/core'
import { CAP_FILE } from '../../render/index.ts'

/** By a file's name, from the folder "render". A name in the document is another peer's text. */
const FOLDERS = [
  [/^(?:cap|pas)-[0-9a-f-]+\.wav$/, 'captures'],
  [/^(?:fx|fxp|in)-[0-9a-f-]+\.wav$/, 'effects'],
  [/^notesin-[0-9a-f]+\.json$/, '../notesin'],
] as const

export const capturedFiles = (
  { props }: DocNode,
  renderDir: string,
): [ref: FileRef, made: string | null][] =>
  Object.keys(props)
    .filter((key) => key.startsWith(CAP_FILE) || key.startsWith(PASSAGE_PREFIX))
    .flatMap((key): [FileRef, string | null][] => {
      const ref = props[key]
      if (!isFileRef(ref)) return []
      const folder = FOLDERS.find(([name]) => name.test(ref.name))?.[1]
      return [[ref, folder ? join(renderDir, folder, ref.name) : null]]
    })
