// The structured values of tracks and returns: where their signal comes from and goes, and the
// slots without a Stop button.
import { isValidId } from '../base/index.ts'

const MAX_SCENES = 4096

const ROUTING = /^(?:t:[A-Za-z0-9_-]{1,64}|group|main|resampling|none|none:[1-9][0-9]?|ext)$/
const TRACK_MARK = 't:'

export function checkRouting(value: unknown): string | null {
  if (typeof value !== 'string' || !ROUTING.test(value)) return 'not a routing'
  return value.startsWith(TRACK_MARK) && !isValidId(value.slice(TRACK_MARK.length))
    ? "not a track's ID"
    : null
}

/** The track that a routing names, or null. */
export function routingTarget(value: unknown): string | null {
  if (typeof value !== 'string' || !value.startsWith(TRACK_MARK)) return null
  const id = value.slice(TRACK_MARK.length)
  return isValidId(id) ? id : null
}

export function checkSceneList(value: unknown): string | null {
  if (!Array.isArray(value)) return 'must be a list of scenes'
  if (value.length > MAX_SCENES) return 'too many scenes'
  return value.every(isValidId) ? null : "not a scene's ID"
}
