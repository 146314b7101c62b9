// What the planner is told about files and devices' contents: the managers' answers, except where the
// folder ledger keeps a change of the person's that couldn't be shared yet.
import { isPluginKnobKey } from '@vantoro/core'
import { heldPreset } from '../../context/index.ts'
import type { ShareKind, SyncContext } from '../../context/index.ts'
import type { Managers, ReconcilerEvents } from '../options.ts'
import type { ContentDeps } from '../planner/index.ts'
import type { PluginSounds } from '../results/plugin-sounds.ts'

const WAIT = { kind: 'wait' } as const

export function contentDeps(
  ctx: Pick<SyncContext, 'folder' | 'building' | 'capture'>,
  { samples, presets, plugins, blobs, loops, grooves }: Managers,
  events: Pick<ReconcilerEvents, 'claimHold' | 'clipCopy'>,
  sounds: Pick<PluginSounds, 'plan' | 'isResoundDue'>,
): ContentDeps {
  const keeps = (docId: string, kind: ShareKind, slot?: string): boolean =>
    ctx.folder.keeps(docId, kind, slot, ctx.building())

  const deps: ContentDeps = {
    filePath: (ref) => samples.localPath(ref),
    copyOf: (path) => samples.copyOf(path),
    ownSample: (id, path, ref) => keeps(id, 'sample') || samples.ownSample(id, path, ref),
    ownDiffers: (id, path, ref) => !keeps(id, 'sample') && samples.ownDiffers(id, path, ref),
    clipCopy: (node) => events.clipCopy?.(node),
  }
  if (presets.available) {
    deps.presets = (node) => presets.resolve(node)
    deps.routeEdited = (id, key) => presets.records.routeEdited(id, key)
  }
  if (presets.canReload) {
    deps.heldPreset = (node) => heldPreset(presets.records, node)
    deps.presetHold = (node) => {
      const isAhead = keeps(node.id, 'preset') || ctx.capture.delaysLoad(node.id)
      return isAhead ? 'wait' : events.claimHold?.(node)
    }
  }
  if (plugins.available) {
    deps.pluginState = (node, live) => (keeps(node.id, 'sound') ? WAIT : sounds.plan(node, live))
    deps.pluginStateInner = (node, live) =>
      plugins.planInner(node, live).filter(({ path }) => !keeps(node.id, 'sound', path))
    deps.resound = (id) => sounds.isResoundDue(id)
    deps.moving = (id, key) =>
      plugins.motions.movesByItself(id, key) || (isPluginKnobKey(key) && keeps(id, 'sound'))
  }
  if (blobs.available) {
    deps.blob = (node, live) => (keeps(node.id, 'blob') ? WAIT : blobs.plan(node, live))
  }
  if (loops?.available) {
    deps.loop = (node, live) => (keeps(node.id, 'loop') ? WAIT : loops.plan(node, live))
  }
  if (grooves) deps.grooveFile = (node) => grooves.plan(node)
  return deps
}
