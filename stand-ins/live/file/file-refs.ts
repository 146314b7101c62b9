// How a file names the samples and Max patches that it plays: by their whole path, by their path from a
// place that Live knows, and by their size and checksum.
import {
  closeSync,
  existsSync,
  mkdirSync,
  openSync,
  readFileSync,
  readSync,
  statSync,
  writeFileSync,
} from 'node:fs'
import { basename, dirname, isAbsolute, join, relative, resolve } from 'node:path'
import { XmlElement } from './xml.ts'

/** What `RelativePath` starts from. */
export const FROM = { nowhere: 0, file: 1, project: 3, pack: 5, userLibrary: 6, live: 7 }

const CHECKED_BYTES = 16_384
const USER_LIBRARY = '/User Library/'
/** These say where something came from; nothing plays their files. */
const ORIGINS = new Set(['PresetRef', 'LastPresetRef', 'SourceContext'])

/** CRC-16/UMTS. */
function crc16(bytes: Uint8Array): number {
  let crc = 0
  for (const byte of bytes) {
    crc ^= byte << 8
    for (let bit = 0; bit < 8; bit++) crc = ((crc << 1) ^ (crc & 0x8000 ? 0x8005 : 0)) & 0xffff
  }
  return crc
}

function headOf(path: string): Uint8Array {
  const head = Buffer.alloc(CHECKED_BYTES)
  const file = openSync(path, 'r')
  try {
    return head.subarray(0, readSync(file, head))
  } finally {
    closeSync(file)
  }
}

interface Facts {
  size: number
  crc: number
  changedAt: number
}

/** By path: what every Live on this machine noted when it last had the file. */
const noted = new Map<string, Facts>()

/** Undefined for a file that isn't there, or that another program held from the beginning. */
export function factsOf(path: string): Facts | undefined {
  const stat = statSync(path, { throwIfNoEntry: false })
  if (!stat?.isFile()) return undefined
  let crc: number
  try {
    crc = crc16(headOf(path))
  } catch {
    return noted.get(path)
  }
  const facts = { size: stat.size, crc, changedAt: Math.floor(stat.mtimeMs / 1000) }
  noted.set(path, facts)
  return facts
}

const slashes = (path: string): string => path.replaceAll('\\', '/')

/** Its place and its facts are filled in when the file that holds it is written. */
export const fileRef = (path: string): XmlElement =>
  new XmlElement('FileRef').put({
    RelativePathType: FROM.nowhere,
    RelativePath: '',
    Path: slashes(path),
    Type: 2,
    LivePackName: '',
    LivePackId: '',
    OriginalFileSize: 0,
    OriginalCrc: 0,
  })

/** Has a `SampleRef` or an `MxPatchRef` name a file. */
export function referTo(reference: XmlElement, path: string): void {
  if (reference.valueAt('FileRef/Path') === slashes(path)) return
  reference.kids = [fileRef(path)]
  reference.put({ LastModDate: 0 }).make('SourceContext')
  reference.put({ SampleUsageHint: 0 })
}

function eachPlayedFile(root: XmlElement, visit: (file: XmlElement, holder: XmlElement) => void) {
  root.walk((holder) => {
    if (ORIGINS.has(holder.tag)) return false
    for (const kid of holder.kids) if (kid.tag === 'FileRef' && kid.at('Path')) visit(kid, holder)
    return true
  })
}

interface Pack {
  root: string
  name: string
  id: string
}

const propertiesOf = (root: string): string => join(root, 'Ableton Folder Info', 'Properties.cfg')

/** Makes a folder this pack's; one that is another pack's is refused. */
export function markPack({ root, id, name }: Pack): void {
  const present = packAt(root)
  if (present && present.id !== id) throw new Error(`${root} holds the pack “${present.id}”`)
  if (present) return
  mkdirSync(dirname(propertiesOf(root)), { recursive: true })
  const properties = `String PackUniqueID = "${id}";\nString PackDisplayName = "${name}";\n`
  writeFileSync(propertiesOf(root), properties)
}

function packAt(root: string): Pack | undefined {
  const properties = propertiesOf(root)
  const text = existsSync(properties) ? readFileSync(properties, 'latin1') : ''
  const field = (name: string): string =>
    new RegExp(`${name}\\s*=\\s*"([^"]*)"`).exec(text)?.[1] ?? ''
  const id = field('PackUniqueID')
  return id ? { root, name: field('PackDisplayName'), id } : undefined
}

function packOf(path: string): Pack | undefined {
  const folder = dirname(path)
  return folder === path ? undefined : (packAt(folder) ?? packOf(folder))
}

function placeOf(path: string, folder: string): [from: number, root: string] {
  const library = path.lastIndexOf(USER_LIBRARY)
  if (!relative(folder, path).startsWith('..')) return [FROM.project, folder]
  return library < 0
    ? [FROM.file, folder]
    : [FROM.userLibrary, path.slice(0, library + USER_LIBRARY.length)]
}

/** Says where each file lies from a document at `from`. One that is offline keeps what is known of it. */
export function placeFiles(root: XmlElement, from: string): void {
  eachPlayedFile(root, (file, holder) => {
    const path = file.valueAt('Path') ?? ''
    const was = file.numberAt('RelativePathType')
    if (!isAbsolute(path) || was === FROM.live) return
    const here = factsOf(path)
    const facts = here ?? noted.get(path)
    if (facts) {
      file.put({ OriginalFileSize: facts.size, OriginalCrc: facts.crc })
      holder.put({ LastModDate: facts.changedAt })
    }
    if (was === FROM.pack || (!here && was !== FROM.nowhere)) return
    const pack = packOf(path)
    const [type, start] = pack ? [FROM.pack, pack.root] : placeOf(path, dirname(from))
    file.put({
      RelativePathType: type,
      RelativePath: slashes(relative(start, path)),
      LivePackName: pack?.name ?? '',
      LivePackId: pack?.id ?? '',
    })
  })
}

/** A project that was moved or copied plays the files that came along with it. */
export function findFiles(root: XmlElement, from: string): void {
  eachPlayedFile(root, (file) => {
    const type = file.numberAt('RelativePathType')
    const lost = type === FROM.file && !existsSync(file.valueAt('Path') ?? '')
    if (type !== FROM.project && !lost) return
    const path = resolve(dirname(from), file.valueAt('RelativePath') ?? '')
    if (statSync(path, { throwIfNoEntry: false })?.isFile()) file.put({ Path: slashes(path) })
  })
}

/** Points the files of packs at this computer's, and returns a warning for each thing that isn't here. */
export function findPackFiles(root: XmlElement, packs: ReadonlyMap<string, string>): string[] {
  const warnings = new Set<string>()
  eachPlayedFile(root, (file) => {
    const type = file.numberAt('RelativePathType')
    const pack = type === FROM.pack ? packs.get(file.valueAt('LivePackId') ?? '') : undefined
    const inPack = pack && join(pack, file.valueAt('RelativePath') ?? '')
    if (inPack && existsSync(inPack)) file.put({ Path: slashes(inPack) })
    const path = file.valueAt('Path')
    if (!path || type === FROM.live || (isAbsolute(path) && existsSync(path))) return
    warnings.add(
      type === FROM.pack && !pack
        ? `preset: the pack “${file.valueAt('LivePackName')}” isn’t installed`
        : `sample: ${basename(path)} can’t be found`,
    )
  })
  return [...warnings]
}
