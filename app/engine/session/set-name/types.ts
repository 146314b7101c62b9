// The options and events of the Set name follower.
import type { Logger, Props } from '@vantoro/core'
import type { AlsInfo, Computer, LiveSet } from '../../live/index.ts'

export interface SetNameOptions {
  enabled?: boolean
  /** The host's choice whether the session's title follows the Set's name. */
  title?: boolean | undefined
  /** The sets folder, in place of the one in the Documents folder. */
  folder?: string | undefined
  retryMs?: number
  /** How long a failure isn't tried again by itself. */
  failedRetryMs?: number
}

export type SetNameEvent =
  | { kind: 'activity'; text: string }
  | { kind: 'notice'; level: 'info' | 'warn'; title: string; body: string; key: string }
  | { kind: 'changed' }

export type SetNameNotice = Omit<Extract<SetNameEvent, { kind: 'notice' }>, 'kind'>

export interface SetNameStatus {
  state: 'none' | 'same' | 'differs' | 'waiting' | 'saving'
  detail?: string
  /** The name had to change on this computer. */
  adapted?: true
}

export interface SetNameView extends SetNameStatus {
  /** The session's name for the Set, and the name of Live's. */
  name: string | null
  mine: string | null
  folder?: string
  title: boolean
}

export type SaveAbility = Pick<AlsInfo, 'saveAs' | 'gen' | 'state'>

export interface SetNameDeps extends Pick<SetNameOptions, 'retryMs' | 'failedRetryMs'> {
  computer: Computer
  log: Logger
  doc(): { name: string | null; title: boolean }
  /** Sets keys of the song; false when nothing was sent. */
  share(props: Props): boolean
  live(): LiveSet | undefined
  ready(): boolean
  saveAs(path: string, options: { project: boolean; need: number }): Promise<{ path: string }>
  can(): Promise<SaveAbility>
  /** The person is busy in Live. */
  busy(): boolean
  /** The session's changes are being written into Live. */
  working(): boolean
  base(): Promise<string>
  /** The room's name. */
  fallback(): string | null
  report(event: SetNameEvent): void
}
