// The texts about removed and banned people, for the host and for them.
import type { BanInfo } from '@vantoro/core'

/** A ban as the window shows it. */
export type BanView = BanInfo

const HOLDS: readonly unknown[] = ['account', 'installation']

export function banView(ban: BanInfo): BanView {
  const { id, name, color, picture, by, at, holds } = ban
  return {
    id,
    name,
    ...(color && { color }),
    ...(picture && { picture }),
    by,
    at,
    holds: holds.filter((word) => HOLDS.includes(word)),
  }
}

/** What the host did, for the activity list. */
export const removedLine = (name: string, ban: boolean): string =>
  `removed ${name} from the session${ban ? ' and banned them' : ''}`

/**
 * For the removed person; `dropped` of their changes had not reached the session. `copies` is the folder that
 * keeps their Set as it is, should they join again.
 */
export function removedNotice(
  by: string,
  session: string,
  ban: boolean,
  dropped: number,
  copies: string,
): { title: string; body: string } {
  const body = [
    'Your Live Set keeps everything it has.',
    droppedText(dropped),
    ban
      ? "You can't join this session again."
      : `You can join it again with its invite link: its version then replaces what is in your Set, and a copy of yours is kept in ${copies}`,
  ]
  return {
    title: `${by} removed you from “${session}”${ban ? ' and banned you' : ''}`,
    body: body.join(' '),
  }
}

function droppedText(dropped: number): string {
  if (dropped === 0) return 'Every change you made had reached the session.'
  return dropped === 1
    ? "1 change you made hadn't reached the session yet and was dropped."
    : `${dropped} changes you made hadn't reached the session yet and were dropped.`
}
