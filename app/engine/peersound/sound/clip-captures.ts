// What the workers that make captures all ask of the document, and how they word it.
import { SONG_ID, isFileRef } from '@vantoro/core'
import type { DocNode, FileRef, PeerInfo } from '@vantoro/core'
import type { SyncContext } from '../../context/index.ts'
import { captureKeys, stepOf } from '../../render/index.ts'
import type { CaptureStep, LiveClipRenders, RenderModel } from '../../render/index.ts'
import type { LostFiles } from '../base/lost-files.ts'
import { peersListing } from '../base/render-words.ts'

export interface ClipStep {
  one: LiveClipRenders
  step: CaptureStep
}

interface Scope {
  ctx: Pick<SyncContext, 'client'>
  model: RenderModel
  lost: LostFiles
}

function withoutLost(one: LiveClipRenders, lost: LostFiles): LiveClipRenders {
  const { clip, steps, before } = one
  const isHeld = (value: unknown): boolean => !isFileRef(value) || !lost.has(value)
  const held = <S extends CaptureStep>(step: S): S =>
    isHeld(step.current) ? step : { ...step, current: undefined }
  const props = Object.fromEntries(Object.entries(clip.props).filter(([, value]) => isHeld(value)))
  return {
    ...one,
    clip: { ...clip, props },
    steps: steps.map(held),
    ...(before && { before: held(before) }),
  }
}

/** The clips of a track as the document is now, without the captures that were lost. */
export function clipsOn({ ctx, model, lost }: Scope, trackId: string): LiveClipRenders[] {
  const { clips } = model.liveRendersOf(ctx.client.doc, trackId)
  return lost.none ? clips : clips.map((one) => withoutLost(one, lost))
}

/** Those that have a step at the unit. */
export const stepsAt = (scope: Scope, trackId: string, unitId: string): ClipStep[] =>
  clipsOn(scope, trackId).flatMap((one) => {
    const step = stepOf(one, unitId)
    return step ? [{ one, step }] : []
  })

export const isMuted = ({ props }: DocNode): boolean => props.muted === true

/** It is heard, and has no capture of what it is now. */
export const isWaiting = ({ one, step }: ClipStep): boolean => !step.current && !isMuted(one.clip)

export function setCapture(
  ctx: Pick<SyncContext, 'submit'>,
  clipId: string,
  unitId: string,
  ref: FileRef,
  sig: string,
): void {
  const keys = captureKeys(unitId)
  ctx.submit({ op: 'set', id: clipId, props: { [keys.file]: ref, [keys.sig]: sig } }, 'sync')
}

export const otherEditors = ({ client }: Pick<SyncContext, 'client'>): PeerInfo[] =>
  client.peers.filter(({ clientId, role }) => clientId !== client.clientId && role !== 'viewer')

/**
 * Somebody who comes after this computer can make the unit's sound. Whoever fails leaves it to them: two
 * who both fail would leave it to each other by turns.
 */
export const hasBackup = (ctx: Pick<SyncContext, 'client'>, unitId: string): boolean =>
  peersListing(otherEditors(ctx), 'can', unitId).some(
    ({ clientId }) => clientId > (ctx.client.clientId ?? ''),
  )

/** The units whose sound the other editors lack. */
export const neededUnits = (ctx: Pick<SyncContext, 'client'>): Set<string> =>
  new Set(otherEditors(ctx).flatMap(({ focus }) => focus?.render?.need ?? []))

export const songOf = ({ client }: Pick<SyncContext, 'client'>): DocNode['props'] =>
  client.doc.get(SONG_ID)?.props ?? {}

export const playerFolderOf = ({ bridge }: Pick<SyncContext, 'bridge'>): string | undefined =>
  bridge.welcome?.player?.folder || undefined

export const shortSig = (sig: string | undefined): string => sig?.slice(0, 8) ?? 'none'
