// Recognises the peer who pressed Record, while that is shared. Whoever connects again has another client id: then their
// name decides, unless that peer was connected at the press already.
import type { PeerInfo } from '@vantoro/core'

export interface RecordPress {
  /** The number of the press. */
  n: number
  by: Pick<PeerInfo, 'clientId' | 'name'>
  /** The client ids of all who were connected at the press. */
  connected: ReadonlySet<string>
}

export const recordPress = (n: number, by: PeerInfo, peers: readonly PeerInfo[]): RecordPress => ({
  n,
  by,
  connected: new Set(peers.map(({ clientId }) => clientId)),
})

export const hasPressed = ({ by, connected }: RecordPress, { clientId, name }: PeerInfo): boolean =>
  clientId === by.clientId || (name === by.name && !connected.has(clientId))
