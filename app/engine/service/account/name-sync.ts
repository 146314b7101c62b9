// Keeps the profile's name and the account's in step, in both directions.
import { messageOf, textOf } from '@vantoro/core'
import type { AccountManager } from '../../access/index.ts'
import type { CallTable, Flow, ServiceContext } from '../base/index.ts'
import { profileName } from '../settings/user-profile.ts'

export class NameSync implements Flow {
  readonly calls: CallTable = { 'account.rename': ({ name }) => this.rename(textOf(name)) }
  readonly onStart = {
    account: () => {
      this.atStart = this.account.accountId
      this.syncName()
    },
  }

  private readonly ctx: ServiceContext
  private readonly account: AccountManager
  /** The account that was signed in at the start; undefined until that is known. */
  private atStart: string | null | undefined
  private changedHere = false
  /** Syncs and renames under way. */
  private busy = 0
  private again = false

  constructor(ctx: ServiceContext, account: AccountManager) {
    this.ctx = ctx
    this.account = account
    account.on('change', () => this.syncName())
    ctx.events.on('renaming', () => (this.changedHere = true))
    ctx.events.on('renamed', () => this.syncName())
  }

  private syncName(): void {
    if (this.atStart === undefined || !this.account.signedIn || this.ctx.stopping) return
    this.again = this.busy > 0
    if (this.again) return
    void this.holding(() =>
      this.syncNameNow().catch((error: unknown) =>
        this.ctx.log.info("the name couldn't be synced with the account", {
          error: messageOf(error),
        }),
      ),
    )
  }

  private rename(name: string): Promise<void> {
    return this.holding(async () => {
      await this.account.rename(name)
      await this.useAccountName(this.account.identity?.name)
    })
  }

  private async holding(work: () => Promise<void>): Promise<void> {
    this.busy++
    try {
      await work()
    } finally {
      this.busy--
      if (this.again) this.syncName()
    }
  }

  private async syncNameNow(): Promise<void> {
    const { state, config } = this.ctx
    const { identity } = this.account
    if (!identity) return
    const { userId, name: remote } = identity
    const { nameDirty, nameAccount } = config.current
    const local = state.profile.name
    if (local.trim() !== remote.trim()) {
      const push =
        nameAccount === userId
          ? nameDirty || this.changedHere
          : !nameAccount && this.atStart === userId
      if (!push) return this.useAccountName(remote)
      await this.account.rename(local)
      if (state.profile.name !== local) return
    }
    this.changedHere = false
    if (nameDirty !== false || nameAccount !== userId)
      await config.save({ nameDirty: false, nameAccount: userId })
  }

  private async useAccountName(accountName: string | undefined): Promise<void> {
    const { state, store, config } = this.ctx
    const [name, nameAccount] = [profileName(accountName), this.account.accountId]
    if (!name) return
    this.changedHere = false
    if (state.profile.name !== name) {
      state.profile.name = name
      this.ctx.current?.shareIdentity()
      store.changed()
    }
    await config.save({ name, nameDirty: false, ...(nameAccount && { nameAccount }) })
  }
}
