// Offers the session whose link the person copied. Each method answers whether the offer changed.
import { formatLink, parseInvite } from '../links/index.ts'
import type { LinkParts } from '../links/index.ts'

export interface InviteOffer {
  room: string
  link: string
  name: string
  host?: string
}

type CheckLink = (
  link: LinkParts,
) => Promise<{ name: string; host?: string | undefined } | undefined>

export class InviteOffers {
  current: InviteOffer | null = null

  private readonly checkLink: CheckLink
  private readonly dismissed = new Set<string>()
  /** Of the newest look, while it waits. */
  private checking: LinkParts | undefined

  constructor(checkLink: CheckLink) {
    this.checkLink = checkLink
  }

  async look(text: string, skip: (room: string) => boolean): Promise<boolean> {
    const invite = parseInvite(text)
    const link = invite?.kind === 'session' ? invite.link : undefined
    if (link && link.room === this.checking?.room) return false
    if (link && link.room === this.current?.room) return false
    this.checking = undefined
    const unwanted = (room: string) => this.dismissed.has(room) || skip(room)
    if (!link || unwanted(link.room)) return this.set(null)

    this.checking = link
    const found = await this.checkLink(link).catch(() => undefined)
    if (this.checking !== link) return false
    this.checking = undefined
    const { server, room, key } = link
    if (!found || unwanted(room)) return this.set(null)
    const host = found.host || invite?.host
    return this.set({
      room,
      link: formatLink(server, room, key),
      name: found.name,
      ...(host && { host }),
    })
  }

  /** For as long as the engine runs. */
  dismiss(room: string): boolean {
    this.dismissed.add(room)
    return this.drop(room)
  }

  drop(room: string): boolean {
    return this.current?.room === room && this.set(null)
  }

  private set(offer: InviteOffer | null): boolean {
    const changed = JSON.stringify(offer) !== JSON.stringify(this.current)
    this.current = offer
    return changed
  }
}
