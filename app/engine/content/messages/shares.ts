// The question before a patch's own sample files are shared, and how sharing and copying went.
import { listOfNames } from '../../peersound/index.ts'
import { bytesText, filesText, patchText } from './wording.ts'

interface OwnPatch {
  plugin: string
  track?: string | undefined
}

interface TheirPatch extends OwnPatch {
  who: string
}

interface Amount {
  files: number
  bytes: number
}

const yours = ({ plugin, track }: OwnPatch): string => patchText('your', plugin, track)
const theirs = ({ who, plugin, track }: TheirPatch): string => patchText(`${who}'s`, plugin, track)
const amount = ({ files, bytes }: Amount): string => `${filesText(files)} (${bytesText(bytes)})`
const asAudio = ({ who }: TheirPatch): string => `you hear ${who}'s sound of it as audio`

export function shareAskMessage(
  share: OwnPatch & Amount & { folders: readonly string[]; lacking: readonly string[] },
): string {
  const { folders, lacking } = share
  const have = lacking.length === 1 ? "doesn't have" : "don't have"
  const lack = lacking.length > 0 ? ` (${listOfNames(lacking)} ${have} them)` : ''
  return `Share the ${amount(share)} ${yours(share)} uses with this session${lack}? They'll be copied to your collaborators' computers, and the patch will read them from Vantoro's drive on every computer, yours too, so that everybody plays it live. Only files of your own folders are shared (${listOfNames(folders)}): share them only if they are yours to share.`
}

export const sharedMessage = (share: OwnPatch & Amount & { drive?: string | undefined }): string =>
  `You shared the ${amount(share)} ${yours(share)} uses: it reads them from Vantoro's drive ${share.drive || '?'}: now, and everybody who has ${share.plugin} plays it live from the same files once they are there`

export const shareFailedMessage = (share: OwnPatch & { why: string }): string =>
  `Vantoro didn't share the files ${yours(share)} uses: ${share.why}. Nothing of your patch changed, and the others hear your sound of it as audio, as before`

export const shareCopyingMessage = (share: TheirPatch & Amount): string =>
  `${share.who} shared the samples of ${theirs(share)}: copying ${amount(share)} to this computer. Meanwhile ${asAudio(share)}`

export const shareArrivedMessage = ({
  who,
  plugin,
  track,
  files,
  bytes,
}: TheirPatch & Amount): string =>
  `${who}'s samples for ${track ? `“${track}”` : plugin} (${filesText(files)}, ${bytesText(bytes)}) are here: it plays live now`

export function shareDriveTakenMessage(
  share: TheirPatch & { drive: string; why: string; noLetters?: boolean | undefined },
): string {
  const { who, drive, why, noLetters } = share
  const samples = `${who}'s samples for ${theirs(share)}`
  return noLetters
    ? `${samples} are put where the patch looks for them with a drive letter (${drive}:), and ${why}: ${asAudio(share)}, as before. Playing a patch's own files live is Windows-only for now`
    : `Vantoro's drive ${drive}: can't be made on this computer (${why}), so ${samples} can't be put where the patch looks for them: ${asAudio(share)}. Free ${drive}: to play it live`
}

export const shareFetchFailedMessage = (share: TheirPatch & { why: string }): string =>
  `${share.who}'s samples for ${theirs(share)} couldn't be copied to this computer (${share.why}): ${asAudio(share)}; Vantoro tries again later`
