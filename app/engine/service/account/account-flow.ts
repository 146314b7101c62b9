// The account in the service: its start and stop, its place in the state, and the window's calls.
import { join } from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import { messageOf, textOf } from '@vantoro/core'
import { AccountManager, FileSecretStore, accountToken } from '../../access/index.ts'
import { cloudUrl } from '../../live/index.ts'
import { ServiceError } from '../base/index.ts'
import type { CallTable, Flow, Params, ServiceContext } from '../base/index.ts'
import type { RunningSession } from '../running/running-session.ts'

export class AccountFlow implements Flow {
  readonly account: AccountManager
  readonly calls: CallTable = {
    'account.signIn': ({ method }) => this.account.signIn(textOf(method)),
    'account.emailStart': ({ email }) => this.account.emailStart(textOf(email)),
    'account.emailResend': () => this.account.emailResend(),
    'account.emailVerify': ({ code }) => this.account.emailVerify(textOf(code)),
    'account.signUp': (params) => this.signUp(params),
    'account.cancelSignIn': () => this.account.cancelSignIn(),
    'account.signOut': () => this.account.signOut(),
    'account.signOutOthers': () => this.account.signOutOthers(),
    'account.acceptTerms': () => this.account.acceptTerms(),
    'account.export': () => this.account.exportData(),
    'account.refresh': () => this.account.refresh(),
    'account.removeDevice': ({ id }) => this.account.removeDevice(textOf(id)),
    'account.changeEmail': ({ email }) => this.account.startEmailChange(textOf(email)),
    'account.confirmEmail': ({ code }) => this.account.confirmEmailChange(textOf(code)),
    'account.cancelEmailChange': () => this.account.cancelEmailChange(),
    'account.delete': () => this.account.deleteAccount(),
  }
  readonly onStart = { load: () => this.start() }
  readonly onStop = { timers: () => this.account.stop() }

  private readonly ctx: ServiceContext

  constructor(ctx: ServiceContext) {
    const { computer, options, log, hooks } = ctx
    this.ctx = ctx
    const account = (this.account = new AccountManager({
      computer,
      log,
      client: 'desktop',
      cloudUrl: cloudUrl(computer.env) ?? '',
      secrets: options.secrets ?? new FileSecretStore(join(computer.dataDir, 'secrets'), computer),
    }))
    ctx.state.account = account.view()
    account.on('change', () => this.show())
    hooks.storagePass = {
      signedIn: () => account.signedIn,
      pass: (fresh) => account.storagePass(fresh),
    }
  }

  sessionOptions({ link }: RunningSession) {
    const { accountId } = this.account
    return accountId ? { account: accountToken(link.room, accountId) } : {}
  }

  private async start(): Promise<void> {
    await this.account
      .start()
      .catch((error: unknown) =>
        this.ctx.log.error("the account couldn't start", { error: messageOf(error) }),
      )
    this.show()
  }

  private show(): void {
    const view = this.account.view()
    if (isDeepStrictEqual(view, this.ctx.state.account)) return
    this.ctx.state.account = view
    this.ctx.store.changed()
  }

  private signUp({ accept, name }: Params): Promise<void> {
    if (accept !== true)
      throw new ServiceError('Accept the Terms of Service and the Privacy Policy to continue.')
    return this.account.completeSignup(textOf(name).trim() || this.ctx.state.profile.name)
  }
}
