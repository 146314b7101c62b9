// The checks of the programs that ship with the app: the take reader, the render program and the Player.
import { isPlainObject, messageOf } from '@vantoro/core'
import { LIVE_PROGRAM, hasFeature, runHelper, takesHelper } from '../../live/index.ts'
import type { Computer, Welcome } from '../../live/index.ts'
import { RENDER_PIECES, RenderProgram } from '../../render/index.ts'
import { updateFix } from '../../setup/index.ts'
import type { CheckReporter } from '../../setup/index.ts'
import type { Wording } from './wording.ts'

const PROGRAM_TIMEOUT_MS = 15_000
const NO_SUCH_PLUGIN = 'kestrin-check-no-such-plug-in.vst3'

export interface Checking {
  reporter: CheckReporter
  words: Wording
  computer: Computer
}

export async function checkPrograms(checking: Checking, welcome: Welcome): Promise<void> {
  const { platform } = checking.computer
  if (platform !== 'win32' && platform !== 'darwin') return
  if (platform === 'win32') await checkTakes(checking, welcome.pid)
  await checkPluginRender(checking, welcome)
  checkPlayer(checking, welcome)
}

async function checkTakes(
  { reporter, words, computer }: Checking,
  pid: number | undefined,
): Promise<void> {
  const helper = takesHelper(computer.platform, computer)
  if (helper === null) {
    return reporter.warn(
      "Recordings: kestrin-takes.exe isn't there, so a take Live holds open can't be shared before Live lets go of it (when it quits).",
      words.noTakeReader,
    )
  }
  let answer: unknown
  try {
    const args = pid ? ['check', String(pid), LIVE_PROGRAM] : ['version']
    answer = JSON.parse(await runHelper(helper, args, PROGRAM_TIMEOUT_MS, computer))
  } catch (error) {
    return reporter.warn(
      `Recordings: Vantoro can't read a take Live holds open (${messageOf(error)}).`,
      "Security software or Windows' Smart App Control may block kestrin-takes.exe while it isn't code-signed; until it runs, a recording is shared only once Live lets go of it",
    )
  }
  const { ok, code, message }: Record<string, unknown> = isPlainObject(answer) ? answer : {}
  if (ok === true) {
    reporter.ok(
      "Recordings: a take Live holds open is read through Live's own handle, so it is shared as soon as it ends",
    )
  } else if (code === 'open_process') {
    reporter.warn(
      "Recordings: Vantoro may not borrow Live's handles, so a take Live holds open is shared only once Live lets go of it (when it quits).",
      'Start Vantoro and Live in the same way: both as a normal user, or both as administrator',
    )
  } else {
    const why = typeof message === 'string' ? message : String(code)
    reporter.warn(`Recordings: reading a take Live holds open failed: ${why}`)
  }
}

function checkPluginShadow({ reporter, words }: Checking, welcome: Welcome): void {
  if (hasFeature(welcome, 'plugin-shadow')) {
    return reporter.ok(
      "A plug-in you don't have is heard as audio: somebody who has it renders what it plays, and a track of its own plays it",
    )
  }
  reporter.warn(
    "A plug-in you don't have stays silent (it isn't heard as audio): Vantoro in Live is out of date.",
    updateFix(words.fixInstall),
  )
}

async function checkPluginRender(checking: Checking, welcome: Welcome): Promise<void> {
  const { reporter, words, computer } = checking
  checkPluginShadow(checking, welcome)
  const isMac = computer.platform === 'darwin'
  const name = isMac ? 'kestrin-render' : 'kestrin-render.exe'
  const program = new RenderProgram(computer)
  const path = program.renderTool()
  if (path === undefined) {
    return reporter.warn(
      `Rendering: ${name} isn't there, so the plug-ins on this computer can't be rendered for the others who lack them.`,
      words.noRenderProgram,
    )
  }
  const scan = await program.scanPlugin(path, NO_SUCH_PLUGIN, PROGRAM_TIMEOUT_MS)
  if (!scan.ran) {
    return reporter.warn(
      `Rendering: the program that renders plug-ins can't be run (${scan.error ?? 'no answer'}), so the plug-ins on this computer aren't rendered for the others.`,
      isMac
        ? 'macOS (System Settings > Privacy & Security) or security software may be blocking kestrin-render: allow it, or reinstall Vantoro'
        : "Security software or Windows' Smart App Control may block kestrin-render.exe while it isn't code-signed",
    )
  }
  reporter.ok(
    `Rendering: this computer renders the plug-ins it has for the others who lack them, when they ask (${name} runs)`,
  )
  if (!isMac) return
  const capabilities = program.renderCaps(path)
  const lacking = RENDER_PIECES.filter(([word]) => !capabilities.has(word)).map(([, text]) => text)
  if (lacking.length === 0) return
  reporter.warn(
    `Not on this Mac yet (the render program there is made piece by piece): ${lacking.join('; ')}`,
  )
}

function checkPlayer({ reporter, words }: Checking, welcome: Welcome): void {
  if (!hasFeature(welcome, 'plugin-player')) return
  if (welcome.player?.installed !== true) {
    reporter.warn(
      "Live doesn't have the Vantoro Player: a plug-in you don't have plays on a track of its own next to its track.",
      updateFix(words.installPlayer),
    )
  } else if (welcome.player.fx !== true) {
    reporter.warn(
      "Live has an older Vantoro Player, without its effect: a plug-in effect you don't have (after a plug-in you have) isn't heard.",
      updateFix(words.updatePlayer),
    )
  } else {
    reporter.ok(
      "The Vantoro Player and its effect are in Live: the plug-ins you don't have play on their own MIDI tracks",
    )
  }
}
