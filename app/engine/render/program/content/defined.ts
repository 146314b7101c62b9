// Builds records whose optional fields are left out when unknown, since they travel as JSON.
import { withoutAbsent } from '@vantoro/core'

type WithUndefined<T> = {
  [K in keyof T]: Pick<T, K> extends Required<Pick<T, K>> ? T[K] : T[K] | undefined
}

export const defined = <T extends object>(record: WithUndefined<NoInfer<T>>): T =>
  withoutAbsent(record) as T
