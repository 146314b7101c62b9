// Who is here, and what they say of the plug-ins that they have and need.
import { valuesEqual } from '@vantoro/core'
import type { Cancel } from '@vantoro/core'
import type { SyncContext } from './sync-context.ts'

/** The rest of a presence changes with every click, and every few seconds in a Live that nobody touches. */
export function onPluginPresence(
  { client }: Pick<SyncContext, 'client'>,
  changed: () => void,
): Cancel {
  let before: unknown
  return client.on('peers', (peers) => {
    const now = peers.map(({ focus, ...peer }) => ({
      ...peer,
      render: focus?.render,
      content: focus?.content,
    }))
    if (valuesEqual(before, now)) return
    before = now
    changed()
  })
}
