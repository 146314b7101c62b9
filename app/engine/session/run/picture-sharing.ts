// The pictures of a running session: this person's goes to the relay, and the peers' are fetched.
import type { SyncClient } from '@vantoro/core'
import { SessionPictures } from '../../access/index.ts'
import type { SessionPicturesOptions } from '../../access/index.ts'

export class PictureSharing extends SessionPictures {
  private readonly client: SyncClient
  private changes = 0

  constructor(client: SyncClient, options: Omit<SessionPicturesOptions, 'key'>) {
    super({ ...options, key: () => client.key })
    this.client = client
    client.on('peers', (peers) => this.want(peers.map(({ picture }) => picture)))
  }

  /** Before the client connects. */
  start(): void {
    const { picture } = this.client.identity
    if (picture) void this.share(picture)
  }

  /** The peers hear of a picture once the relay has it. */
  async set(picture: string | null): Promise<void> {
    const change = ++this.changes
    if (picture) await this.share(picture)
    // A slow upload must not undo a later choice.
    if (change !== this.changes) return
    const { name, color } = this.client.identity
    this.client.setIdentity(name, color, picture)
  }
}
