// One computer for the managers' tests: a storage folder, a document, a Live whose exports the test
// gives, and a file transfer whose relay is a map.
import { createHash } from 'node:crypto'
import { existsSync, mkdirSync, readFileSync, readdirSync, writeFileSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import type { TestContext } from 'node:test'
import { noopLogger } from '@vantoro/core'
import type { DocNode, FileRef, Props } from '@vantoro/core'
import { ManualClock } from '@vantoro/core/testing'
import { steadyFolder } from '../../context/folder-ledger.testing.ts'
import type { Problem } from '../../context/index.ts'
import { IdMap, samePath, thisComputer } from '../../live/index.ts'
import type { LiveBridge, LiveNode, Welcome } from '../../live/index.ts'
import { temporaryFolder } from '../../temporary-folder.testing.ts'
import type { LocalCopies, ManagerContext, SessionFiles } from './manager-parts.ts'

export const DEVICE = 'dev1'

export const refOf = (content: string | Uint8Array, name = 'file.bin'): FileRef => ({
  sha256: createHash('sha256').update(content).digest('hex'),
  name,
  size: Buffer.byteLength(content),
})

export const deviceNode = (props: Props): DocNode & LiveNode => ({
  id: DEVICE,
  type: 'device',
  parent: 'track',
  order: 'a0',
  props,
})

const FEATURES =
  'plugin-state max-blobs looper-loops groove-files device-presets device-reload max-racks max-devices'
const FLAGS = 'pstate blobs looper grooveFiles export import'

export class TestPeer {
  readonly clock = new ManualClock(Date.now())
  readonly home: string
  readonly dir: string
  readonly relay: Map<string, Buffer>
  readonly problems: Problem[] = []
  readonly client = { role: 'editor', doc: new Map<string, DocNode>() }
  readonly welcome: Welcome = {
    proto: 1,
    script: '1',
    features: FEATURES.split(' '),
    caps: {},
    live: { version: '12.1' },
    set: {},
    devices: {
      state: 'ready',
      ...Object.fromEntries(FLAGS.split(' ').map((flag) => [flag, true])),
    },
  }
  readonly bridge: Partial<LiveBridge> = { welcome: this.welcome }
  readonly ctx: ManagerContext
  uploadError: Error | undefined
  private readonly cached = new Map<string, string>()
  private readonly inProject = new Map<string, string>()

  readonly files: SessionFiles = {
    share: async (path, wanted, ready) => {
      if (wanted?.() === false) return null
      const bytes = readFileSync(path)
      const ref = this.holding(bytes, basename(path))
      ready?.(ref)
      await Promise.resolve()
      if (this.uploadError) throw this.uploadError
      this.relay.set(ref.sha256, bytes)
      return ref
    },
    adopt: async () => {},
    fetch: async (ref, project) => {
      const bytes = this.relay.get(ref.sha256)
      if (!bytes) throw new Error(`the relay lacks ${ref.name}`)
      this.holding(bytes, ref.name)
      if (project) this.inProject.set(ref.sha256, this.write(`project/${ref.name}`, bytes))
      return (project ? this.inProject : this.cached).get(ref.sha256)!
    },
  }

  readonly samples: LocalCopies = {
    cachedPath: (ref) => this.cached.get(ref.sha256),
    localPath: (ref) => this.inProject.get(ref.sha256),
    copyOf: (path) =>
      [...this.cached, ...this.inProject].find(([, copy]) => samePath(copy, path))?.[0],
  }

  constructor(t: TestContext, relay = new Map<string, Buffer>()) {
    this.home = temporaryFolder(t)
    this.dir = join(this.home, 'cache')
    this.relay = relay
    this.ctx = {
      computer: thisComputer({
        clock: this.clock,
        env: {},
        homeDir: this.home,
        tempDir: join(this.home, 'tmp'),
      }),
      clock: this.clock,
      bridge: this.bridge as LiveBridge,
      client: this.client as unknown as ManagerContext['client'],
      ids: new IdMap(),
      log: noopLogger,
      folder: steadyFolder((problem) => this.ctx.problem(problem)),
      problem: (problem) => this.problems.push(problem),
      solved: () => {},
    }
  }

  /** What every manager is made with. */
  get parts(): [ManagerContext, SessionFiles, LocalCopies, string] {
    return [this.ctx, this.files, this.samples, this.dir]
  }

  write(name: string, content: string | Uint8Array): string {
    const path = join(this.home, name)
    mkdirSync(dirname(path), { recursive: true })
    writeFileSync(path, content)
    return path
  }

  /** Puts the content into the cache. */
  holding(content: string | Uint8Array, name?: string): FileRef {
    const ref = refOf(content, name)
    this.cached.set(ref.sha256, this.write(`fetched/${ref.sha256}`, content))
    return ref
  }

  /** What lies in a folder of this computer. */
  list(folder: string): string[] {
    const path = join(this.home, folder)
    return existsSync(path) ? readdirSync(path) : []
  }
}
