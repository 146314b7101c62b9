// Packs of samples are installed and taken away. Live lists them in its library file; the Core Library
// is found beside its program.
import { mkdirSync, rmSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { markPack } from '../file/file-refs.ts'
import { writeLibrary } from '../file/library.ts'
import type { Live } from '../live.ts'
import { missing } from '../set/objects.ts'

function write(path: string, text: string): void {
  mkdirSync(dirname(path), { recursive: true })
  writeFileSync(path, text)
}

/** `samples`: contents by path. Returns the pack's folder. */
export function installPack(
  live: Live,
  { id, name, samples }: { id: string; name: string; samples: Record<string, string> },
): string {
  const root = join(live.install.resources, name)
  markPack({ root, id, name })
  for (const [path, content] of Object.entries(samples)) {
    write(join(root, path), content)
    live.wrote(join(root, path))
  }
  live.rig.packs.set(id, root)
  writeLibrary(live)
  return root
}

/** A pack that the command line named is somebody's own folder: Live only forgets it. */
export function removePack(live: Live, { id }: { id: string }): void {
  const root = live.rig.packs.get(id)
  if (!root) throw missing('pack')
  if (dirname(root) === live.install.resources) rmSync(root, { recursive: true })
  live.rig.packs.delete(id)
  writeLibrary(live)
}
