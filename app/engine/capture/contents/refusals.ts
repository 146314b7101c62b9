// Why Live will never give some contents: they stay in their person's Live, and nobody else gets them.
import { errorCode, messageOf } from '@vantoro/core'
import type { ShareKind } from '../../context/index.ts'
import { mayPass } from './manager-parts.ts'

const KIND_WORDS: Record<ShareKind, string> = {
  blob: 'what a Max device keeps',
  groove: 'a groove',
  loop: "a Looper's loop",
  preset: 'what is inside a rack or a sampler',
  sample: 'a sample',
  sound: "a plug-in's sound",
}

/** Why a refusal will never pass; undefined when another try may help. */
export function refusedForGood(kind: ShareKind, error: unknown): string | undefined {
  if (mayPass(error)) return undefined
  const [what, message] = [KIND_WORDS[kind], messageOf(error)]
  switch (errorCode(error)) {
    case 'not_loaded':
      if (kind !== 'sound') return undefined
      return "the plug-in isn't loaded in this Live: it isn't installed on this computer, or Live couldn't load it"
    case 'unreadable':
      if (kind !== 'blob') return message
      return "Vantoro can't read what this Max device keeps: it is bigger than what it reads from Live (256 KB), or not where it reads it"
    case 'old_helper':
      return `Vantoro inside this Live is too old to read ${what}: update Vantoro, then restart Live`
    case 'no_routine':
      return `Vantoro doesn't know how to read ${what} in this version of Live`
    case 'unsupported':
      return message || `this device can't give ${what}`
    case 'too_big':
    case 'refused':
    case 'rejected':
    case 'disabled':
    case 'unwritable':
      return message
    case 'faulted':
      return "Live can't save what is inside it"
    case 'limited':
      return "this edition of Live hasn't that device"
    case 'ENOENT':
      // A clip whose audio file is missing would hold the return for ever.
      return kind === 'sample' ? 'its audio file is missing on this computer' : undefined
    default:
      return undefined
  }
}
