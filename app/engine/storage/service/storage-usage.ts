// What each kind of file and each session takes, for the window's storage page.
import { CATEGORIES, bytesOf, isCapped, isSpare } from '../cleanup/index.ts'
import type { Category } from '../cleanup/index.ts'
import type { StorageManager } from '../manager/index.ts'
import type { StorageHost } from './storage-host.ts'

const LABELS: Record<Category, [label: string, detail: string]> = {
  'session-files': [
    'Audio and files from sessions',
    "Samples, presets and plug-in sounds your collaborators shared, downloaded here. A session's files come again if you open it after they were removed.",
  ],
  renders: ['Plug-in renders and captured sound', 'Made again whenever they are needed.'],
  working: [
    'Working files',
    'Presets being shared or loaded, copies made to read a file, check results. Made again when needed.',
  ],
  'shared-content': [
    'Shared plug-in content',
    "Files your patches (and your collaborators') read through Vantoro's drive letter. Kept: your Sets need them.",
  ],
  backups: [
    'Backups',
    'Your Live Sets as they were before a session changed them, and plug-in sounds a session replaced.',
  ],
  sessions: [
    "Sessions' saved state",
    'What lets a session pick up where you left it, with what you did offline.',
  ],
  hosted: [
    'Sessions hosted on this computer',
    'The session server Vantoro runs when you host on your network: its sessions and their files.',
  ],
  logs: ['Logs', 'Kept a week.'],
  other: ['Other', 'Settings, indexes, and the files Vantoro uses inside Live.'],
}

/**
 * These categories get the comesBack flag. Session files stay out of it, since they return only
 * when their session is opened again.
 */
const COMES_BACK: ReadonlySet<Category> = new Set(['renders', 'working', 'logs'])

export interface SessionUsage {
  id: string
  name: string
  lastUsed: number
  /** Bytes of what only this session names, of what others name too, and of its saved state. */
  files: number
  /**
   * A file that several sessions name adds its full size to each of them, so these figures can sum
   * to more than the disk holds: 5 MB named by two sessions shows as 5 MB in both.
   */
  shared: number
  state: number
  running: boolean
  /** It holds changes that never reached the relay. */
  unsent: boolean
}

export interface StorageUsage {
  at: number
  total: number
  categories: {
    id: Category
    label: string
    detail: string
    bytes: number
    files: number
    comesBack: boolean
  }[]
  /** The most recently used first. */
  sessions: SessionUsage[]
  /** Bytes that projects hold too; they aren't in the totals. */
  linked: number
  cap: number | null
  capped: number
  caches: number
  /** The storage folder couldn't be looked into. */
  unmeasured?: true
}

/**
 * Reads one scan and reshapes it: its totals become the categories, its sessions become rows, and
 * its items are then spread over those rows by the rooms that name them.
 */
export async function storageUsage(
  { cleaner, place }: StorageManager,
  host: Pick<StorageHost, 'running' | 'sessionName'>,
): Promise<StorageUsage> {
  // Taken before the scan is awaited, so the flag tells how the place stood when the measuring
  // began.
  const unmeasured = place.out
  const scan = await cleaner.scan()
  const cap = await cleaner.capBytes()
  const current = host.running()
  // Categories without files are left out, and the rest keep the order of CATEGORIES.
  const categories = CATEGORIES.filter((id) => scan.totals[id].files > 0).map((id) => {
    const [label, detail] = LABELS[id]
    return { id, label, detail, ...scan.totals[id], comesBack: COMES_BACK.has(id) }
  })
  const sessions = new Map<string, SessionUsage>()
  for (const { room: id, usedAt, stateBytes: state, unsent } of scan.sessions.values()) {
    const running = id === current?.room
    // The host's name for a session comes first, then the running session's own name. The general
    // words are the last resort.
    const name = host.sessionName(id) ?? (running ? current.name : 'A session')
    const sizes = { files: 0, shared: 0, state }
    // A session without a known time of use gets 0 and so sorts to the end.
    const lastUsed = usedAt ?? 0
    // Changes of the running session aren't reported as unsent, whatever their count.
    sessions.set(id, { id, name, lastUsed, ...sizes, running, unsent: !running && unsent > 0 })
  }
  for (const { sessions: rooms, bytes } of scan.items) {
    for (const room of rooms) {
      const session = sessions.get(room)
      // A room without a row in the scan's sessions is skipped, but it still counts in
      // rooms.length. An item named by one listed and one unlisted room therefore goes to shared.
      if (session) session[rooms.length === 1 ? 'files' : 'shared'] += bytes
    }
  }
  return {
    at: scan.at,
    total: categories.reduce((sum, { bytes }) => sum + bytes, 0),
    categories,
    sessions: [...sessions.values()].sort((a, b) => b.lastUsed - a.lastUsed),
    linked: scan.linkedBytes,
    cap,
    capped: bytesOf(scan.items.filter(isCapped)),
    caches: bytesOf(scan.items.filter(isSpare)),
    ...(unmeasured && { unmeasured }),
  }
}
