// Prepares the file that Live loads to heal a clip.
import { dirname, join } from 'node:path'
import { isNativeEnvelope } from '@vantoro/core'
import type { DocNode, FileRef } from '@vantoro/core'
import { textProp } from '../context/index.ts'
import { normalize, readCopy, takeCopy } from './copies.ts'
import { copyForHere, diffMembers } from './normalize/index.ts'
import type { WatchDiff, WatchNorm } from './normalize/index.ts'
import type { WatchScope } from './scope.ts'

const REFUSALS = {
  version: 'a newer Live than this one wrote it',
  kind: 'it is another kind of clip',
  unreadable: "it isn't a clip file this Live reads",
  own: 'all that differs is in what this Live keeps of its own of the clip (its envelopes, groove, sample, take or span)',
  envelopes:
    "Vantoro can't put the clip's envelopes back on the copy here: the clips' envelopes aren't synced with this Live in real time now",
}

export type PreparedClip =
  /** `here`: the clip as it was in Live. */
  | { path: string; xml: string; expect: string | undefined; here: WatchNorm | null }
  | { reason: string; members: WatchDiff[] }

export async function prepareCopy(
  scope: WatchScope,
  clip: DocNode,
  file: FileRef,
): Promise<PreparedClip> {
  const { ctx, hooks } = scope
  const live = scope.live(clip.id)
  if (!hooks.fetchFile || !live) throw new Error("the clip's copy can't be fetched here")
  const theirs = await readCopy(await hooks.fetchFile(file), ctx)
  const exported = await ctx.bridge.exportClip(live.id)
  const mine = await takeCopy(exported.path, scope)
  const here = await normalize(scope, 'clip', mine)
  const refuse = async (why: keyof typeof REFUSALS): Promise<PreparedClip> => {
    const there = await normalize(scope, 'clip', theirs)
    return {
      reason: REFUSALS[why],
      members: here && there ? diffMembers(here.members, there.members) : [],
    }
  }

  const copy = copyForHere(theirs, mine)
  if ('refused' in copy) return refuse(copy.refused)
  const expect = (await normalize(scope, 'clip', copy.whole))?.live
  if (expect !== undefined && expect === here?.live) return refuse('own')
  const throughApi = ctx.client.doc
    .children(clip.id, 'envelope')
    .filter((envelope) => !isNativeEnvelope(clip.props.view, textProp(envelope, 'target') ?? ''))
  if (copy.envelopes > throughApi.length && hooks.clipEnvelopesKept?.() === false)
    return refuse('envelopes')
  const path = join(dirname(exported.path), `copy-${clip.id}-${file.sha256.slice(0, 12)}.xml`)
  return { path, xml: copy.xml, expect, here }
}
