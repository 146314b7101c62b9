// The base of a merge where it isn't known, written so that the merge asks the person instead of picking
// a side; and the rules that keep a sound with its knobs, and a preset with what it carries.
import {
  SHA256_RE,
  isFileRef,
  isNestedSoundKey,
  isPlainObject,
  isPluginKnobKey,
  specFor,
  validateValue,
  valuesEqual,
} from '@vantoro/core'
import type { Doc, DocNode, Json, Logger, NodeType, Props, Same, ValueSpec } from '@vantoro/core'
import { carriedKey } from './key-classes.ts'

export const NOT_KNOWN = '\0not known'
const NOBODYS_FILE = { sha256: '0'.repeat(64), name: 'not known', size: 0 }
const NEITHER_TRIES: readonly Json[] = [
  NOBODYS_FILE,
  [NOBODYS_FILE],
  NOT_KNOWN,
  '\0',
  true,
  false,
  '0|(not known)',
  '-9999999999',
]
const RANGE_TRIES = [0.5, 0.25, 0.75, 0.375, 0.625, 0, 1]

/** The hash of a file reference, also of one that carries nothing else. */
export const hashOf = (value: unknown): string | undefined =>
  isPlainObject(value) && typeof value.sha256 === 'string' ? value.sha256 : undefined

/** Files are equal by their content, whatever they are called. */
export const sameByHash =
  (same: Same): Same =>
  (a, b, key) => {
    const [one, other] = [hashOf(a), hashOf(b)]
    return one === undefined && other === undefined ? same(a, b, key) : one === other
  }

export const valuesFor = (keys: Iterable<string>, value: Json): Props =>
  Object.fromEntries(Array.from(keys, (key) => [key, value]))

function candidates(spec: ValueSpec): readonly Json[] {
  if (spec.kind === 'enum') return spec.values
  if (spec.kind !== 'number' && spec.kind !== 'int') return NEITHER_TRIES
  const values = RANGE_TRIES.map((share) => spec.min + (spec.max - spec.min) * share)
  return spec.kind === 'int' ? values.map(Math.round) : values
}

/** These name another node, which must be there. */
const NAMES_NODE = /^(?:group|scene)$/

/** A value that the key may have and that no side holds. */
function neitherSide(type: NodeType, key: string, sides: readonly unknown[]): Json | undefined {
  const spec = specFor(type, key)
  const same = sameByHash(valuesEqual)
  return (
    spec &&
    candidates(spec).find(
      (value) =>
        validateValue(spec, value) === null && !sides.some((side) => same(side, value, key)),
    )
  )
}

/** The document would refuse a reference that carries only its hash. */
function byItsHash(value: Json): Json {
  const sha256 = hashOf(value)
  return sha256 && SHA256_RE.test(sha256) && !isFileRef(value)
    ? { sha256, name: 'agreed', size: 0 }
    : value
}

/** Null stands for "absent" where the key can't hold it. */
function isAbsence(type: NodeType, key: string, value: Json): boolean {
  const spec = specFor(type, key)
  return value === null && spec != null && validateValue(spec, null) !== null
}

/** Writes base values; `NOT_KNOWN` becomes one that none of `sides` holds. True when all were taken. */
export function setBase(
  base: Doc,
  id: string,
  props: Props,
  sides: readonly (Props | undefined)[],
  log: Logger,
): boolean {
  const type = base.get(id)?.type
  if (!type) return false
  const neither = (key: string): Json | undefined =>
    NAMES_NODE.test(key)
      ? undefined
      : neitherSide(
          type,
          key,
          sides.map((side) => side?.[key]),
        )
  const holds = (key: string, value: Json): boolean =>
    valuesEqual(base.get(id)!.props[key] ?? null, value)
  const takes = (key: string, value: Json | undefined): boolean => {
    if (value === undefined) return false
    base.apply({ op: 'set', id, props: { [key]: value } })
    return holds(key, value)
  }
  const wanted: [string, Json][] = []
  for (const [key, given] of Object.entries(props)) {
    const value = given === NOT_KNOWN ? neither(key) : byItsHash(given)
    // Of a switch the two sides hold both values, and only its absence is neither's.
    if (value === undefined || isAbsence(type, key, value)) base.unset(id, [key])
    else wanted.push([key, value])
  }
  base.apply({ op: 'set', id, props: Object.fromEntries(wanted) })
  // One bad value drops the whole operation.
  const refused = wanted.filter(([key, value]) => !holds(key, value))
  if (refused.length === 0) return true
  const keys = refused.slice(0, 8).map(([key]) => key)
  log.error("a merge's base refused a value (a bug): each taken alone, or neither side's", {
    node: id,
    type,
    keys,
  })
  for (const [key, value] of refused)
    if (!takes(key, value) && !takes(key, neither(key))) base.unset(id, [key])
  return false
}

export function knobKeysIn(...propSets: (Props | undefined)[]): string[] {
  const knobs = propSets.flatMap((props = {}) =>
    Object.keys(props).filter((key) => props[key] !== null && isPluginKnobKey(key)),
  )
  return [...new Set(knobs)]
}

/** One device as the three documents of a merge have it. */
class Versions {
  readonly id: string
  readonly base: Props
  readonly mine: Props
  readonly current: Props
  private readonly same: Same

  constructor(base: DocNode, mine: DocNode, current: DocNode, same: Same) {
    this.id = mine.id
    this.base = base.props
    this.mine = { ...mine.props }
    this.current = current.props
    this.same = same
  }

  readonly mineChanged = (key: string): boolean => this.mineDiffers(key, this.base)
  readonly theyChanged = (key: string): boolean => !this.equal(key, this.current, this.base)
  readonly isApart = (key: string): boolean => this.mineDiffers(key, this.current)

  /** Every key on which the sides differ conflicts, so that the person chooses one whole version. */
  conflictAsOne(base: Doc, keys: readonly string[], log: Logger): void {
    const values = keys.map((key) => [
      key,
      this.isApart(key) ? NOT_KNOWN : (this.mine[key] ?? null),
    ])
    setBase(base, this.id, Object.fromEntries(values), [this.mine, this.current], log)
  }

  private mineDiffers(key: string, other: Props): boolean {
    return this.mine[key] !== undefined && !this.equal(key, this.mine, other)
  }

  private equal(key: string, { [key]: a = null }: Props, { [key]: b = null }: Props): boolean {
    return (a === null && b === null) || this.same(a, b, key)
  }
}

function devicesWith(key: string, base: Doc, mine: Doc, current: Doc, same: Same): Versions[] {
  return mine.all().flatMap((node) => {
    if (node.type !== 'device') return []
    const [before, now] = [base.get(node.id), current.get(node.id)]
    if (!before || !now || !(key in node.props || key in before.props)) return []
    return new Versions(before, node, now, same)
  })
}

/** Never pairs one side's plug-in state with the other's knobs. Gives the number of devices in conflict. */
export function soundTogether(base: Doc, mine: Doc, current: Doc, same: Same, log: Logger): number {
  let count = 0
  for (const device of devicesWith('pluginState', base, mine, current, same)) {
    const { mineChanged, theyChanged } = device
    const knobs = knobKeysIn(device.base, device.mine, device.current)
    const keys = ['pluginState', 'pluginId', 'pluginSig', ...knobs]
    const isCrossed =
      (mineChanged('pluginState') && keys.some(theyChanged)) ||
      (theyChanged('pluginState') && keys.some(mineChanged))
    if (!isCrossed && !mineChanged('pluginState')) continue
    // A state carries its knobs: those that this side doesn't state are gone from its version.
    const knobsOut = valuesFor(
      knobs.filter((key) => device.mine[key] === undefined),
      null,
    )
    Object.assign(device.mine, knobsOut)
    if (isCrossed && !keys.some(device.isApart)) continue
    mine.apply({ op: 'set', id: device.id, props: knobsOut })
    if (!isCrossed) continue
    device.conflictAsOne(base, keys, log)
    count++
  }
  return count
}

/** Never pairs one side's preset with values of the other that a preset carries. */
export function presetTogether(
  base: Doc,
  mine: Doc,
  current: Doc,
  same: Same,
  log: Logger,
): number {
  let count = 0
  for (const device of devicesWith('preset', base, mine, current, same)) {
    const { id, mineChanged, theyChanged } = device
    if (!mineChanged('preset') && !theyChanged('preset')) continue
    const apart = Object.keys(device.mine).filter((key) => carriedKey(key) && device.isApart(key))
    const isCrossed =
      (mineChanged('preset') && apart.some(theyChanged)) ||
      (theyChanged('preset') && apart.some(mineChanged))
    if (!isCrossed) continue
    log.info("a return's merge: what is inside a device and what its preset carries, one version", {
      node: id,
      keys: apart.slice(0, 6),
    })
    // Each side's contents need the sounds that the session has for the plug-ins inside them.
    const sounds = Object.keys(device.mine).filter(isNestedSoundKey).filter(device.isApart)
    device.conflictAsOne(base, ['preset', 'presetFiles', ...apart, ...sounds], log)
    count++
  }
  return count
}
