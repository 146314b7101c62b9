// Long work is written as a generator that yields now and then, so that a caller can spread it over time.

/** Runs the steps to their end without a pause. */
export function atOnce<T>(steps: Iterator<unknown, T>): T {
  for (;;) {
    const step = steps.next()
    if (step.done) return step.value
  }
}
