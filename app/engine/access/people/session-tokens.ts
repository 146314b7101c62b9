// Tokens by which a session's relay recognises someone, also after a ban, without learning who they
// are: each is a hash specific to one session.
import { createHash } from 'node:crypto'
import { ACCOUNT_LABEL, PEER_LABEL } from '../labels.ts'

const IPV4 = /^\d{1,3}(\.\d{1,3}){3}$/

const hashOfLines = (...lines: string[]): string =>
  createHash('sha256').update(lines.join('\n')).digest('base64url')

export const accountToken = (room: string, accountId: string): string =>
  hashOfLines(ACCOUNT_LABEL, room, accountId)

/** `secret` is this installation's. */
export const peerWord = (server: string, room: string, secret: string): string =>
  hashOfLines(PEER_LABEL, serverName(server), room, secret)

/** A local relay changes its address with the network: all of them count as one. */
function serverName(server: string): string {
  const host = URL.parse(server)?.hostname.toLowerCase() ?? ''
  const isLocal =
    IPV4.test(host) ||
    host.startsWith('[') ||
    !host.includes('.') ||
    /\.(localhost|local)$/.test(host)
  return isLocal ? '' : host
}
