// Which volume a path lies on, and how much room that has.
import { stat, statfs } from 'node:fs/promises'
import { join } from 'node:path'
import { isPlainObject } from '@vantoro/core'
import { readJson } from '../../live/index.ts'
import { cleanTarget, ignore, nearestReal } from '../disk/index.ts'
import { driveOf } from '../place/index.ts'
import { MiB } from './space-rules.ts'

export interface Space {
  /** Available to a user without privileges. */
  free: number
  total: number
}

export type SpaceProbe = (path: string) => Promise<Space>

export interface VolumeId {
  key: string
  /** As the person knows it. */
  name: string
}

const NAMED_VOLUME = /^(?:\/Volumes|(?:\/run)?\/media\/[^/]+)\/([^/]+)/

export async function volumeOfPath(path: string, platform: NodeJS.Platform): Promise<VolumeId> {
  const real = await nearestReal(path)
  if (platform === 'win32') {
    const { root, name } = driveOf(cleanTarget(real, platform), platform)
    const shown = name.endsWith(':') ? name : root
    return { key: `win:${shown.toLowerCase()}`, name: shown }
  }
  const device = (await stat(real).catch(ignore))?.dev ?? '/'
  return { key: `dev:${device}`, name: NAMED_VOLUME.exec(real)?.[1] ?? "this computer's disk" }
}

export const statfsProbe: SpaceProbe = async (path) => {
  const { bavail, blocks, bsize } = await statfs(await nearestReal(path))
  return { free: bavail * bsize, total: blocks * bsize }
}

/** For trying a short disk by hand: `{"freeMb": 100, "disk": "D:"}` in space-test.json. */
export function switchableProbe(
  dataDir: string,
  platform: NodeJS.Platform,
  real = statfsProbe,
): SpaceProbe {
  return async (path) => {
    const space = await real(path)
    const test = await readJson(join(dataDir, 'space-test.json'))
    const { freeMb, disk } = isPlainObject(test) ? test : {}
    if (typeof freeMb !== 'number' || freeMb < 0) return space
    if (typeof disk === 'string' && disk !== '') {
      const { name } = await volumeOfPath(path, platform)
      if (name.toLowerCase() !== disk.replace(/\\$/, '').toLowerCase()) return space
    }
    return { free: Math.min(space.total, freeMb * MiB), total: space.total }
  }
}
