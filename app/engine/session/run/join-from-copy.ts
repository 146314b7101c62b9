// A guest with a new Set starts from a collaborator's copy of theirs, which Live opens far faster than
// the session is built into it. Any failure only means that it is built piece by piece after all.
import { dirname } from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import { messageOf } from '@vantoro/core'
import type { Logger, PeerInfo, SyncClient } from '@vantoro/core'
import { replaceFile, samePath } from '../../live/index.ts'
import type { Computer, FileStamp, LiveBridge } from '../../live/index.ts'
import { ResyncError, openInLive, stampOf } from '../../sets/index.ts'
import type { CopyProgress, FetchedCopy, SetResync } from '../../sets/index.ts'
import { isWithoutHelper, lacksHelper } from '../../setup/index.ts'
import { giverAmong } from '../../storage/index.ts'

const MIN_NODES = 64
const CLOSE_MS = 30_000
/** For so long a line may break while samples are uploaded. */
const BACK_MS = 120_000

export interface JoinCopyOptions {
  /** A smaller session isn't worth a copy. */
  minNodes?: number
  /** How long Live may take to close the new Set once it is asked to open the copy. */
  closeMs?: number
  openInLive?: (path: string) => Promise<void>
}

/** The last one is "opened" or "skipped". */
export type JoinCopyEvent =
  | { stage: 'asking' | 'opening'; from: string }
  | (Extract<CopyProgress, { stage: 'files' }> & { from: string })
  | ({ stage: 'opened' } & Pick<FetchedCopy, 'from' | 'files' | 'fetched' | 'bytes' | 'ms'>)
  | { stage: 'skipped'; from?: string; why: string }

export interface JoinCopyDeps {
  computer: Computer
  log: Logger
  bridge: LiveBridge
  client: SyncClient
  resync: SetResync
  stopped: () => boolean
  whenStopped: Promise<unknown>
  report(event: JoinCopyEvent): void
  /** Waits for Live to be back with the copy open, without a time limit. */
  reconnect(): Promise<void>
  /** Live has another Set open than the new one, or the person has worked in that. */
  mayHoldWork(): void
}

/** Gives the copy that Live was given. */
export async function joinFromCopy(
  deps: JoinCopyDeps,
  options: JoinCopyOptions,
): Promise<FetchedCopy | undefined> {
  const { bridge, client, computer, log } = deps
  const { welcome } = bridge
  const path = welcome?.set.path
  if (!path) return undefined
  const giver = giverAmong(deps.resync.candidates())
  // Piece by piece, racks come empty if either Live lacks the helper, and Undo in the guest's takes the whole session back.
  const comesEmpty = isWithoutHelper(welcome) || lacksHelper(giver?.live)
  if (client.doc.size < (options.minNodes ?? (comesEmpty ? 0 : MIN_NODES))) return undefined
  const began = computer.clock.monotonic()
  const contents = await bridge.contents()
  // A copy may take minutes to come, and nothing that is done in Live until then is shared.
  const workedIn = async (): Promise<boolean> =>
    contents !== null && !isDeepStrictEqual(await bridge.contents(), contents)
  const skip = async (why: string): Promise<undefined> => {
    if (deps.stopped()) return
    if (await workedIn()) deps.mayHoldWork()
    const fields = { why, ...(giver && { from: giver.name }) }
    log.info('joining: the session comes into the new Set piece by piece', fields)
    deps.report({ stage: 'skipped', ...fields })
  }
  if (!giver) return skip('nobody else with a Live is in the session')

  let copy: FetchedCopy
  let written: FileStamp | null
  try {
    copy = await fetchCopy(deps, giver, dirname(path), comesEmpty)
    if (await workedIn()) return await skip('the new Set was worked in meanwhile')
    written = await writeCopy(deps, copy.set, path)
    if (deps.stopped()) return undefined
    deps.report({ stage: 'opening', from: giver.name })
    await closeNewSet(deps, options, path)
  } catch (error) {
    return skip(error instanceof ResyncError ? `${error.code}: ${error.message}` : messageOf(error))
  }
  if (deps.stopped()) return undefined

  await deps.reconnect()
  const { path: opened, name } = bridge.welcome?.set ?? {}
  if (!opened || !samePath(opened, path, computer.platform)) {
    log.warn('joining: Live has another Set than the copy', { set: name })
    deps.mayHoldWork()
  } else if (!isDeepStrictEqual(await stampOf(path), written)) {
    log.warn('joining: the new Set was saved over the copy before Live opened it', { set: name })
    deps.mayHoldWork()
  }
  const { from, files, fetched, bytes } = copy
  const fields = { from, files, fetched, bytes, ms: Math.round(computer.clock.monotonic() - began) }
  log.info("joining: Live opened a collaborator's copy of their Set", fields)
  deps.report({ stage: 'opened', ...fields })
  return copy
}

/** With `patient` it is asked for again once a giver is back whose line broke. */
async function fetchCopy(
  deps: JoinCopyDeps,
  giver: PeerInfo,
  project: string,
  patient: boolean,
): Promise<FetchedCopy> {
  const { client, resync } = deps
  const from = giver.name
  deps.report({ stage: 'asking', from })
  // The pairing, which otherwise passes the peers on, has not started yet.
  const stopListening = client.on('peers', (peers) => resync.onPeers(peers))
  try {
    return await resync.fetchForJoin(giver, project, (progress) => {
      if (progress.stage === 'files') deps.report({ ...progress, from })
    })
  } catch (error) {
    const isGone = error instanceof ResyncError && error.code === 'left'
    const back = patient && isGone ? await comesBack(deps, giver) : undefined
    if (!back) throw error
    return await fetchCopy(deps, back, project, patient)
  } finally {
    stopListening()
  }
}

function comesBack(
  { client, computer, resync, whenStopped }: JoinCopyDeps,
  { name, host }: PeerInfo,
): Promise<PeerInfo | undefined> {
  const { promise, resolve } = Promise.withResolvers<PeerInfo | undefined>()
  const look = (): void => {
    const back = resync.candidates().find((peer) => peer.name === name && peer.host === host)
    if (back) resolve(back)
  }
  const stopListening = client.on('peers', look)
  const cancelLimit = computer.clock.after(BACK_MS, () => resolve(undefined))
  void whenStopped.then(() => resolve(undefined))
  look()
  return promise.finally(() => {
    stopListening()
    cancelLimit()
  })
}

async function writeCopy(
  deps: JoinCopyDeps,
  set: Uint8Array,
  path: string,
): Promise<FileStamp | null> {
  try {
    await replaceFile(path, set, () => !deps.stopped(), deps.computer)
    return await stampOf(path)
  } catch (error) {
    throw new Error(`the copy couldn't be written (${messageOf(error)})`, { cause: error })
  }
}

/** Opening a Set ends the connection to Live. */
async function closeNewSet(
  { bridge, computer, log, whenStopped }: JoinCopyDeps,
  options: JoinCopyOptions,
  path: string,
): Promise<void> {
  const running = { program: bridge.welcome?.live.program, pid: bridge.welcome?.pid }
  const open = options.openInLive ?? ((file) => openInLive(file, running, computer, log))
  const closed = Promise.withResolvers<boolean>()
  const stopListening = bridge.on('disconnected', () => closed.resolve(true))
  const giveUp = (): void => {
    // Live first asks whether to save the new Set, and its person may be away while the copy comes.
    if (!bridge.liveWaits()) closed.resolve(false)
  }
  const cancelLimit = computer.clock.every(options.closeMs ?? CLOSE_MS, giveUp)
  try {
    await open(path).catch((error: unknown) => {
      throw new Error(`Live couldn't be asked to open it (${messageOf(error)})`, { cause: error })
    })
    if (!(await Promise.race([closed.promise, whenStopped]))) {
      throw new Error("Live didn't close the new Set to open the copy")
    }
  } finally {
    stopListening()
    cancelLimit()
  }
}
