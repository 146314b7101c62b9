// Addresses of a relay on this computer: which are this computer's, and which invite links carry.
import { networkInterfaces } from 'node:os'
import { withoutTrailingSlashes } from '../../live/index.ts'

export const ownAddresses = (): string[] =>
  Object.values(networkInterfaces()).flatMap((list = []) =>
    list.filter(({ family }) => family === 'IPv4').map(({ address }) => address),
  )

/** The relay's address for a value that the person gave: a whole address, or a host alone. */
export function advertised(value: string | undefined, port: string): string | undefined {
  if (!value) return undefined
  if (/^https?:\/\//i.test(value)) return withoutTrailingSlashes(value)
  return `http://${value}${port && `:${port}`}`
}
