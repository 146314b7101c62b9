// One musician's computer: a home folder of its own, a virtual Live, and the app on a stand-in desktop.
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { homeFolder, saveAppConfig, thisComputer } from '../../app/engine/live/index.ts'
import type { Environment } from '../../app/engine/live/index.ts'
import { launch } from '../../app/main/shell/index.ts'
import type { Shell } from '../../app/main/shell/index.ts'
import { ShellUpdates } from '../../app/main/updates/index.ts'
import type { BuiltPages } from '../../scripts/build-pages.ts'
import { StandInDesktop } from '../desktop/index.ts'
import { PROGRAM_ENV, startLive } from '../live/index.ts'
import type { Live } from '../live/index.ts'
import { RENDER_STAND_IN, installPlugin } from '../render/index.ts'
import { makeDemoSong } from './demo-set.ts'

const PLUGIN = 'Nova'

export interface MusicianOptions {
  name: string
  color: string
  /** With the demo Set; else with an empty one. */
  hasSong: boolean
  /** Lending is switched on, and the song has a plug-in that only its owner has. */
  lending?: boolean
  homeDir: string
  relayUrl: string
  createToken?: string | undefined
  cloudUrl: string
  built: BuiltPages
}

export interface Musician {
  readonly name: string
  readonly color: string
  readonly live: Live
  readonly desktop: StandInDesktop
  readonly shell: Shell
  stop(): Promise<void>
}

/** Nothing in it leads to the person's own folders, or to their own Vantoro. */
export function environmentIn(homeDir: string): Environment {
  const inherited = Object.entries(process.env).filter(([name]) => !/^(?:KESTRIN|XDG)_/.test(name))
  return {
    ...Object.fromEntries(inherited),
    ...PROGRAM_ENV,
    HOME: homeDir,
    USERPROFILE: homeDir,
    APPDATA: join(homeDir, 'AppData', 'Roaming'),
    LOCALAPPDATA: join(homeDir, 'AppData', 'Local'),
    KESTRIN_HOME: homeFolder(homeDir),
  }
}

/** Installs the plug-ins for the render program's stand-in, and gives the environment that finds both. */
function setUpLending(homeDir: string, plugins: string[]): Environment {
  const folder = join(homeDir, 'Plug-Ins')
  for (const name of plugins) installPlugin(folder, { name })
  return { KESTRIN_LEND: '1', KESTRIN_RENDER_EXE: RENDER_STAND_IN, KESTRIN_PLUGIN_DIRS: folder }
}

export async function startMusician(options: MusicianOptions): Promise<Musician> {
  const { name, color, hasSong, lending = false, homeDir, relayUrl, cloudUrl, built } = options
  const dataDir = homeFolder(homeDir)
  const plugins = lending && hasSong ? [PLUGIN] : []
  const env = {
    ...environmentIn(homeDir),
    ...(lending && setUpLending(homeDir, plugins)),
    KESTRIN_CLOUD_URL: cloudUrl,
    ...(options.createToken && { KESTRIN_CREATE_TOKEN: options.createToken }),
  }
  mkdirSync(dataDir, { recursive: true })
  // The built-in relay would listen on all interfaces.
  const hosting = { mode: 'server', url: relayUrl } as const
  await saveAppConfig({ name, color, hosting, setupDone: true }, dataDir)

  const live = await startLive({
    demo: hasSong,
    ...(lending && { plugins }),
    env,
    discoveryFile: join(dataDir, 'bridge.json'),
    installDir: join(homeDir, 'Applications'),
    startable: true,
  })
  const desktop = await StandInDesktop.start({ homeDir, preloadScript: built.browserPreload })
  const computer = thisComputer({ env, homeDir })
  const [shell] = await Promise.all([
    launch({
      desktop,
      computer,
      terminal: console,
      updates: (host) => new ShellUpdates(host, desktop, computer),
      files: { pages: built.window },
    }),
    hasSong && makeDemoSong(live, homeDir),
  ])
  for (const device of plugins) {
    const track = await live.do.addTracks({ name: 'Lead' })
    await live.do.load({ track, device, plugin: true, kind: 'instrument' })
  }
  if (!shell) throw new Error(`${name}'s app didn't start`)
  return {
    name,
    color,
    live,
    desktop,
    shell,
    async stop() {
      desktop.app.quit()
      await desktop.ended
      await live.stop()
    },
  }
}
