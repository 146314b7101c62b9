// A computer with a storage service on real folders and a clock that jumps, and a way to make the file
// system's calls fail or hang.
import fs, { existsSync, mkdirSync, mkdtempSync, readFileSync, readdirSync } from 'node:fs'
import { rmSync, utimesSync, writeFileSync } from 'node:fs'
import type { FileHandle } from 'node:fs/promises'
import { syncBuiltinESMExports } from 'node:module'
import { tmpdir } from 'node:os'
import { dirname, join, resolve } from 'node:path'
import type { TestContext } from 'node:test'
import { gzipSync } from 'node:zlib'
import { noopLogger } from '@vantoro/core'
import { ManualClock } from '@vantoro/core/testing'
import { sha256Hex, thisComputer } from '../live/index.ts'
import type { Computer, StoredStorage } from '../live/index.ts'
import { StorageService } from './service/index.ts'
import type { StorageHost, StorageNotice, StorageOverrides } from './service/index.ts'
import { GiB } from './space/index.ts'

export const DAY = 86_400_000

/** Where the storage folder keeps a sample with this content. */
export const sample = (content: string): string =>
  `${sha256Hex(content).slice(0, 2)}/${sha256Hex(content)}.wav`

/** Every file below the folder with its content, without the marker. */
export function filesIn(dir: string): Record<string, string> {
  if (!existsSync(dir)) return {}
  const files = readdirSync(dir, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile() && entry.name !== '.vantoro-files.json')
    .map((entry) => join(entry.parentPath, entry.name))
  return Object.fromEntries(
    files.map((path) => [
      path.slice(dir.length + 1).replaceAll('\\', '/'),
      readFileSync(path, 'utf8'),
    ]),
  )
}

export const failure = (code: string): Promise<never> =>
  Promise.reject(Object.assign(new Error(code), { code }))

export const forever = (): Promise<never> => new Promise(() => {})

type Call = keyof typeof fs.promises

/** Until the test ends, these calls answer with what `instead` returns, when it returns something. */
export function intercept(
  t: TestContext,
  calls: Call[],
  instead: (path: string, real: () => Promise<unknown>) => Promise<unknown> | false | undefined,
): void {
  const system = fs.promises as unknown as Record<Call, (...args: unknown[]) => Promise<unknown>>
  for (const call of calls) {
    const real = system[call]
    system[call] = (...args) => instead(String(args[0]), () => real(...args)) || real(...args)
    t.after(() => {
      system[call] = real
      syncBuiltinESMExports()
    })
  }
  syncBuiltinESMExports()
}

/** Adds the path to `opened` for as long as the file stays open. */
export function noteOpen(opened: Set<string>, path: string, file: FileHandle): FileHandle {
  const close = file.close.bind(file)
  opened.add(path)
  file.close = () => {
    opened.delete(path)
    return close()
  }
  return file
}

export class StorageRig {
  readonly root = mkdtempSync(join(existsSync('/dev/shm') ? '/dev/shm' : tmpdir(), 'vantoro-'))
  readonly data = join(this.root, 'data')
  readonly cache = join(this.data, 'cache')
  readonly journal = join(this.data, 'storage-move.json')
  readonly disk = { free: 100 * GiB, total: 200 * GiB }
  readonly overrides: StorageOverrides = { hooks: {} }
  /** Those shown now, and the titles of all that were. */
  readonly notices = new Map<string, StorageNotice>()
  readonly told: string[] = []
  readonly listed: string[] = []
  stored: StoredStorage = {}
  running: ReturnType<StorageHost['running']> = null
  beforeSave = async (): Promise<void> => {}
  clock = new ManualClock(Date.now())
  service!: StorageService

  constructor(t: TestContext) {
    mkdirSync(this.cache, { recursive: true })
    t.after(() => rmSync(this.root, { recursive: true, force: true }))
  }

  at(path: string): string {
    return resolve(this.root, path)
  }

  write(dir: string, files: Record<string, string | Buffer>, ageMs = 0): void {
    for (const [rel, content] of Object.entries(files)) {
      const path = join(dir, rel)
      mkdirSync(dirname(path), { recursive: true })
      writeFileSync(path, content)
      const then = new Date(this.clock.now() - ageMs)
      utimesSync(path, then, then)
    }
  }

  /** A stored session whose document names these contents, and whose Set played these paths. */
  session(room: string, ageMs: number, contents: string[], paths: string[] = []): void {
    const point = {
      doc: {
        nodes: contents.map((content) => ({ props: { file: { sha256: sha256Hex(content) } } })),
      },
      live: { nodes: paths.map((path) => ({ props: { _path: path } })) },
    }
    const files = { 'latest.json.gz': gzipSync(JSON.stringify(point)) }
    this.write(join(this.data, 'sessions', room), files, ageMs)
  }

  /** As a new process: what the last one had under way never goes on, since its clock stands still. */
  async start(system: Partial<Computer> = {}): Promise<StorageService> {
    this.clock = new ManualClock(this.clock.now() + 1000)
    const computer = thisComputer({
      clock: this.clock,
      env: {},
      homeDir: this.root,
      dataDir: this.data,
      diskSpace: async () => ({ ...this.disk }),
      ...system,
    })
    const { cache: cacheDir, overrides } = this
    this.service = new StorageService(this.host(), { computer, cacheDir, overrides })
    void this.service.start()
    await this.clock.runAsync(0)
    return this.service
  }

  /** Also lets what the work started without waiting come to rest. */
  finish<T>(work: Promise<T>): Promise<T> {
    return this.clock.finish(work).finally(() => this.clock.runAsync(0))
  }

  private host(): StorageHost {
    return {
      log: noopLogger,
      notice: (notice) => {
        const id = `n${this.told.push(notice.title)}`
        this.notices.set(id, notice)
        return id
      },
      dismiss: (id) => void this.notices.delete(id),
      changed() {},
      settings: () => {
        const { cap = 'auto', keepDays = 30, auto = true } = this.stored
        return { cap, keepDays, auto }
      },
      stored: () => this.stored,
      save: async (update) => {
        await this.beforeSave()
        this.stored = update(this.stored)
      },
      running: () => this.running,
      live: () => null,
      sessionName: () => undefined,
      listedSessions: async () => new Set(this.listed),
      placeChanged() {},
      placeFree() {},
    }
  }
}
