// Writes the policies under which other peers' plug-in states are checked and rendered. A policy opens
// what the plug-in reads by itself and the shared roots: vendors' libraries, the share store and the
// folders that the person allowed.
import { join } from 'node:path'
import { noopLogger } from '@vantoro/core'
import type { Cancel, Logger } from '@vantoro/core'
import { sha256Hex } from '../../live/index.ts'
import type { Computer } from '../../live/index.ts'
import type { SandboxedPlugin } from '../../peersound/index.ts'
import type { VendorBook } from '../vendors/index.ts'
import { BaseRuns } from './base-runs.ts'
import type { BaseManifest, BaseRunner } from './base-runs.ts'
import { cleanAllowed, inProgramsPlace, openedFolderKind, vendorRootOk } from './folder-rules.ts'
import type { FolderKind } from './folder-rules.ts'
import { resolvedPath } from './path-forms.ts'
import { placesHere } from './places.ts'
import type { PlacesComputer, SandboxPlaces } from './places.ts'
import { writePolicy } from './policy.ts'
import type { PolicyFile } from './policy.ts'
import { SandboxIndex } from './sandbox-index.ts'
import type { SandboxBase } from './sandbox-index.ts'
import { tempFolders } from './temp-shapes.ts'

export interface ForeignSandboxOptions extends BaseRunner {
  computer: PlacesComputer & Pick<Computer, 'clock' | 'folders' | 'tempDir' | 'randomBytes'>
  /** The cache folder. */
  dir: string
  vendors?: Pick<VendorBook, 'libraries'> | undefined
  allowed?: readonly string[] | undefined
  /** The share store. */
  store?: string
  places?: SandboxPlaces
  /** Where the policies are written. */
  temp?: string
  /** The spellings of the system's temp folder. */
  temps?: readonly string[]
  log?: Logger
}

export interface ForeignPolicy extends PolicyFile {
  key: string
}

/** A caller may open more, but can neither deny nor move the temp folder. */
const EXTRA_LINE = /^(?:root|read|file|list|shadow) [A-Za-z\\/]/
const VENDOR_MARKS = ['nicnt', 'registry']

export class ForeignSandbox {
  readonly places: SandboxPlaces

  private readonly options: ForeignSandboxOptions
  private readonly log: Logger
  private readonly index: SandboxIndex
  private readonly bases: BaseRuns
  private readonly keyListeners = new Set<() => void>()
  /** Every pass asks, and the disk may take long to answer for a drive that is gone. */
  private readonly kinds = new Map<string, FolderKind>()
  private allowedFolders: string[]
  private sharedRoots: string[] = []
  private lastKey = ''

  constructor(options: ForeignSandboxOptions) {
    const { computer, dir, places = placesHere(computer), log = noopLogger } = options
    const { temps = [computer.env.TEMP, computer.env.TMP, computer.tempDir] } = options
    this.options = options
    this.places = places
    this.log = log
    const file = join(dir, 'render', 'content', 'sandbox.json')
    const index = (this.index = new SandboxIndex(file, places, computer, log))
    this.bases = new BaseRuns({
      ...options,
      clock: computer.clock,
      index,
      places,
      temps: tempFolders(temps, places),
    })
    this.allowedFolders = this.cleanAllowed(options.allowed ?? [])
  }

  /** The render program can keep a plug-in to a policy. */
  get isHere(): boolean {
    return this.options.tool() !== undefined
  }

  kindOf(folder: string): FolderKind {
    const kind = this.kinds.get(folder) ?? openedFolderKind(folder, this.places)
    this.kinds.set(folder, kind)
    return kind
  }

  programsPlace(folder: string): boolean {
    return inProgramsPlace(folder, this.places)
  }

  cleanAllowed(list: readonly unknown[]): string[] {
    return cleanAllowed(list, this.places)
  }

  /** Whether the list changed. */
  setAllowed(list: readonly string[]): boolean {
    const before = this.allowedFolders.join('\n').toLowerCase()
    this.allowedFolders = this.cleanAllowed(list)
    const changed = this.allowedFolders.join('\n').toLowerCase() !== before
    if (changed) void this.refreshKey()
    return changed
  }

  isAllowed(folder: string): boolean {
    return this.isIn(folder, this.allowedFolders)
  }

  /** Every policy opens the folder. */
  isShared(folder: string): boolean {
    return this.isIn(folder, this.sharedRoots)
  }

  /** Remembers a library root that a vendor marks. Whether it is new. */
  async mark(root: string, by: string): Promise<boolean> {
    if (!VENDOR_MARKS.includes(by) || !vendorRootOk(root, this.places)) return false
    if (!vendorRootOk(resolvedPath(root), this.places)) return false
    if (!(await this.index.mark(root, by))) return false
    this.log.info("a library a vendor marks may be read by the checks of others' states", {
      root,
      by,
    })
    void this.refreshKey()
    return true
  }

  /** The lines of the shared roots; never fails. */
  async shared(): Promise<string[]> {
    const { vendors, dir, store = join(dir, 'shared') } = this.options
    const { paths } = this.places
    const libraries = (await vendors?.libraries().catch(() => [])) ?? []
    const roots = [
      ...libraries.flatMap(({ dir: root }) =>
        vendorRootOk(root, this.places) ? paths.canon(root) : [],
      ),
      ...this.index.markedRoots(),
      paths.nativePath(store),
      ...this.allowedFolders,
    ]
    this.sharedRoots = roots
    const lines = [...new Set(roots)].map((root) => `root ${root}`)
    this.setKey(lines)
    return lines
  }

  /** Stands for the shared roots: a result that was reached under another key no longer counts. */
  key(): string {
    return this.lastKey
  }

  async refreshKey(): Promise<string> {
    await this.shared()
    return this.lastKey
  }

  /** Not called for the first key. */
  onKey(listener: () => void): Cancel {
    this.keyListeners.add(listener)
    return () => void this.keyListeners.delete(listener)
  }

  /** Fails with a `BaseUnknown`. */
  baseOf(plugin: SandboxedPlugin, fresh = false): Promise<SandboxBase> {
    return this.bases.baseOf(plugin, fresh)
  }

  async base(plugin: SandboxedPlugin, fresh = false): Promise<string[]> {
    return (await this.baseOf(plugin, fresh)).lines
  }

  baseManifest(plugin: SandboxedPlugin): BaseManifest | null {
    return this.bases.baseManifest(plugin)
  }

  /** For the plug-ins of one run, after which the caller calls `done`. Fails when a base does. */
  async policy(
    plugins: readonly SandboxedPlugin[],
    more: readonly string[] = [],
    { fresh = false } = {},
  ): Promise<ForeignPolicy> {
    const { computer, temp = join(computer.tempDir, 'Kestrin', 'sbx') } = this.options
    const bases = await Promise.all(plugins.map((plugin) => this.base(plugin, fresh)))
    const shared = await this.shared()
    const rules = [...bases.flat(), ...shared, ...more.filter((line) => EXTRA_LINE.test(line))]
    const folder = join(temp, computer.randomBytes(6).toString('hex'))
    return { ...(await writePolicy(folder, rules, this.places)), key: keyOf(shared) }
  }

  private isIn(folder: string, roots: readonly string[]): boolean {
    const { paths } = this.places
    return roots.some((root) => paths.within(paths.low(folder), paths.low(root)))
  }

  private setKey(lines: string[]): void {
    const before = this.lastKey
    this.lastKey = keyOf(lines)
    if (before !== '' && before !== this.lastKey)
      for (const listener of this.keyListeners) listener()
  }
}

function keyOf(lines: string[]): string {
  const text = lines
    .map((line) => line.toLowerCase())
    .sort()
    .join('\n')
  return sha256Hex(text).slice(0, 16)
}
