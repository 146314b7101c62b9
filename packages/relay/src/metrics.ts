// What the relay counts, as text that Prometheus reads.

const COUNTERS: [name: string, help: string][] = [
  ['kestrin_connections_total', 'Sessions joined over WebSocket'],
  ['kestrin_joins_refused_total', 'Joins refused (version, key, room, capacity)'],
  ['kestrin_batches_total', 'Batches sequenced'],
  ['kestrin_ops_total', 'Operations received'],
  ['kestrin_ops_dropped_total', 'Operations dropped by conflict rules or validation'],
  ['kestrin_messages_rejected_total', 'Malformed or rate-limited client messages'],
  ['kestrin_blob_bytes_total', 'Bytes of sample/set files uploaded'],
  [
    'kestrin_blob_refused_space_total',
    'Uploads refused because the disk would fall under its floor (KESTRIN_MIN_FREE_MB)',
  ],
  ['kestrin_blob_cutthrough_total', 'Downloads served while the file was still being uploaded'],
  ['kestrin_rooms_broken_total', 'Sessions reloaded after a failure'],
  [
    'kestrin_connections_refused_total',
    'WebSocket connections refused before joining (too many from one address, or shutting down)',
  ],
  ['kestrin_slow_consumers_total', 'Clients disconnected for not reading their messages'],
  ['kestrin_snapshots_total', 'Session snapshots saved'],
  [
    'kestrin_snapshot_ms_total',
    'Time spent saving snapshots, in milliseconds (divide by kestrin_snapshots_total)',
  ],
  ['kestrin_snapshot_failures_total', 'Session snapshots that failed to save'],
  [
    'kestrin_direct_messages_total',
    "Direct messages passed from one peer to another (a lent plug-in's pictures, input and sound)",
  ],
  ['kestrin_direct_bytes_total', 'Bytes of direct messages passed on'],
  [
    'kestrin_direct_dropped_total',
    "Direct messages dropped (malformed, over a peer's limits, for nobody in the session, or for a peer with too much waiting)",
  ],
  ['kestrin_peers_removed_total', 'People the host removed from a session (without a ban)'],
  ['kestrin_peers_banned_total', 'People the host removed and banned'],
  ['kestrin_pictures_total', 'Profile pictures uploaded into sessions'],
  ['kestrin_merges_total', 'Merge batches of offline work applied'],
  [
    'kestrin_merges_stale_total',
    'Merge batches refused because the session changed meanwhile (the client merges again)',
  ],
  [
    'kestrin_peers_replaced_total',
    'Connections closed because the same computer joined again (its old connection had died without closing)',
  ],
  [
    'kestrin_host_replacements_refused_total',
    "Hellos that named the host's installation without the owner key: the host's connection was kept",
  ],
  [
    'kestrin_peer_words_refused_total',
    "Hellos that said a known installation's ID without its word: they joined as an installation without an ID",
  ],
  [
    'kestrin_rooms_removed_total',
    "Sessions removed on request, with their files (by their host, or on the maker's hosted relay by its operator)",
  ],
  [
    'kestrin_blob_refused_session_full_total',
    "Uploads refused because the session's files would pass the ceiling for one session (KESTRIN_MAX_SESSION_MB, hosted relay only)",
  ],
]

export class Metrics {
  private readonly counters = new Map<string, number>()
  private readonly gauges = new Map<string, () => number>()
  /** What is exported, in this order. */
  private readonly help = new Map<string, string>()

  constructor() {
    for (const [name, help] of COUNTERS) this.describe(name, help)
  }

  describe(name: string, help: string): void {
    this.help.set(name, help)
  }

  inc(name: string, by = 1): void {
    this.counters.set(name, (this.counters.get(name) ?? 0) + by)
  }

  gauge(name: string, help: string, read: () => number): void {
    this.describe(name, help)
    this.gauges.set(name, read)
  }

  get(name: string): number {
    return this.counters.get(name) ?? this.gauges.get(name)?.() ?? 0
  }

  /** The Prometheus text exposition format 0.0.4. */
  render(): string {
    let text = ''
    for (const [name, help] of this.help) {
      const read = this.gauges.get(name)
      text += `# HELP ${name} ${help}\n`
      text += `# TYPE ${name} ${read ? 'gauge' : 'counter'}\n`
      text += `${name} ${read ? read() : (this.counters.get(name) ?? 0)}\n`
    }
    return text
  }
}
