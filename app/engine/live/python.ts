// The virtual Live of development runs is started by a Python script.
import { runCommand } from './files/index.ts'
import type { RunCommand } from './files/index.ts'
import type { Environment } from './settings/index.ts'

const MIN_PYTHON = [3, 11] as const
const PROBE_MS = 10_000
const PRINT_VERSION = "import sys; print('%d.%d' % sys.version_info[:2])"

export interface Python {
  cmd: string
  args: string[]
  version: [major: number, minor: number]
}

export interface PythonPlace {
  env?: Environment
  platform?: NodeJS.Platform
  run?: RunCommand
}

const USUAL: Record<'win32' | 'other', readonly (readonly string[])[]> = {
  win32: [['python'], ['py', '-3']],
  other: [['python3'], ['python']],
}

let remembered: Python | null = null

/** The chosen Python, or the first usual one that is new enough. */
export async function findPython(explicit?: string, place: PythonPlace = {}): Promise<Python> {
  const { env = process.env, platform = process.platform, run = runCommand } = place
  const chosen = explicit || env.KESTRIN_PYTHON
  // Only the real system's answer is worth remembering.
  const remembers = !chosen && run === runCommand
  if (remembers && remembered) return remembered
  const candidates = chosen ? [[chosen]] : USUAL[platform === 'win32' ? 'win32' : 'other']
  const tried: string[] = []
  for (const words of candidates) {
    const [cmd, ...args] = words as [string, ...string[]]
    const { code, stdout } = await run(cmd, [...args, '-c', PRINT_VERSION], PROBE_MS)
    const version = code === 0 ? /^(\d+)\.(\d+)/.exec(stdout.trim()) : null
    if (!version) {
      tried.push(`${words.join(' ')} (not found)`)
      continue
    }
    const [major, minor] = [Number(version[1]), Number(version[2])]
    if (major < MIN_PYTHON[0] || (major === MIN_PYTHON[0] && minor < MIN_PYTHON[1])) {
      tried.push(`${words.join(' ')} (Python ${major}.${minor})`)
      continue
    }
    const python: Python = { cmd, args, version: [major, minor] }
    if (remembers) remembered = python
    return python
  }
  const wanted = `Python ${MIN_PYTHON.join('.')}+ is needed for the virtual Live`
  throw new Error(`${wanted}; tried ${tried.join(', ')}. Install it or set KESTRIN_PYTHON.`)
}
