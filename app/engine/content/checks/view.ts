// For the window: the plug-ins whose sound needs libraries or doesn't play here, and who has which library.
import { neededFiles, normName } from '../../render/index.ts'
import type { ContentStatus, SummaryLibrary } from '../../render/index.ts'
import type { ContentEntry } from './entries.ts'
import type { ContentScope, LibraryShare } from './options.ts'
import { UNNAMED, refOf, unitsOf } from './units.ts'
import { otherPeers, wordOf } from './words.ts'
import type { UnitWord } from './words.ts'

/** "none": that computer doesn't check the plug-in. */
export type PersonStatus = ContentStatus | 'none'

export interface PluginRow {
  deviceId: string
  trackId?: string
  where: string
  plugin: string
  status: ContentStatus
  libs: string[]
  note?: string
}

export interface LibraryRow {
  name: string
  files: number
  bytes: number
  version?: string
  vendor?: string
  /** The places of the plug-ins that read it. */
  plugins: string[]
  who: { name: string; me: boolean; status: PersonStatus }[]
  share?: LibraryShare
}

export interface ContentView {
  plugins: PluginRow[]
  libraries: LibraryRow[]
}

/** Worst first. */
const RANKING: PersonStatus[] = [
  'cantLoad',
  'missing',
  'different',
  'blocked',
  'unknown',
  'checking',
  'same',
  'none',
]
/** These say nothing about any one library. */
const OF_THE_PLUGIN: ContentStatus[] = ['checking', 'unknown', 'cantLoad', 'blocked']
const BY_LETTER: Record<string, ContentStatus> = {
  s: 'same',
  m: 'missing',
  d: 'different',
  u: 'unknown',
}

/**
 * A lower rank is worse. Both the merging in addWho and the final sort rely on that, so the order
 * of RANKING decides which status wins.
 */
const statusRank = (status: PersonStatus): number => RANKING.indexOf(status)

/**
 * A status about the whole plug-in hides the library's own. Otherwise the library's counts, so a
 * unit that is 'missing' still shows 'same' for a library that is there. Without a library status
 * the unit's stands in.
 */
function statusFor(
  unit: ContentStatus | undefined,
  library: ContentStatus | undefined,
): PersonStatus {
  if (unit === undefined) return 'none'
  return OF_THE_PLUGIN.includes(unit) ? unit : (library ?? unit)
}

const myStatus = (entry: ContentEntry | undefined, index: number): PersonStatus =>
  statusFor(entry?.status, entry?.verdict?.libs[index]?.status)

/**
 * A word is id, status and perhaps letters: with 'missing' and 'sm', index 0 gives 'same' and
 * index 1 'missing'. An absent or unlisted letter falls back to the unit's status.
 */
const peerStatus = (word: UnitWord | undefined, index: number): PersonStatus =>
  statusFor(word?.[1], BY_LETTER[word?.[2]?.[index] ?? ''])

function libraryRow(library: SummaryLibrary): LibraryRow {
  const { name, bytes, version, vendor } = library
  return {
    name,
    files: neededFiles(library),
    bytes,
    ...(version && { version }),
    ...(vendor && { vendor }),
    plugins: [],
    who: [],
  }
}

/**
 * One person has one entry per library, however many plug-ins read it, and the worst status stays:
 * 'same' then 'missing' leaves 'missing'. The me flag keeps a peer with my name apart from me.
 */
function addWho({ who }: LibraryRow, name: string, me: boolean, status: PersonStatus): void {
  const listed = who.find((person) => person.name === name && person.me === me)
  if (!listed) who.push({ name, me, status })
  else if (statusRank(status) < statusRank(listed.status)) listed.status = status
}

export function contentView({ ctx: { client }, entries, me, shares }: ContentScope): ContentView {
  const peers = otherPeers(client).filter(({ kind }) => kind !== 'web')
  const plugins: PluginRow[] = []
  const libraries = new Map<string, LibraryRow>()
  for (const unit of unitsOf(client.doc).filter(({ place }) => !place)) {
    const { id, trackId, name } = unit
    const entry = entries.get(id)
    // The list in the unit's ref comes first, and the one found by the check here only fills in
    // for it.
    const libs: SummaryLibrary[] = refOf(unit)?.libs ?? entry?.result?.content?.libs ?? []
    // Without libraries a plug-in is listed only when its check ended in something other than
    // 'same'.
    if (libs.length === 0 && (!entry || entry.status === 'same' || entry.status === 'checking'))
      continue
    const [where, note] = [entries.where(unit), entry?.verdict?.why]
    plugins.push({
      deviceId: id,
      ...(trackId && { trackId }),
      where,
      plugin: !entry && name === UNNAMED ? 'a plug-in' : name,
      status: entry?.status ?? 'unknown',
      libs: libs.map((library) => library.name),
      ...(note && { note }),
    })

    // The index also picks the verdict's library and the peer's letter, so filtering or reordering
    // libs before this would pair statuses with the wrong library.
    for (const [index, library] of libs.entries()) {
      // Libraries with one name but different fp get separate rows.
      const key = `${normName(library.name)}|${library.fp}`
      const row = libraries.get(key) ?? libraryRow(library)
      libraries.set(key, row)
      row.plugins.push(where)
      // The first share found is kept for the row, and later units don't look again.
      const share = row.share ?? shares?.libShare(id, library.name)
      if (share) row.share = share
      addWho(row, me.name || 'You', true, myStatus(entry, index))
      for (const peer of peers) addWho(row, peer.name, false, peerStatus(wordOf(peer, id), index))
    }
  }
  plugins.sort(
    (a, b) => statusRank(a.status) - statusRank(b.status) || a.where.localeCompare(b.where),
  )
  return { plugins, libraries: [...libraries.values()] }
}
