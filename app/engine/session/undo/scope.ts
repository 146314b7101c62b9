// What the parts of the history share.
import type { SyncContext } from '../../context/index.ts'
import type { Workers } from '../live-sync/workers.ts'
import type { StepLists } from './step-lists.ts'

export interface UndoScope {
  ctx: SyncContext
  workers: Pick<Workers, 'build' | 'capture' | 'gate' | 'presets' | 'reconciler'>
  lists: StepLists
}
