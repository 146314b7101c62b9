// What operators and other programs ask of the relay itself.
import { CHECKSUM_VERSION, FEATURES, PROTOCOL_VERSION } from '@vantoro/core'
import { StatusError } from '../errors.ts'
import type { Store } from '../store/index.ts'
import type { Route } from './exchange.ts'
import { FILES } from './file-parts.ts'
import { sendJson } from './requests.ts'
import { bearer, sameSecret } from './secrets.ts'

export const sendHealth: Route = ({ response }) => sendJson(response, 200, { ok: true })

export const sendReadiness: Route = ({ draining, response, store }) => {
  const ok = !draining() && answers(store)
  sendJson(response, ok ? 200 : 503, { ok })
}

function answers(store: Store): boolean {
  try {
    return store.ping()
  } catch {
    return false
  }
}

export const sendMetrics: Route = ({ config, metrics, request, response }) => {
  if (config.metricsToken !== null && !sameSecret(bearer(request), config.metricsToken)) {
    throw new StatusError(401, 'unauthorized')
  }
  const text = metrics.render()
  response.writeHead(200, {
    'Content-Type': 'text/plain; version=0.0.4',
    'Content-Length': Buffer.byteLength(text),
  })
  response.end(text)
}

export const sendInfo: Route = ({ config, response, urls }) =>
  sendJson(response, 200, {
    name: 'kestrin',
    version: config.version,
    protocol: PROTOCOL_VERSION,
    checksum: CHECKSUM_VERSION,
    features: FEATURES,
    roomCreation: config.createToken === null ? 'open' : 'token',
    maxBlobBytes: config.maxBlobBytes,
    files: FILES,
    urls: urls(),
  })
