// Finds out which of Live's objects are those of the point. Where that can't be told, the person is asked whether the
// session's version may replace their Set.
import type { SyncContext } from '../../context/index.ts'
import { MIN_CONFIDENCE, ReplaceDeclined, matchConfidence } from '../pairing/index.ts'
import type { ResumePlan } from '../pairing/index.ts'
import { hasFormerClips } from './corrections.ts'
import type { MirrorDocs } from './mirror-docs.ts'
import { pairReopened, pairUndone } from './pair-reopened.ts'
import type { KnownDocs } from './pair-reopened.ts'
import type { ResumerOptions } from './resumer.ts'
import type { UnmergedFiles } from './unmerged-files.ts'

interface Asking extends Pick<ResumerOptions, 'canAsk' | 'questions'> {
  files: UnmergedFiles
}

/** False when the session's version is to replace the Set. */
export async function pairWithPoint(
  ctx: SyncContext,
  asking: Asking,
  plan: ResumePlan,
  known: KnownDocs,
  mirror: MirrorDocs,
): Promise<boolean> {
  if (plan.sameLive) pairUndone(ctx.shadow, ctx.ids, known)
  else if (!(await isLikePoint(ctx, asking, plan, known))) return false
  return canTellNew(asking, plan, known, mirror)
}

async function isLikePoint(
  { shadow, ids, log, problem }: SyncContext,
  { questions, canAsk }: Asking,
  { known, look }: ResumePlan,
  docs: KnownDocs,
): Promise<boolean> {
  pairReopened(shadow, ids, docs)
  const confidence = known ? 1 : matchConfidence(docs.mirror, ids, shadow)
  if (confidence >= MIN_CONFIDENCE) return true
  log.warn("the reopened Set doesn't match its last save well enough to merge", { confidence })
  const detail = `the reopened Set pairs with ${Math.round(confidence * 100)}% of its last save's tracks, returns and scenes, and nothing says it is that save's Set`
  const { use, ask } = await questions.askReplace('poor', detail, look)
  if (!use) throw new ReplaceDeclined(ask)
  if (!canAsk) {
    const message =
      "This Set doesn't look like the one last saved with this session, so the session's version replaces it."
    problem({ nodeId: '', code: 'resume', message })
  }
  return false
}

/** False where the file was saved between two changes that were merged: what of it is new can't be told. */
async function canTellNew(
  { questions, files }: Asking,
  { look }: ResumePlan,
  { former, mirror: base }: KnownDocs,
  mirror: MirrorDocs,
): Promise<boolean> {
  if (!former) return true
  const mine = (await mirror.mine(base)) ?? mirror.mineAtOnce(base)
  if (!hasFormerClips({ base, mine }, former)) return true
  const detail =
    "the Set's file was saved between two changes that were merged: what of it is new can't be told"
  const { use, ask } = await questions.askReplace('unknown', detail, look)
  if (!use) throw new ReplaceDeclined(ask)
  if (look?.file) await files.givenUp(look.file)
  return false
}
