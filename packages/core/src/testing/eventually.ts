/**
 * Looks again and again until it holds. It ends with the test: otherwise one that timed out would go on
 * looking, and keep its process alive.
 */
export async function eventually(
  test: { readonly signal: AbortSignal },
  holds: () => unknown,
  everyMs = 1,
): Promise<void> {
  while (!(await holds())) {
    test.signal.throwIfAborted()
    await new Promise((resolve) => setTimeout(resolve, everyMs))
  }
}
