import { accessSync, constants, existsSync, mkdirSync, statSync, statfsSync } from 'node:fs'
import { dirname, join } from 'node:path'
import type { Live } from '../../live.ts'
import { Refusal } from '../../set/objects.ts'
import type { Message } from '../client.ts'

/** The first generation of the native helper that can save a Set under another name. */
const SAVE_AS_GEN = 380

export function alsinfo({ set, services, options }: Live): Message {
  const can = services.devices === 'ready'
  return {
    docsave: can,
    alsLoad: can,
    alsBatch: can,
    alsDevices: can,
    saveAs: can && options.nativeGen >= SAVE_AS_GEN,
    gen: options.nativeGen,
    state: services.devices,
    flat: [...set.tree.order('tracks'), ...set.tree.order('returns')],
  }
}

/** A copy of the Set as it is now; the open one stays as it was. */
export function alssave(live: Live): Message {
  const path = join(live.install.exports, `${live.newId(8)}.als`)
  return { path, size: live.write(path) }
}

/** Live's Save As. The file that the Set had stays where it is. */
export function saveas(live: Live, { path, project, need }: Message): Message {
  if (typeof path !== 'string' || !path.endsWith('.als')) {
    throw new Refusal('path', 'Live saves no Set under this name')
  }
  if (live.demoSet) throw new Refusal('demo', 'The Set holds a device that this edition lacks')
  if (live.set.ui.recording) throw new Refusal('recording', 'Live is recording')
  if (live.dialog.open || live.inputTracker.input.held) throw new Refusal('busy', 'Live is busy')
  if (existsSync(path) && path !== live.set.record.path) {
    throw new Refusal('exists', 'There is a file of this name')
  }
  const folder = dirname(path)
  try {
    if (project === true) mkdirSync(join(folder, 'Ableton Project Info'), { recursive: true })
    accessSync(folder, constants.W_OK)
  } catch {
    throw new Refusal('folder', 'The folder can’t be written to')
  }
  const { bavail, bsize } = statfsSync(folder)
  if (Number(need ?? 0) > bavail * bsize) throw new Refusal('space', 'The disk is too full')
  live.save(path)
  return { path, size: statSync(path).size, project: project === true, clean: !live.set.dirty }
}
