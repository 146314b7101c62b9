// Copies of devices and clips: reading Live's and the peers', and sharing this Live's.
import { mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { isFileRef, listOf } from '@vantoro/core'
import type { Clock, DocNode, FileRef, Props } from '@vantoro/core'
import { takeFile } from '../capture/index.ts'
import { deviceName } from '../context/index.ts'
import { readWhenFree } from '../live/index.ts'
import type { LiveNode } from '../live/index.ts'
import { fillTemplate, presetXml } from '../sets/index.ts'
import { normalizeInSlices } from './normalize/index.ts'
import type { WatchNorm } from './normalize/index.ts'
import type { WatchScope } from './scope.ts'
import { newClaim } from './signatures.ts'
import type { WatchClaim } from './signatures.ts'

const WATCH_DIR = 'kestrin-watch'

export interface SharedCopy {
  claim: WatchClaim
  props: Props
  /** Of a device. */
  contentKey?: string
  /** Of a device that plays one sample, which the document also names beside the preset. */
  sample?: FileRef
}

/** A collaborator's. */
export const readCopy = async (path: string, timed?: { clock: Clock }): Promise<string> =>
  fillTemplate(presetXml(await readWhenFree(path, timed)))

/** Deletes the file that Live wrote. */
export const takeCopy = async (path: string, { ctx }: WatchScope): Promise<string> =>
  presetXml(await takeFile(path, ctx))

/** Has Live write the file of a look. */
export function exportForLook(
  { ctx }: WatchScope,
  node: DocNode,
): Promise<{ path: string; us: number }> {
  const liveId = ctx.ids.toLive(node.id)
  if (node.type === 'clip') return ctx.bridge.exportClip(liveId, { watch: true })
  return ctx.bridge.exportDevice(liveId, deviceName(node, 'device'), { watch: true })
}

/** Null for a copy that can't be read. */
export function normalize(
  { settings }: WatchScope,
  kind: string,
  xml: string,
): Promise<WatchNorm | null> {
  const own = settings.untracked?.filter(({ type = 'device' }) => type === kind)
  const untracked = new Set(own?.map(({ family }) => family))
  return normalizeInSlices(kind, xml, { untracked }).catch(() => null)
}

export const shareCopy = (
  scope: WatchScope,
  node: DocNode,
  live: LiveNode,
): Promise<SharedCopy | undefined> =>
  (node.type === 'clip' ? clipClaim : deviceClaim)(scope, node.id, live)

/** The copy is going into the document: the Reconciler need not load it here. */
export function noteOwnCopy(
  scope: WatchScope,
  id: string,
  { claim, contentKey }: SharedCopy,
): void {
  scope.setClaim(id, { is: 'settled', claim, as: 'own' })
  scope.of(id).claimed = claim.live
  if (contentKey === undefined) return
  scope.presets.records.noteLoaded(id, claim.file.sha256)
  scope.presets.records.noteKnown(id, { key: contentKey })
}

async function deviceClaim(
  scope: WatchScope,
  id: string,
  live: LiveNode,
): Promise<SharedCopy | undefined> {
  const { ctx, presets } = scope
  const wanted = (): boolean => scope.running && ctx.status.ready && ctx.client.doc.has(id)
  const { preset, files, key, template } = await presets.prepare(live, wanted)
  const norm = await normalize(scope, 'device', template)
  const node = scope.node(id)
  if (!norm || !node) return undefined
  // The others lack a sample that the session never got. One that it has must not go with the copy.
  const { missing } = presets.contentHere(template)
  if (missing.size > 0 && files.length < listOf(node.props.presetFiles).length) {
    ctx.log.info(
      "watchdog: this Live's copy of a device names samples nobody can find from it: it isn't sent",
      { node: id },
    )
    return undefined
  }
  const claim = newClaim(preset, { ...norm, dx: scope.sigOf(node) })
  const props = { preset, presetFiles: files, presetSig: claim.text }
  const sample = files.length === 1 && isFileRef(node.props.file) && files[0]
  return { claim, props, contentKey: key, ...(sample && { sample }) }
}

async function clipClaim(
  scope: WatchScope,
  id: string,
  live: LiveNode,
): Promise<SharedCopy | undefined> {
  const { ctx, hooks } = scope
  if (!hooks.shareFile) return undefined
  const xml = await takeCopy((await ctx.bridge.exportClip(live.id)).path, scope)
  const norm = await normalize(scope, 'clip', xml)
  if (!norm || !scope.running || !scope.node(id)) return undefined
  const folder = join(ctx.computer.tempDir, WATCH_DIR)
  const path = join(folder, `claim-${id}-${norm.live}.xml`)
  await mkdir(folder, { recursive: true })
  await writeFile(path, xml)
  const copy = await hooks.shareFile(path)
  const node = scope.node(id)
  if (!copy || !node) return undefined
  const claim = newClaim(copy, { ...norm, dx: scope.sigOf(node) })
  return { claim, props: { copy, copySig: claim.text } }
}
