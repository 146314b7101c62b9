// A session's bans, and the secrets by which installations prove their ids.
import type { DatabaseSync } from 'node:sqlite'
import { isPlainObject, parseJson } from '@vantoro/core'
import type { BanEntry } from './types.ts'

export const peerWordsKey = (roomId: string): string => `peer-words:${roomId}`

export class People {
  private readonly sql

  constructor(db: DatabaseSync) {
    this.sql = {
      loadBans: db.prepare('SELECT bans FROM room_bans WHERE room_id = ?'),
      saveBans: db.prepare('INSERT OR REPLACE INTO room_bans (room_id, bans) VALUES (?, ?)'),
      loadWords: db.prepare('SELECT value FROM meta WHERE key = ?'),
      saveWords: db.prepare('INSERT OR REPLACE INTO meta (key, value) VALUES (?, ?)'),
    }
  }

  loadBans(roomId: string): BanEntry[] {
    const stored = parseJson(String(this.sql.loadBans.get(roomId)?.['bans']))
    return Array.isArray(stored) ? stored.filter(isBan) : []
  }

  saveBans(roomId: string, bans: readonly BanEntry[]): void {
    this.sql.saveBans.run(roomId, JSON.stringify(bans))
  }

  loadPeerWords(roomId: string): Map<string, string> {
    const stored = parseJson(String(this.sql.loadWords.get(peerWordsKey(roomId))?.['value']))
    const words = new Map<string, string>()
    if (!isPlainObject(stored)) return words
    for (const [id, word] of Object.entries(stored)) {
      if (typeof word === 'string') words.set(id, word)
    }
    return words
  }

  savePeerWords(roomId: string, words: ReadonlyMap<string, string>): void {
    this.sql.saveWords.run(peerWordsKey(roomId), JSON.stringify(Object.fromEntries(words)))
  }
}

function isBan(value: unknown): value is BanEntry {
  if (!isPlainObject(value)) return false
  const { id, name, by, at, word, account, peer } = value
  return (
    [id, name, by].every((text) => typeof text === 'string') &&
    typeof at === 'number' &&
    [word, account, peer].some((held) => typeof held === 'string')
  )
}
