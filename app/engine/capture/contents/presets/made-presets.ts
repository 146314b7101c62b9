// Preset files made for this Live from the session's templates: filled with its paths, and without the
// Max devices that it can't be asked to load.
import { closeSync, existsSync, mkdirSync, openSync } from 'node:fs'
import { dirname, join } from 'node:path'
import type { FileRef } from '@vantoro/core'
import {
  liveEdition,
  liveMaxDevicesReady,
  liveMaxRacksReady,
  putFileAtomicSync,
  sha256Hex,
} from '../../../live/index.ts'
import {
  extensionOf,
  fileStem,
  fillTemplate,
  presetBeyond,
  presetBytes,
  presetXml,
  readPreset,
  stripMaxDevices,
  withoutPluginStates,
} from '../../../sets/index.ts'
import type { BeyondEdition } from '../../../sets/index.ts'
import { devicesOffOf, maxDeviceRuns } from '../../../setup/index.ts'
import { lockedFile, safeFileName } from '../../../storage/index.ts'
import type { ManagerContext } from '../manager-parts.ts'

export interface PresetRecipe {
  preset: FileRef
  /** Where the template lies. */
  template: string
  /** Live names the device after its file. */
  name: string
  /** Paths by SHA-256: of copies, and of files in this Live's packs. */
  local: ReadonlyMap<string, string>
  packFiles: ReadonlyMap<string, string>
  /**
   * The inner paths of the plug-ins that keep their states. The others' follow by themselves once they are
   * checked. Undefined: all keep them.
   */
  withStates: ReadonlySet<string> | undefined
  /** This Live saved it. */
  isOwn: boolean
}

export interface MadePreset {
  file: string
  /** Names of the Max devices that were cut. */
  cut: string[]
  beyond: BeyondEdition
}

export class MadePresets {
  private readonly ctx: ManagerContext
  private readonly folder: string
  private readonly made = new Map<string, MadePreset>()

  constructor(ctx: ManagerContext, folder: string) {
    this.ctx = ctx
    this.folder = folder
  }

  materialize(recipe: PresetRecipe): MadePreset {
    const key = this.keyOf(recipe)
    const before = this.made.get(key)
    if (before && existsSync(before.file)) return before

    for (const path of recipe.local.values()) this.assertNotHeld(path)
    const { xml, cut } = this.loadableText(recipe)
    const extension = extensionOf(safeFileName(recipe.preset.name)) || '.adv'
    const file = join(this.folder, key, fileStem(recipe.name) + extension)
    if (!existsSync(file)) {
      mkdirSync(dirname(file), { recursive: true })
      // Only Live on this computer reads it: speed counts, not size.
      putFileAtomicSync(file, { data: presetBytes(xml, 1) })
    }
    const edition = liveEdition(this.ctx.bridge.welcome)
    const beyond = presetBeyond(xml, devicesOffOf(edition), (name) => maxDeviceRuns(edition, name))
    const made = { file, cut, beyond }
    this.made.set(key, structuredClone(made))
    return made
  }

  /** Live would take a sample that another program holds for a missing one. */
  private assertNotHeld(path: string): void {
    try {
      closeSync(openSync(path, 'r'))
    } catch (error) {
      if (lockedFile(error, this.ctx.computer.platform)) throw error
    }
  }

  private loadableText({ template, name, local, packFiles, withStates, isOwn }: PresetRecipe): {
    xml: string
    cut: string[]
  } {
    const { welcome } = this.ctx.bridge
    // An own sample may be the very file that a pack provides, and isn't fetched then.
    const paths = new Map([...packFiles, ...local])
    const text = presetXml(readPreset(template))
    const filled = fillTemplate(
      withStates ? withoutPluginStates(text, withStates) : text,
      paths,
      packFiles,
      isOwn,
    )
    if (liveMaxDevicesReady(welcome)) return { xml: filled, cut: [] }
    const { xml, removed, whole } = stripMaxDevices(filled)
    if (whole) throw new Error("it is a Max for Live device, which this Live can't load")
    if (liveMaxRacksReady(welcome) || removed.length === 0) return { xml: filled, cut: [] }
    this.ctx.log.warn(
      "a shared device came with Max for Live devices, which this Live's control surface can't be asked to load: loaded without them",
      { name, left: removed },
    )
    return { xml, cut: removed }
  }

  /** Of all that the file and its list of devices depend on. */
  private keyOf({ preset, name, local, packFiles, withStates, isOwn }: PresetRecipe): string {
    const { welcome } = this.ctx.bridge
    const edition = liveEdition(welcome)
    const lines = (paths: ReadonlyMap<string, string>, prefix: string): string[] =>
      Array.from(paths, ([sha, path]) => `${prefix}${sha}=${path}`).sort()
    const off = [...devicesOffOf(edition)].sort()
    const facts = [
      preset.sha256,
      lines(local, '').join('\n'),
      name,
      ...lines(packFiles, 'pack:'),
      ...(liveMaxRacksReady(welcome) ? ['max'] : []),
      ...(isOwn ? ['own'] : []),
      ...(withStates ? [`states:${[...withStates].sort().join()}`] : []),
      ...(off.length > 0 ? [`off:${off.join(',')}`] : []),
      `${edition?.product ?? ''}:${edition?.has.maxForLive ?? ''}`,
    ]
    return sha256Hex(facts.join('\n')).slice(0, 16)
  }
}
