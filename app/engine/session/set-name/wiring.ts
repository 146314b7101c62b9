// The Set name follower of one run, and the events of the session and of Live that it hears.
import { SET_NAME_KEY, SET_NAME_TITLE_KEY, SONG_ID } from '@vantoro/core'
import type { Cancel, DocChange, DocOp } from '@vantoro/core'
import type { SyncContext } from '../../context/index.ts'
import type { Reconciler } from '../../reconcile/index.ts'
import { setsFolder } from '../../setup/index.ts'
import { SetNameFollower } from './set-name-follower.ts'
import type { SetNameEvent, SetNameOptions } from './types.ts'

export interface SetNameHooks {
  submitOwn(op: DocOp): void
  report(event: SetNameEvent): void
}

export function setNameFollower(
  { bridge, client, computer, log, status }: SyncContext,
  reconciler: Pick<Reconciler, 'pauseHolds' | 'writing' | 'wakeKinds'>,
  hooks: SetNameHooks,
  { enabled = true, folder, title: _, ...times }: SetNameOptions = {},
): SetNameFollower {
  return new SetNameFollower({
    ...times,
    computer,
    log,
    doc() {
      const props = client.doc.get(SONG_ID)?.props
      const name = props?.[SET_NAME_KEY]
      return {
        name: typeof name === 'string' ? name : null,
        title: props?.[SET_NAME_TITLE_KEY] === true,
      }
    },
    share(props) {
      if (!enabled || client.role === 'viewer') return false
      hooks.submitOwn({ op: 'set', id: SONG_ID, props })
      return true
    },
    live: () => bridge.welcome?.set,
    ready: () => enabled && status.ready,
    saveAs: (path, options) => bridge.saveSetAs(path, options),
    can: () => bridge.alsInfo(),
    busy: () => reconciler.pauseHolds,
    working: () => reconciler.writing,
    base: () => setsFolder(folder, computer),
    fallback: () => client.room?.name.trim() || null,
    report(event) {
      // Freezes may have waited for the first save.
      reconciler.wakeKinds()
      hooks.report(event)
    },
  })
}

export function followSetName(
  { bridge, client }: SyncContext,
  follower: SetNameFollower,
  onReady: (listener: () => void) => Cancel,
): Cancel[] {
  let known = bridge.welcome?.set
  return [
    onReady(() => {
      known = bridge.welcome?.set
      follower.onReady()
    }),
    client.on('change', ({ changes }) => changes.some(namesTheSet) && follower.onDoc()),
    client.on('dropped', ({ dropped, ops }) => {
      for (const { i, keys = [], holder } of dropped) {
        const op = ops[i]
        const name = op?.op === 'set' && op.id === SONG_ID && op.props[SET_NAME_KEY]
        if (typeof name === 'string' && (keys.length === 0 || keys.includes(SET_NAME_KEY)))
          follower.onRefused(name, holder)
      }
    }),
    bridge.on('set', (set) => {
      const previous = known
      follower.onLiveSet(previous, (known = set))
    }),
  ]
}

function namesTheSet(change: DocChange): boolean {
  if (change.kind === 'create') return change.node.id === SONG_ID
  if (change.kind !== 'set' || change.id !== SONG_ID) return false
  return change.key === SET_NAME_KEY || change.key === SET_NAME_TITLE_KEY
}
