/*
 * Answers with the plug-in list, peeked at or read with the entries to open, plus the welcome's
 * player flags.
 */
import type { Live } from '../../live.ts'
import type { Message } from '../client.ts'
import { playerFlags } from '../welcome.ts'

export function plugins(live: Live, { open, peek }: Message): Message {
  const { pluginList } = live
  const report =
    peek === true ? pluginList.peek() : pluginList.read(Array.isArray(open) ? open : [])
  return { ...report, player: playerFlags(live) }
}
