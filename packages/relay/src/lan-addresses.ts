// The addresses under which other computers of the local network may reach this one, the likeliest
// first: a relay that listens everywhere puts them into its links.
import { createSocket } from 'node:dgram'
import { once } from 'node:events'
import { networkInterfaces } from 'node:os'

export interface Candidate {
  /** The network interface, as the system calls it. */
  name: string
  address: string
  mac?: string
}

const VIRTUAL =
  /vethernet|hyper-v|wsl|docker|virtualbox|vbox|vmware|vmnet|parallels|loopback|npcap|bluetooth|host-only/i
const VPN = /tailscale|zerotier|hamachi|wireguard|openvpn|tap-|\btap\b|tun|vpn|nordlynx|utun/i
const HYPERV_MAC = /^00:15:5d/i

// Reserved for documentation: no computer has it, and the route to it is the default one.
const FAR_AWAY = '192.0.2.1'

export function candidates(): Candidate[] {
  const found: Candidate[] = []
  for (const [name, addresses] of Object.entries(networkInterfaces())) {
    for (const { family, internal, address, mac } of addresses ?? []) {
      if (family === 'IPv4' && !internal) found.push({ name, address, mac })
    }
  }
  return found
}

/** This computer's address on its default route. Connecting a UDP socket sends nothing. */
async function primaryAddress(): Promise<string | null> {
  const socket = createSocket('udp4')
  try {
    const connected = once(socket, 'connect')
    socket.connect(53, FAR_AWAY)
    await connected
    const { address } = socket.address()
    return address === '0.0.0.0' ? null : address
  } catch {
    return null
  } finally {
    socket.close()
  }
}

export function isPrivate(address: string): boolean {
  const [first, second] = address.split('.').map(Number) as [number, number]
  return (
    first === 10 ||
    (first === 192 && second === 168) ||
    (first === 172 && second >= 16 && second <= 31)
  )
}

export function rankAddresses(found: readonly Candidate[], primary: string | null): string[] {
  const score = ({ name, address, mac }: Candidate): number => {
    if (address === primary) return 0
    if (address.startsWith('169.254.')) return 50
    if (VIRTUAL.test(name) || (mac && HYPERV_MAC.test(mac))) return 40
    if (VPN.test(name) || address.startsWith('100.')) return 30
    return isPrivate(address) ? 10 : 20
  }
  const ranked = found
    .map((candidate) => ({ address: candidate.address, score: score(candidate) }))
    .sort((a, b) => a.score - b.score)
  return [...new Set(ranked.map(({ address }) => address))]
}

export async function lanAddresses(): Promise<string[]> {
  return rankAddresses(candidates(), await primaryAddress())
}
