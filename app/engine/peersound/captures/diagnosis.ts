// Records for whoever has to find out why a clip's sound was, or wasn't, captured in this Live.
import { keptCapture } from '../../render/index.ts'
import { shortSig } from '../sound/clip-captures.ts'
import type { Fingerprints } from './fingerprints.ts'
import type { Recorders } from './recorders.ts'
import { timeOfDay } from './scope.ts'
import type { CaptureScope } from './scope.ts'

export function explain(
  { ctx, where, journal }: CaptureScope,
  { kept, declined }: Recorders,
  { histories }: Fingerprints,
) {
  return {
    taps: [...kept.values()].map(({ trackId, deviceId, link, armedAt, dry }) => ({
      trackId,
      deviceId,
      link,
      armed: armedAt !== undefined,
      ...(dry?.own && { own: true }),
    })),
    declined: [...declined],
    events: [...journal.events],
    histories: [...histories].map(([key, history]) => {
      const [clip = '', device = ''] = key.split('|')
      const node = ctx.client.doc.get(clip)
      return {
        clip,
        device,
        where: node ? where(clip) : `(gone) ${clip}`,
        sigs: history.map(({ sig, since, margin, tempo }) => ({
          sig: shortSig(sig),
          since: timeOfDay(since),
          at: since,
          margin,
          tempo,
        })),
        captured: shortSig(node && keptCapture(node, device)?.sig),
      }
    }),
  }
}

export type CaptureExplanation = ReturnType<typeof explain>
