// How the watchdog's reports name their objects, and read in the activity list.
import { capitalize, nodePath } from '@vantoro/core'
import type { Doc, DocNode } from '@vantoro/core'
import { textProp } from '../context/index.ts'
import { deviceName } from '../setup/index.ts'
import type { WatchReport } from './options.ts'

/**
 * Gives a report its two names. Both end in a fallback phrase, so a sentence never has a gap where
 * a name is missing.
 */
export function label(doc: Doc, node: DocNode): Pick<WatchReport, 'device' | 'track'> {
  const name = textProp(node, 'name')
  // An empty name counts as none. A clip's name is wrapped in an article and quotes, which
  // `watchLine` takes into account when it writes "your"; a device's name stands bare, then comes
  // the name for its class, then the plain phrase.
  const device =
    node.type === 'clip'
      ? (name && `the clip “${name}”`) || 'a clip'
      : name || deviceName(textProp(node, 'className') ?? '') || 'a device'
  const parent = doc.get(node.parent ?? '')
  // The parent can be gone from the document by the time the report is written.
  if (!parent) return { device, track: 'its track' }
  if (parent.type === 'master') return { device, track: 'the Main track' }
  return { device, track: textProp(parent, 'name') || nodePath(doc, parent.id) }
}

export function watchLine({
  kind,
  device,
  track,
  who,
  untracked,
  why,
  count = 0,
}: WatchReport): string {
  // Only `healed` and `sent` give this reason; the other kinds carry their explanation in their
  // own sentence.
  const reason = untracked
    ? "a setting Vantoro doesn't track yet differed"
    : "a setting Vantoro syncs hadn't come through"
  // Built for every kind, also for `held`, whose report may have an empty device, so `capitalize`
  // has to cope with an empty string.
  const subject = `${capitalize(device)} on ${track}`
  // There is no default on purpose of the return type: under strict null checks, a kind added
  // without a case here fails to compile.
  switch (kind) {
    case 'held': {
      const [things, them] =
        count === 1 ? ['device or clip differs', 'it'] : ['devices and clips differ', 'them']
      return `${count} more ${things} from your collaborators' copies, and nothing says whose is newer: Vantoro keeps yours and asks you about ${them} in Conflicts as you decide the ones there`
    }
    case 'healed':
      return `Fixed ${device} on ${track}: ${reason}`
    case 'sent':
      // "Your" replaces the article that `label` may have put in front: "the clip “Riff”" becomes
      // "your clip “Riff”" and "a device" becomes "your device". Other names are left whole.
      return `Sent your ${device.replace(/^(?:the|a) (?=(?:clip|device)\b)/, '')} on ${track} to ${who}: ${reason} there`
    case 'refused':
      return why === 'missing'
        ? `${subject} differs from ${who}'s, whose copy is missing samples your Live plays: Vantoro keeps yours`
        : `${subject} differs from ${who}'s, and this Live can't load their copy: Vantoro leaves it`
    case 'stuck':
      return `${subject} still differs from ${who}'s after their copy was loaded: Vantoro leaves it`
  }
}
