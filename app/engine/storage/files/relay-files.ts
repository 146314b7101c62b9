// Which files the session's relay holds. Thousands of samples come up at once when a Set is opened, so
// they are asked about together.
import { SHA256_RE, pause } from '@vantoro/core'
import type { Clock } from '@vantoro/core'
import type { RelayApi } from '../relay/index.ts'

/** The relay accepts twice as many. */
const MOST_HASHES = 5000
const GATHER_MS = 20

interface Question {
  hashes: Set<string>
  missing: Promise<Set<string>>
}

export class RelayFiles {
  readonly api: RelayApi
  readonly room: string
  /** The relay may hand out a new one. */
  key: string
  private readonly clock: Clock
  private next: Question | null = null

  constructor(api: RelayApi, room: string, key: string, clock: Clock) {
    this.api = api
    this.room = room
    this.key = key
    this.clock = clock
  }

  async has(sha256: string): Promise<boolean> {
    this.next ??= this.gather()
    const { hashes, missing } = this.next
    hashes.add(sha256)
    return !(await missing).has(sha256)
  }

  /** Those that the relay lacks, in their order. */
  async missing(sha256s: readonly string[]): Promise<string[]> {
    // An invalid hash can't exist, and would make the relay refuse the whole request.
    const askable = sha256s.filter((sha256) => SHA256_RE.test(sha256))
    const lacking = new Set<string>()
    for (let at = 0; at < askable.length; at += MOST_HASHES) {
      const part = askable.slice(at, at + MOST_HASHES)
      for (const sha256 of await this.missingOf(part)) lacking.add(sha256)
    }
    return sha256s.filter((sha256) => lacking.has(sha256) || !SHA256_RE.test(sha256))
  }

  private async missingOf(sha256s: string[]): Promise<string[]> {
    const { api, room, key } = this
    const listed = await api.missingBlobs(room, key, sha256s)
    if (listed) return listed
    const missing: string[] = []
    for (const sha256 of sha256s) {
      if (!(await api.hasBlob(room, key, sha256))) missing.push(sha256)
    }
    return missing
  }

  private gather(): Question {
    const hashes = new Set<string>()
    const missing = pause(this.clock, GATHER_MS).then(async () => {
      this.next = null
      return new Set(await this.missing([...hashes]))
    })
    return { hashes, missing }
  }
}
