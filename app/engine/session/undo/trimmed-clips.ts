// Whoever trims a clip's beginning leaves the rest in place. So does its Undo, also where others have moved the clip or
// trimmed its end since.
import { isArrangementClip, nearlyEqual } from '@vantoro/core'
import type { Doc } from '@vantoro/core'
import type { StepChange } from './step-lists.ts'

type Setting = Extract<StepChange, { kind: 'set' }>

const growth = ({ value, prev }: Setting): number => Number(value) - Number(prev)

export function followTrimmed(changes: readonly StepChange[], doc: Doc): readonly StepChange[] {
  const settings = changes.filter((change) => change.kind === 'set')
  const trimmed = settings.filter(({ key }) => key === 'startMarker')
  if (trimmed.length === 0) return changes
  const byKey = new Map(settings.map((change) => [`${change.id} ${change.key}`, change]))
  const followed = new Map<StepChange, StepChange>()
  for (const marker of trimmed) {
    const { id, value } = marker
    const clip = doc.get(id)
    const start = byKey.get(`${id} start`)
    const by = growth(marker)
    if (!start || !isArrangementClip(clip) || clip.props.startMarker !== value) continue
    const [startNow, lengthNow] = [Number(clip.props.start), Number(clip.props.length)]
    const hasPlace = startNow >= by && lengthNow + by > 0
    if (!nearlyEqual(growth(start), by) || !hasPlace) continue
    const follow = (change: Setting | undefined, now: number, prev: number): void => {
      if (change && change.value !== now) followed.set(change, { ...change, value: now, prev })
    }
    follow(start, startNow, startNow - by)
    follow(byKey.get(`${id} length`), lengthNow, lengthNow + by)
  }
  return followed.size === 0 ? changes : changes.map((change) => followed.get(change) ?? change)
}
