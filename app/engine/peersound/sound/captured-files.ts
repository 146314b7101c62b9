// The files that the document names as captures and passages, with where this computer may have made them.
import { join } from 'node:path'
import { PASSAGE_PREFIX, SONG_ID, isFileRef } from '@vantoro/core'
import type { Doc, DocNode, FileRef } from '@vantoro/core'
import { CAP_FILE, deviceOwners } from '../../render/index.ts'

/** By a file's name, from the folder "render". A name in the document is another peer's text. */
const FOLDERS = [
  [/^(?:cap|pas)-[0-9a-f-]+\.wav$/, 'captures'],
  [/^(?:fx|fxp|in)-[0-9a-f-]+\.wav$/, 'effects'],
  [/^notesin-[0-9a-f]+\.json$/, '../notesin'],
] as const

const filesOf = ({ props }: DocNode, renderDir: string): [ref: FileRef, made: string | null][] =>
  Object.keys(props)
    .filter((key) => key.startsWith(CAP_FILE) || key.startsWith(PASSAGE_PREFIX))
    .flatMap((key): [FileRef, string | null][] => {
      const ref = props[key]
      if (!isFileRef(ref)) return []
      const folder = FOLDERS.find(([name]) => name.test(ref.name))?.[1]
      return [[ref, folder ? join(renderDir, folder, ref.name) : null]]
    })

export const allClips = (doc: Doc): DocNode[] =>
  doc.children(SONG_ID, 'track').flatMap(({ id }) => doc.children(id, 'clip'))

export const capturedFiles = (doc: Doc, renderDir: string): [ref: FileRef, made: string | null][] =>
  [...allClips(doc), ...deviceOwners(doc)].flatMap((node) => filesOf(node, renderDir))

export const capturedNames = (doc: Doc): Set<string> =>
  new Set(capturedFiles(doc, '').map(([{ name }]) => name))
