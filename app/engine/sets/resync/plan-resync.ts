// Which tracks of the collaborator's Set Live is to load, and where, for the Sets to be the same.
import { DEVICES } from '../compare/index.ts'
import type { ElementReport, SetElement } from '../compare/index.ts'
import type { ComparedSets, SetOutline } from './compared-sets.ts'
import type { ReturnFile } from './return-files.ts'
import { idOfKey } from './track-ids.ts'
import type { LeftElement } from './types.ts'

/** Stands for the Main track where a position in the track list is expected. */
const MAIN_POSITION = -4
const DEEPEST_GROUP = 64
const DEVICE_PLACES = `${DEVICES.join('/')}/`
const STEP_ORDER = ['replace', 'insert', 'devices'] as const

const LEFT_BECAUSE = {
  main: "the Main track's settings are Vantoro's to write",
  mainDevices:
    "Vantoro can't put the Main track's devices in place in this Live (restart Live if Vantoro was just updated)",
  set: "the Set's own settings are Vantoro's to write",
  scene: "a scene's settings are Vantoro's to write",
  onlyHere: "only this computer's Set has it",
  notFound: "it can't be found in this Set",
}

/** A step as Live is told it. `src` is the position in the copy; ids and places are this Live's. */
export type StepEntry = { src: number; ret?: true; file?: ReturnFile } & (
  | { main: true; devices: true }
  | { id: string }
  | { place: number }
  | { before: string | null }
  | { beforePlace: number }
)

export interface ResyncStep {
  key: string
  name: string
  what: (typeof STEP_ORDER)[number]
  entry: StepEntry
}

export interface PlanInput extends Omit<ComparedSets, 'lines'> {
  /** This Live's id of the track at a position. */
  idAt(position: number): string | null
  /** This Live can put the Main track's devices in place. */
  chains: boolean
}

export function planResync(input: PlanInput): { steps: ResyncStep[]; left: LeftElement[] } {
  const planner = new StepPlanner(input)
  const steps: ResyncStep[] = []
  const left: LeftElement[] = []
  for (const element of input.report.elements) {
    const { key, kind, name, state } = element
    const planned = state === 'equal' ? undefined : planner.stepFor(element)
    if (typeof planned === 'string') left.push({ key, kind, name, why: planned })
    else if (planned) steps.push(planned)
  }
  // A group is loaded with its members.
  const loaded = new Set(steps.map(({ key }) => key))
  const own = steps.filter(({ key }) => !isInside(input.theirs, key, loaded))
  return { steps: STEP_ORDER.flatMap((what) => own.filter((step) => step.what === what)), left }
}

function isInside(set: SetOutline, key: string, groups: ReadonlySet<string>): boolean {
  let group = set.get(key)?.group
  for (let depth = 0; group && depth < DEEPEST_GROUP; depth++) {
    if (groups.has(group)) return true
    group = set.get(group)?.group
  }
  return false
}

class StepPlanner {
  private readonly input: PlanInput
  private readonly hereKeys: Map<string, string>

  constructor(input: PlanInput) {
    this.input = input
    this.hereKeys = new Map(input.report.elements.map(({ key, hereKey }) => [key, hereKey ?? key]))
  }

  /** A step, or why the element is left as it is. */
  stepFor(element: ElementReport): ResyncStep | string | undefined {
    const { kind } = element
    if (kind === 'order') return undefined
    if (kind === 'set' || kind === 'scene') return LEFT_BECAUSE[kind]
    return kind === 'main' ? this.mainStep(element) : this.trackStep(element)
  }

  private mainStep({ key, total, diffs }: ElementReport): ResyncStep | string {
    const devicesDiffer =
      total > diffs.length || diffs.some(({ place }) => place.startsWith(DEVICE_PLACES))
    if (!devicesDiffer) return LEFT_BECAUSE.main
    if (!this.input.chains) return LEFT_BECAUSE.mainDevices
    const entry = { src: MAIN_POSITION, main: true, devices: true } as const
    return { key, name: 'the Main track', what: 'devices', entry }
  }

  private trackStep({ key, kind, name, state }: ElementReport): ResyncStep | string | undefined {
    if (state === 'only-here') return LEFT_BECAUSE.onlyHere
    const src = this.input.theirs.get(key)?.index
    if (src === undefined) return undefined
    const source = { src, ...(kind === 'return' && this.returnFields(src)) }
    if (state === 'only-there') {
      return { key, name, what: 'insert', entry: { ...source, ...this.insertPlace(kind, src) } }
    }
    const [id, place] = [this.idHere(key), this.here(key)?.index]
    const target = id !== null ? { id } : place !== undefined && { place }
    if (!target) return LEFT_BECAUSE.notFound
    return { key, name, what: 'replace', entry: { ...source, ...target } }
  }

  private insertPlace(
    kind: SetElement['kind'],
    src: number,
  ): { before: string | null } | { beforePlace: number } {
    const next = this.input.theirs
      .values()
      .find(
        (one) => one.kind === kind && (one.index ?? -1) > src && !one.group && this.here(one.key),
      )
    if (!next) return { before: null }
    const [before, beforePlace] = [this.idHere(next.key), this.here(next.key)?.index]
    return before === null && beforePlace !== undefined ? { beforePlace } : { before }
  }

  private returnFields(src: number): { ret: true; file?: ReturnFile } {
    const file = this.input.returns.get(src)
    if (!file) return { ret: true }
    const sends = file.sends.flatMap((send) => {
      const to = this.idHere(send.to)
      return to === null ? [] : { ...send, to }
    })
    const into = file.into.flatMap((send) => {
      const id = this.idHere(send.id)
      return id === null ? [] : { ...send, id }
    })
    return { ret: true, file: { pre: file.pre, sends, into } }
  }

  private here(theirKey: string): ReturnType<SetOutline['get']> {
    return this.input.mine.get(this.hereKeys.get(theirKey) ?? theirKey)
  }

  private idHere(theirKey: string): string | null {
    const own = this.here(theirKey)
    if (!own) return null
    return idOfKey(own.key) ?? (own.index === undefined ? null : this.input.idAt(own.index))
  }
}
