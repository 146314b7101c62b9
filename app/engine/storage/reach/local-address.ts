// Which relay addresses are this computer's own or lie on its network.

/** As a URL gives them. */
const LOCAL_HOSTS: ReadonlySet<string> = new Set(['localhost', '127.0.0.1', '[::1]'])

/** An unparsable address can't point to another computer. */
export function isLoopbackUrl(url: string): boolean {
  const host = URL.parse(url)?.hostname
  return host === undefined || LOCAL_HOSTS.has(host)
}

export function isLocalUrl(url: string): boolean {
  const host = URL.parse(url)?.hostname
  if (host === undefined) return false
  if (LOCAL_HOSTS.has(host) || host.endsWith('.local')) return true
  const [, a, b] = /^(\d+)\.(\d+)\.\d+\.\d+$/.exec(host)?.map(Number) ?? []
  if (a === undefined || b === undefined) return false
  return (
    a === 10 ||
    a === 127 ||
    (a === 172 && b >= 16 && b <= 31) ||
    (a === 192 && b === 168) ||
    (a === 169 && b === 254)
  )
}
