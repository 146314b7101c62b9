// The flows of the service, each made with the few others that it calls. A new subject is a new file
// and a line here.
import { AccountFlow } from './account/account-flow.ts'
import { InvitesFlow } from './account/invites-flow.ts'
import { NameSync } from './account/name-sync.ts'
import { ProfilePictures } from './account/profile-pictures.ts'
import type { Flow, ServiceContext } from './base/index.ts'
import { Diagnostics } from './diagnostics/diagnostics.ts'
import { systemCalls } from './diagnostics/system-calls.ts'
import { CopiedLinks } from './home/copied-links.ts'
import { OpenSet } from './home/open-set.ts'
import { OpenedLinks } from './home/opened-links.ts'
import { Songs } from './home/songs.ts'
import { RecentSessions } from './home/recent-sessions.ts'
import { KnownLives } from './live/known-lives.ts'
import { LiveWatcher } from './live/live-watcher.ts'
import { ScriptCheck } from './live/script-check.ts'
import { LiveAccess } from './lock/live-access.ts'
import { ProblemReports } from './reports/problem-reports.ts'
import { ActivityEvents } from './running/activity-events.ts'
import { ConflictList } from './running/conflict-list.ts'
import { ConnectionEvents } from './running/connection-events.ts'
import { ContentChecks } from './running/content-checks.ts'
import { SampleShares } from './running/sample-shares.ts'
import { DeviceCaptures } from './running/device-captures.ts'
import { FormerSessions } from './running/former-sessions.ts'
import { HostTools } from './running/host-tools.ts'
import { SettingsWatch } from './running/settings-watch.ts'
import { OwnUndo } from './running/own-undo.ts'
import { PairingQuestions } from './running/pairing-questions.ts'
import { PluginLending } from './running/plugin-lending.ts'
import { PluginRenders } from './running/plugin-renders.ts'
import { SessionControls } from './running/session-controls.ts'
import { SessionRunner } from './running/session-runner.ts'
import { SetCopiesFlow } from './running/set-copies-flow.ts'
import { SetNameFlow } from './running/set-name-flow.ts'
import { AppUpdates } from './settings/app-updates.ts'
import { UserProfile } from './settings/user-profile.ts'
import { UserSettings } from './settings/user-settings.ts'
import { PlayerKeeper } from './setup/player-keeper.ts'
import { ScriptKeeper } from './setup/script-keeper.ts'
import { SetupGuide } from './setup/setup-guide.ts'
import { SetupState } from './setup/setup-state.ts'
import { StartWatch } from './setup/start-watch.ts'
import { HostFlow } from './starting/host-flow.ts'
import { HostingPlace } from './starting/hosting-place.ts'
import { JoinFlow } from './starting/join-flow.ts'
import { LinkCheck } from './starting/link-check.ts'
import { PrivateSessions } from './starting/private-hosting.ts'
import { StartGuards } from './starting/start-guards.ts'
import { onlineStorageCalls } from './storage/online-storage-calls.ts'
import { StorageFlow } from './storage/storage-flow.ts'
import { CurrentSwitch } from './switching/current-switch.ts'
import { HostWait } from './switching/host-wait.ts'
import { MergeableSets } from './switching/mergeable-sets.ts'
import { SessionOpener } from './switching/session-opener.ts'
import { SessionResume } from './switching/session-resume.ts'
import { SessionSets } from './switching/session-sets.ts'
import { SetSwitcher } from './switching/set-switcher.ts'

export function buildFlows(ctx: ServiceContext) {
  const all: Flow[] = []
  // Where flows listen to the same event or edit the state before a publish, this order is theirs.
  const add = <Made extends Flow>(flow: Made): Made => (all.push(flow), flow)

  const settings = add(new UserSettings(ctx))
  add(new ProblemReports(ctx))
  add(new UserProfile(ctx))
  add(new StorageFlow(ctx))
  const updates = add(new AppUpdates(ctx))
  add({ calls: { 'notice.dismiss': ({ id }) => ctx.store.dismiss(id) } })

  const lives = add(new KnownLives(ctx))
  const script = add(new ScriptCheck(ctx))
  const watcher = add(new LiveWatcher(ctx))
  const recent = add(new RecentSessions(ctx, lives))
  const songs = new Songs(ctx)
  const openSet = add(new OpenSet(ctx, { lives, recent, songs }))
  const opened = add(new OpenedLinks(ctx))

  const runner = add(new SessionRunner(ctx, { watcher, recent, flows: () => all }))
  add(new ConnectionEvents(ctx, { runner, recent }))
  add(new ActivityEvents(ctx))
  add(new ConflictList(ctx))
  add(new SessionControls(ctx))
  add(new PairingQuestions(ctx))
  add(new OwnUndo(ctx))
  add(new PluginRenders(ctx))
  add(new SettingsWatch(ctx))
  add(new DeviceCaptures(ctx))
  add(new ContentChecks(ctx, settings))
  add(new SampleShares(ctx, settings))
  add(new PluginLending(ctx))
  add(new SetCopiesFlow(ctx))
  add(new SetNameFlow(ctx))
  add(new FormerSessions(ctx))

  const guards = new StartGuards(ctx, { lives, script })
  add(new PrivateSessions(ctx))
  const place = add(new HostingPlace(ctx))
  const links = add(new LinkCheck(ctx, { guards, lives, openSet, recent, songs, watcher }))
  const hosting = add(new HostFlow(ctx, { guards, place, openSet, watcher, runner }))
  const joining = add(new JoinFlow(ctx, { guards, links, openSet, watcher, runner }))
  add(new LiveAccess(ctx, { watcher, runner }))

  const { account } = add(new AccountFlow(ctx))
  add(new NameSync(ctx, account))
  const pictures = add(new ProfilePictures(ctx, account))
  const invites = add(new InvitesFlow(ctx, { account, links, opened, pictures }))
  add(new CopiedLinks(ctx))
  add(new HostTools(ctx, invites.sender))

  const setup = add(new SetupState(ctx))
  const scripts = add(new ScriptKeeper(ctx, { setup, script }))
  const player = add(new PlayerKeeper(ctx, { setup, guards }))
  const watch = add(new StartWatch(ctx))
  add(new SetupGuide(ctx, { setup, scripts, player, lives, watch, guards }))
  add(new Diagnostics(ctx))
  add({ calls: onlineStorageCalls(ctx, { place, recent }) })
  add({ calls: systemCalls(ctx) })

  // Last: a resume that Live's connecting sets off must find the script and the Player judged.
  const switches = add(new CurrentSwitch(ctx))
  const sets = new SessionSets(ctx, { recent, links, lives, songs })
  const hostWait = new HostWait(ctx, { switches, links, joining })
  const switching = { switches, sets, songs, hostWait, guards, lives, openSet, hosting }
  const mergeable = new MergeableSets(ctx, switching)
  const switcher = add(new SetSwitcher(ctx, { ...switching, mergeable, watcher, joining, runner }))
  const opener = add(new SessionOpener(ctx, { ...switching, switcher, links }))
  add(new SessionResume(ctx, { opener, guards }))

  return { all, updates, watcher }
}
