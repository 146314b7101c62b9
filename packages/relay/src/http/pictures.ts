// Uploads of profile pictures. They are downloaded like any other file of the session.
import { hash } from 'node:crypto'
import { MAX_PICTURE_BYTES, pictureProblem } from '@vantoro/core'
import { StatusError } from '../errors.ts'
import { requireRoom } from './access.ts'
import type { SessionRoute } from './exchange.ts'
import { contentLength, intoSession, lacksFile, removedMeanwhile, reserve } from './file-uploads.ts'
import { readBody, sendJson } from './requests.ts'

const TOO_LARGE = `a profile picture is at most ${MAX_PICTURE_BYTES} bytes`

export const uploadPicture: SessionRoute = async (exchange, { id, sha: sha256 = '' }) => {
  const { blobs, metrics, pictureLimits, request, response, store } = exchange
  requireRoom(exchange, id)
  if (contentLength(request) > MAX_PICTURE_BYTES) throw new StatusError(413, TOO_LARGE)
  if (!pictureLimits.take(id)) {
    throw new StatusError(429, 'too many pictures for this session; try again in a minute')
  }
  const picture = await readBody(request, MAX_PICTURE_BYTES)
  if (!picture) throw new StatusError(413, TOO_LARGE)
  const refusal = pictureRefusal(picture, sha256)
  if (refusal) throw refusal
  const size = picture.length
  if (lacksFile(exchange, id, sha256)) {
    const space = await reserve(exchange, size)
    const into = intoSession(exchange, id, size, sha256)
    await blobs.put([picture], sha256, MAX_PICTURE_BYTES, into).finally(space.done)
    if (!store.roomKeys(id)) await removedMeanwhile(exchange, id)
    metrics.inc('kestrin_pictures_total')
  }
  sendJson(response, 201, { sha256, size })
}

function pictureRefusal(picture: Buffer, sha256: string): StatusError | null {
  if (hash('sha256', picture) !== sha256) {
    return new StatusError(400, 'content does not match sha256')
  }
  const problem = pictureProblem(picture)
  return problem === null ? null : new StatusError(415, `Not a profile picture: ${problem}.`)
}
