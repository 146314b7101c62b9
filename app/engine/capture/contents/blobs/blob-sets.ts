// The blobs that were just put into Max devices. Live's answer and the word that shows the effect come
// in either order, and that word must not be taken for the person's edit.
import { readFileSync } from 'node:fs'
import type { Clock } from '@vantoro/core'
import { crcOf } from './blob-values.ts'

const OWN_FORM_MS = 10_000
const OWN_FORM_SENT_MS = 120_000
const GIVEN_MS = 5000
const SETS_KEPT = 8

interface PendingSet {
  sha: string
  sentAt: number
  wordBefore: string | undefined
  answeredAt?: number
  crc?: number
}

export interface GivenBlob {
  sha: string
  bytes: Buffer
}

interface DeviceSets {
  setAt: number
  /** Oldest first, as `given` is. */
  pending: PendingSet[]
  given: (GivenBlob & { at: number })[]
  /** Explained a word before Live had answered. */
  unproven?: PendingSet | undefined
}

export class BlobSets {
  private readonly clock: Clock
  private readonly devices = new Map<string, DeviceSets>()

  constructor(clock: Clock) {
    this.clock = clock
  }

  noteSetting(id: string, sha: string, wordBefore: string | undefined, path: string): void {
    const now = this.clock.monotonic()
    const device = this.touch(id)
    device.pending = [...device.pending, { sha, sentAt: now, wordBefore }].slice(-SETS_KEPT)
    try {
      const blob = { sha, bytes: readFileSync(path), at: now }
      device.given = [...this.givenLately(id), blob].slice(-SETS_KEPT)
    } catch {
      // Live won't read it either, and will say so.
    }
  }

  noteSet(id: string, ok: boolean, word?: string, crc?: number, sha?: string): void {
    const pending = (ok ? this.touch(id) : this.devices.get(id))?.pending ?? []
    const index = pending.findIndex(
      (set) => set.answeredAt === undefined && (sha === undefined || set.sha === sha),
    )
    const set = pending[index]
    if (!set) return
    set.answeredAt = this.clock.monotonic()
    if (crc !== undefined) set.crc = crc >>> 0
    const effectSeen =
      set.crc === undefined
        ? word !== set.wordBefore
        : crcOf(word) === set.crc || crcOf(set.wordBefore) === set.crc
    if (!ok || effectSeen) pending.splice(index, 1)
  }

  takeOwnForm(id: string, word: string): string | undefined {
    const device = this.devices.get(id)
    if (!device) return undefined
    const now = this.clock.monotonic()
    const current = device.pending.filter(({ sentAt, answeredAt }) =>
      answeredAt === undefined ? now - sentAt <= OWN_FORM_SENT_MS : now - answeredAt <= OWN_FORM_MS,
    )
    const chosen =
      current.find(({ crc }) => crc === crcOf(word)) ??
      current.find(({ answeredAt }) => answeredAt === undefined) ??
      current.find(({ crc }) => crc === undefined)
    device.pending = chosen ? current.slice(current.indexOf(chosen) + 1) : current
    if (chosen) device.unproven = chosen.answeredAt === undefined ? chosen : undefined
    return chosen?.sha
  }

  /** Live refused the blob: what it was told with, when a later word was taken for the blob's effect. */
  refuted(id: string, sha: string | undefined): Pick<PendingSet, 'wordBefore'> | undefined {
    const device = this.devices.get(id)
    const set = device?.unproven
    if (!set || set.sha !== sha) return undefined
    device.unproven = undefined
    return set
  }

  givenLately(id: string): DeviceSets['given'] {
    const now = this.clock.monotonic()
    return this.devices.get(id)?.given.filter(({ at }) => now - at <= GIVEN_MS) ?? []
  }

  setLately(id: string, ms: number): boolean {
    const device = this.devices.get(id)
    return device !== undefined && this.clock.monotonic() - device.setAt <= ms
  }

  forget(id: string): void {
    this.devices.delete(id)
  }

  private touch(id: string): DeviceSets {
    const device = this.devices.get(id) ?? { setAt: 0, pending: [], given: [] }
    device.setAt = this.clock.monotonic()
    this.devices.set(id, device)
    return device
  }
}
