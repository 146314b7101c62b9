// The storage folder's layout, as a closed list. Only what it names is ever removed from the folder,
// so whoever writes a new kind of file there adds its pattern here.
import { forwardSlashes } from '../disk/index.ts'
import { isProbeFile } from '../place/index.ts'
import type { ShareMap } from './share-map.ts'

const r = String.raw
const H = '[0-9a-f]'
/** The first 12 characters of a UUID. */
const U12 = `${H}{8}-${H}{3}`
const UUID = `${H}{8}-${H}{4}-${H}{4}-${H}{4}-${H}{12}`
const ID = '[A-Za-z0-9_-]'
const PATCH = `patches/${H}{16}(-([2-9]|1[0-9]|20))?`
const CONTENT = r`((?:${H}|x)${H})/\1${H}{62}(\.[.A-Za-z0-9]{0,9})?`

const whole = (pattern: string): RegExp => new RegExp(`^(?:${pattern})$`)

/** A file kept by its SHA-256. */
export const CONTENT_FILE = whole(CONTENT)

const FILES = [
  r`copies\.json`,
  r`\.vantoro-files\.json`,
  r`${CONTENT}(\.asd)?(\.part)?`,
  r`locked/${UUID}\.part`,
  r`presets/in/${H}{16}/[^/]+`,
  r`presets/out/${U12}/[^/]+`,
  r`${PATCH}/([^/]+\.amxd|kestrin-copy\.json)`,
  r`pluginstate/ledger-${ID}+\.json`,
  r`pluginstate/out/${U12}/[^/]+ sound\.bin`,
  r`pluginstate/backups/[^/]+-\d{10,}-${H}{6}\.bin`,
  r`blobstate/out/${U12}/[^/]+ blob\.bin`,
  r`blobstate/in/${H}{64}\.bin`,
  r`blobstate/empty/empty blob\.bin`,
  r`loops/out/${U12}/[^/]+ loop\.loop`,
  r`grooves/out/${H}{12}/[^/]+\.agr`,
  r`grooves/in/${H}{16}/[^/]+\.agr`,
  r`render/(catalog|live-switches|warm)\.json`,
  r`render/out/${H}+\.wav(\.part)?`,
  r`render/out/job-${ID}{1,8}-(\d+-)?\d{13}\.txt`,
  r`render/out/primer-\d+\.wav(\.part)?`,
  r`render/captures/(cap-${H}+|pas-${H}+-\d+(-\d+)?|run-${H}+)\.wav`,
  r`render/effects/((in|fx)-${H}+|(out|src|fxp)-${H}+-\d+)\.wav(\.part)?`,
  r`render/effects/job-(in-${H}{12}|${ID}{1,8}-\d+)-\d{13}\.txt`,
  r`render/content/(checks|sandbox|shares)\.json(\.${H}{6}\.tmp)?`,
  r`render/content/[^/]* content ${H}{12}\.json`,
  r`render/content/shares/(kt[a-z2-7]{12}|share)-${H}{12}\.bin`,
  r`render/content/shares/[^/]+ files\.json`,
  r`render/warm/primer-\d+\.wav(\.part)?`,
  r`notesin/notesin-${H}{24}\.json`,
  r`resync/\d{13}-[A-Za-z0-9_.-]{1,40}\.(als|json)`,
  r`lend/states/${H}{64}\.bin(\.\d+\.tmp)?`,
  r`lend/wrapped-${H}{1,8}-\d+\.bin`,
  r`lend/${ID}{4,64}-\d{13}/[^/]+ sound\.bin`,
  r`lend/sandbox-checks\.json(\.${H}{6}\.tmp)?`,
  r`pictures/${H}{64}(\.\d+\.\d{13}\.tmp)?`,
  r`avatars/${H}{64}\.rgba(\.\d+\.\d{13}\.tmp)?`,
  r`live-plugins/probe-\d+-\d+/(list\.db(-wal|-shm)?|root/.+)`,
  r`default-devices/0x${H}+/[A-Za-z0-9]+\.adv(\.part)?`,
].map(whole)

const FOLDERS = [
  `(?:${H}|x)${H}`,
  'locked|presets|patches|pluginstate|blobstate|loops|grooves|render|shared|notesin|resync|lend',
  'pictures|avatars|live-plugins|default-devices',
  `presets/(in(/${H}{16})?|out(/${U12})?)`,
  PATCH,
  `pluginstate/(out(/${U12})?|backups)`,
  `blobstate/(out(/${U12})?|in|empty)`,
  `loops/out(/${U12})?`,
  `grooves/(in(/${H}{16})?|out(/${H}{12})?)`,
  'render/(out|captures|effects|content(/shares)?|warm)',
  'shared/kt[a-z2-7]{4,51}_*(/.+)?',
  r`lend/(states|${ID}{4,64}-\d{13})`,
  r`live-plugins/probe-\d+-\d+(/root(/.+)?)?`,
  `default-devices/0x${H}+`,
].map(whole)

/** What `replaceFile` and `writeWhole` add to a name until the file is whole. */
const UNFINISHED = /\.\d+\.(?:[0-9a-f]{8}\.kestrin\.tmp|part)$/

/** In the share store the files have names of the person's choosing. */
export const isInShareStore = (rel: string): boolean => /^shared\//i.test(rel)

/** `size`, when given, must also be the one that a share list names. */
export function isOwnFile(rel: string, shares?: ShareMap, size?: number): boolean {
  const path = forwardSlashes(rel)
  if (isInShareStore(path)) return shares?.owns(path, size) === true
  if (isProbeFile(path)) return true
  const name = path.replace(UNFINISHED, '')
  return FILES.some((pattern) => pattern.test(name))
}

export function isOwnFolder(rel: string): boolean {
  const path = forwardSlashes(rel)
  return FOLDERS.some((pattern) => pattern.test(path))
}
