// Shares rendered files and names them in their clips. A clip is looked up again after every wait, and
// gets a render only under the signature that it has then.
import { existsSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { clearedProps, messageOf } from '@vantoro/core'
import type { Doc, FileRef, Props } from '@vantoro/core'
import { announce } from '../../../capture/index.ts'
import { fileHash } from '../../../context/index.ts'
import { orphanStepProps, renderPool, renderPropsOf, stepKeys } from '../../../render/index.ts'
import type { ChainPlugin, ClipRenders } from '../../../render/index.ts'
import { plainReason, sha256File, wroteWhole } from '../../../storage/index.ts'
import { tidyOutputs } from '../../base/old-files.ts'
import { allClips, capturedFiles } from '../../sound/captured-files.ts'
import { deviceIds } from '../scope.ts'
import type { RenderScope } from '../scope.ts'
import { isSilent, sigOf } from './steps.ts'

const PROVISIONAL_MS = 600_000
const MOST_WRITES = 2

export interface MadeSound {
  trackId: string
  sig: string
  /** The plug-ins that played it on this computer. */
  used: readonly ChainPlugin[]
  clipIds: readonly string[]
  /** Plug-ins that couldn't read the files of their state, if a check finds that it has any. */
  unread: readonly ChainPlugin[]
}

/** Made while the content check of one of its plug-ins still ran. */
interface Provisional extends Pick<MadeSound, 'unread'> {
  sha256: string
  devices: string[]
  at: number
}

const writeKey = (clipId: string, sig: string): string => `${clipId}:${sig}`

function propsFor(
  { clip, steps, have }: ClipRenders,
  plugins: readonly ChainPlugin[],
  m: number,
  ref: FileRef,
): Props {
  const sigs = steps.map(({ sig }) => sig)
  const keys = stepKeys(plugins, m)
  const props: Props = { [keys.file]: ref, [keys.sig]: sigs[m]! }
  // After a plug-in was appended, the whole chain's former render is an earlier step's.
  const earlier = m === steps.length - 1 && have ? sigs.slice(0, m).indexOf(have.sig) : -1
  if (earlier >= 0) {
    const { file, sig } = stepKeys(plugins, earlier)
    if (clip.props[sig] !== sigs[earlier]) {
      Object.assign(props, { [file]: clip.props.render, [sig]: sigs[earlier] })
    }
  }
  return { ...clearedProps(orphanStepProps(clip, deviceIds(plugins.slice(0, -1)), sigs)), ...props }
}

export class RenderPublisher {
  /** The folder of the rendered files. */
  readonly dir: string
  private readonly scope: RenderScope
  /** By clip and signature: how often it was written without the clip showing it as current. */
  private readonly writes = new Map<string, number>()
  /** By signature. */
  private readonly provisional = new Map<string, Provisional>()
  private readonly rendersIn = ofDocument((doc) => new Map(rendersOf(doc)))
  /** Each with the path under which this computer may have made it. */
  private readonly filesIn = ofDocument((doc) => [
    // A signature in the document is another peer's text.
    ...rendersOf(doc).map(([sig, ref]): [FileRef, string | null] => [
      ref,
      /^[0-9a-f]{32}$/.test(sig) ? this.pathOf(sig) : null,
    ]),
    ...capturedFiles(doc, this.scope.dir),
  ])

  constructor(scope: RenderScope) {
    const { computer, clock } = scope.ctx
    this.scope = scope
    this.dir = join(scope.dir, 'out')
    if (!computer.folders.folderKnownOut(this.dir)) tidyOutputs(this.dir, clock.now())
  }

  pathOf(sig: string): string {
    return join(this.dir, `${sig}.wav`)
  }

  noteCurrent(clips: readonly ClipRenders[], m: number): void {
    if (this.writes.size === 0) return
    for (const one of clips) {
      if (one.steps[m]?.current) this.writes.delete(writeKey(one.clip.id, sigOf(one, m)))
    }
  }

  /** For a step's first maker, who makes it again. */
  dropLost(clips: readonly ClipRenders[], m: number): void {
    const { lost } = this.scope
    if (lost.none) return
    for (const { steps } of clips) {
      const { current, sig } = steps[m]!
      if (current && lost.has(current))
        this.removeFromClips(sig, current.sha256, 'a render that nobody has any more is made again')
    }
  }

  /** Something keeps taking a render out of its clip. It gets new tries after the caller's pause. */
  keepsComingBack(clips: readonly ClipRenders[], m: number): boolean {
    const keyOf = (one: ClipRenders): string => writeKey(one.clip.id, sigOf(one, m))
    const lost = clips.filter((one) => (this.writes.get(keyOf(one)) ?? 0) >= MOST_WRITES)
    if (!lost[0]) return false
    for (const one of lost) this.writes.delete(keyOf(one))
    this.scope.ctx.log.warn('a render keeps coming back stale: left for now', {
      clip: lost[0].clip.id,
    })
    return true
  }

  /** Gives clips the renders of their signatures that any clip holds; returns those left without. */
  reuse(clips: readonly ClipRenders[], plugins: readonly ChainPlugin[], m: number): ClipRenders[] {
    const pool = this.rendersIn(this.scope.ctx.client.doc)
    const { file, sig } = stepKeys(plugins, m)
    return clips.filter((one) => {
      const ref = pool.get(sigOf(one, m))
      if (ref) this.set(one.clip.id, { [file]: ref, [sig]: sigOf(one, m) })
      return !ref
    })
  }

  async publish(sound: MadeSound): Promise<void> {
    const { ctx, files, loop, here, neighbours, notices } = this.scope
    const { sig, unread } = sound
    const path = this.pathOf(sig)
    const devices = deviceIds(sound.used)
    const lacks = (): boolean => devices.some((id) => here.lacksContent(id))
    if (!files || !loop.started) return
    if (lacks()) return this.takeBack(sig, await sha256File(path))
    await wroteWhole(path, ctx.clock).catch(() => {})
    const { announced, done } = announce(files, path, () => loop.started)
    const ref = await announced
    if (!loop.started) return
    if (lacks()) return this.takeBack(sig, ref.sha256)

    if (unread.length > 0 || devices.some((id) => neighbours.content?.provisional(id))) {
      this.provisional.set(sig, { sha256: ref.sha256, devices, unread, at: ctx.clock.monotonic() })
    } else this.provisional.delete(sig)
    const [nodeId] = this.nameInClips(sound, ref)
    done.catch((error: unknown) => {
      // Without its file it was taken back, and nobody misses it.
      if (nodeId === undefined || !loop.started || !existsSync(path)) return
      const message = `Could not share the render of ${notices.where(nodeId)}: ${plainReason(error)}`
      ctx.problem({ nodeId, code: 'file', message })
    })
  }

  settleProvisional(): void {
    const { ctx, here, neighbours } = this.scope
    const { content, sandbox } = neighbours
    for (const [sig, { sha256, devices, unread, at }] of this.provisional) {
      const files = unread.map((one) => sandbox?.ownLines(one.deviceId, one.state.sha256))
      const checked = !files.includes(undefined) && !devices.some((id) => content?.provisional(id))
      if (files.some((lines) => lines?.length) || devices.some((id) => here.lacksContent(id)))
        this.takeBack(sig, sha256)
      else if (checked || ctx.clock.monotonic() - at > PROVISIONAL_MS) this.provisional.delete(sig)
    }
  }

  clearSilent(clips: readonly ClipRenders[]): void {
    for (const one of clips) {
      if (isSilent(one)) this.set(one.clip.id, clearedProps(renderPropsOf(one.clip)))
    }
  }

  /** Uploads the renders and captures that clips name, the relay lacks and this computer has. */
  async provideMissing(): Promise<void> {
    const { ctx, files, loop, lost } = this.scope
    if (!loop.started || !files || ctx.client.role === 'viewer') return
    try {
      const named = new Map<string, { ref: FileRef; paths: string[] }>()
      for (const [ref, made] of this.filesIn(ctx.client.doc)) {
        const paths = [made, files.localPath(ref)].flatMap((path) =>
          path && existsSync(path) ? [path] : [],
        )
        if (paths.length > 0 || !named.has(ref.sha256)) named.set(ref.sha256, { ref, paths })
      }
      const missing = named.size > 0 ? await files.missing([...named.keys()]) : []
      // While the storage folder's drive is away, nothing tells what this computer has.
      const looked = ctx.folder.out() ? [] : missing
      lost.look(new Set(looked.filter((sha256) => named.get(sha256)?.paths.length === 0)))
      for (const sha256 of missing) {
        const file = named.get(sha256)
        for (const path of file?.paths ?? []) {
          if (!file || !(await files.provide(file.ref, path))) continue
          ctx.log.info('uploaded a render the session was missing', { name: file.ref.name })
          break
        }
      }
    } catch (error) {
      ctx.log.warn('could not upload the renders the session is missing', {
        error: messageOf(error),
      })
    }
  }

  /** Returns the clips that took it. */
  private nameInClips({ trackId, sig, clipIds }: MadeSound, ref: FileRef): string[] {
    const { ctx, model } = this.scope
    const { chain, clips } = model.rendersOf(ctx.client.doc, trackId)
    if (chain.kind !== 'ok') return []
    return clips.flatMap((one) => {
      const { id } = one.clip
      const m = clipIds.includes(id) ? one.steps.findIndex((step) => step.sig === sig) : -1
      if (m < 0) return []
      this.writes.set(writeKey(id, sig), (this.writes.get(writeKey(id, sig)) ?? 0) + 1)
      this.set(id, propsFor(one, chain.plugins, m, ref))
      return [id]
    })
  }

  /**
   * A signature doesn't cover libraries: wherever a sound made without one stayed, in the folder or in
   * a clip, it would pass for current once the library is installed.
   */
  private takeBack(sig: string, sha256: string): void {
    this.provisional.delete(sig)
    this.removeFromClips(
      sig,
      sha256,
      "took back a render made before its plug-in's check, which found files that the sound was made without",
    )
    try {
      rmSync(this.pathOf(sig), { force: true })
    } catch (error) {
      this.scope.ctx.log.warn('a render that was taken back could not be deleted', {
        error: messageOf(error),
      })
    }
  }

  private removeFromClips(sig: string, sha256: string, event: string): void {
    const { client, log } = this.scope.ctx
    for (const { id, props } of allClips(client.doc)) {
      const keys = Object.keys(props).flatMap((file) => {
        const sigKey = file.replace(/^render(?=@|$)/, 'renderSig')
        return props[sigKey] === sig && fileHash(props[file]) === sha256 ? [file, sigKey] : []
      })
      if (keys.length === 0) continue
      log.info(event, { clip: id })
      this.set(id, clearedProps(keys))
    }
  }

  private set(id: string, props: Props): void {
    if (Object.keys(props).length > 0) this.scope.ctx.submit({ op: 'set', id, props }, 'sync')
  }
}

const rendersOf = (doc: Doc): [sig: string, ref: FileRef][] =>
  allClips(doc).flatMap((clip) => [...renderPool(clip)])

/** Computed anew only once the document has changed. */
function ofDocument<T>(compute: (doc: Doc) => T): (doc: Doc) => T {
  let last: { doc: Doc; checksum: string; value: T } | undefined
  return (doc) => {
    const checksum = doc.checksum()
    if (last?.doc !== doc || last.checksum !== checksum)
      last = { doc, checksum, value: compute(doc) }
    return last.value
  }
}
