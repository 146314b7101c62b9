// Has Live write a plug-in's state, and hands a copy of it to the file transfer.
import { crc32 } from 'node:zlib'
import { Pauses, messageOf } from '@vantoro/core'
import type { FileRef } from '@vantoro/core'
import { deviceName, stateValue } from '../../../context/index.ts'
import type { LeftSound, PreparedSound, UploadHooks, Wanted } from '../../../context/index.ts'
import { PluginStateError } from '../../../live/index.ts'
import type { LiveNode, PluginStateFile } from '../../../live/index.ts'
import { plainReason } from '../../../storage/index.ts'
import { consuming } from '../disk.ts'
import {
  DEVICE_GONE,
  EXPORT_TRIES,
  NOT_SHARED,
  PASSING_CODES,
  ShareError,
  reportUploadFailure,
  shortFileName,
} from '../manager-parts.ts'
import type { ManagerContext, SessionFiles } from '../manager-parts.ts'
import type { ShareCopies } from '../share-copies.ts'

const MIB = 2 ** 20
export const MAX_STATE_BYTES = 16 * MIB

/** Its code is "unavailable", "failed", "cancelled", "too_big", "unreadable" or the Remote Script's. */
export class PluginStateShareError extends ShareError {}

const soundFile = (name: string): string => `${shortFileName(name)} sound.bin`

const cancelled = (): Error => new PluginStateShareError('cancelled', DEVICE_GONE)

export class StateExport {
  private readonly ctx: ManagerContext
  private readonly files: SessionFiles | undefined
  private readonly out: ShareCopies
  private readonly retryMs: number
  private readonly pauses: Pauses

  constructor(
    ctx: ManagerContext,
    files: SessionFiles | undefined,
    out: ShareCopies,
    retryMs: number,
  ) {
    this.ctx = ctx
    this.files = files
    this.out = out
    this.retryMs = retryMs
    this.pauses = new Pauses(ctx.clock)
  }

  async prepare(
    live: LiveNode,
    wanted: Wanted,
    hooks: UploadHooks = {},
    inner?: { path?: string; name: string; left?: LeftSound | undefined },
  ): Promise<PreparedSound> {
    if (!this.files) throw new PluginStateShareError('unavailable', NOT_SHARED)
    const name = inner ? inner.name || 'plug-in' : deviceName(live, 'plug-in')
    const left = inner?.left
    const saved = left ? undefined : await this.exported(live.id, inner?.path, wanted)
    const copy = saved
      ? await consuming(saved.path, this.ctx, () => this.copyOf(saved, name, wanted))
      : await this.out.write(soundFile(name), left!.bytes)
    const about = {
      kind: 'sound',
      liveId: live.id,
      ...(inner?.path !== undefined && { slot: inner.path }),
    } as const
    const { announced, done } = this.out.announce(this.files, copy, wanted, about)
    const state = await announced.catch((error) => {
      if (!wanted()) throw cancelled()
      throw new PluginStateShareError(
        'failed',
        `it could not be shared (${messageOf(error)})`,
        error,
      )
    })
    this.follow(state.sha256, done, name, hooks)
    if (left) {
      const { uid, sound } = left
      return { state, uid, value: stateValue(uid, crc32(sound), sound.length), left: true }
    }
    const { uid, crc, size, pstate } = saved!
    return { state, uid, value: pstate ?? stateValue(uid, crc, size) }
  }

  private async exported(
    id: string,
    inner: string | undefined,
    wanted: Wanted,
  ): Promise<PluginStateFile> {
    for (let attempt = 1; ; attempt++) {
      try {
        return await this.ctx.bridge.exportPluginState(id, inner)
      } catch (error) {
        const code = error instanceof PluginStateError ? error.code : 'failed'
        if (!PASSING_CODES.has(code) || attempt === EXPORT_TRIES || !wanted()) {
          throw new PluginStateShareError(code, messageOf(error), error)
        }
      }
      await this.pauses.wait(this.retryMs)
      if (!wanted()) throw cancelled()
    }
  }

  private async copyOf(
    { path, size }: PluginStateFile,
    name: string,
    wanted: Wanted,
  ): Promise<string> {
    if (size > MAX_STATE_BYTES) {
      const message = `it is ${Math.round(size / MIB)} MB, which is more than is shared (${MAX_STATE_BYTES / MIB} MB)`
      throw new PluginStateShareError('too_big', message)
    }
    if (!wanted()) throw cancelled()
    return this.out.write(soundFile(name), { from: path }).catch((error) => {
      const message = `the state Live saved can't be read (${messageOf(error)})`
      throw new PluginStateShareError('unreadable', message, error)
    })
  }

  private follow(
    sha256: string,
    upload: Promise<FileRef | null>,
    name: string,
    hooks: UploadHooks,
  ): void {
    const failed = (error: unknown): void => {
      const message = `Could not share the sound of ${name}: ${plainReason(error)}`
      reportUploadFailure(this.ctx, sha256, error, message)
      hooks.uploadFailed?.()
    }
    upload.then(() => hooks.uploaded?.(), failed)
  }

  stop(): void {
    this.pauses.end()
  }
}
