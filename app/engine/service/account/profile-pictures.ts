// The person's picture, in step with the account and the session, and other people's in the cache.
import { join } from 'node:path'
import { messageOf, textOf } from '@vantoro/core'
import {
  PictureCache,
  PictureError,
  PicturePixels,
  preparePicture,
  syncAccountPicture,
} from '../../access/index.ts'
import type { AccountManager, LinkParts } from '../../access/index.ts'
import { Limiter, RelayApi } from '../../storage/index.ts'
import { ServiceError } from '../base/index.ts'
import type { CallTable, Flow, Params, ServiceContext } from '../base/index.ts'
import type { RunningSession } from '../running/running-session.ts'

function bytesOf(data: unknown): Uint8Array | undefined {
  if (ArrayBuffer.isView(data)) return new Uint8Array(data.buffer, data.byteOffset, data.byteLength)
  return data instanceof ArrayBuffer ? new Uint8Array(data) : undefined
}

const refusal = (error: unknown, otherwise: string): ServiceError =>
  new ServiceError(error instanceof PictureError ? error.message : otherwise)

export class ProfilePictures implements Flow {
  readonly calls: CallTable = {
    'profile.picture': async ({ data }) =>
      this.usePicture(data === null ? null : await this.keep(data), true),
    'pictures.get': ({ sha256 }) => this.cache.url(textOf(sha256)),
    'pictures.raster': (params) => this.keepPixels(params),
  }
  readonly onStart = { files: () => this.showSaved() }

  private readonly ctx: ServiceContext
  private readonly account: AccountManager
  private readonly cache: PictureCache
  private readonly pixels: PicturePixels
  private readonly asked = new Set<string>()
  private readonly downloads = new Limiter(4)
  /** Grows with each picture that the person chooses. */
  private choices = 0
  private syncing = false

  constructor(ctx: ServiceContext, account: AccountManager) {
    this.ctx = ctx
    this.account = account
    this.cache = new PictureCache(join(ctx.cacheDir, 'pictures'), ctx.computer)
    this.pixels = new PicturePixels(join(ctx.cacheDir, 'avatars'), ctx.computer)
    account.on('change', () => void this.syncPicture())
    ctx.events.on('folderBack', () => void this.showSaved())
    ctx.events.on('linkChecked', (link, people) => {
      for (const { picture } of people) if (picture) this.fetchSessionPicture(link, picture)
    })
  }

  sessionOptions() {
    return { pictures: this.cache, avatars: this.pixels.folder }
  }

  wire(run: RunningSession): void {
    if (run.session.pictures) run.on(run.session.pictures, 'ready', () => this.cacheChanged())
  }

  /** Of an invite's sender; tried once in a run. */
  fetchCloudPicture(hash: string): void {
    this.fetchOnce(hash, () => this.account.fetchPicture(hash)).catch((error: unknown) =>
      this.ctx.log.debug("an invite's picture couldn't be fetched", { error: messageOf(error) }),
    )
  }

  private fetchSessionPicture({ server, room, key }: LinkParts, hash: string): void {
    const download = () =>
      new RelayApi(server, { computer: this.ctx.computer }).getPicture(room, key, hash, 0)
    this.fetchOnce(hash, download).catch(() => this.asked.delete(hash))
  }

  private async fetchOnce(hash: string, download: () => Promise<Uint8Array>): Promise<void> {
    if (this.asked.has(hash)) return
    this.asked.add(hash)
    if (await this.cache.has(hash)) return
    await this.cache.put(await this.downloads.run(0, download), hash)
    this.cacheChanged()
  }

  private cacheChanged(): void {
    this.ctx.state.pictures++
    this.ctx.store.changed()
  }

  private async showSaved(): Promise<void> {
    const { state, config, hooks, store } = this.ctx
    const [{ picture }, choices] = [config.current, this.choices]
    if (!picture || state.profile.picture) return
    // On a missing drive it isn't lost, and must not count as removed.
    if (!hooks.storage.missing && !(await this.cache.has(picture))) return
    if (choices === this.choices) state.profile.picture = picture
    store.changed()
  }

  private async keep(data: unknown): Promise<string> {
    const chosen = bytesOf(data)
    if (!chosen) throw new ServiceError("That picture can't be used.")
    try {
      return await this.cache.put(preparePicture(chosen).bytes)
    } catch (error) {
      throw refusal(error, "That picture couldn't be saved.")
    }
  }

  private async keepPixels({ sha256, side, rgba }: Params): Promise<void> {
    try {
      await this.pixels.put(textOf(sha256), Number(side), bytesOf(rgba), (hash) =>
        this.cache.has(hash),
      )
    } catch (error) {
      throw refusal(error, "Those pixels couldn't be kept.")
    }
  }

  /** `mine`: chosen here, not taken from the account. */
  private async usePicture(picture: string | null, mine: boolean): Promise<void> {
    const { state, config, current: run, log } = this.ctx
    const differs = picture !== (state.profile.picture ?? null)
    if (mine) this.choices++
    if (picture) state.profile.picture = picture
    else delete state.profile.picture
    run?.people.updatePeers()
    this.cacheChanged()
    if (differs)
      run?.session
        .setPicture(picture)
        .catch((error: unknown) =>
          log.info("couldn't share the profile picture", { error: messageOf(error) }),
        )
    const pictureAccount = !mine && this.account.accountId
    await config.save({ picture, pictureDirty: mine, ...(pictureAccount && { pictureAccount }) })
    if (mine) void this.syncPicture()
  }

  private async syncPicture(): Promise<void> {
    if (this.syncing || !this.account.signedIn || this.ctx.stopping) return
    this.syncing = true
    const { choices } = this
    await this.syncPictureNow(() => choices === this.choices).catch((error: unknown) =>
      this.ctx.log.info("the profile picture couldn't be synced with the account", {
        error: messageOf(error),
      }),
    )
    this.syncing = false
    if (choices !== this.choices) await this.syncPicture()
  }

  /** A result that is no longer `current` is dropped: the person has chosen again. */
  private async syncPictureNow(current: () => boolean): Promise<void> {
    const { account, cache } = this
    const { state, config } = this.ctx
    // A choice that was just made may not have its dirty mark yet.
    await config.written()
    const { accountId } = account
    if (!accountId || !current()) return
    const { picture: saved, pictureDirty, pictureAccount } = config.current
    const { synced, use } = await syncAccountPicture({
      account: accountId,
      // An unsent picture that left the cache is no wish to remove the account's.
      local: state.profile.picture ?? ((pictureDirty && saved) || null),
      remote: account.picture,
      dirty: pictureDirty === true,
      syncedWith: pictureAccount,
      cache,
      upload: (bytes, mime) => account.putPicture(bytes, mime),
      remove: () => account.deletePicture(),
      download: () => account.fetchPicture(),
    })
    if (!current() || account.accountId !== accountId) return
    if (use !== undefined) await this.usePicture(use, false)
    else if (synced && (pictureDirty !== false || pictureAccount !== accountId))
      await config.save({ pictureDirty: false, pictureAccount: accountId })
  }
}
