/** No program asks for web pages at the ports of some old services, not even where a relay listens. */
const BAD_PORT = 'bad port'

/**
 * Why a request failed before any answer came. The HTTP client only says that it did; the reason is
 * behind that, and stands once for each address that was tried.
 */
export function whyUnreachable(error: unknown): string {
  let reason = String(error)
  let cause = error
  while (cause instanceof Error) {
    if (cause.message) reason = cause.message
    cause = cause instanceof AggregateError ? cause.errors[0] : cause.cause
  }
  return reason === BAD_PORT ? 'web connections to this port are blocked: choose another' : reason
}
