// Every call that the window or the main process may make: what it takes and what it answers.
import type { Role, SessionKind, SyncSwitchName } from '@vantoro/core'
import type { BanView } from '../../access/index.ts'
import type { LendPicture } from '../../content/index.ts'
import type { OnlineStorageView, PresentPerson, StorageUsage } from '../../storage/index.ts'
import type { HostPreview, InviteView, Settings } from './app-state.ts'
import type { InviteLinks } from './session-view.ts'

interface Call<Params = undefined, Result = void> {
  params: Params
  result: Result
}

/** The answer is shown to the person as the outcome. */
type Sentence = string
type ById<Id = string> = { id: Id }
type ByDevice = { deviceId: string }

export interface LinkPreview {
  name: string
  /** The host and port of the session's server. */
  server: string
  local: boolean
  private?: true
  peers: string[]
  who: PresentPerson[]
  /** The name of the open Set that joining would replace. */
  replaces?: string
  /** Live opens another Set first. */
  opens?: { kind: 'copy' | 'new' | 'manual'; set?: string; closes?: string; starts?: true }
  resume: boolean
  /** What is in the open Set goes to this session: it says that it is of the same song as the one at this other address. */
  former?: string
  access: Role
  kind: SessionKind
  liveMajor: number
  blocked?: 'storage'
  refused?: string
}

export interface DiagnosticsCheck {
  id: string
  status: 'ok' | 'warn' | 'fail' | 'info'
  label: string
  hint?: string
}

export type SettingsPatch = Partial<
  Omit<Settings, 'hostingRelay' | 'privateSessions' | 'storage' | 'telemetry'> & {
    storage: Partial<Settings['storage']>
    telemetry: boolean
  }
>

export interface Calls {
  'profile.update': Call<{ name?: string; color?: string }>
  'profile.picture': Call<{ data: ArrayBuffer | ArrayBufferView | null }>
  'pictures.get': Call<{ sha256: string }, string | null>
  'pictures.raster': Call<{ sha256: string; side: number; rgba: ArrayBuffer | ArrayBufferView }>

  'settings.update': Call<SettingsPatch>
  'setup.installScript': Call<undefined, { target: string; updated: boolean }>
  'setup.live': Call<
    { replace?: number; again?: boolean; finish?: boolean } | undefined,
    { restarted: boolean }
  >
  /** The main process saves the text, empties it and adds `savedTo`. */
  'setup.report': Call<undefined, { text: string; fileName: string; savedTo?: string }>
  'setup.installPlayer': Call<undefined, { cancelled: boolean }>
  'setup.finish': Call
  'setup.restart': Call
  'setup.refresh': Call

  'session.hostPreview': Call<undefined, HostPreview>
  'session.host': Call<{ name?: string; fresh?: boolean; private?: boolean } | undefined>
  'session.check': Call<{ link: string }, LinkPreview>
  'session.join': Call<{ link: string }>
  'session.leave': Call
  'recent.open': Call<ById & { fresh?: boolean }>
  'recent.forget': Call<ById>
  /** With `merge`, the open copy of the session's Set is merged in place of opening another Set. */
  'opening.confirm': Call<ById<number> & { merge?: boolean }>
  'opening.cancel': Call<ById<number>>
  'link.open': Call<{ url: string }>
  'link.dismiss': Call<ById<number>>
  'clipboard.check': Call<{ text: string }>
  'offer.dismiss': Call<{ room: string }>
  'invites.send': Call<
    { email: string; access: 'edit' | 'view'; emailLink?: boolean },
    {
      status: 'sent' | 'emailed' | 'no-account' | 'no-devices' | 'failed'
      name?: string
      reason?: string
    }
  >
  'invites.list': Call<undefined, InviteView[]>
  'invites.open': Call<ById, { link: string; preview: LinkPreview; invite: InviteView }>
  'invites.decline': Call<ById>
  'people.recent': Call<undefined, { email: string; name?: string; avatarUrl?: string }[]>

  /** Answers the open question. */
  'session.replace': Call<ById & { use: boolean; merge?: boolean }>
  'session.syncAgain': Call
  'session.switch': Call<{ name: SyncSwitchName; on: boolean }>
  'session.undo': Call<undefined, Sentence>
  'session.redo': Call<undefined, Sentence>
  'session.resync': Call<{ peerId?: string } | undefined, Sentence>
  'session.remove': Call<{ peerId: string; ban?: boolean }, { banned: boolean; text: string }>
  'session.bans': Call<undefined, BanView[]>
  'session.unban': Call<ById, BanView[]>
  'session.rekey': Call<undefined, InviteLinks>
  'capture.renderNow': Call<{ trackId: string }, Sentence>
  'setname.retry': Call
  'conflict.ab': Call<ById, Sentence>
  /** The id "all" keeps every open conflict. */
  'conflict.keep': Call<ById & { which: 'mine' | 'theirs' | 'both' }, Sentence>
  'conflict.restore': Call<ById, Sentence>
  'conflict.dismiss': Call<ById, Sentence>
  'notice.dismiss': Call<ById>

  'content.check': Call<Partial<ByDevice> | undefined, Sentence>
  'content.allow': Call<{ folder: string; anyway?: boolean }, Sentence>
  /** `folders`: those that the question named; no other folder is shared. */
  'content.share': Call<ByDevice & { always?: boolean; folders?: string[] }, Sentence>

  'lend.set': Call<{ on: boolean }>
  'lend.decline': Call<ByDevice & { from: string }>
  'lend.stop': Call<ByDevice>
  'lend.open': Call<ByDevice & { lenderId: string }>
  'lend.close': Call<ByDevice>
  'lend.input': Call<ByDevice & { events: unknown[] }>
  'lend.notes': Call<ByDevice & { events: unknown[] }>
  'lend.play': Call<ByDevice & { on: boolean; output?: string }>
  'lend.picture': Call<ByDevice, LendPicture | null>

  'storage.online': Call<undefined, OnlineStorageView>
  'storage.onlineRemove': Call<ById, Sentence>
  'storage.usage': Call<undefined, StorageUsage>
  'storage.clean': Call<{ what: 'caches' | 'old-sessions' | 'session'; id?: string }, Sentence>
  'storage.move': Call<{ folder?: string; anyway?: boolean } | undefined, Sentence>
  'storage.choose': Call<
    { place: 'computer' | 'folder'; folder?: string; anyway?: boolean },
    Sentence
  >
  'storage.oldCopy': Call<{ action: 'remove' | 'forget' | 'measure' }, Sentence>

  'diagnostics.run': Call<
    undefined,
    { at: number; checks: DiagnosticsCheck[]; text: string; logFile: string }
  >
  'diagnostics.windowError': Call<{ message: string; stack?: string }>
  /** The main process acts on the answers of these three. */
  'system.open': Call<
    { what: 'cache' | 'logs' | 'backups' | 'data' | 'script' },
    { path: string | null }
  >
  'system.pickFolder': Call<{ title?: string } | undefined, { path: string | null }>
  'system.openUrl': Call<{ url: string }, { url: string }>
  'live.reconnect': Call
  'live.takeover': Call
  'fl.daw': Call<unknown, unknown>
  'fl.setup': Call<unknown, unknown>

  /** The main process opens the address. */
  'account.signIn': Call<{ method: string }, { url: string }>
  'account.emailStart': Call<{ email: string }, { email: string } | { url: string }>
  'account.emailResend': Call
  'account.emailVerify': Call<{ code: string }>
  'account.signUp': Call<{ accept: boolean; name?: string }>
  'account.cancelSignIn': Call
  'account.signOut': Call
  'account.signOutOthers': Call<undefined, { signedOut: number }>
  'account.acceptTerms': Call
  /** The main process saves the JSON, empties it and adds `savedTo`. */
  'account.export': Call<undefined, { json: string; fileName: string; savedTo?: string }>
  'account.refresh': Call
  'account.removeDevice': Call<ById>
  'account.rename': Call<{ name: string }>
  'account.changeEmail': Call<{ email: string }, { email: string }>
  'account.confirmEmail': Call<{ code: string }>
  'account.cancelEmailChange': Call
  'account.delete': Call

  /** The engine only checks these; the main process runs the updater after its answer. */
  'update.check': Call
  'update.download': Call
  'update.install': Call
}

export type CallName = keyof Calls
export type CallParams<Name extends CallName> = Calls[Name]['params']
export type CallResult<Name extends CallName> = Calls[Name]['result']

/** The arguments after a call's name: its params can be left out where it needs none. */
export type CallArguments<Name extends CallName> =
  undefined extends CallParams<Name> ? [params?: CallParams<Name>] : [params: CallParams<Name>]

/** A refusal's `message` is shown as it is; its `code` is for the window to act on. */
export type CallAnswer<Result = unknown> =
  | { ok: true; result?: Result }
  | { ok: false; message: string; code?: string }
