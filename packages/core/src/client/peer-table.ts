// The other people in the session, as the relay reports them.
import type { PeerIdentityMessage, PeerInfo, RelayMessage } from '../protocol/index.ts'

export class PeerTable {
  private readonly peers = new Map<string, PeerInfo>()

  list(): PeerInfo[] {
    return [...this.peers.values()]
  }

  replace(peers: PeerInfo[]): void {
    this.peers.clear()
    for (const peer of peers) this.peers.set(peer.clientId, peer)
  }

  /** Whether the message changed what is known. */
  apply(message: RelayMessage): boolean {
    switch (message.t) {
      case 'peer-join':
        this.peers.set(message.peer.clientId, message.peer)
        return true
      case 'peer-leave':
        this.peers.delete(message.clientId)
        return true
      case 'peer-removed':
        return this.peers.delete(message.clientId)
      case 'peer-focus':
        return this.update(message.clientId, (peer) => ({ ...peer, focus: message.focus }))
      case 'peer-identity':
        return this.update(message.clientId, (peer) => withIdentity(peer, message))
      default:
        return false
    }
  }

  private update(clientId: string, change: (peer: PeerInfo) => PeerInfo): boolean {
    const peer = this.peers.get(clientId)
    if (peer) this.peers.set(clientId, change(peer))
    return peer !== undefined
  }
}

/** An absent picture means that the peer has none now; an absent Live means that it stays. */
function withIdentity(peer: PeerInfo, message: PeerIdentityMessage): PeerInfo {
  const { picture: _, ...rest } = peer
  return {
    ...rest,
    name: message.name,
    color: message.color,
    ...(message.live && { live: message.live }),
    ...(message.picture && { picture: message.picture }),
  }
}
