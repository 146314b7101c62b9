// The notice that a collaborator's device isn't part of the person's edition of Live.
import { listed } from './listed.ts'

export interface FoundDevice {
  key: string
  name: string
  /** It is a Max for Live device. */
  max?: boolean
}

export function editionNotice(
  device: string,
  found: readonly [FoundDevice, ...FoundDevice[]],
  editionLabel: string,
  /** They are inside the device, which itself is included. */
  inside: boolean,
  closesBox: boolean,
): string {
  const several = found.length > 1
  const nameOf = ({ name, max }: FoundDevice): string =>
    max ? `the Max for Live device “${name}”` : name
  const them = several ? 'them' : 'it'
  const box = closesBox ? `. Vantoro closes Live's message about ${them} for you` : ''
  const demo =
    `may open this Set in its demo mode (no saving) until ${several ? "they're" : "it's"} ` +
    `removed. Deleting ${them} here deletes ${them} for everyone${box}`
  const reason = found.every(({ max }) => max)
    ? `Live doesn't run ${several ? 'their patches' : 'its patch'} here, and ${demo}`
    : `Live ${demo}`
  if (inside) {
    const names = listed(found.map(nameOf))
    return (
      `A collaborator added “${device}”, with ${names} inside, which your ${editionLabel} ` +
      `doesn't include: ${reason}`
    )
  }
  const [first] = found
  if (first.max) {
    return (
      `A collaborator added “${first.name}”, a Max for Live device your ${editionLabel} ` +
      `doesn't include: ${reason}`
    )
  }
  const shown = device === first.name ? device : `“${device}” (${first.name})`
  return `A collaborator added ${shown}, which your ${editionLabel} doesn't include: ${reason}`
}
