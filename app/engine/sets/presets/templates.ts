// A template is a preset, or a Set, whose files are named by content or by their pack, so that any
// computer can load it once it is filled with its own paths.
import { escapeXml } from '../../live/index.ts'
import { forwardSlashes } from '../../storage/index.ts'
import {
  BY_PATH,
  PLACEHOLDER,
  PLACEHOLDER_RE,
  isPackSample,
  isSharedPatch,
  isUserSample,
  lastSegment,
  packBlock,
  placeholderSha,
  scanFileRefs,
  setField,
  setFields,
  unescapeXmlValue,
} from './file-refs.ts'
import { replaceEach, replaceSpans } from './spans.ts'
import type { FileRefBlock, TemplatePlan } from './types.ts'

/** Also in forms that Live never writes, and without looking beyond the next tag. */
const PATH_ELEMENTS = /<Path(?=[\s/])(?:"[^"<]*"|'[^'<]*'|[^"'<>])*>/g
const NETWORK_PATH = /["']\s*([\\/]{2}[^"']*)/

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
 * packs. A placeholder that neither has stays in the text.
 */
export function fillTemplate(
  template: string,
  paths: ReadonlyMap<string, string>,
  packFiles?: ReadonlyMap<string, string>,
): string {
  const safe = withoutNetworkPaths(template)
  const xml = packFiles ? fillPackSamples(safe, paths, packFiles) : safe
  return replaceEach(xml, PLACEHOLDER_RE, ([placeholder, sha]) => {
    const path = paths.get(sha!)
    return path === undefined ? placeholder : escapeXml(forwardSlashes(path))
  })
}

/** As soon as Live looks for a file there, Windows logs in to the server, which a collaborator chose. */
export const withoutNetworkPaths = (template: string): string =>
  replaceEach(template, PATH_ELEMENTS, ([element]) => {
    const path = NETWORK_PATH.exec(unescapeXmlValue(element))?.[1]
    return path === undefined ? element : `<Path Value="${escapeXml(lastSegment(path))}" />`
  })

function fillPackSamples(
  template: string,
  paths: ReadonlyMap<string, string>,
  packFiles: ReadonlyMap<string, string>,
): string {
  return rewriteFileRefs(template, (element, block) => {
    const sha = isPackSample(block) && placeholderSha(block.path)
    if (!sha) return element
    const inPack = packFiles.get(sha)
    if (inPack !== undefined) return setField(element, 'Path', forwardSlashes(inPack))
    const copy = paths.get(sha)
    if (copy === undefined) return element
    // With its pack fields, Live would look for the pack and not at the copy.
    return setFields(byPathAlone(element, forwardSlashes(copy)), {
      LivePackName: '',
      LivePackId: '',
    })
  })
}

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
