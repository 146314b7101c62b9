// The checks of Live, from its folders to what its script can do. Each stage needs the one before.
import { isPlainObject, messageOf } from '@vantoro/core'
import {
  LiveBridge,
  canObserve,
  defaultDiscoveryFile,
  liveAutomationReady,
  readDiscovery,
} from '../../live/index.ts'
import type { Computer, Discovery, Welcome } from '../../live/index.ts'
import { saveKeys } from '../../reconcile/index.ts'
import {
  LIVE_MAJORS,
  checkWelcome,
  chooseInstall,
  describeInstall,
  findLiveInstalls,
  liveSupportRefusal,
  runningLives,
  scriptStateIn,
  updateFix,
} from '../../setup/index.ts'
import type { CheckReporter, LiveInstall, RunningWhere } from '../../setup/index.ts'
import { runningStatus } from '../lock/lock-holder.ts'
import { checkPrograms } from './program-checks.ts'
import type { Checking } from './program-checks.ts'
import { IN_APP, IN_TERMINAL } from './wording.ts'

/** Gives the welcome when the connection to Live worked. */
export async function checkLive(
  reporter: CheckReporter,
  inApp: boolean,
  running: RunningWhere,
  computer: Computer,
): Promise<Welcome | undefined> {
  const checking = { reporter, computer, words: inApp ? IN_APP : IN_TERMINAL }
  const install = await checkWhichLive(checking, running)
  if (!install || !(await checkScript(checking, install))) return undefined
  const discovery = await readDiscovery(defaultDiscoveryFile(computer.homeDir))
  if ((await checkOtherApp(checking)) && !canObserve(discovery)) return undefined
  return checkConnection(checking, discovery)
}

async function checkWhichLive(
  { reporter, computer }: Checking,
  running: RunningWhere,
): Promise<LiveInstall | undefined> {
  const installs = await findLiveInstalls(computer)
  const choice = chooseInstall(installs, await runningLives(running, computer))
  if (!choice) {
    reporter.warn('No Ableton Live found on this computer (no Live preferences folder).')
    return undefined
  }
  const { install } = choice
  if (liveSupportRefusal(install.version) !== null) {
    reporter.fail(
      `Ableton Live ${install.version} is the newest Live on this computer, and Vantoro needs Live ${LIVE_MAJORS.join(' or ')}.`,
      'Install Live 12 (an older Live shows “Vantoro needs Live 12” in its status bar and does nothing)',
    )
    return undefined
  }
  reporter.ok(describeInstall(choice, installs))
  return install
}

/** Whether there is a script. */
async function checkScript(
  { reporter, words, computer }: Checking,
  { userLibrary }: LiveInstall,
): Promise<boolean> {
  const state = (await scriptStateIn(userLibrary, computer)) ?? 'missing'
  if (state === 'missing') reporter.fail(words.noScript, words.fixInstall, words.afterInstall)
  else if (state === 'outdated') reporter.fail(words.outdatedScript, updateFix(words.fixInstall))
  else reporter.ok(words.currentScript)
  return state !== 'missing'
}

/** Whether another copy of the app runs. */
async function checkOtherApp({ reporter, computer }: Checking): Promise<boolean> {
  const other = await runningStatus(computer)
  if (!other) return false
  const [live, command] = [other.status?.live, `\`${other.app.command}\``]
  if (isPlainObject(live) && live.connected === true) {
    reporter.ok(`Live is connected to the running Vantoro (${command})`)
  } else reporter.warn(`Vantoro is running (${command}) but not connected to Live yet`)
  return true
}

/** As an observer, beside whichever app is connected. */
async function checkConnection(
  checking: Checking,
  endpoint: Discovery | null,
): Promise<Welcome | undefined> {
  const { reporter, words, computer } = checking
  const bridge = new LiveBridge({ computer, role: 'observer', ...(endpoint && { endpoint }) })
  try {
    const welcome = await bridge.connect()
    const asked = computer.clock.monotonic()
    await bridge.request({ t: 'ping' })
    reporter.ok(`${words.answers} (${Math.round(computer.clock.monotonic() - asked)} ms)`)
    checkWelcome(reporter, welcome, words.fixInstall)
    await checkPrograms(checking, welcome)
    if (!welcome.set.path && !liveAutomationReady(welcome)) {
      reporter.warn(
        'This Live Set was never saved.',
        `Save it once (${saveKeys(computer.platform)}): arrangement automation syncs through the saved file`,
      )
    }
    return welcome
  } catch (error) {
    reporter.fail(
      messageOf(error),
      words.openLive,
      'When it is running, the Vantoro app finds Live',
    )
    return undefined
  } finally {
    bridge.close()
  }
}
