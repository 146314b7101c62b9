// The Live programs that lie where Live's installer puts them.
import { join } from 'node:path'
import { fileExists } from '../../live/index.ts'
import type { Computer } from '../../live/index.ts'
import { listFolder } from '../disk.ts'
import { liveOfName } from '../live-programs.ts'
import type { LiveProgram } from '../live-programs.ts'
import { LIVE_MAJORS } from '../live-refusals.ts'
import { MAC_PROGRAM } from './mac-app.ts'

export async function standardLives(
  { platform, env }: Pick<Computer, 'platform' | 'env'>,
  applications = '/Applications',
): Promise<LiveProgram[]> {
  const programData = env.ProgramData || env.PROGRAMDATA || env.ALLUSERSPROFILE || 'C:\\ProgramData'
  let found: LiveProgram[] = []
  if (platform === 'win32') found = await windowsPrograms(join(programData, 'Ableton'))
  if (platform === 'darwin') found = await macPrograms(applications)
  const lives: LiveProgram[] = []
  for (const live of found) {
    if (LIVE_MAJORS.includes(live.major) && (await fileExists(live.program))) lives.push(live)
  }
  return lives
}

async function windowsPrograms(root: string): Promise<LiveProgram[]> {
  const lives: LiveProgram[] = []
  for (const folder of await listFolder(root)) {
    const ofFolder = liveOfName(folder)
    if (!ofFolder) continue
    for (const file of await listFolder(join(root, folder, 'Program'))) {
      const ofFile = /^Ableton Live \d.*\.exe$/i.test(file) ? liveOfName(file) : undefined
      if (ofFile?.major !== ofFolder.major) continue
      const program = join(root, folder, 'Program', file)
      lives.push({ program, ...(ofFile.product ? ofFile : ofFolder) })
    }
  }
  return lives
}

async function macPrograms(applications: string): Promise<LiveProgram[]> {
  return (await listFolder(applications)).flatMap((app) => {
    const live = /^Ableton Live \d.*\.app$/i.test(app) && liveOfName(app)
    return live ? { program: join(applications, app) + MAC_PROGRAM, ...live } : []
  })
}
