// Published states for the tests of the shell and of the window's page.
import type { AppState, PeerView, SessionView } from '../../engine/service/index.ts'

export const LINK = 'https://relay.example/r/amber-chord-417#k=kR3-_xkR3-_xkR3-_xkR3-_x'

export const appState = (state: Partial<AppState> = {}): AppState =>
  ({
    rev: 1,
    profile: { name: 'Ann', color: '#ffa94d' },
    settings: { updates: { channel: 'stable', automatic: true } },
    live: { status: 'connected', version: '12.4.16', set: { name: 'Night Drive' } },
    session: null,
    pending: null,
    opened: null,
    offer: null,
    recent: [],
    notices: [],
    invites: { incoming: [] },
    update: { status: 'unsupported' },
    pictures: 0,
    ...state,
  }) as AppState

export const peer = (name: string, fields: Partial<PeerView> = {}): PeerView => ({
  id: name,
  name,
  color: '#4dabf7',
  me: false,
  kind: 'live',
  role: 'editor',
  app: 'Ableton Live 12.4.16',
  joinedAt: 0,
  ...fields,
})

export const ANN = peer('Ann', { me: true, host: true, color: '#ffa94d' })

export const conflict = (
  id: string,
  fields: Partial<SessionView['conflicts'][number]> = {},
): SessionView['conflicts'][number] => ({
  id,
  what: 'Clip “Groove” on “Drums”',
  kind: 'value',
  status: 'open',
  author: 'Ann',
  other: 'Ben',
  mine: true,
  preview: 'mine',
  canKeepBoth: true,
  gone: false,
  at: 0,
  ...fields,
})

export function inSession(session: Partial<SessionView> = {}): Pick<AppState, 'session'> {
  const off = { on: false }
  return {
    session: {
      id: 'amber-chord-417',
      name: 'Night Drive',
      role: 'host',
      access: 'editor',
      invite: { edit: LINK },
      relay: { url: 'https://relay.example', local: false, status: 'synced' },
      sync: 'in-sync',
      peers: [ANN],
      activity: [],
      conflicts: [],
      transfers: [],
      automation: { state: 'off' },
      switches: {
        solo: off,
        transport: { on: true, by: 'Ben' },
        play: off,
        record: off,
        launch: off,
        metronome: off,
      },
      undo: { enabled: true, canUndo: true, canRedo: false },
      startedAt: 0,
      ...session,
    },
  }
}
