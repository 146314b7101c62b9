// Windows' subst command, which lets a drive letter stand for a folder.
import { access, realpath } from 'node:fs/promises'
import { system32 } from '../../live/index.ts'
import type { Computer } from '../../live/index.ts'

const NO_DRIVE_LETTERS = 'a Mac has no drive letters'
const SUBST_MS = 10_000

export interface Subst {
  /** Why this computer has no drive letters. */
  unavailable(): string | null
  /** The folders by letter, in upper case. */
  list(): Promise<Map<string, string>>
  /** Answers why it failed. */
  map(letter: string, target: string): Promise<string | null>
  /** Whether any drive has the letter. */
  present(letter: string): Promise<boolean>
}

function parseSubst(text: string): Map<string, string> {
  const targets = new Map<string, string>()
  for (const line of text.split('\n')) {
    const [, letter, target] = /^([a-z]):\\?:?\s*=>\s*(.+)$/i.exec(line.trim()) ?? []
    if (letter && target) targets.set(letter.toUpperCase(), target)
  }
  return targets
}

export function windowsSubst(computer: Pick<Computer, 'platform' | 'env' | 'run'>): Subst {
  const onWindows = computer.platform === 'win32'
  const subst = async (...args: string[]) => {
    const program = system32('subst.exe', computer.env)
    const { code, stdout, stderr = '' } = await computer.run(program, args, SUBST_MS)
    return { code: code ?? 1, output: (stdout + stderr).trim() }
  }
  return {
    unavailable: () => (onWindows ? null : NO_DRIVE_LETTERS),
    async list() {
      const targets = parseSubst(onWindows ? (await subst()).output : '')
      // It prints in the console's code page: a name that didn't decode is asked of the drive itself.
      for (const [letter, target] of targets) {
        if (target.includes('\uFFFD'))
          targets.set(letter, await realpath(`${letter}:\\`).catch(() => target))
      }
      return targets
    },
    async map(letter, target) {
      if (!onWindows) return "drive letters are Windows'"
      const { code, output } = await subst(`${letter}:`, target)
      return code === 0 ? null : output || `subst ended with ${code}`
    },
    present: (letter) =>
      access(`${letter}:\\`).then(
        () => true,
        () => false,
      ),
  }
}
