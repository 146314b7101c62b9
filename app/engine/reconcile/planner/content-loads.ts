// What a device or a clip that Live has must load: presets, plug-in states, Max data, loops and samples.
import { NESTED_SOUND_PREFIX, isFileRef } from '@vantoro/core'
import type { DocNode, FileRef } from '@vantoro/core'
import { textProp } from '../../context/index.ts'
import type { InnerPluginPlan, PresetPlan } from '../../context/index.ts'
import type { LiveNode } from '../../live/index.ts'
import type { PlanDeps } from './plan-deps.ts'
import { planned } from './plan-result.ts'
import type { PlannedCommand } from './plan-result.ts'
import type { Planning } from './planning.ts'

/** What goes with the node's "set". */
export interface Loads {
  samplePath?: string
  presetPath?: string
  /** A plug-in state is loaded before it, or was a moment ago. */
  sounded?: boolean
}

/** Adds the loads that are commands of their own. Null when the whole node waits for the pause. */
export function planContentLoads(
  p: Planning,
  updates: Set<PlannedCommand>,
  dn: DocNode,
  ln: LiveNode,
): Loads | null {
  const { deps } = p
  const { id } = ln
  const copy = dn.type === 'clip' && deps.clipCopy?.(dn)
  if (copy) updates.add(planned(dn.id, { c: 'clipcopy', id, path: copy.path }, copy.sha))
  if (dn.type !== 'device') return {}

  const loads: Loads = {}
  const follows = (slot: string): boolean => !deps.kept?.(dn.id, slot)
  const preset = follows('preset') ? presetReload(deps, dn) : undefined
  if (preset?.kind === 'path') {
    if (deps.pause) {
      p.result.pauseWaits.add(dn.id)
      return null
    }
    loads.presetPath = preset.path
  } else if (preset) reportPreset(p, dn, preset)

  const loadState = (state: InnerPluginPlan['plan'] | null | undefined, inner?: string): void => {
    if (state?.kind === 'need') p.needFile(dn.id, state.ref, true)
    if (state?.kind !== 'apply') return
    const { path, uid, backup, sha } = state
    updates.add(
      planned(dn.id, { c: 'pstate', id, path, uid, backup, ...(inner && { inner }) }, sha),
    )
    loads.sounded = true
  }
  if (follows('sound')) loadState(deps.pluginState?.(dn, ln))
  for (const { path, plan } of deps.pluginStateInner?.(dn, ln) ?? []) {
    if (follows(NESTED_SOUND_PREFIX + path)) loadState(plan, path)
  }
  if (deps.resound?.(dn.id)) loads.sounded = true

  const blob = follows('blob') ? deps.blob?.(dn, ln) : undefined
  if (blob?.kind === 'need') p.needFile(dn.id, blob.ref, true)
  if (blob?.kind === 'apply')
    updates.add(planned(dn.id, { c: 'blobset', id, path: blob.path }, blob.sha))

  const loop = follows('loop') ? deps.loop?.(dn, ln) : undefined
  if (loop?.kind === 'need') p.needFile(dn.id, loop.ref, true)
  if (loop?.kind === 'apply')
    updates.add(planned(dn.id, { c: 'loopset', id, path: loop.path }, loop.sha))

  // A preset brings its own sample.
  const takesSample = loads.presetPath === undefined && follows('file')
  const sample = takesSample ? deviceSample(deps, dn, ln) : undefined
  const samplePath = sample && pathOrFetch(p, dn, sample)
  if (samplePath) loads.samplePath = samplePath
  return loads
}

/** The file's local path; while it isn't here, it is asked for. */
export function pathOrFetch(p: Planning, dn: DocNode, ref: FileRef): string | undefined {
  const path = p.deps.filePath(ref)
  if (!path) p.needFile(dn.id, ref)
  return path ?? undefined
}

/** Asks for the files that a preset lacks, or tells why it can't be loaded. */
export function reportPreset(
  p: Planning,
  dn: DocNode,
  preset: Exclude<PresetPlan, { kind: 'path' }>,
): void {
  if (preset.kind === 'error') p.notice({ docId: dn.id, code: 'preset', message: preset.message })
  else if (preset.refs.length === 0) p.defer(dn.id)
  else for (const { ref, cache } of preset.refs) p.needFile(dn.id, ref, cache)
}

function presetReload(deps: PlanDeps, dn: DocNode): PresetPlan | null | undefined {
  if (!isFileRef(dn.props.preset) || !deps.presets || !deps.heldPreset) return undefined
  const { behind, isKnown } = deps.heldPreset(dn)
  if (isKnown && behind !== 'wholly') return undefined
  const hold = deps.presetHold?.(dn)
  // What the person's Set had is replaced only by a heal.
  if (hold === 'wait' || (!isKnown && hold !== 'heal')) return undefined
  return deps.presets(dn)
}

/** The document's file, when Live's clip plays another. */
export function newSample(deps: PlanDeps, dn: DocNode, ln: LiveNode): FileRef | undefined {
  const { file } = dn.props
  const path = textProp(ln, '_path')
  if (dn.type !== 'clip' || !isFileRef(file) || !deps.copyOf) return undefined
  // Live doesn't find the clip's file on this computer, and the session has it.
  if (path === '') return file
  if (path === undefined) return undefined
  const copy = deps.copyOf(path)
  return (copy ? copy !== file.sha256 : deps.ownDiffers?.(dn.id, path, file)) ? file : undefined
}

/** The document's sample, when Live's device plays another or none. */
export function deviceSample(deps: PlanDeps, dn: DocNode, ln: LiveNode): FileRef | undefined {
  const { file } = dn.props
  const path = textProp(ln, '_path')
  if (!deps.deviceSamples || !isFileRef(file) || ln.props._multisample === true) return undefined
  if (!path) return file
  return (deps.ownSample?.(dn.id, path, file) ?? true) ? undefined : file
}
