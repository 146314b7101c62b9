/** The `code` of a system error ("ENOENT") or of one of our own; undefined when it has none. */
export function errorCode(error: unknown): string | undefined {
  const code = (error as { code?: unknown } | null | undefined)?.code
  return typeof code === 'string' ? code : undefined
}

export const messageOf = (error: unknown): string =>
  error instanceof Error ? error.message : String(error)
