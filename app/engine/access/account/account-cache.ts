// What was last known of the account, kept in a file so that the app starts signed in while offline.
import { isPlainObject, messageOf } from '@vantoro/core'
import type { Logger } from '@vantoro/core'
import { readJson, writeJsonAtomic } from '../../live/index.ts'
import type { Computer } from '../../live/index.ts'
import { readAccount } from './cloud-answers.ts'
import type { AccountRecord, Answer } from './cloud-answers.ts'

/**
 * The test is loose: one @ with non-blank text on both sides. So "a@b" passes, while "a b@c" or a
 * number gives undefined.
 */
const addressOf = (value: unknown): string | undefined =>
  typeof value === 'string' && /^[^\s@]+@[^\s@]+$/.test(value) ? value : undefined

export class AccountCache {
  account: AccountRecord | null = null
  checkedAt: number | null = null
  google: boolean | undefined
  support: string | undefined

  private readonly where: { path: string; cloud: string; computer: Computer; log: Logger }
  private lastWrite: Promise<unknown> = Promise.resolve()

  constructor(where: AccountCache['where']) {
    this.where = where
  }

  async load(): Promise<void> {
    const stored = await readJson(this.where.path)
    // A file kept for another service address is ignored as a whole, and the fields stay as they
    // were.
    if (!isPlainObject(stored) || stored.cloud !== this.where.cloud) return
    this.account = readAccount(stored.account) ?? null
    this.checkedAt = typeof stored.checkedAt === 'number' ? stored.checkedAt : null
    this.google = stored.google !== false
    this.support = addressOf(stored.support)
  }

  takeInfo({ signIn, support }: Answer): void {
    // Google sign-in counts as offered unless the answer says false outright, so an answer without
    // signIn leaves it on.
    this.google = !isPlainObject(signIn) || signIn.google !== false
    this.support = addressOf(support)
  }

  /** Never fails. */
  async save(): Promise<void> {
    const { path, cloud, computer, log } = this.where
    // The fields are read at the call, not when the write gets its turn.
    const { account, checkedAt, google, support } = this
    // Writes are chained, so two never overlap and the latest call lands last. The catch keeps the
    // chain resolved, so one failed write doesn't block the next.
    this.lastWrite = this.lastWrite
      .then(() => writeJsonAtomic(path, { cloud, account, checkedAt, google, support }, computer))
      .catch((error: unknown) => log.warn("couldn't save the account", { error: messageOf(error) }))
    await this.lastWrite
  }

  async written(): Promise<void> {
    await this.lastWrite
  }
}
