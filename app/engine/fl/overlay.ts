// Lays FL's records over the service's state, so that the window shows FL Studio where it shows Live.
import type { AppState, SessionView } from '../service/index.ts'
import type { ScriptState } from './installation.ts'
import { DEFAULT_PORT } from './script-link.ts'
import type { FlConnection } from './script-link.ts'
import type { FlSessionInfo, FlState } from './session.ts'
import type { FlSettings } from './settings.ts'
import { textOf } from './values.ts'

const FL_DAW = { id: 'fl', name: 'FL Studio', short: 'FL Studio', doc: 'project' }
const LIVE_DAW = { id: 'live', name: 'Ableton Live', short: 'Live', doc: 'Set' }

type Sync = Pick<SessionView, 'sync' | 'syncDetail'>
const SYNC: Record<FlState, Sync> = {
  waiting: {
    sync: 'live-lost',
    syncDetail: "Open FL Studio to go on: the session's project is made in it.",
  },
  syncing: { sync: 'syncing' },
  paused: {
    sync: 'paused',
    syncDetail:
      'FL Studio opened another project. Close FL Studio and open it again to go on with the session.',
  },
  'in-sync': { sync: 'in-sync' },
}
const OFFLINE = {
  guest: {
    reason: 'host-left',
    text: "Can't reach the host's computer. Keep working: your changes are kept and go once it's back.",
  },
  host: { reason: 'unknown', text: "The session's server on this computer doesn't answer." },
} as const

const ENDED =
  "This session has ended. Your project stays in FL Studio: save it under a new name. Joining the host's next session replaces it."

export interface FlStatus {
  rev: number
  conn: FlConnection | undefined
  serverError: string | undefined
  flRunning: boolean
  scriptState: ScriptState
  pending: AppState['pending']
  opened: AppState['opened']
  readonly dismissed: Set<unknown>
  readonly settings: FlSettings
}

export const projectName = (conn: FlConnection | undefined): string => conn?.title || 'Untitled'
export const sessionName = (host: string | undefined): string =>
  host === undefined ? 'FL Studio session' : `${host}'s session`

export const hostPreview = (conn: FlConnection | undefined): AppState['hostPreview'] =>
  conn && { set: projectName(conn), plan: 'start' }

export function overlay(
  base: AppState,
  fl: FlStatus,
  session: FlSessionInfo | undefined,
  now: number,
): AppState {
  const rev = base.rev + fl.rev
  const [chosen, { id, name }] = fl.settings.daw === 'fl' ? [FL_DAW, LIVE_DAW] : [LIVE_DAW, FL_DAW]
  const daw = { ...chosen, other: { id, name } }
  if (chosen === LIVE_DAW) return { ...base, rev, daw }
  const { opening: _opening, hostPreview: _hostPreview, ...rest } = base
  const preview = session ? undefined : hostPreview(fl.conn)
  return {
    ...rest,
    rev,
    daw,
    live: connectionView(fl),
    session: session ? sessionView(session, base.profile, now) : null,
    pending: fl.pending,
    opened: fl.opened,
    offer: null,
    recent: fl.settings.recent.map((entry) => ({ ...entry, role: 'guest' })),
    ...(preview && { hostPreview: preview }),
    notices: [
      ...[setupNotice(fl), internalsNotice(fl)].flatMap((notice) =>
        notice ? { ...notice, at: now } : [],
      ),
      ...base.notices,
    ].filter((notice) => !fl.dismissed.has(notice.id)),
  }
}

function versionText(text: string): string {
  const [, version, build] = /(\d+\.\d+(?:\.\d+)?)(?:\s*\[build (\d+)\])?/i.exec(text) ?? []
  return build ? `${version} (build ${build})` : (version ?? text)
}

function connectionView({ conn, serverError, flRunning }: FlStatus): AppState['live'] {
  if (!conn) {
    if (serverError !== undefined)
      return {
        status: 'waiting',
        detail: `Another program is using Vantoro's FL Studio port (${DEFAULT_PORT}): close it, then reconnect.`,
      }
    return {
      status: 'waiting',
      detail: flRunning ? "FL Studio is open, but Vantoro isn't in it yet." : 'Open FL Studio.',
    }
  }
  const { internals } = conn
  return {
    status: 'connected',
    version: versionText(textOf(conn.hello.fl)),
    set: { name: projectName(conn) },
    ...(internals && {
      native: {
        state: internals.on ? 'ready' : 'off',
        ...(internals.gen !== undefined && { gen: internals.gen }),
        detail: internals.why,
      },
    }),
  }
}

function sessionView(
  info: FlSessionInfo,
  { name, picture }: AppState['profile'],
  now: number,
): SessionView {
  const { role, online, startedAt } = info
  const offline = info.gone ? { ...OFFLINE.guest, text: ENDED } : OFFLINE[role]
  const myName = info.peers.find((peer) => peer.me)?.name ?? name
  const pictureIf = (me: boolean): { picture?: string } => (me && picture ? { picture } : {})
  return {
    id: info.room,
    name: sessionName(role === 'host' ? myName : info.peers.find((peer) => peer.host)?.name),
    role,
    access: 'editor',
    invite: { edit: info.invite },
    relay: {
      url: role === 'host' ? `ws://127.0.0.1:${info.port}` : `ws://${info.addresses[0]}`,
      local: true,
      status: online ? 'synced' : 'offline',
      ...(!online && { offline: { since: info.offlineSince ?? now, ...offline } }),
    },
    ...(online ? SYNC[info.fl] : { sync: 'offline', syncDetail: offline.text }),
    peers: info.peers.map(({ host, ...peer }) => ({
      ...peer,
      ...(host && { host }),
      ...pictureIf(peer.me),
      kind: 'live',
      role: 'editor',
      app: 'FL Studio',
      joinedAt: startedAt,
    })),
    activity: info.activity.map(({ actor, ...entry }) => {
      const me = actor?.name === myName
      return { ...entry, ...(actor && { actor: { ...actor, me, ...pictureIf(me) } }) }
    }),
    conflicts: [],
    transfers: [],
    automation: { state: 'off' },
    switches: info.switches,
    undo: { enabled: false, canUndo: false, canRedo: false },
    startedAt,
  }
}

type FlNotice = Omit<AppState['notices'][number], 'at'>

function setupNotice({
  conn,
  flRunning,
  scriptState,
  serverError,
}: FlStatus): FlNotice | undefined {
  const open = flRunning || conn !== undefined
  const action = (label: string): Pick<FlNotice, 'action'> =>
    open ? {} : { action: { label, command: 'fl.setup' } }
  if (scriptState === 'missing' && !conn)
    return {
      id: 'fl-setup',
      level: 'warning',
      title: 'Add Vantoro to FL Studio',
      body: open
        ? 'Close FL Studio first, then add it: Vantoro works inside FL Studio through a script of its own.'
        : 'Vantoro works inside FL Studio through a script of its own. FL Studio also needs a MIDI port named Vantoro: install loopMIDI (free) and add a port with that name in it.',
      ...action('Add to FL Studio'),
    }
  if (scriptState === 'outdated')
    return {
      id: 'fl-update',
      level: 'warning',
      title: 'Update Vantoro in FL Studio',
      body: open
        ? 'FL Studio has an older Vantoro script. Close FL Studio, update it, then open FL Studio again.'
        : "FL Studio has an older Vantoro script than this app's.",
      ...action('Update it'),
    }
  if (!flRunning || conn || serverError !== undefined) return undefined
  return {
    id: 'fl-midi',
    level: 'info',
    title: "FL Studio is open, but Vantoro isn't connected to it",
    body: "FL Studio runs Vantoro's script for a MIDI port named Vantoro: install loopMIDI (free), add a port named Vantoro in it, then close FL Studio and open it again.",
  }
}

function internalsNotice({ conn }: FlStatus): FlNotice | undefined {
  if (conn?.internals?.on !== false) return undefined
  return {
    id: 'fl-internals',
    level: 'warning',
    title: 'Only part of FL Studio can sync',
    body: `Vantoro's helper doesn't reach this FL Studio's insides (${conn.internals.why}): names, levels and knobs sync, notes, clips and channels don't. It knows FL Studio 2026 (26.1.7, build 5654).`,
  }
}
