// What Live makes of the targets and the points of automation. The app has rules of its own for these:
// they are written again here, so that a mistake on one side shows against the other.

const MOST_POINTS = 250_000

/** What Live's own interface can draw, and only in a Session clip: faders, sends and a device's knobs. */
const DRAWABLE = /^(?:mixer:(?:volume|pan[LR]?|send:[^:]+)|(?!midi:|clip:|mixer:)[\w-]{4,64}:\d+)$/

/** Whether a clip's envelope lies in Live's memory alone, with no object for it. */
export const isNativeEnvelope = (view: unknown, target: string): boolean =>
  !(view === 'session' && DRAWABLE.test(target))

/** Whether a target is a knob of this device, or a send to this return. */
export function targetReferences(target: unknown, id: string): boolean {
  if (typeof target !== 'string') return false
  const [owner, control, to] = target.split(':')
  return owner === 'mixer' ? control === 'send' && to === id : owner === id && control !== undefined
}

const isPoint = (point: unknown): point is number[] =>
  Array.isArray(point) && [2, 6].includes(point.length) && point.every(Number.isFinite)

/** Why Live doesn't take these points, or null. */
export function checkPointList(points: unknown): string | null {
  if (!Array.isArray(points) || !points.every(isPoint)) {
    return 'each point must be a time and a value, with or without the four numbers of a curve'
  }
  if (points.length > MOST_POINTS) return 'too many points'
  const inOrder = points.every(([time], i) => i === 0 || points[i - 1]![0]! <= time!)
  return inOrder ? null : 'points must be sorted by time'
}
