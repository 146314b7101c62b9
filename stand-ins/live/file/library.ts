// The file among Live's preferences that lists the installed packs.
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Live } from '../live.ts'
import { XmlElement, printXml } from './xml.ts'

/** Only on a simulated computer: a real home folder may hold a real Live's file. */
export function writeLibrary({ options: { homeDir, platform }, env, rig }: Live): void {
  if (homeDir === undefined) return
  const version = join('Ableton', `Live ${rig.version}`)
  const folder =
    platform === 'win32'
      ? join(env.APPDATA ?? join(homeDir, 'AppData', 'Roaming'), version, 'Preferences')
      : join(homeDir, 'Library', 'Preferences', version)
  const library = new XmlElement('Ableton')
  const slices = library.make('ContentLibrary/SliceInfoList')
  for (const [UniqueId, Path] of rig.packs)
    slices.list(new XmlElement('LibrarySliceInfo', { Path, UniqueId }))
  mkdirSync(folder, { recursive: true })
  const file = join(folder, 'Library.cfg')
  // The person's User Library stays as it is.
  const before = existsSync(file) ? readFileSync(file, 'utf8') : ''
  const kept = /\s*<UserLibrary>[^]*<\/UserLibrary>/.exec(before)?.[0] ?? ''
  writeFileSync(
    file,
    printXml(library, '\n').replace('<ContentLibrary>', (tag) => tag + kept),
  )
}
