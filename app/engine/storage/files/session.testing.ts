// A session on a real relay in this process, and engines that share files through it.
import { mkdirSync, mkdtempSync, rmSync, utimesSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import type { TestContext } from 'node:test'
import { noopLogger } from '@vantoro/core'
import type { FileRef } from '@vantoro/core'
import { startRelay, testConfig } from '@vantoro/relay'
import { RelayApi } from '../relay/index.ts'
import { FileSync } from './file-sync.ts'
import type { FileSyncOptions } from './file-sync.ts'
import { FileUses } from './file-uses.ts'
import type { FileTransfer } from './transfer-report.ts'

/** Records the calls to the relay; a test may intercept them. */
class RecordingApi extends RelayApi {
  /**
   * One entry per call, in order: `ask 3` for a query about three hashes, `put` with the fifth
   * argument of the upload, plain `get` for a download.
   */
  readonly noted: string[] = []
  /**
   * Awaited after the call is noted and before the request goes out. A promise left pending holds
   * the transfer there, and a throw reaches the caller as if the request had failed. Queries for
   * missing blobs don't pass through it.
   */
  before: (call: string, sha256: string) => void | Promise<void> = () => {}

  override async missingBlobs(room: string, key: string, hashes: string[]) {
    const missing = await super.missingBlobs(room, key, hashes)
    // Noted only after the answer, so a query that throws leaves no entry, whereas `put` and `get`
    // are noted even when they fail.
    this.noted.push(`ask ${hashes.length}`)
    return missing
  }

  override async uploadBlob(...args: Parameters<RelayApi['uploadBlob']>): Promise<void> {
    this.noted.push(`put ${args[4]}`)
    await this.before('put', args[2])
    return super.uploadBlob(...args)
  }

  override async downloadBlob(...args: Parameters<RelayApi['downloadBlob']>): Promise<void> {
    this.noted.push('get')
    await this.before('get', args[2])
    return super.downloadBlob(...args)
  }
}

export interface TestPeer {
  files: FileSync
  api: RecordingApi
  /** Its storage folder. */
  cache: string
  uses: FileUses
  transfers: FileTransfer[]
  log: string[]
}

/**
 * Milliseconds, kept short so that tests needn't sit through real waits; `join` lets a test
 * override each one.
 */
const QUICK: FileSyncOptions = {
  retryBaseMs: 5,
  waitBaseMs: 5,
  waitMaxMs: 20,
  settleMs: 30,
  lookStandsMs: 0,
  announcedWaitMs: 200,
}

export class TestSession {
  readonly folder: string
  private readonly url: string
  private readonly room: string
  private readonly key: string
  private readonly peers: TestPeer[] = []

  private constructor(folder: string, url: string, room: string, key: string) {
    this.folder = folder
    this.url = url
    this.room = room
    this.key = key
  }

  static async start(t: TestContext): Promise<TestSession> {
    // Relay data, engine homes, projects and samples all lie under this folder, so removing it
    // clears up everything.
    const folder = mkdtempSync(join(tmpdir(), 'vantoro-files-'))
    const relay = await startRelay(testConfig({ dataDir: join(folder, 'relay') }))
    const { record, editorKey } = relay.rooms.create('Song')
    const session = new TestSession(folder, relay.url, record.id, editorKey)
    // The order matters: engines stop and write out their uses while the folder still exists, then
    // the relay closes, and the folder goes last.
    t.after(async () => {
      for (const { files, uses } of session.peers) {
        files.stop()
        await uses.flush()
      }
      await relay.close()
      rmSync(folder, { recursive: true })
    })
    return session
  }

  /** An engine with a data folder of its own; the same name again is that engine started again. */
  join(name: string, options: FileSyncOptions = {}): TestPeer {
    // The same name leads to the same cache and uses file, which is what a restarted engine finds.
    // The earlier peer isn't stopped here.
    const home = join(this.folder, name)
    const cache = join(home, 'cache')
    const uses = new FileUses(join(home, 'storage-uses.json'), () => cache)
    const log: string[] = []
    const write = (line: string): void => void log.push(line)
    // Keeps only the message of info and warn lines, without level or fields.
    const logger = { ...noopLogger, info: write, warn: write }
    const api = new RecordingApi(this.url)
    // Later spreads win: `options` beats both QUICK and the `uses` made above.
    const settings = { ...QUICK, uses, ...options }
    const files = new FileSync(api, this.room, this.key, cache, logger, settings)
    const peer: TestPeer = { files, api, cache, uses, transfers: [], log }
    files.on('transfer', (transfer) => peer.transfers.push(transfer))
    this.peers.push(peer)
    return peer
  }

  /** The folder of a Set that Live has saved. */
  project(name = 'Song Project'): string {
    const path = join(this.folder, name)
    mkdirSync(path, { recursive: true })
    return path
  }

  /** A file that nobody has written to for long. */
  write(name: string, content: string | Uint8Array): string {
    const path = join(this.folder, name)
    mkdirSync(dirname(path), { recursive: true })
    writeFileSync(path, content)
    // A minute back is far beyond the 30 ms of `settleMs`.
    const then = new Date(Date.now() - 60_000)
    utimesSync(path, then, then)
    return path
  }

  async share(peer: TestPeer, name: string, content: string | Uint8Array): Promise<FileRef> {
    // The `!` checks nothing at run time: a null result would be passed on as the ref.
    return (await peer.files.share(this.write(name, content)))!
  }
}
