// The keys under which a clip holds its renders and captures, each file beside its signature.
import { isFileRef, isFiniteNumber } from '@vantoro/core'
import type { DocNode, FileRef } from '@vantoro/core'
import { textProp } from '../../context/index.ts'
import { round6 } from '../base/numbers.ts'
import type { CaptureRef, KeptCapture } from './types.ts'

const STEP_FILE = 'render@'
const STEP_SIG = 'renderSig@'
export const CAP_FILE = 'cap@'
const CAP_SIG = 'capSig@'

export interface SoundKeys {
  file: string
  sig: string
}

type Holder = Pick<DocNode, 'props'>

/** The last step has the keys of the whole chain. */
export function stepKeys(plugins: readonly { deviceId: string }[], m: number): SoundKeys {
  if (m >= plugins.length - 1) return { file: 'render', sig: 'renderSig' }
  const { deviceId } = plugins[m]!
  return { file: STEP_FILE + deviceId, sig: STEP_SIG + deviceId }
}

/** The device id of a render key: empty for the whole chain's, undefined for any other key. */
function stepOfKey(key: string): string | undefined {
  if (key === 'render' || key === 'renderSig') return ''
  const prefix = [STEP_FILE, STEP_SIG].find((start) => key.startsWith(start))
  return prefix && key.slice(prefix.length)
}

export const renderPropsOf = ({ props }: Holder): string[] =>
  Object.keys(props).filter((key) => props[key] !== null && stepOfKey(key) !== undefined)

/** The keys of devices that are no longer steps, unless they hold a sound that is still wanted. */
export function orphanStepProps(
  clip: Holder,
  steps: Iterable<string>,
  sigs: Iterable<string>,
): string[] {
  const [devices, wanted] = [new Set(steps), new Set<string | undefined>(sigs)]
  return renderPropsOf(clip).filter((key) => {
    const deviceId = stepOfKey(key)
    return deviceId && !devices.has(deviceId) && !wanted.has(textProp(clip, STEP_SIG + deviceId))
  })
}

function poolOf(clip: Holder, pairs: readonly SoundKeys[]): Map<string, FileRef> {
  const pool = new Map<string, FileRef>()
  for (const keys of pairs) {
    const [file, sig] = [clip.props[keys.file], textProp(clip, keys.sig)]
    if (isFileRef(file) && sig !== undefined) pool.set(sig, file)
  }
  return pool
}

/** Sorted: the order in which a copy of the document got its keys must not decide between two files. */
const pairsUnder = ({ props }: Holder, file: string, sig: string): SoundKeys[] =>
  Object.keys(props)
    .filter((key) => key.startsWith(file))
    .sort()
    .map((key) => ({ file: key, sig: sig + key.slice(file.length) }))

/** The clip's renders by signature. */
export const renderPool = (clip: Holder): Map<string, FileRef> =>
  poolOf(clip, [{ file: 'render', sig: 'renderSig' }, ...pairsUnder(clip, STEP_FILE, STEP_SIG)])

/** The clip's captures by signature. */
export const capturePool = (clip: Holder): Map<string, CaptureRef> =>
  poolOf(clip, pairsUnder(clip, CAP_FILE, CAP_SIG))

export const captureKeys = (unitId: string): SoundKeys => ({
  file: CAP_FILE + unitId,
  sig: CAP_SIG + unitId,
})

export const withTempo = (ref: FileRef, tempo: number): FileRef & { tempo: number } => ({
  ...ref,
  tempo: round6(tempo),
})

export function keptCapture(clip: Holder, unitId: string): KeptCapture | undefined {
  const [kept] = poolOf(clip, [captureKeys(unitId)])
  if (!kept) return undefined
  const [sig, ref]: [string, CaptureRef] = kept
  return { ref, sig, tempo: isFiniteNumber(ref.tempo) && ref.tempo > 0 ? ref.tempo : undefined }
}
