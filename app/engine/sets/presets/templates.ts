// A template is a preset, or a Set, whose files are named by content or by their pack, so that any
// computer can load it once it is filled with its own paths.
import { forwardSlashes } from '../../storage/index.ts'
import {
  BY_PATH,
  IN_LIVE,
  IN_PACK,
  PLACEHOLDER,
  fieldOf,
  fieldsOf,
  isPackAudio,
  isPlaceholder,
  isSharedPatch,
  isUserSample,
  lastSegment,
  packBlock,
  placeholderSha,
  scanFileRefs,
  setField,
  setFields,
  staysInside,
} from './file-refs.ts'
import { replaceEach, replaceSpans } from './spans.ts'
import type { FileRefBlock, TemplatePlan } from './types.ts'

const VALUE = String.raw` Value=(?:"[^"]*"|'[^']*') />`
const REFERENCE =
  String.raw`<FileRef(?: Id="\d+")?>\s*<RelativePathType${VALUE}\s*<RelativePath${VALUE}\s*<Path${VALUE}` +
  String.raw`(?:\s*<(?!Path |Relative)\w+${VALUE})*\s*</FileRef>`
/** A sample that was dropped on a Max device is called `FileRef`, too, and begins with its reference. */
const DROPPED = String.raw`<FileRef>(?=\s*<FileRef[ >])`
/** Lives before 11 have other references. */
const ROOT = String.raw`<Ableton [^>]*MinorVersion="(?!\d\.|10\.)[^>]*>`
/** All that may name a file. */
const FILES = new RegExp(
  `(?<file>${REFERENCE})|(?<harmless>${DROPPED}|<FileRef />|${ROOT})|<(?:FileRef|RelativePath|Path|Ableton)\\b[^>]*>`,
  'g',
)
/** What comes with Live. The User Library has people's own recordings. */
const LIBRARIES: ReadonlySet<number> = new Set([IN_PACK, IN_LIVE])

/** `shas`: by path. `plans`: by the element's `start`; they go before `shas`. */
export function toTemplate(
  xml: string,
  shas: ReadonlyMap<string, string>,
  plans?: ReadonlyMap<number, TemplatePlan>,
): string {
  return rewriteFileRefs(xml, (element, block) => {
    const plan = plans?.get(block.start)
    if (plan?.kind === 'pack') return packBlock(element, plan.pack, plan.pack.relPath)
    if (plan?.kind === 'local') return byPathAlone(element, lastSegment(block.path))
    if (plan?.pack) return packBlock(element, plan.pack, PLACEHOLDER + plan.sha)
    const isOwn = isUserSample(block) || isSharedPatch(block)
    const sha = plan?.sha ?? (isOwn ? shas.get(block.path) : undefined)
    return sha ? byPathAlone(element, PLACEHOLDER + sha) : element
  })
}

/**
 * Both maps give paths by SHA-256: `paths` of local copies, `packFiles` of files in this Live's own
 * packs. A placeholder that neither has stays in the text. Nothing else that a collaborator's text names is
 * found outside what comes with Live: it would read the file, and a copy of this Set would take it along.
 * `isOwn`: this Live saved the preset, and may find what was missing then once its drive is back.
 */
export const fillTemplate = (
  template: string,
  paths: ReadonlyMap<string, string> = new Map(),
  packFiles?: ReadonlyMap<string, string>,
  isOwn = false,
): string =>
  replaceEach(template, FILES, ({ 0: element, groups = {} }) => {
    if (groups.harmless) return element
    if (groups.file) return fileHere(element, paths, packFiles, isOwn)
    // A VST2 plug-in's, which Live finds by its id.
    if (element.startsWith('<Path Value='))
      return setField(element, 'Path', bareName(fieldOf(element, 'Path') ?? ''))
    throw new Error("it names a file in a way that Live doesn't")
  })

function fileHere(
  element: string,
  paths: ReadonlyMap<string, string>,
  packFiles: ReadonlyMap<string, string> | undefined,
  isOwn: boolean,
): string {
  const block = fieldsOf(element)
  const { path, relPath, relType } = block
  const sha = placeholderSha(path) ?? ''
  const inPack = isPackAudio(block) ? packFiles?.get(sha) : undefined
  const copy = paths.get(sha)
  if (copy !== undefined && inPack === undefined) {
    const file = byPathAlone(element, forwardSlashes(copy))
    // With its pack fields, Live would look for the pack and not at the copy.
    return packFiles && isPackAudio(block)
      ? setFields(file, { LivePackName: '', LivePackId: '' })
      : file
  }
  const named = inPack === undefined ? path : forwardSlashes(inPack)
  const isKnown = inPack !== undefined || isPlaceholder(path)
  if (!LIBRARIES.has(relType) || !staysInside(relPath))
    return byPathAlone(element, isKnown || isOwn ? named : bareName(path))
  const found = isKnown ? named : relPath
  return setFields(element, { RelativePathType: relType, RelativePath: relPath, Path: found })
}

/** "D:secret.wav" lies on another drive. */
const bareName = (path: string): string => lastSegment(path).replace(/^.*:/s, '')

const byPathAlone = (element: string, path: string): string =>
  setFields(element, { RelativePathType: BY_PATH, RelativePath: '', Path: path })

function rewriteFileRefs(
  xml: string,
  rewrite: (element: string, block: FileRefBlock) => string,
): string {
  const edits = scanFileRefs(xml).map((block) => {
    const { start, end } = block
    return { start, end, text: rewrite(xml.slice(start, end), block) }
  })
  return replaceSpans(xml, edits)
}
