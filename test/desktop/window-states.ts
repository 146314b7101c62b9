// Every state that the window's page can show, each with a button and the call that it must make.
import type { AppState, Joining, Opening, SessionView } from '../../app/engine/service/index.ts'
import { ANN, LINK, conflict, inSession, peer } from '../../app/main/shell/states.testing.ts'

export interface WindowState {
  state: Partial<AppState> | null
  shows: string
  /** What the engine answers to `session.check`. */
  check?: object
  /** Buttons, pressed in this order. */
  press?: string[]
  calls?: [name: string, params?: object]
}

const now = Date.now()
const BEN = { name: 'Ben', color: '#4dabf7', me: false }
const session = { id: 'amber-chord-417', name: 'Night Drive', role: 'host', lastUsed: now } as const
const opened = {
  id: 1,
  kind: 'session',
  link: LINK,
  room: 'dawn',
  name: 'Dawn',
  host: 'Cy',
} as const
const preview = { name: 'Dawn', peers: ['Cy', 'Ben'], who: [{ name: 'Cy', color: '#b197fc' }, BEN] }
const file = { direction: 'down', bytes: 18e6, total: 48e6, at: now } as const

const kit = {
  name: 'Drums',
  files: 12,
  bytes: 48e6,
  plugins: [],
  who: [{ name: 'Ben', me: false, status: 'missing' as const }],
}

const band: Partial<SessionView> = {
  canRemove: true,
  invite: { edit: LINK, view: `${LINK}v` },
  peers: [
    ANN,
    peer('Ben', { playing: true, focus: 'Drums › Groove' }),
    peer('Cy with a name that goes on and on and on', { color: '#b197fc', role: 'viewer' }),
  ],
  activity: [
    {
      id: 'a3',
      at: now,
      kind: 'edit',
      actor: BEN,
      text: 'added 12 notes to “Groove”',
      more: ['renamed track “5-MIDI” to “Lead”', 'and 3 more changes'],
    },
    { id: 'a2', at: now - 3e5, kind: 'edit', actor: ANN, text: 'changed the tempo to 124' },
    { id: 'a1', at: now - 4e6, kind: 'session', text: 'You started the session' },
  ],
}

const joining = (fields: Joining): Partial<AppState> =>
  inSession({ sync: 'syncing', joining: fields })
const opening = (stage: Opening['stage'], fields: Partial<Opening> = {}): Partial<AppState> => ({
  opening: { id: 4, stage, session, after: 'resume', set: { name: 'Night Drive' }, ...fields },
})
const cancelled = (label: string): Pick<WindowState, 'press' | 'calls'> => ({
  press: [label],
  calls: ['opening.cancel', { id: 4 }],
})
const answered = (label: string, use: boolean): Pick<WindowState, 'press' | 'calls'> => ({
  press: [label],
  calls: ['session.replace', { id: 'q', use }],
})

export const WINDOW_STATES: Record<string, WindowState> = {
  starting: { state: null, shows: 'Starting…' },
  'no-live': {
    state: { live: { status: 'waiting', detail: 'Looking for Ableton Live…' } },
    shows: 'Looking for Ableton Live…',
    press: ['Look again'],
    calls: ['live.reconnect'],
  },
  'live-taken': {
    state: { live: { status: 'taken', detail: 'Another copy of Vantoro is running.' } },
    shows: 'Live is in use',
    press: ['Use this one instead'],
    calls: ['live.takeover'],
  },
  'live-unsupported': {
    state: {
      live: { status: 'connected', version: '11.3', unsupported: 'Vantoro needs Live 12.' },
    },
    shows: 'Vantoro needs Live 12.',
  },
  'private-unreached': {
    state: inSession({
      relay: {
        url: 'http://127.0.0.1:9',
        local: true,
        private: true,
        status: 'synced',
        passage: { status: 'offline', since: now },
      },
    }),
    shows: "Guests can't reach your session",
  },
  'automation-unsaved': {
    state: inSession({ automation: { state: 'needs-save', detail: 'Save in Live (Ctrl+S)' } }),
    shows: 'Save in Live (Ctrl+S)',
  },
  'live-asks': {
    state: { live: { status: 'connected', modal: { what: 'message', since: now } } },
    shows: 'Answer its message',
  },
  rejoin: {
    state: { hostPreview: { plan: 'rejoin', session: { ...session, role: 'guest', link: LINK } } },
    shows: 'This Set belongs to the session “Night Drive”.',
    press: ['Rejoin session'],
    calls: ['recent.open', { id: session.id }],
  },
  forgetting: {
    state: { recent: [{ ...session, server: 's' }] },
    shows: 'Recent sessions',
    press: ['Forget Night Drive', 'Forget'],
    calls: ['recent.forget', { id: session.id }],
  },
  recent: {
    state: {
      hostPreview: { plan: 'resume', session },
      recent: [
        { ...session, server: 's' },
        {
          id: 'b',
          name: 'Dawn',
          role: 'guest',
          server: 's',
          lastUsed: now - 9e8,
          refused: 'This session needs Live Suite.',
        },
      ],
    },
    shows: 'Resume session',
    press: ['Start a new one'],
    calls: ['session.host', { fresh: true }],
  },
  hosting: {
    state: { pending: { kind: 'host', step: 'Creating the session…' } },
    shows: 'Creating',
  },
  preview: {
    state: { opened },
    check: { ok: true, result: { ...preview, replaces: 'Night Drive' } },
    shows: 'Joining replaces what is in “Night Drive”',
    press: ['Join session'],
    calls: ['session.join', { link: LINK }],
  },
  'bad-link': {
    state: { opened },
    check: { ok: false, message: 'That session is gone.' },
    shows: 'is gone',
  },
  invited: {
    state: {
      offer: { room: 'dawn', link: LINK, name: 'Dawn' },
      invites: {
        incoming: [
          {
            id: 'i',
            from: { name: 'Cy', email: '' },
            session: 'Dusk',
            access: 'edit',
            at: 0,
            expiresAt: 0,
          },
        ],
      },
    },
    shows: 'Cy invites you to “Dusk”',
    press: ['Decline'],
    calls: ['invites.decline', { id: 'i' }],
  },
  notices: {
    state: {
      notices: [
        {
          id: 'n2',
          at: now,
          level: 'error',
          title: "Couldn't save the Set",
          body: 'The disk is full. Free some space and try again.',
          action: { label: 'Show the folder', command: 'system.open', params: { what: 'data' } },
          dismiss: 'Not now',
        },
        {
          id: 'n1',
          at: now,
          level: 'info',
          title: 'Ben runs an older Live',
          body: 'Some devices play without their newest settings there.',
        },
      ],
    },
    shows: 'The disk is full.',
    press: ['Show the folder'],
    calls: ['system.open', { what: 'data' }],
  },
  'switch-ask': {
    state: opening('ask', { closes: 'Sketch 4' }),
    shows: 'Live closes “Sketch 4”',
    press: ['Open'],
    calls: ['opening.confirm', { id: 4, merge: false }],
  },
  'switch-still-open': {
    state: opening('stillOpen', { switchTo: 'Live 12 Suite' }),
    shows: 'still open',
    ...cancelled('Cancel'),
  },
  'switch-closing': { state: opening('closing'), shows: 'Closing Live' },
  'switch-opening': { state: opening('opening', { starts: true }), shows: 'Starting Live' },
  'switch-waiting': {
    state: opening('waiting', { host: 'Ben' }),
    shows: 'Waiting for Ben',
    ...cancelled('Stop waiting'),
  },
  'switch-manual': { state: opening('manual'), shows: 'Open a new Set in Live' },
  'switch-from-copy': {
    state: opening('ask', { closes: 'Sketch 4', merges: 'Sketch 4' }),
    shows: 'come from the same one',
    press: ['Merge “Sketch 4”'],
    calls: ['opening.confirm', { id: 4, merge: true }],
  },
  'switch-elsewhere': {
    state: opening('elsewhere', {
      addresses: { known: 'http://192.168.1.5:8787', opened: 'https://relay.example' },
    }),
    shows: 'This link leads to https://relay.example',
    press: ['Join there'],
    calls: ['opening.confirm', { id: 4, merge: false }],
  },
  'switch-missing': {
    state: opening('missing', { missing: '/Volumes/Studio/Night Drive.als' }),
    shows: '/Volumes/Studio',
  },
  band: {
    state: inSession(band),
    shows: 'and 3 more changes',
    press: ['Loop'],
    calls: ['session.switch', { name: 'transport', on: false }],
  },
  viewer: {
    state: {
      ...inSession({ ...band, access: 'viewer', canRemove: false, invite: { view: LINK } }),
      opened,
    },
    shows: 'Leave this session to join it.',
  },
  bringing: {
    state: joining({ stage: 'bringing', objects: { done: 120, of: 342 } }),
    shows: '120 of 342',
  },
  fetching: {
    state: joining({ stage: 'files', files: { done: 2, of: 9, bytes: 21e6, total: 140e6 } }),
    shows: '21.0 MB of 140.0 MB',
  },
  stalled: {
    state: joining({ stage: 'reading', stalled: { id: 'q', why: 'export', name: 'Looper' } }),
    shows: '“Looper”',
    ...answered('Stop waiting', false),
  },
  'ask-replace': {
    state: joining({
      stage: 'replace',
      replace: {
        id: 'q',
        why: 'poor',
        set: 'Sketch 4',
        copy: '/Users/ann/.kestrin/backups/Sketch 4',
      },
    }),
    shows: 'Replace what is in “Sketch 4”?',
    ...answered("Use the session's version", true),
  },
  'ask-save': {
    state: joining({ stage: 'save', save: { id: 'q' } }),
    shows: 'Save your Set in Live',
    ...answered('Cancel', false),
  },
  'ask-stop': {
    state: joining({ stage: 'stop', stop: { id: 'q', name: 'a plug-in' } }),
    shows: 'Stop playback in Live',
  },
  offline: {
    state: inSession({
      ...band,
      sync: 'offline',
      syncDetail:
        "Can't reach the session server right now. Keep working: your changes are kept, and merge when it's back.",
    }),
    shows: 'Keep working',
  },
  paused: {
    state: inSession({ sync: 'paused', kept: true, syncDetail: 'You kept your Set as it is.' }),
    shows: 'You kept',
    press: ['Sync again'],
    calls: ['session.syncAgain'],
  },
  stopped: {
    state: inSession({ sync: 'stopped', syncDetail: 'The host ended the session.' }),
    shows: 'The host ended',
  },
  transfers: {
    state: inSession({
      ...band,
      transfers: [
        { ...file, id: 'a', name: 'Lead vocal, take 3.wav', state: 'active' },
        {
          ...file,
          id: 'b',
          name: 'Room.wav',
          state: 'waiting',
          detail: 'Ben is still sending it.',
        },
        {
          ...file,
          id: 'c',
          name: 'Strings.wav',
          state: 'failed',
          direction: 'up',
          detail: "Couldn't transfer it. Vantoro tries again when it can.",
        },
      ],
    }),
    shows: '18.0 MB of 48.0 MB',
  },
  libraries: {
    state: inSession({
      ...band,
      libraries: {
        plugins: [],
        libraries: [
          { ...kit, share: { deviceId: 'd1', state: 'notShared' } },
          {
            ...kit,
            name: 'Field recordings',
            who: [{ name: 'Ann', me: true, status: 'missing' }],
            share: {
              deviceId: 'd2',
              state: 'copying',
              by: 'Ben',
              progress: { files: 3, total: 12, bytes: 9e6, totalBytes: 48e6 },
            },
          },
        ],
      },
    }),
    shows: "Doesn't play for Ben",
    press: ['Share'],
    calls: ['content.share', { deviceId: 'd1' }],
  },
  conflicts: {
    state: inSession({
      ...band,
      conflicts: [
        conflict('c1'),
        conflict('c2', {
          what: 'Track “Pad”',
          kind: 'delete',
          other: 'Cy',
          canKeepBoth: false,
          preview: 'theirs',
        }),
        conflict('c3', {
          what: 'The tempo',
          status: 'theirs',
          preview: null,
          decided: { by: 'Ann', how: 'app', at: now, byMe: true },
        }),
      ],
    }),
    shows: 'You and Ben both changed it. Live plays yours.',
    press: ["Keep Ben's"],
    calls: ['conflict.keep', { id: 'c1', which: 'theirs' }],
  },
  remove: {
    state: inSession(band),
    shows: 'Drums › Groove',
    press: ['Remove Ben', 'Ban'],
    calls: ['session.remove', { peerId: 'Ben', ban: true }],
  },
  leave: {
    state: inSession(band),
    shows: 'In sync',
    press: ['Leave', 'Leave session'],
    calls: ['session.leave'],
  },
  profile: {
    state: {},
    shows: 'Host session',
    press: ['Your name and colour', 'Colour 1'],
    calls: ['profile.update', { color: '#ff5c5c' }],
  },
}
