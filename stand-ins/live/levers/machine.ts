// What happens to Live, its script and the computer.
import { copyFileSync, existsSync, mkdirSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { type Json } from '@vantoro/core'
import type { Live, Notification } from '../live.ts'
import { checkService, oneOf } from '../options.ts'
import { PRODUCTS, editionOf, type Product } from '../rig.ts'
import { COMMANDS } from '../script/commands/index.ts'
import { DEVICE_OPS } from '../script/device-ops/index.ts'
import type { Service, ServiceState } from '../script/features.ts'
import { editionRecord } from '../script/welcome.ts'
import { asText } from '../set/objects.ts'
import type { LiveObject } from '../set/objects.ts'

export const habit = (
  live: Live,
  { name, setting = true }: { name: string; setting?: Json },
): void => live.habits.turn(name, setting)

/** Opens a dialog that blocks Live, until `answer`. */
export const dialog = (
  live: Live,
  { line = 'Live wants to know something', held = true } = {},
): void => void live.dialog.ask(line, { held })

/** Live says nothing and does nothing for a while; then everything at once. */
export const hang = (live: Live, { ms }: { ms: number }): void => {
  const release = live.thread.hold()
  void live.pass(ms).then(release)
}

const REFUSABLE = [
  'any',
  ...Object.keys(COMMANDS),
  ...Object.keys(DEVICE_OPS).map((op) => `device ${op}`),
  'automation',
  ...['create', 'splice', 'remove', 'loop'].map((op) => `automation ${op}`),
]

/** The next commands of a kind ("any" for all), or requests such as "device export", are refused. */
export const refuse = (
  live: Live,
  { kind = 'any', code = 'busy', times = 1 }: { kind?: string; code?: string; times?: number },
): void => {
  oneOf('what is refused', kind, REFUSABLE)
  live.refusals.plan(kind, code, times)
}

/** Answers to commands come this much later, and whatever Live sends meanwhile waits behind them. */
export const late = (live: Live, { ms }: { ms: number }): void => {
  live.lateMs = ms
}

/** The connection to the app breaks; Live and its Set know nothing of it. */
export const cut = (live: Live): void => live.script.dropClients()

/** A part of the script inside Live stops, or comes back. */
export const service = (
  live: Live,
  { name, state }: { name: Service; state: ServiceState },
): void => {
  checkService(name, state)
  live.serve(name, state)
  if (name === 'automation') live.automation.reportState(state)
}

/** Live starts to run as another edition. */
export const edition = (live: Live, { product }: { product: Product }): void => {
  oneOf('the edition', product, PRODUCTS)
  live.rig.edition = editionOf(product, live.options)
  live.script.push({ t: 'edition', edition: editionRecord(live) })
}

/** A clip's or device's file is gone, or found again. */
export const sample = (live: Live, { id, path }: { id: string; path?: string }): void =>
  live.set.edit('live', '', () => {
    const { tree } = live.set
    const object = live.set.get(id)
    const { lost = asText(object.props._path), ...inside } = object.inside ?? {}
    tree.fill(object, path === undefined ? { ...inside, lost } : inside)
    tree.set(object, '_path', path ?? '')
  })

const projectOf = ({ set, install }: Live): string =>
  set.record.path === undefined ? install.exports : dirname(set.record.path)

/** Live copies a clip's or device's file into the project, and plays that one. */
export function collect(live: Live, { id }: { id: string }): string {
  const { set } = live
  const object = set.get(id)
  const from = asText(object.props._path)
  const project = projectOf(live)
  const path = join(project, 'Samples', 'Imported', basename(from))
  mkdirSync(dirname(path), { recursive: true })
  copyFileSync(from, path)
  live.wrote(path)
  set.edit('person', 'Collect All and Save', () => set.tree.set(object, '_path', path))
  return path
}

/** All files that lie elsewhere. Live first asks where a new Set is to be. */
export function collectAndSave(live: Live, { path }: { path?: string } = {}): void {
  live.save(path)
  const project = projectOf(live)
  const isElsewhere = ({ props: { _path } }: LiveObject): boolean =>
    typeof _path === 'string' && existsSync(_path) && !_path.startsWith(project)
  for (const { id } of [...live.set.tree.all()].filter(isElsewhere)) collect(live, { id })
  live.save()
}

/** What the app told Live so far: commands, and what to show. */
export const told = (live: Live, { what }: { what?: Notification['what'] } = {}): Notification[] =>
  live.record.filter((one) => what === undefined || one.what === what)
