// A long Arrangement clip is recorded and rendered in passages, each a file under a key of its own.
import {
  MAX_PASSAGES,
  PASSAGE_PREFIX,
  isFileRef,
  isFiniteNumber,
  parsePassageSuffix,
} from '@vantoro/core'
import type { DocNode, FileRef } from '@vantoro/core'
import { EPS, passageSigs, round6, withTempo } from '../../render/index.ts'
import type { CaptureStep, ClipPlayback, LiveClipRenders } from '../../render/index.ts'

const PASSAGE_BEATS = 8
const PASSAGE_MIN_CLIP_BEATS = 12
export const LEAD_IN_PASSAGES = 4

export interface Passage {
  k: number
  /** In beats from the clip's start. */
  at: number
  len: number
  /** Its sound goes on with the clip's tail. */
  last: boolean
}

/** `lead` counts the passages that ran in before it; a plain recording has none. */
export type PassageRef = FileRef & {
  sig: string
  at: number
  len: number
  tempo: number
  lead?: number
}

type Sigs = string | ((k: number) => string)

export function passagesOf({ props }: DocNode, { mode, length }: ClipPlayback): Passage[] {
  if (props.view !== 'arrangement' || mode !== 'once' || length <= PASSAGE_MIN_CLIP_BEATS) return []
  const passages: Passage[] = []
  // Anyone can make a clip of a million beats, and the session has no keys for more.
  for (let at = 0; at < length - EPS && passages.length < MAX_PASSAGES;) {
    const rest = length - at
    const len = rest - PASSAGE_BEATS < PASSAGE_BEATS / 4 ? rest : PASSAGE_BEATS
    const last = props._song !== true && at + len >= length - EPS
    passages.push({ k: passages.length, at, len, last })
    at += len
  }
  return passages
}

export const passageRef = (
  ref: FileRef,
  sig: string,
  { at, len }: Passage,
  tempo: number,
  lead?: number,
): PassageRef => ({ ...withTempo(ref, tempo), sig, at, len, ...(lead !== undefined && { lead }) })

const isPassageRef = (value: unknown): value is PassageRef =>
  isFileRef(value) && ['at', 'len', 'tempo'].every((key) => isFiniteNumber(Reflect.get(value, key)))

/** The stored passages of one unit that have the wanted signature, by number. */
function passageRefs(one: LiveClipRenders, node: string, sig: Sigs): Map<number, PassageRef> {
  const refs = new Map<number, PassageRef>()
  const passages = passagesOf(one.clip, one.playback)
  for (const [key, value] of Object.entries(one.clip.props)) {
    const parsed =
      key.startsWith(PASSAGE_PREFIX) && parsePassageSuffix(key.slice(PASSAGE_PREFIX.length))
    if (!parsed || parsed.node !== node || !isPassageRef(value)) continue
    const passage = passages[parsed.k]
    if (!passage || value.sig !== (typeof sig === 'string' ? sig : sig(parsed.k))) continue
    // Whatever place a collaborator has written there: so far out, a search for it may never end.
    refs.set(parsed.k, { ...value, at: passage.at, len: passage.len })
  }
  return refs
}

export const storedPassages = (one: LiveClipRenders, step: CaptureStep): Map<number, PassageRef> =>
  passageRefs(one, step.deviceId, passageSigs(one, step))

export function hasAllPassages(one: LiveClipRenders, step: CaptureStep): boolean {
  const passages = passagesOf(one.clip, one.playback)
  const refs = storedPassages(one, step)
  return passages.length > 0 && passages.every(({ k }) => refs.has(k))
}

export function runsOfPassages<T>(have: ReadonlyMap<number, T>): { k: number; value: T }[][] {
  const runs: { k: number; value: T }[][] = []
  for (const [k, value] of [...have].sort(([a], [b]) => a - b)) {
    if (have.has(k - 1)) runs.at(-1)!.push({ k, value })
    else runs.push([{ k, value }])
  }
  return runs
}

/** How many passages right before `k` are there without a gap. */
export function leadFor(dry: Pick<ReadonlySet<number>, 'has'>, k: number): number {
  let lead = 0
  while (lead < LEAD_IN_PASSAGES && dry.has(k - lead - 1)) lead++
  return lead
}

export const passageText = ({ k, at, len }: Passage): string =>
  `passage ${k} (beats ${at} to ${round6(at + len)} of it)`
