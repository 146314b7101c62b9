// Bounds a Map or a Set, which keep their entries in the order of insertion.

export function dropOldest<Key>(entries: Map<Key, unknown> | Set<Key>, most: number): void {
  if (entries.size <= most) return
  for (const oldest of entries.keys()) {
    entries.delete(oldest)
    if (entries.size <= most) return
  }
}

/** Makes the entry the newest one, and drops the oldest beyond `most`. */
export function keepLatest<Key, Value>(
  entries: Map<Key, Value>,
  key: Key,
  value: Value,
  most: number,
): void {
  entries.delete(key)
  entries.set(key, value)
  dropOldest(entries, most)
}
