// The machine's own Chromium, for the tests of pages. They are skipped where there is none.
import { accessSync, constants } from 'node:fs'
import { delimiter, join } from 'node:path'
import { type Browser, chromium } from 'playwright-core'

function isProgram(path: string): boolean {
  try {
    accessSync(path, constants.X_OK)
    return true
  } catch {
    return false
  }
}

const executablePath = ['chromium', 'chromium-browser', 'google-chrome']
  .flatMap((name) => process.env['PATH']!.split(delimiter).map((folder) => join(folder, name)))
  .find(isProgram)

export const skip = executablePath ? false : 'no Chromium on PATH'

export const launchChromium = (): Promise<Browser> =>
  chromium.launch({ executablePath: executablePath! })
