/**
 * Why a request failed before any answer came. The HTTP client only says that it did; the reason is
 * behind that, and stands once for each address that was tried.
 */
export function whyUnreachable(error: unknown): string {
  let reason = error
  while (reason instanceof Error) {
    const next = reason instanceof AggregateError ? reason.errors[0] : reason.cause
    if (!(next instanceof Error)) return reason.message
    reason = next
  }
  return String(reason)
}
