// When this Live's list of a device's parameters may be added to the session's.
import { isRackClass } from './param-keys.ts'
import { isSwitch, paramName } from './param-info.ts'
import { mapParams } from './param-map.ts'
import type { ParamMap } from './param-map.ts'
import type { ParamRenames } from './param-renames.ts'

const ON = 0.5

/**
 * This Live's indexes of the parameters that the session's list may grow by, or null. `sameLive`:
 * every other peer runs this Live's version.
 */
export function grownParams(
  deviceClass: unknown,
  want: unknown,
  have: unknown,
  renames: ParamRenames | undefined,
  sameLive: boolean,
  valueHere?: (live: number) => number | null,
): number[] | null {
  if (isRackClass(deviceClass) || !Array.isArray(want) || !Array.isArray(have)) return null
  const map = mapParams(deviceClass, want, have, renames)
  if (!map || map.identity) return null
  const appended = map.aligned ? Array.from(have.keys()).slice(want.length) : []
  const extra = [...appended, ...map.extra]
  if (extra.length === 0 || extra.some((live) => paramName(have[live]) === null)) return null
  if (sameLive || map.missing.length === 0) return extra
  return valueHere && areSections(extra, map, want, have, valueHere) ? extra : null
}

/** Whether each run of them belongs to a switch just before it that is on, here and in the session. */
function areSections(
  extra: readonly number[],
  map: ParamMap,
  want: readonly unknown[],
  have: readonly unknown[],
  valueHere: (live: number) => number | null,
): boolean {
  const runs = extra.filter((live) => !extra.includes(live - 1))
  return runs.every((first) => {
    const owner = first - 1
    const doc = map.toDoc(owner)
    return (
      isSwitch(have[owner]) &&
      isSwitch(want[doc]) &&
      (valueHere(owner) ?? 0) >= ON &&
      !map.missing.includes(doc + 1)
    )
  })
}
