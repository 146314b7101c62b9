// A channel's sample and plug-in state: FL holds paths, the session holds references, and the
// bytes travel through the relay's file store.
import { openAsBlob } from 'node:fs'
import { readFile, realpath, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { errorCode, messageOf } from '@vantoro/core'
import type { Json, JsonObject } from '@vantoro/core'
import { sha256Hex } from '../../live/index.ts'
import { staysInside } from '../../sets/index.ts'
import { isMediaName } from '../../storage/index.ts'
import { store } from '../relay/file-store.ts'
import { SHA } from '../relay/messages.ts'
import { isRecord, listOf, same, textOf } from '../values.ts'
import type { Value } from '../values.ts'
import type { Channels } from './channels.ts'
import type { BridgeContext } from './context.ts'
import type { Place } from './key-model.ts'
import type { Writer } from './writer.ts'

const FACTORY = '%FLStudioFactoryData%'

type SampleRef = { factory: string } | { sha: string; name: string; size: number }
type Share = { id: string; prop: string; value: Json; share: boolean; replaced: Value }
/** By property, the files chosen in FL that have not reached the session. Outlasts the bridge. */
export type Unshared = Map<string, Share>

export function fileName(path: string): string {
  const name = (path.split(/[\\/]/).at(-1) ?? '').replace(/[^\w @.()&+,=#!-]/g, '_').slice(0, 120)
  return /^\.*$/.test(name) ? 'sample' : name
}

/** Any other path from a peer could be a private file here, or a server that Windows signs in to. */
function isFactoryPath(path: Value): path is string {
  const [first, ...rest] = typeof path === 'string' ? path.split(/[\\/]/) : []
  return first === FACTORY && staysInside(rest.join('/'))
}

/** Anybody may have made the project, and name any file of this computer as a channel's sample, or a link to it. */
async function isSound(file: string): Promise<boolean> {
  const target = await realpath(file).catch(() => file)
  return isMediaName(target) || /\.(?:wv|ds|speech)$/i.test(target)
}

const fileOf = (value: Value): string => textOf(listOf(value)[1]) || textOf(listOf(value)[0])

export class ChannelFiles {
  private readonly ctx: BridgeContext
  private readonly channels: Channels
  private readonly writer: Writer
  private readonly samplesDir: string
  private readonly hashes = new Map<string, { size: number; mtimeMs: number; sha: string }>()
  /** The newest share under way for each property: only it may submit. */
  private readonly sharing = new Map<string, symbol>()
  private readonly fetching = new Map<string, Promise<void>>()
  /** Channels whose state was exchanged with the session once: from then on a new one is an edit. */
  private readonly stateSeen = new Set<string>()
  /** By property, what repeats a failed download. */
  private readonly failed = new Map<string, () => void>()
  private readonly unshared: Unshared
  private uploading: Promise<unknown> = Promise.resolve()

  constructor(
    ctx: BridgeContext,
    channels: Channels,
    writer: Writer,
    samplesDir: string,
    unshared: Unshared,
  ) {
    this.ctx = ctx
    this.channels = channels
    this.writer = writer
    this.samplesDir = samplesDir
    this.unshared = unshared
  }

  /** FL reported another file for the key. */
  reported(key: string, place: Place, value: Json): void {
    const { id, prop } = place
    if (prop !== 'state' || this.stateSeen.has(id) || !this.ctx.mirror.sessionValue(key))
      return this.shareSample(id, value, false, prop)
    // The session's sound wins over the one that FL opened with.
    this.stateSeen.add(id)
    this.loadSample(id, prop)
  }

  /** The connection is back. Files cannot wait in the outbox as other changes do. */
  retry(): void {
    const retries = [...this.failed.values()]
    this.failed.clear()
    if (!this.ctx.running()) return
    this.shareWaiting()
    for (const retry of retries) retry()
  }

  /** Also what an earlier bridge left. */
  shareWaiting(): void {
    for (const [slot, { id, value, share, prop }] of this.unshared) {
      if (this.sharing.has(slot)) continue
      if (this.isWaiting(slot)) this.shareSample(id, value, share, prop)
      else this.unshared.delete(slot)
    }
  }

  shareSample(id: string, value: Json, share: boolean, prop: string): void {
    const { relay, timers, log } = this.ctx
    const [slot, turn] = [`${id} ${prop}`, Symbol()]
    if (prop === 'state') this.stateSeen.add(id)
    this.unshared.set(slot, { id, prop, value, share, replaced: relay.doc.prop(id, prop) })
    this.sharing.set(slot, turn)
    const endTurn = (): boolean => this.sharing.get(slot) === turn && this.sharing.delete(slot)
    this.upload(value, prop).then(
      (ref) => {
        if (!endTurn() || timers.stopped) return
        this.unshared.delete(slot)
        if (!this.channels.exists(id)) return
        if (relay.inFlight(id, prop) || !same(relay.doc.prop(id, prop), ref))
          relay.submit([{ op: 'set', id, props: { [prop]: ref } }], { share })
        // No echo will come, and FL may have made the channel anew meanwhile.
        else this.loadSample(id, prop)
      },
      (error: unknown) => {
        log(`a channel's sample could not be shared: ${messageOf(error)}`)
        if (endTurn() && errorCode(error) === 'ENOENT') this.unshared.delete(slot)
      },
    )
  }

  /** A file that somebody else chose meanwhile came first. */
  private isWaiting(slot: string): boolean {
    const waiting = this.unshared.get(slot)
    return (
      waiting !== undefined &&
      same(this.ctx.relay.doc.prop(waiting.id, waiting.prop), waiting.replaced)
    )
  }

  /** Somebody else has emptied the channel. */
  removeSample(id: string): void {
    const [key, slot] = [this.ctx.keys.keyOf(id, 'sample'), `${id} sample`]
    if (key && !this.sharing.has(slot) && !this.isWaiting(slot)) this.writer.queueWrite(key, [''])
  }

  /** Brings the file that the session names into FL. */
  loadSample(id: string, prop: string): void {
    const ref = this.ctx.relay.doc.prop(id, prop)
    const key = this.ctx.keys.keyOf(id, prop)
    if (!key || !isRecord(ref)) return
    this.load(key, id, prop, ref).catch((error: unknown) => {
      this.ctx.log(`a channel's sample could not be loaded: ${messageOf(error)}`)
      this.failed.set(`${id} ${prop}`, () => this.loadSample(id, prop))
    })
  }

  private async load(key: string, id: string, prop: string, ref: JsonObject): Promise<void> {
    const { mirror, relay } = this.ctx
    const value = mirror.local.get(key)
    const here = await this.sampleRef(value).catch(() => null)
    const held = same(here, ref) && !this.writer.isDirty(key) && same(value, mirror.local.get(key))
    const path = held ? undefined : await this.pathFor(ref)
    if (prop === 'state') this.stateSeen.add(id)
    // Meanwhile the session may have moved on, or the person may have chosen another file.
    const overtaken =
      !same(mirror.sessionValue(key), ref) ||
      this.sharing.has(`${id} ${prop}`) ||
      this.isWaiting(`${id} ${prop}`) ||
      relay.inFlight(id, prop)
    if (path && !overtaken) this.writer.queueWrite(key, [path])
  }

  private async pathFor({ factory, sha, name }: JsonObject): Promise<string | undefined> {
    if (isFactoryPath(factory)) return factory
    if (factory !== undefined) throw new Error("its path is outside FL Studio's factory data")
    if (typeof sha !== 'string' || !SHA.test(sha)) return undefined
    const path = join(this.samplesDir, sha, fileName(textOf(name ?? 'sample.wav')))
    // Two channels with one sample must not write the same part file at once.
    const fetched =
      this.fetching.get(path) ?? this.fetch(sha, path).finally(() => this.fetching.delete(path))
    this.fetching.set(path, fetched)
    await fetched
    return path
  }

  private async fetch(sha: string, path: string): Promise<void> {
    if (await stat(path).catch(() => false)) return
    if (!(await store(path, await this.ctx.relay.getFile(sha), sha)))
      throw new Error("the room's file is not the one its hash says")
  }

  /** One after the other: a song's recordings together may not fit into memory. */
  private upload(value: Json, prop: string): Promise<SampleRef | null> {
    const uploaded = this.uploading.then(async () => {
      const ref = await this.sampleRef(value)
      if (ref && 'sha' in ref) {
        const file = fileOf(value)
        if (prop === 'sample' && !(await isSound(file)))
          throw Object.assign(new Error(`${ref.name} is no sound`), { code: 'ENOENT' })
        await this.ctx.relay.putFile(ref.sha, await openAsBlob(file))
      }
      return ref
    })
    this.uploading = uploaded.catch(() => {})
    return uploaded
  }

  private async sampleRef(value: Value): Promise<SampleRef | null> {
    const path = textOf(listOf(value)[0])
    if (path.startsWith(FACTORY)) return { factory: path }
    const file = fileOf(value)
    if (!file) return null
    const { sha, size } = await this.hashOf(file)
    return { sha, name: fileName(file), size }
  }

  private async hashOf(path: string): Promise<{ sha: string; size: number }> {
    const { size, mtimeMs } = await stat(path)
    const known = this.hashes.get(path)
    if (known?.size === size && known.mtimeMs === mtimeMs) return known
    const hashed = { size, mtimeMs, sha: sha256Hex(await readFile(path)) }
    this.hashes.set(path, hashed)
    return hashed
  }
}
