// Content mode: loads a plug-in, gives it a state, and prints a manifest of what it read.
import { createHash } from 'node:crypto'
import { pause } from '@vantoro/core'
import { happens, misbehave } from './faults.ts'
import { Files } from './plugins/files.ts'
import type { FileRead } from './plugins/files.ts'
import { classIdOf, findPlugin } from './plugins/modules.ts'
import { Plugin, readStateFile } from './plugins/plugin.ts'
import { UNTOUCHED, amplitudeAt, peakOf, playTones } from './plugins/sound.ts'
import type { System } from './system.ts'

const RATE = 44100
const NOT_FOUND = '0XC0000034'
const OPENED = 1

const parentOf = (path: string): string => path.replace(/[\\/]*[^\\/]*$/, '')
const nameOf = (path: string): string => /[^\\/]*$/.exec(path)![0]
const decibels = (level: number): number => Math.max(-200, 20 * Math.log10(level))

/** The nearest folder that a vendor marks, or else the file's own. */
function libraryOf(files: Files, path: string): { root: string; by: string } {
  for (let root = parentOf(path); root !== ''; root = parentOf(root)) {
    const names = files.list(root)
    if (names.some((name) => name.endsWith('.nicnt'))) return { root, by: 'nicnt' }
    if (names.includes('Samples') && names.includes('Instruments')) return { root, by: 'product' }
  }
  return { root: parentOf(path), by: 'folder' }
}

/** How one note sounds. */
function probe(plugin: Plugin): object {
  const note = { pitch: 57, velocity: 100, start: 0, end: RATE / 10 }
  const sound = playTones(plugin, [note], UNTOUCHED, { rate: RATE, frames: note.end })
  const power = sound.reduce((sum, sample) => sum + sample ** 2, 0) / sound.length
  return {
    silent: power === 0,
    peakDb: decibels(peakOf(sound)),
    rmsDb: decibels(Math.sqrt(power)),
    bands: [110, 220, 440, 880].map((hertz) => decibels(amplitudeAt(sound, hertz, RATE))),
    selfMatch: true,
  }
}

function readLists(files: Files, own: FileRead[], samples: FileRead[]): object {
  const places = new Map(samples.map(({ path }) => [path, libraryOf(files, path)]))
  const libraries = [...Map.groupBy(samples, ({ path }) => places.get(path)!.root)]
  const reads = [...own, ...samples].map((read) => {
    const lib = libraries.findIndex(([root]) => root === places.get(read.path)?.root)
    return { ...read, ...(lib >= 0 && { lib }) }
  })
  return {
    libraries: libraries.map(([root, members]) => {
      const sizes = members.flatMap((read) => (read.outcome === 'read' ? read.size : []))
      return {
        ...places.get(members[0]!.path),
        name: nameOf(root),
        files: members.length,
        bytes: sizes.reduce((sum, size) => sum + size, 0),
        present: sizes.length,
        absent: members.length - sizes.length,
      }
    }),
    files: reads.flatMap(({ outcome, ...file }) => (outcome === 'read' ? file : [])),
    absent: reads.flatMap(({ outcome, ...entry }) => {
      if (outcome === 'read') return []
      return {
        ...entry,
        how: 'open',
        ...(outcome === 'refused' ? { refused: true } : { status: NOT_FOUND }),
      }
    }),
    refused: files.refused.map((path) => ({ path, how: 'open', ...places.get(path) })),
  }
}

export async function checkContent(system: System, args: readonly string[]): Promise<void> {
  const [module = '', classId = '-', stateFile = '-', ...pairs] = args
  const options = new Map<string, string | undefined>()
  for (let at = 0; at < pairs.length; at += 2) options.set(pairs[at]!, pairs[at + 1])
  const files = new Files(system.settings, options.get('sandbox'))
  const spec = findPlugin(module, classId)
  const state = stateFile === '-' ? undefined : readStateFile(stateFile)
  const head = {
    v: 1,
    plugin: {
      ...(spec.vst2Id ? { format: 'vst2' } : { format: 'vst3', classId: classIdOf(spec.name) }),
      name: spec.name,
      vendor: spec.vendor,
      version: spec.version ?? '1.0.0',
      module,
    },
    state: state && createHash('sha256').update(state).digest('hex'),
    dlls: { missing: spec.dllsMissing ?? [] },
    sandbox: system.settings.sandbox === 'silent' ? undefined : files.sandbox,
  }
  const print = (rest: object): Promise<void> =>
    system.print(`${JSON.stringify({ ...head, ...rest })}\n`)
  if (head.sandbox === 'failed') return print({ error: 'the sandbox could not be set up' })

  const plugin = new Plugin(system, files, spec, 'instrument')
  const loaded = plugin.loadError === undefined
  const stateTaken = loaded && state !== undefined && plugin.give(state, 'content')
  await misbehave(system, plugin.faults, 'content')
  const settled = !happens(plugin.faults, 'neverSettles', 'content')
  const seconds = (spec.loadMs ?? 0) / 1000 + Number(options.get(settled ? 'settle' : 'max') ?? 0)
  await pause(system.clock, seconds * 1000)

  // After its own base run the program reports only what the state added.
  const withBase = state !== undefined && options.get('base') !== '0'
  const own = withBase ? [] : plugin.own
  const window = (phase: string) => (title: string) => ({ title, texts: [title, 'OK'], phase })
  const accesses = [{ path: module, outcome: 'read' }, ...plugin.own, ...plugin.samples]
  return print({
    loaded,
    error: plugin.loadError,
    stateTaken,
    settled,
    seconds,
    base: withBase ? { files: plugin.own.length } : undefined,
    ...readLists(files, own, plugin.samples),
    access:
      options.get('access') === '1'
        ? accesses.map(({ path, outcome }) => ({ path, how: OPENED, ok: outcome === 'read' }))
        : undefined,
    windows: [
      ...(spec.windows ?? []).map(window('base')),
      ...plugin.patch.windows.map(window('state')),
    ],
    sound: loaded && options.get('notes') !== '0' ? probe(plugin) : undefined,
  })
}
