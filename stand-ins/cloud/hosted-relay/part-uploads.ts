// Takes a large file in numbered parts, which outlast a broken connection, and hands the whole to the
// relay, which checks its hash.
import { isPlainObject, parseJson } from '@vantoro/core'
import type { RunningRelay } from '@vantoro/relay'
import { bearerOf, refusal } from '../route.ts'
import type { CloudRequest, CloudResponse, Route } from '../route.ts'

export interface FileLimits {
  /** The largest file that goes in one request. */
  single: number
  parts: number
}

interface Upload {
  id: string
  size: number
  parts: Map<number, Buffer>
}

type PutFile = (path: string, key: string, bytes: Buffer) => Promise<CloudResponse>
/** `file` is the file's own address. */
type Step = (file: string, request: CloudRequest) => CloudResponse | Promise<CloudResponse>

const OTHER_PARTS = refusal(409, 'The relay holds other parts of this file.')

export class PartUploads {
  readonly limits: FileLimits
  /** The numbers of the parts that arrived, in order. */
  readonly received: number[] = []
  readonly routes: Route[] = [
    this.route('POST', '', (file, request) => this.start(file, request)),
    this.route('PUT', '/(\\d+)', (file, request) => this.takePart(file, request)),
    this.route('POST', '/done', (file, request) => this.finish(file, request)),
  ]
  private readonly relay: () => RunningRelay
  private readonly put: PutFile
  private readonly uploads = new Map<string, Upload>()
  private started = 0

  constructor(relay: () => RunningRelay, limits: FileLimits, put: PutFile) {
    this.relay = relay
    this.limits = limits
    this.put = put
  }

  private route(method: Route['method'], ending: string, step: Step): Route {
    const answer: Route['answer'] = (request) => {
      const [room = '', sha256 = ''] = request.params
      const { store, rooms } = this.relay()
      const keys = store.roomKeys(room)
      if (!keys) return refusal(404, 'There is no such session.')
      const role = rooms.authenticate(keys, bearerOf(request))
      if (role !== 'editor') return refusal(role ? 403 : 401, 'This key may not add files.')
      return step(`/api/rooms/${room}/blobs/${sha256}`, request)
    }
    const path = new RegExp(`^/api/rooms/([^/]+)/blobs/([0-9a-f]{64})/parts${ending}$`)
    return { method, path, answer }
  }

  private start(file: string, { body, params: [room = '', sha256 = ''] }: CloudRequest) {
    const asked = parseJson(body.toString())
    const size = isPlainObject(asked) ? asked.size : undefined
    if (typeof size !== 'number' || size <= 0) return refusal(400, "The file's size is missing.")
    if (this.relay().store.roomHasBlob(room, sha256) !== null)
      return { status: 200, json: { done: true } }
    if (this.uploads.get(file)?.size !== size)
      this.uploads.set(file, { id: `upload-${++this.started}`, size, parts: new Map() })
    const { id, parts } = this.uploads.get(file)!
    const json = { upload: id, partBytes: this.limits.parts, parts: [...parts.keys()] }
    return { status: 200, json }
  }

  private takePart(file: string, { body, headers, params }: CloudRequest): CloudResponse {
    const upload = this.uploads.get(file)
    if (!upload || headers['x-kestrin-upload'] !== upload.id) return OTHER_PARTS
    const number = Number(params[2])
    const length = Math.min(this.limits.parts, upload.size - (number - 1) * this.limits.parts)
    if (number < 1 || length <= 0 || body.length !== length)
      return refusal(400, 'That is no part of this file.')
    upload.parts.set(number, body)
    this.received.push(number)
    return { status: 201 }
  }

  private finish(file: string, request: CloudRequest): CloudResponse | Promise<CloudResponse> {
    const upload = this.uploads.get(file)
    if (!upload || upload.parts.size < upload.size / this.limits.parts) return OTHER_PARTS
    this.uploads.delete(file)
    const parts = [...upload.parts].sort(([a], [b]) => a - b).map(([, bytes]) => bytes)
    return this.put(file, bearerOf(request), Buffer.concat(parts))
  }
}
