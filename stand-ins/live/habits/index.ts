// Live's habits, each with a switch. They answer in this order; a new one is a file and a line here.
import type { Json } from '@vantoro/core'
import type { Act } from '../set/acts.ts'
import type { KeySpec } from '../set/keys.ts'
import type { SetChanges } from '../set/pending-changes.ts'
import type { Change, LiveObject, Props } from '../set/objects.ts'
import type { OpenSet } from '../set/open-set.ts'
import { arrangementOff } from './arrangement-off.ts'
import { autoWarp } from './auto-warp.ts'
import { automated } from './automated.ts'
import { bounds } from './bounds.ts'
import { chain } from './chain.ts'
import { clamps } from './clamps.ts'
import { configure } from './configure.ts'
import { defaults } from './defaults.ts'
import { drift } from './drift.ts'
import { echo } from './echo.ts'
import { edgeFades } from './edge-fades.ts'
import { editionLimits } from './edition-limits.ts'
import { firstRead } from './first-read.ts'
import { frozen } from './frozen.ts'
import { grooves } from './grooves.ts'
import { groups } from './groups.ts'
import type { Habit } from './habit.ts'
import { helperSlow } from './helper-slow.ts'
import { insertJoinsGroup } from './insert-joins-group.ts'
import { keepsOwn } from './keeps-own.ts'
import { knobMoves } from './knob-moves.ts'
import { knobRefuses } from './knob-refuses.ts'
import { laneCut } from './lane-cut.ts'
import { language } from './language.ts'
import { lastStays } from './last-stays.ts'
import { lengths } from './lengths.ts'
import { locators } from './locators.ts'
import { macros } from './macros.ts'
import { mapCleared } from './map-cleared.ts'
import { names } from './names.ts'
import { newIds } from './new-ids.ts'
import { onePitch } from './one-pitch.ts'
import { patchData } from './patch-data.ts'
import { patchLoads } from './patch-loads.ts'
import { plainInterface } from './plain-interface.ts'
import { exportFaults, loadSettles, returnChainNames } from './racks.ts'
import { routing } from './routing.ts'
import { selects } from './selects.ts'
import { sideChains } from './side-chains.ts'
import { slots } from './slots.ts'
import { soundKnobs } from './sound-knobs.ts'
import { soundBack, soundNoise, soundOther, soundRewrites } from './sounds.ts'
import { swapLoses } from './swap-loses.ts'
import { takes } from './takes.ts'
import { unwarped } from './unwarped.ts'

const HABITS = {
  plainInterface,
  takes,
  frozen,
  lastStays,
  editionLimits,
  bounds,
  clamps,
  keepsOwn,
  insertJoinsGroup,
  groups,
  defaults,
  chain,
  routing,
  grooves,
  lengths,
  unwarped,
  slots,
  laneCut,
  edgeFades,
  arrangementOff,
  locators,
  onePitch,
  autoWarp,
  soundKnobs,
  soundBack,
  soundNoise,
  soundRewrites,
  soundOther,
  returnChainNames,
  loadSettles,
  exportFaults,
  patchData,
  drift,
  helperSlow,
  macros,
  sideChains,
  automated,
  configure,
  knobMoves,
  knobRefuses,
  patchLoads,
  mapCleared,
  swapLoses,
  firstRead,
  language,
  names,
  newIds,
  selects,
  echo,
} satisfies Record<string, Habit>

export type HabitName = keyof typeof HABITS

const ALL = Object.entries(HABITS) as [HabitName, Habit][]

const isHabit = (name: string): name is HabitName => Object.hasOwn(HABITS, name)

export class Habits {
  private readonly settings: Record<HabitName, Json>
  private active: readonly (readonly [Habit, Json])[] = []

  constructor() {
    this.settings = Object.fromEntries(
      ALL.map(([name, { start }]) => [name, start]),
    ) as typeof this.settings
    this.listActive()
  }

  /** True turns a habit on with its usual setting, false off; anything else is its setting. */
  turn(name: string, setting: Json): void {
    if (!isHabit(name)) throw new Error(`Live has no habit “${name}”`)
    const habit: Habit = HABITS[name]
    if (setting !== false && !(habit.accepts?.(setting) ?? setting === true)) {
      throw new Error(`The habit “${name}” has no setting ${JSON.stringify(setting)}`)
    }
    const usual = habit.start
    this.settings[name] = setting === true && usual !== false ? usual : setting
    this.listActive()
  }

  list(): Readonly<Record<HabitName, Json>> {
    return this.settings
  }

  has(name: HabitName): boolean {
    return this.settings[name] !== false
  }

  refuse(set: OpenSet, act: Act): void {
    for (const [habit, setting] of this.active) habit.refuse?.(set, act, setting)
  }

  wish(set: OpenSet, object: LiveObject, props: Props): Props {
    return this.active.reduce(
      (wished, [habit]) => habit.wish?.(set, object, wished) ?? wished,
      props,
    )
  }

  keep(
    set: OpenSet,
    asked: { object: LiveObject; key: string; value: Json; spec: KeySpec },
  ): Json | undefined {
    let kept: Json | undefined = asked.value
    for (const [habit, setting] of this.active) {
      if (kept === undefined) return undefined
      if (habit.keep) kept = habit.keep(set, { ...asked, value: kept }, setting)
    }
    return kept
  }

  settle(set: OpenSet, changes: readonly Change[], takenBack = false): void {
    for (const [habit, setting] of this.active) {
      if (!takenBack || habit.derives) habit.settle?.(set, changes, setting)
    }
  }

  opened(set: OpenSet): void {
    for (const [habit, setting] of this.active) habit.opened?.(set, setting)
  }

  saving(set: OpenSet): void {
    for (const [habit] of this.active) habit.saving?.(set)
  }

  answered(set: OpenSet, changes: SetChanges): void {
    for (const [habit, setting] of this.active) habit.answered?.(set, changes, setting)
  }

  private listActive(): void {
    this.active = ALL.filter(([name]) => this.has(name)).map(([name, habit]) => [
      habit,
      this.settings[name],
    ])
  }
}
