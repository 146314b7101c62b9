// Each installation proves its id to a session with a secret. The first secret seen for an id counts; a
// peer that later claims the id without it joins anonymously, and so can't replace that computer's
// connections.
import { timingSafeEqual } from 'node:crypto'
import type { Role } from '@vantoro/core'
import { errorText } from '../logger.ts'
import type { RoomContext } from './room-context.ts'

const MAX_PEER_WORDS = 2048

export class InstallationSecrets {
  private readonly context: RoomContext
  /** Replaced as a whole once stored, so that memory never runs ahead of the disk. */
  private words: ReadonlyMap<string, string>
  private wordsFullSaid = false

  constructor(context: RoomContext) {
    this.context = context
    this.words = context.store.loadPeerWords(context.id)
  }

  /** Whether a connection may call itself this installation. The host's secret always counts. */
  proves(peerId: string, word: string | undefined, as: Role | 'host'): boolean {
    const known = this.words.get(peerId)
    if (known === undefined || as === 'host') {
      // A viewer's id is never told to anyone: only edits name an installation.
      if (word === undefined || word === known || as === 'viewer') return true
      return this.keepWord(peerId, word) || as === 'host'
    }
    if (word !== undefined && sameText(word, known)) return true
    const { log, metrics } = this.context
    log.warn("a hello said a known installation's ID without its word: it goes without one", {
      word: word === undefined ? 'none' : 'another',
    })
    metrics.inc('kestrin_peer_words_refused_total')
    return false
  }

  /** False when there is no room for it: anybody could say the id then. */
  private keepWord(peerId: string, word: string): boolean {
    const { id, log, store } = this.context
    if (!this.words.has(peerId) && this.words.size >= MAX_PEER_WORDS) {
      if (!this.wordsFullSaid) {
        log.warn("this session keeps no more installations' words", { kept: this.words.size })
      }
      this.wordsFullSaid = true
      return false
    }
    const words = new Map(this.words).set(peerId, word)
    try {
      store.savePeerWords(id, words)
      this.words = words
    } catch (error) {
      log.error("keeping an installation's word failed", { error: errorText(error) })
    }
    return true
  }
}

/** A constant-time comparison. */
function sameText(a: string, b: string): boolean {
  const [left, right] = [Buffer.from(a), Buffer.from(b)]
  return left.length === right.length && timingSafeEqual(left, right)
}
