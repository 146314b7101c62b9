// One engine's file transfer in a process of its own. It takes commands and reports events.
import { join } from 'node:path'
import type { FileRef } from '@vantoro/core'
import { FileSync, FileUses, RelayApi } from '../../app/engine/storage/index.ts'
import type { FileTransfer } from '../../app/engine/storage/index.ts'

export interface EngineOptions {
  url: string
  room: string
  key: string
  /** Its data folder. */
  home: string
}

export type EngineCommand =
  | { n: number; share: string }
  | { n: number; fetch: FileRef; project?: string }
  | { n: number; retry: true }
  | { n: number; peakBytes: true }

export type EngineEvent =
  | { n: number; answer: unknown }
  | { n: number; error: string }
  | { ready: FileRef }
  | { transfer: FileTransfer }

const { url, room, key, home } = JSON.parse(process.argv[2]!) as EngineOptions
const storage = join(home, 'cache')
const uses = new FileUses(join(home, 'storage-uses.json'), () => storage)
const files = new FileSync(new RelayApi(url), room, key, storage, undefined, { uses })
const say = (word: EngineEvent): void => void process.send!(word)
files.on('transfer', (transfer) => say({ transfer }))

function follow(order: EngineCommand): unknown {
  if ('share' in order) return files.share(order.share, undefined, (ready) => say({ ready }))
  if ('fetch' in order) return files.fetch(order.fetch, order.project)
  if ('retry' in order) return files.retryNow()
  return process.resourceUsage().maxRSS * 1024
}

process.on('message', async (order: EngineCommand) => {
  const { n } = order
  try {
    say({ n, answer: await follow(order) })
  } catch (error) {
    say({ n, error: String(error) })
  }
})
process.on('disconnect', () => process.exit())
