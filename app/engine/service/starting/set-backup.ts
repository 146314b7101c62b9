// Before a session may write its version over a Set that it can't merge with, the Set's file is kept.
import { messageOf } from '@vantoro/core'
import type { Welcome } from '../../live/index.ts'
import { SessionStore, chooseResumePoint } from '../../session/index.ts'
import { backupSet } from '../../sets/index.ts'
import type { ServiceContext } from '../base/index.ts'

export interface BackedUp {
  path: string
  copy: string
}

type Context = Pick<ServiceContext, 'computer' | 'log'>

/** Whether the room has a stored point that fits the open Set. */
export async function canResume(
  { computer, log }: Context,
  room: string,
  welcome: Welcome,
): Promise<boolean> {
  return (await chooseResumePoint(SessionStore.forRoom(room, computer, log), welcome)) !== null
}

/** Without a backup the start goes on: the question before a replacement tries again, and says what was kept. */
export async function backUpOriginal(
  { computer, log }: Context,
  path: string,
): Promise<BackedUp | undefined> {
  try {
    return { path, copy: await backupSet(path, { original: true }, computer) }
  } catch (error) {
    log.warn("couldn't keep a copy of the Set's file", { path, error: messageOf(error) })
    return undefined
  }
}
