// What befalls Live, its script and the computer.
import { copyFileSync, mkdirSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import type { Json } from '@vantoro/core'
import { isHabit } from '../habits/index.ts'
import type { Live, Told } from '../live.ts'
import type { Service, ServiceState } from '../script/features.ts'
import { word } from '../set/objects.ts'

export const habit = (
  live: Live,
  { name, setting = true }: { name: string; setting?: Json },
): void => {
  if (!isHabit(name)) throw new Error(`Live has no habit “${name}”`)
  live.habits.turn(name, setting)
}

/** Opens a dialog that holds Live up, until `answer`. */
export const dialog = (
  live: Live,
  { line = 'Live wants to know something', held = true } = {},
): void => void live.dialog.ask(line, { held })

/** Live says nothing and does nothing for a while; then everything at once. */
export const hang = (live: Live, { ms }: { ms: number }): void => {
  const release = live.thread.hold()
  void live.pass(ms).then(release)
}

/** The next commands of a kind ("any" for all) are refused. */
export const refuse = (
  live: Live,
  { kind = 'any', code = 'busy', times = 1 }: { kind?: string; code?: string; times?: number },
): void => live.refusals.plan(kind, code, times)

/** Answers to commands come this much later than they were true. */
export const late = (live: Live, { ms }: { ms: number }): void => {
  live.lateMs = ms
}

/** The line to the app breaks; Live and its Set know nothing of it. */
export const cut = (live: Live): void => live.script.dropClients()

/** A part of the script inside Live stops, or comes back. */
export const service = (
  live: Live,
  { name, state }: { name: Service; state: ServiceState },
): void => {
  live.serve(name, state)
  if (name === 'automation') live.script.push({ t: 'automation', event: 'state', state })
}

/** A clip's or device's file is gone, or found again. */
export const sample = (live: Live, { id, path }: { id: string; path?: string }): void =>
  live.set.edit('live', '', () => {
    const { tree } = live.set
    const object = live.set.get(id)
    const { lost = word(object.props._path), ...inside } = object.inside ?? {}
    tree.fill(object, path === undefined ? { ...inside, lost } : inside)
    tree.set(object, '_path', path ?? '')
  })

/** Live copies a clip's or device's file into the Set's project, and plays the copy. */
export const collect = (live: Live, { id }: { id: string }): string => {
  const { set } = live
  const object = set.get(id)
  const from = word(object.props._path)
  const folder = join(dirname(set.record.path ?? live.install.exports), 'Samples', 'Imported')
  mkdirSync(folder, { recursive: true })
  const path = join(folder, basename(from))
  copyFileSync(from, path)
  set.edit('person', 'Collect All and Save', () => set.tree.set(object, '_path', path))
  return path
}

/** What the app told Live so far: commands, and what to show. */
export const told = (live: Live, { what }: { what?: Told['what'] } = {}): Told[] =>
  live.record.filter((one) => what === undefined || one.what === what)
