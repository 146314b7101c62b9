// Why a request got no answer, as a reason code.

export type NetworkReason = 'no-network' | 'tls' | 'refused' | 'timeout' | 'unknown'

const NO_NAME = ['ENOTFOUND', 'EAI_AGAIN', 'EAI_FAIL', 'EAI_NONAME', 'EAI_NODATA']
const NO_ROUTE = ['ENETUNREACH', 'ENETDOWN', 'EHOSTUNREACH', 'EHOSTDOWN', 'ENONET']

/** The first reason that one of the codes fits counts: a time-out may hide that there is no network. */
const REASONS: readonly [NetworkReason, codes: readonly string[], prefixes?: readonly string[]][] =
  [
    ['no-network', [...NO_NAME, ...NO_ROUTE]],
    [
      'tls',
      [
        'UNABLE_TO_VERIFY_LEAF_SIGNATURE',
        'UNABLE_TO_GET_ISSUER_CERT',
        'UNABLE_TO_GET_ISSUER_CERT_LOCALLY',
        'DEPTH_ZERO_SELF_SIGNED_CERT',
        'SELF_SIGNED_CERT_IN_CHAIN',
        'CERT_HAS_EXPIRED',
        'CERT_NOT_YET_VALID',
        'CERT_UNTRUSTED',
        'CERT_REVOKED',
        'HOSTNAME_MISMATCH',
        'EPROTO',
      ],
      ['ERR_TLS_', 'ERR_SSL_'],
    ],
    ['refused', ['ECONNREFUSED', 'ECONNRESET', 'UND_ERR_SOCKET']],
    [
      'timeout',
      [
        'ETIMEDOUT',
        'UND_ERR_CONNECT_TIMEOUT',
        'UND_ERR_HEADERS_TIMEOUT',
        'UND_ERR_BODY_TIMEOUT',
        'ABORT_ERR',
        'TimeoutError',
        'AbortError',
      ],
    ],
  ]

const MOST_CAUSES = 5

export function reasonOf(error: unknown): NetworkReason {
  const codes = codesOf(error)
  const fitting = REASONS.find(([, known, prefixes = []]) =>
    codes.some(
      (code) => known.includes(code) || prefixes.some((prefix) => code.startsWith(prefix)),
    ),
  )
  return fitting?.[0] ?? 'unknown'
}

/** This computer's network works, but the other computer isn't on it. */
export const hostIsGone = (error: unknown): boolean =>
  codesOf(error).some((code) => code === 'EHOSTUNREACH' || code === 'EHOSTDOWN')

/** Every code along an error's causes, and of each address that was tried. */
function codesOf(error: unknown): string[] {
  const codes: string[] = []
  let cause = error
  for (let depth = 0; depth < MOST_CAUSES && cause instanceof Error; depth++) {
    const { code, name } = cause as { code?: unknown; name: string }
    if (typeof code === 'string') codes.push(code)
    if (name === 'TimeoutError' || name === 'AbortError') codes.push(name)
    if (cause instanceof AggregateError) codes.push(...cause.errors.flatMap(codesOf))
    ;({ cause } = cause)
  }
  return codes
}
