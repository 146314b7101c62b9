// `fl.json`: which program the app works with, and the FL sessions joined lately.
import { readFileSync } from 'node:fs'
import { mkdir } from 'node:fs/promises'
import { dirname } from 'node:path'
import { messageOf, parseJson } from '@vantoro/core'
import type { Logger } from '@vantoro/core'
import { writeJsonAtomic } from '../live/index.ts'
import { isRecord, listOf, recordOf, textOf } from './values.ts'

const RECENT = 12

export type FlRecent = { id: string; name: string; link: string; server: string; lastUsed: number }

/**
 * A missing, unreadable or malformed file gives undefined, which `recordOf` turns into an empty
 * record, so the app starts with 'fl' and no sessions.
 */
function read(path: string): unknown {
  try {
    return parseJson(readFileSync(path, 'utf8'))
  } catch {
    return undefined
  }
}

export class FlSettings {
  daw: 'fl' | 'live'
  recent: FlRecent[]
  private readonly path: string
  private readonly log: Logger
  private saving = Promise.resolve()

  constructor(path: string, log: Logger) {
    const { daw, recent } = recordOf(read(path))
    this.path = path
    this.log = log
    this.daw = daw === 'live' ? 'live' : 'fl'
    // The cut comes before the filter: a broken entry among the first twelve leaves a shorter
    // list, and a thirteenth doesn't move up.
    this.recent = listOf(recent)
      .slice(0, RECENT)
      .filter(isRecord)
      .map(({ id, name, link, server, lastUsed }) => ({
        id: textOf(id),
        name: textOf(name),
        link: textOf(link),
        server: textOf(server),
        lastUsed: typeof lastUsed === 'number' ? lastUsed : 0,
      }))
  }

  choose(daw: 'fl' | 'live'): Promise<void> {
    this.daw = daw
    return this.save()
  }

  remember(entry: FlRecent): Promise<void> {
    // A known id moves to the front with its new details. With twelve stored, a new id makes
    // thirteen and the oldest drops off.
    this.recent = [entry, ...this.recent.filter(({ id }) => id !== entry.id)].slice(0, RECENT)
    return this.save()
  }

  forget(id: unknown): Promise<void> {
    this.recent = this.recent.filter((entry) => entry.id !== id)
    return this.save()
  }

  private save(): Promise<void> {
    // Saves run one after another, and each reads the fields when its turn to write comes, so a
    // queued save writes the latest state. The catch keeps the chain resolved: a failed save is
    // logged, later ones still run, and callers get no rejection.
    this.saving = this.saving
      .then(() => mkdir(dirname(this.path), { recursive: true }))
      .then(() => writeJsonAtomic(this.path, { daw: this.daw, recent: this.recent }))
      .catch((error: unknown) =>
        this.log.warn("FL Studio: couldn't save its settings", { error: messageOf(error) }),
      )
    return this.saving
  }
}
