// Has Live save a device as a preset. When Live faults on a rack whose plug-ins are missing here, the
// preset is written from the session's own, and after two faults Live isn't asked again.
import {
  Pauses,
  isFileRef,
  messageOf,
  nestedSoundKey,
  parseNestedSoundKey,
  withinTime,
} from '@vantoro/core'
import type { FileRef, Props } from '@vantoro/core'
import { deviceName, heldPreset, innerPlugins, textProp } from '../../../context/index.ts'
import type { PresetRecords, Wanted } from '../../../context/index.ts'
import { BridgeError, DevicePresetError, readWhenFree } from '../../../live/index.ts'
import type { LiveNode } from '../../../live/index.ts'
import { extensionOf, fillTemplate, presetXml } from '../../../sets/index.ts'
import { listed } from '../../../setup/index.ts'
import { takeFile } from '../disk.ts'
import { EXPORT_TRIES } from '../manager-parts.ts'
import type { LocalCopies, ManagerContext, SessionFiles } from '../manager-parts.ts'
import { PresetError, TRY_AGAIN, assertWanted } from './preset-error.ts'
import { writeRack } from './write-rack.ts'

const TIMEOUT_TRIES = 5
const FAULT_TRIES = 2
const FETCH_MS = 15_000

export interface SavedDevice {
  xml: string
  extension: string
  /** Only of a rack that was written here, with the states in the session's preset: where plug-ins are missing. */
  missing?: string[]
}

export interface ExportParts {
  ctx: ManagerContext
  files: SessionFiles
  samples: LocalCopies
  records: PresetRecords
  retryMs: number
  innerPlace: (docId: string, object: string) => string | null | undefined
}

export class DeviceExport {
  private readonly parts: ExportParts
  private readonly pauses: Pauses
  /** By Live id. */
  private readonly faults = new Map<string, { count: number; reason: string }>()

  constructor(parts: ExportParts) {
    this.parts = parts
    this.pauses = new Pauses(parts.ctx.clock)
  }

  async save(live: LiveNode, wanted: Wanted): Promise<SavedDevice> {
    let faults = this.faults.get(live.id) ?? { count: 0, reason: '' }
    if (faults.count < FAULT_TRIES) {
      try {
        const path = await this.askLive(live, wanted)
        this.faults.delete(live.id)
        return await readSaved(path, this.parts.ctx)
      } catch (error) {
        if (!(error instanceof PresetError) || error.code !== 'fault') throw error
        faults = { count: faults.count + 1, reason: error.message }
        this.faults.set(live.id, faults)
      }
    }
    const written = await this.writtenHere(live)
    if (written) return written
    throw new PresetError(faults.count < FAULT_TRIES ? 'fault' : 'faulted', faults.reason)
  }

  private async askLive(live: LiveNode, wanted: Wanted): Promise<string> {
    const { ctx, retryMs } = this.parts
    for (let attempt = 1; ; attempt++) {
      try {
        return (await ctx.bridge.exportDevice(live.id, deviceName(live, 'device'))).path
      } catch (cause) {
        const error = presetErrorOf(cause)
        const tries = cause instanceof BridgeError ? TIMEOUT_TRIES : EXPORT_TRIES
        if (!TRY_AGAIN.has(error.code) || attempt >= tries || !wanted()) throw error
      }
      await this.pauses.wait(retryMs * 2 ** (attempt - 1))
      assertWanted(wanted)
    }
  }

  /** Null unless the device is a rack with a missing plug-in that holds the session's preset. */
  private async writtenHere(live: LiveNode): Promise<SavedDevice | null> {
    const { ctx, records, innerPlace } = this.parts
    const node = ctx.client.doc.get(ctx.ids.toDoc(live.id))
    const preset = node?.props.preset
    const shape = live.props._nshape
    if (!node || !isFileRef(preset) || !Array.isArray(shape)) return null
    if (heldPreset(records, node).behind === 'wholly') return null
    const plugins = innerPlugins(live)
    const missing = plugins.filter((plugin) => plugin.missing)
    const xml = missing.length > 0 ? await this.templateOf(preset) : null
    if (xml === null) return null

    const sessionText = sessionTexts(node.props, textProp(live, '_nsig') ?? '')
    const written = await writeRack({
      xml,
      shape,
      plugins: new Map(
        plugins.map(({ path, object, missing = false, value }) => [
          path,
          { object, missing, said: value },
        ]),
      ),
      fileOf: (object) => innerPlace(node.id, object),
      fileSaid: (path) => sessionText(path, 'v'),
      exportOf: async (inner) => {
        const saved = await ctx.bridge.exportDevice(live.id, deviceName(live, 'device'), {
          inner,
        })
        return presetXml(await takeFile(saved.path, ctx))
      },
    })
    if ('xml' in written)
      return { xml: written.xml, extension: '.adg', missing: missing.map(({ path }) => path) }
    const names = missing.map(
      ({ path, object }) => sessionText(innerPlace(node.id, object) ?? path, 'n') || 'a plug-in',
    )
    const which = `${listed(names)} inside, which ${names.length === 1 ? "isn't" : "aren't"}`
    const message = `this computer's Live can't save it with ${which} installed here, and ${written.why}`
    throw new PresetError('unwritable', message)
  }

  /** Null when it can't be had: a download waits for ever for a file whose upload was cut short. */
  async templateOf(preset: FileRef): Promise<string | null> {
    const { samples, files, ctx } = this.parts
    const fetched = (): Promise<string | null> =>
      withinTime(ctx.clock, FETCH_MS, files.fetch(preset, null))
    try {
      const path = samples.cachedPath(preset) ?? (await fetched())
      return path && fillTemplate(presetXml(await readWhenFree(path, ctx)))
    } catch {
      return null
    }
  }

  stop(): void {
    this.pauses.end()
  }
}

/**
 * Reads what the session says of the plug-in at an inner path of its file. The keys carry the layout's
 * signature, and after a change here Live's is no longer the one they were written under.
 */
function sessionTexts(props: Props, liveSig: string) {
  const keys = Object.keys(props).flatMap((key) => parseNestedSoundKey(key) ?? [])
  const sig = keys.some((key) => key.sig === liveSig) ? liveSig : (keys[0]?.sig ?? liveSig)
  return (path: string, part: 'v' | 'n') => textProp({ props }, nestedSoundKey(sig, path, part))
}

function presetErrorOf(cause: unknown): PresetError {
  if (cause instanceof DevicePresetError) return new PresetError(cause.code, cause.reason, cause)
  if (cause instanceof BridgeError && ['timeout', 'busy'].includes(cause.code)) {
    return new PresetError('timeout', `Live didn't save it in time (${cause.message})`, cause)
  }
  return new PresetError('failed', messageOf(cause), cause)
}

async function readSaved(path: string, ctx: ManagerContext): Promise<SavedDevice> {
  try {
    return { xml: presetXml(await takeFile(path, ctx)), extension: extensionOf(path) || '.adv' }
  } catch (error) {
    const message = `the preset file Live saved can't be read (${messageOf(error)})`
    throw new PresetError('unreadable', message, error)
  }
}
