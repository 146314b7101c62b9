// The window's calls: each goes to the engine, and a few are then completed with the desktop's help.
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { fieldsOf, textOf } from '@vantoro/core'
import type { Logger } from '@vantoro/core'
import type { AppState } from '../../../engine/service/index.ts'
import type { CallAnswer } from '../../bridge/index.ts'
import type { Desktop } from '../desktop.ts'
import type { EngineProcess } from '../engine-process.ts'
import type { Run } from '../run.ts'
import type { SelfUpdates } from '../self-updates.ts'
import { fromWindow } from './window-files.ts'

const NOT_OWN_PAGE: CallAnswer = {
  ok: false,
  message:
    "Vantoro didn't open that page because it isn't Vantoro's own. Try again, and write to support if it happens again.",
}
const LONGEST_TITLE = 120

export interface WindowCallsOptions {
  run: Run
  desktop: Desktop
  engine: Pick<EngineProcess, 'callCore' | 'state'>
  log: Logger
  updates: Pick<SelfUpdates, 'check' | 'download' | 'restart'>
  liveSetIcon: () => Promise<string | null>
}

type Fields = Record<string, unknown>

/** Runs after the engine agreed. Without an answer of its own, the engine's stands. */
type FollowUp = (result: Fields, params: Fields) => Promise<CallAnswer | undefined> | void

export function handleWindowRequests(options: WindowCallsOptions): void {
  const { run, desktop, engine, liveSetIcon } = options
  const followUps = new Map(Object.entries(followUpsOf(options)))
  desktop.pages.handle('state', async (from) => (fromWindow(from, run) ? engine.state : null))
  desktop.pages.handle('file-icon', async (from, kind) =>
    fromWindow(from, run) && kind === 'live-set' ? liveSetIcon() : null,
  )
  desktop.pages.handle('call', async (from, name, params) => {
    if (!fromWindow(from, run) || typeof name !== 'string') {
      return { ok: false, message: 'Not allowed' }
    }
    const answer = await engine.callCore(name, params)
    if (!answer.ok) return answer
    return (await followUps.get(name)?.(fieldsOf(answer.result), fieldsOf(params))) ?? answer
  })
}

/** A password is typed into a sign-in page: it must be one of the account service itself. */
function openable(
  call: 'system.openUrl' | 'account.signIn',
  address: string,
  state: AppState | null,
): boolean {
  const url = URL.parse(address)
  if (url?.protocol !== 'http:' && url?.protocol !== 'https:') return false
  if (call === 'system.openUrl') return true
  const cloud = URL.parse(state?.account?.cloud.url ?? '')
  return !url.username && !url.password && url.origin === cloud?.origin
}

function followUpsOf(options: WindowCallsOptions): Record<string, FollowUp> {
  const { desktop, engine, log, updates } = options
  const { app, dialogs, system } = desktop
  const done = (result: Fields): CallAnswer => ({ ok: true, result })
  const open = (url: string) => system.openInBrowser(url).then(() => undefined)

  return {
    async 'system.open'({ path }) {
      const message = textOf(path) && (await system.openPath(textOf(path)))
      return message ? { ok: false, message } : undefined
    },
    'system.openUrl': async ({ url }) =>
      openable('system.openUrl', textOf(url), engine.state) ? open(textOf(url)) : NOT_OWN_PAGE,
    async 'account.signIn'(result) {
      const url = textOf(result.url)
      if (openable('account.signIn', url, engine.state)) return open(url)
      log.warn("a sign-in page that isn't the account service's wasn't opened", {
        page: 'sign-in',
        host: URL.parse(url)?.host ?? '?',
      })
      return NOT_OWN_PAGE
    },
    // The account's data goes into the file only, never back to the page.
    async 'account.export'({ json, fileName }) {
      const savedTo = await dialogs.chooseSaveFile({
        title: 'Save your Vantoro data',
        defaultPath: join(app.folder('downloads'), textOf(fileName)),
        filter: { name: 'JSON', extension: 'json' },
      })
      if (savedTo === null) return done({ json: '', fileName })
      await writeFile(savedTo, textOf(json), { mode: 0o600 })
      return done({ json: '', fileName, savedTo })
    },
    async 'system.pickFolder'(_result, { title }) {
      const shown = textOf(title).slice(0, LONGEST_TITLE) || "Choose a folder for Vantoro's files"
      return done({ path: await dialogs.chooseFolder(shown) })
    },
    async 'setup.report'({ text, fileName }) {
      const savedTo = await dialogs.chooseSaveFile({
        title: 'Save the set-up report',
        defaultPath: join(app.folder('desktop'), textOf(fileName)),
        filter: { name: 'Text', extension: 'txt' },
      })
      if (savedTo === null) return done({ text: '', fileName })
      await writeFile(savedTo, textOf(text))
      system.showInFolder(savedTo)
      return done({ text: '', fileName, savedTo })
    },
    'update.check': () => updates.check(true),
    'update.download': () => updates.download(),
    'update.install': () => updates.restart(false),
  }
}
