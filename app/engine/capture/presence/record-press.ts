// Who pressed Record, while that is shared. Whoever's line broke since comes back with another client id: then their name
// tells, unless somebody else had it already.
import type { PeerInfo } from '@vantoro/core'

export interface RecordPress {
  /** The number of the press. */
  n: number
  by: Pick<PeerInfo, 'clientId' | 'name'>
  /** The client ids of all who were there. */
  there: ReadonlySet<string>
}

export const recordPress = (n: number, by: PeerInfo, peers: readonly PeerInfo[]): RecordPress => ({
  n,
  by,
  there: new Set(peers.map(({ clientId }) => clientId)),
})

export const hasPressed = ({ by, there }: RecordPress, { clientId, name }: PeerInfo): boolean =>
  clientId === by.clientId || (name === by.name && !there.has(clientId))
