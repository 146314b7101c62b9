// The folder that Live is installed in, as far as others look into it: its program, the Set format that
// it writes, and the Set that every new one is copied from. Asked to open a Set, the program hands it to
// the Live that runs.
import {
  copyFileSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  rmSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { LiveOptions } from './options.ts'

/** The number of the Set format that each minor version of Live 12 writes. */
const FORMATS = [12049, 12119, 12203, 12302, 12402]

export const formatOf = (minor: number): string => `12.0_${FORMATS[minor] ?? FORMATS.at(-1)!}`

export interface Install {
  program: string
  /** The Set that every new one is copied from. */
  newSet: string
  /** Where packs are installed. */
  resources: string
  /** The folder for exports, and the Player's own. */
  exports: string
  player: string
  remove(): void
}

const PREFIX = 'virtual-live-'
const ON_WINDOWS = process.platform === 'win32'

/**
 * What an app's environment needs to start the program. Windows starts no scripts: there the program is
 * Node under Live's name, which this has run the script beside it.
 */
export const PROGRAM_ENV: Record<string, string> = ON_WINDOWS
  ? { NODE_OPTIONS: `--import=${new URL('program.ts', import.meta.url).href}` }
  : {}

/** Leftovers of killed instances. */
function sweep(): void {
  for (const name of readdirSync(tmpdir())) {
    if (!name.startsWith(PREFIX)) continue
    try {
      process.kill(Number(name.split('-')[2]), 0)
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'ESRCH') continue
      rmSync(join(tmpdir(), name), { recursive: true, force: true })
    }
  }
}

function temporaryFolder(): string {
  sweep()
  return mkdtempSync(join(tmpdir(), `${PREFIX}${process.pid}-`))
}

export function install(minor: number, edition: string, folder = temporaryFolder()): Install {
  const within = (...parts: string[]): string => {
    const path = join(folder, ...parts)
    mkdirSync(path, { recursive: true })
    return path
  }
  const program = join(within('Program'), `Ableton Live 12 ${edition}${ON_WINDOWS ? '.exe' : ''}`)
  writeFileSync(
    join(within('Resources', 'Schema'), `${formatOf(minor)}.txt`),
    '<AbletonSchema Version="5" ChangeCount="3">\n',
  )
  return {
    program,
    newSet: join(within('Resources', 'Builtin', 'Templates'), 'DefaultLiveSet.als'),
    resources: within('Resources'),
    exports: within('Exports'),
    player: within('Player'),
    remove: () => rmSync(folder, { recursive: true, force: true }),
  }
}

/** The program: a script that sends the Set's path to the Live that runs, or else becomes a new Live. */
export function writeProgram(
  program: string,
  { port, token }: { port: number; token: string },
  options: LiveOptions,
): void {
  const { installed, startable, installDir, discoveryFile, liveVersion, edition, plugins } = options
  const own = { installed, startable, installDir, discoveryFile, liveVersion, edition, plugins }
  const start = `import(${JSON.stringify(new URL('index.ts', import.meta.url).href)})
  .then(({ startAsProgram }) => startAsProgram({ ...${JSON.stringify(own)}, setFile: path }))`
  const script = `#!${process.execPath}
const path = process.argv[${ON_WINDOWS ? 1 : 2}]
const socket = process.getBuiltinModule('node:net').connect(${port}, '127.0.0.1')
socket.end(JSON.stringify({ t: 'open', token: ${JSON.stringify(token)}, path }) + '\\n')
${installed ? `socket.on('error', () => ${start})` : ''}
`
  if (!ON_WINDOWS) return writeFileSync(program, script, { mode: 0o755 })
  writeFileSync(`${program}.mjs`, script)
  if (!startable) writeFileSync(program, '')
  else if (!existsSync(program)) copyFileSync(process.execPath, program)
}
