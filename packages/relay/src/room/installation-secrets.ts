// Each installation proves its id to a session with a secret. The first secret seen for an id counts; a
// peer that later claims the id without it joins anonymously, and so can't replace that computer's
// connections.
import { timingSafeEqual } from 'node:crypto'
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
  proves(peerId: string, word: string | undefined, host: boolean): boolean {
    const known = this.words.get(peerId)
    if (known === undefined || host) {
      if (word !== undefined && word !== known) this.keepWord(peerId, word)
      return true
    }
    if (word !== undefined && sameText(word, known)) return true
    const { log, metrics } = this.context
    log.warn("a hello said a known installation's ID without its word: it goes without one", {
      word: word === undefined ? 'none' : 'another',
    })
    metrics.inc('kestrin_peer_words_refused_total')
    return false
  }

  private keepWord(peerId: string, word: string): void {
    const { id, log, store } = this.context
    if (!this.words.has(peerId) && this.words.size >= MAX_PEER_WORDS) {
      if (!this.wordsFullSaid) {
        log.warn("this session keeps no more installations' words", { kept: this.words.size })
      }
      this.wordsFullSaid = true
      return
    }
    const words = new Map(this.words).set(peerId, word)
    try {
      store.savePeerWords(id, words)
      this.words = words
    } catch (error) {
      log.error("keeping an installation's word failed", { error: errorText(error) })
    }
  }
}

/** A constant-time comparison. */
function sameText(a: string, b: string): boolean {
  const [left, right] = [Buffer.from(a), Buffer.from(b)]
  return left.length === right.length && timingSafeEqual(left, right)
}
