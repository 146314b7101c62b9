import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { AppState, InviteView } from '../../engine/service/index.ts'
import { startShell } from './shell.testing.ts'
import { ANN, conflict, inSession, peer } from './states.testing.ts'

test('the tray follows the states, and is rebuilt only when it would differ', async (t) => {
  const { engine, system, shell } = await startShell(t)
  const tray = system.tray!
  const shown = (state: Partial<AppState>): string => {
    engine.publish(state)
    return tray.labels.slice(0, -2).join(' | ')
  }
  assert.equal(tray.toolTip, 'Vantoro\nWaiting for Ableton Live')
  assert.equal(shown({}), 'Not in a session | - | Open Vantoro')
  const fl = { live: { status: 'waiting' }, daw: { id: 'fl', name: 'FL Studio' } } as const
  assert.equal(shown(fl), 'Waiting for FL Studio | - | Open Vantoro')
  assert.equal(
    shown(inSession({ invite: { view: 'v' }, sync: 'live-busy', peers: [ANN, peer('Ben')] })),
    'Night Drive: live-busy, with 1 other | - | Copy view-only link | Open Vantoro | Leave session',
  )
  const session = { invite: { edit: 'e', view: 'v', share: { edit: 'shared' } } }
  assert.equal(
    shown(inSession({ ...session, peers: [ANN, peer('Ben'), peer('Cy')] })),
    'Night Drive: In sync, with 2 others | - | Copy invite link | Open Vantoro | Leave session',
  )
  const built = tray.menusBuilt
  shown(inSession({ ...session, peers: [ANN, peer('Ben', { color: '#ff5c5c' }), peer('Cy')] }))
  assert.equal(tray.menusBuilt, built)

  tray.choose('Copy invite link')
  assert.equal(system.clipboard, 'shared')
  tray.choose('Leave session')
  assert.equal(engine.calls.at(-1)!.name, 'session.leave')
  shell!.setUpdateState({ status: 'ready', version: '2.0.0' })
  assert.deepEqual(tray.labels.slice(-4), ['-', 'Restart to update to 2.0.0', '-', 'Quit Vantoro'])
})

const invite = (id: string, fields = {}): InviteView =>
  ({ id, from: { name: 'Cy' }, session: 'Dawn', ...fields }) as InviteView

const NEWS: [before: Partial<AppState>, after: Partial<AppState>, told: string[]][] = [
  [inSession(), inSession({ peers: [ANN, peer('Ben')] }), ['Ben joined: “Night Drive”']],
  [
    inSession(),
    inSession({ peers: [ANN, peer('Ann', { id: 'namesake' })] }),
    ['Ann joined: “Night Drive”'],
  ],
  [
    inSession({ peers: [ANN, peer('Ben')] }),
    inSession({ peers: [ANN, peer('Ben', { id: 'reconnected' })] }),
    [],
  ],
  [inSession(), inSession({ id: 'other', peers: [ANN, peer('Ben')] }), []],
  [inSession(), {}, []],
  [
    inSession(),
    inSession({ conflicts: [conflict('a'), conflict('b'), conflict('c', { mine: false })] }),
    [
      "2 changes need your decision: Your offline work collided with someone else's. Live plays your version until you decide.",
    ],
  ],
  [
    inSession({ conflicts: [conflict('a'), conflict('b')] }),
    inSession({ conflicts: [conflict('a'), conflict('b', { status: 'mine' })] }),
    [],
  ],
  [
    inSession(),
    inSession({ sync: 'stopped' }),
    ['The session stopped: Nothing is synced any more.'],
  ],
  [
    { invites: { incoming: [invite('a')] } },
    { invites: { incoming: [invite('a'), invite('b'), invite('c', { unavailable: 'No key.' })] } },
    ['Cy invites you to “Dawn”: Open Vantoro to join or decline.'],
  ],
  [
    {},
    inSession({ joining: { stage: 'replace', replace: { id: 'q', why: 'poor', set: 'Demo' } } }),
    ['Night Drive: Vantoro needs an answer before it goes on with “Demo”.'],
  ],
  [
    {},
    inSession({ joining: { stage: 'save', save: { id: 'q' } } }),
    ['Night Drive: Vantoro needs you to save your Set in Live before it goes on.'],
  ],
]

test('a notification is shown once, and not at all when the window had the focus', async (t) => {
  for (const [before, after, told] of NEWS) {
    for (const focused of [false, true]) {
      const { engine, system, window } = await startShell(t)
      engine.publish(before)
      if (!focused) window.blur()
      engine.publish(after)
      window.blur()
      engine.publish(after)
      assert.deepEqual(
        system.notifications.map(({ title, body }) => `${title}: ${body}`),
        focused ? [] : told,
      )
    }
  }
})

test('closing hides the window and hints at the tray once; the tray and a sign-in bring it back', async (t) => {
  const { engine, system, window, desktop, homeDir } = await startShell(t)
  const cloud = { url: 'https://cloud.example' }
  engine.publish({ ...inSession(), account: { status: 'signing-in', devices: [], cloud } })
  const bounds = { x: 10, y: 20, width: 500, height: 600 }
  window.place(bounds)
  window.maximized = true
  window.place({ x: 0, y: 0, width: 1920, height: 1080 })

  for (const bringBack of [
    system.tray!.click,
    () => engine.publish({ account: { status: 'signed-in', devices: [], cloud } }),
  ]) {
    assert.deepEqual([window.close(), window.visible], [false, false])
    bringBack()
    assert.ok(window.visible)
  }
  assert.deepEqual(
    system.notifications.map(({ body }) => body),
    ['“Night Drive” goes on. Find Vantoro in the system tray.'],
  )

  desktop.app.exit(0)
  const next = await startShell(t, { homeDir })
  assert.deepEqual(next.window.getBounds(), bounds)
  next.window.close()
  assert.deepEqual(next.system.notifications, [])
  next.desktop.app.exit(0)

  // The screen that it was on is gone.
  const elsewhere = { x: 3000, y: 20, width: 500, height: 600 }
  next.window.place(elsewhere)
  const last = await startShell(t, { homeDir })
  assert.notEqual(last.window.getBounds().x, elsewhere.x)
})
