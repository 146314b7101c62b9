// What the mappings of Max devices point at: "<kind>|<target>", where the target names a node and
// mostly something inside it.
export const MAX_OBJECT_PREFIX = 'o:'

const MAX_MAP = /^([0-5])\|([ -{}-\uffff]{0,300})$/

/** The target is empty when the mapping points at nothing. */
export function parseMaxMap(value: unknown): { kind: number; target: string } | null {
  const match = typeof value === 'string' ? MAX_MAP.exec(value) : null
  return match && { kind: Number(match[1]), target: match[2]! }
}

export const checkMaxMap = (value: unknown): string | null =>
  parseMaxMap(value) ? null : 'must be <kind>|<target>'

/** Whether a target names an object, a mixer or a chain slot rather than one parameter. */
export function isMaxObjectTarget(target: string): boolean {
  if (target.startsWith(MAX_OBJECT_PREFIX)) return target.length > MAX_OBJECT_PREFIX.length
  const slash = target.indexOf('/')
  if (slash > 0) {
    const part = target.slice(slash + 1)
    return part === 'mixer' || part.startsWith('slot:')
  }
  const colon = target.indexOf(':')
  if (colon < 1) return false
  const [mark, ...parts] = target.slice(colon + 1).split(':')
  // A nested device is its layout's signature, its path and its class; a parameter would follow.
  if (mark === 'n') return parts.length === 3
  if (mark === 'c') return parts.length === 2 || (parts.length === 3 && parts[2] === 'mixer')
  return false
}

/** The id that a target starts with, or null. */
export function maxTargetNode(target: string): string | null {
  const node = target.startsWith(MAX_OBJECT_PREFIX)
    ? target.slice(MAX_OBJECT_PREFIX.length)
    : target.split(/[:/]/, 1)[0]
  return node || null
}
