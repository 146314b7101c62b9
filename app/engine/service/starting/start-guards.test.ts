import { deepEqual, doesNotThrow, equal, rejects, throws } from 'node:assert/strict'
import { test } from 'node:test'
import { pause } from '@vantoro/core'
import { ManualClock } from '@vantoro/core/testing'
import type { PlaceMissing } from '../../storage/index.ts'
import { StateStore } from '../base/index.ts'
import type { ServiceContext } from '../base/index.ts'
import type { AppState } from '../types/index.ts'
import { StartGuards } from './start-guards.ts'

function guarded() {
  const clock = new ManualClock()
  const state = { pending: null, update: { status: 'idle' } } as AppState
  const store = new StateStore(state, { clock, beforePublish() {}, publish() {} })
  const storage = {
    placeChanging: null as string | null,
    missing: null as PlaceMissing | null,
    lookMs: 0,
    missingNow: () => pause(clock, storage.lookMs).then(() => storage.missing),
    movedDrive: () => 'drive D:',
  }
  const ctx = {
    computer: { clock },
    state,
    store,
    hooks: { storage, player: { awaitsRestart: () => false, playerHeld: () => false } },
    current: null,
  }
  const guards = new StartGuards(ctx as unknown as ServiceContext, {
    lives: { referenceLive: () => null, startableLive: () => null },
    script: { scriptHeld: () => false },
  })
  return { clock, state, storage, guards, host: () => clock.finish(guards.assertStorage('host')) }
}

test('a start is refused while the storage folder moves, is missing or does not answer', async () => {
  const { storage, host } = guarded()
  const missing = (why: PlaceMissing['why'], code: string) => ({
    why,
    code,
    drive: 'drive D:',
    path: 'D:\\Vantoro',
  })
  const causes = [
    [{ placeChanging: 'move' }, 'storage_busy'],
    [{ missing: missing('unanswering', '') }, 'storage_slow'],
    [{ missing: missing('drive', 'ENOENT') }, 'storage_missing'],
  ] as const
  for (const [cause, code] of causes) {
    Object.assign(storage, cause)
    await rejects(host(), { code })
    Object.assign(storage, { placeChanging: null, missing: null })
    await host()
  }
})

test('a slow look at the storage folder is shown as a step while it lasts', async () => {
  const { clock, state, storage, guards } = guarded()
  storage.lookMs = 1000
  const look = guards.assertStorage('join')
  await clock.runAsync(249)
  equal(state.pending, null)
  await clock.runAsync(1)
  deepEqual(state.pending, { kind: 'join', step: 'Waiting for drive D:…' })
  await clock.finish(look)
  equal(state.pending, null)
})

test('a start is refused for as long as an update is required', () => {
  const { state, guards } = guarded()
  state.update = { status: 'ready', version: '2.0', required: true }
  throws(() => guards.assertUpdated(), {
    code: 'update_required',
    message: /that 2\.0 fixes\. Restart/,
  })
  delete state.update.required
  doesNotThrow(() => guards.assertUpdated())
})
