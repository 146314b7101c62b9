// The Arpeggiator's place in its pattern over one phrase: which keys each step plays, and in which of
// the transposed rounds.
import type { Dice } from '../../base/dice.ts'
import { FX_EPS, mod } from '../../base/numbers.ts'
import { ARP_TURN_WHY } from '../../notes/reasons.ts'
import type { ArpSettings } from './settings.ts'
import type { Key } from './steps.ts'
import { STYLE, arpRound } from './styles.ts'

export interface Strike {
  keys: Key[]
  /** 0 in a round that isn't transposed. */
  transposition: number
  /** When the pattern was last retriggered. */
  retriggered: number
}

export interface PatternOptions {
  settings: ArpSettings
  dice: Dice
  /** The song beat of the render's beat 0. */
  origin: number
  /** Keys that are let go together come in Live's order. */
  ordered: boolean
}

export class ArpPattern {
  private readonly keys: readonly Key[]
  private readonly options: PatternOptions
  /** How many of the keys have been pressed. */
  private pressed = 0
  /** The keys that were down at some time since the last step that had any. */
  private recent: Key[] = []
  private lastStep: number | undefined
  private position = 0
  private round = 0
  private retriggered = -Infinity
  private shuffle = { of: '', steps: [] as number[][] }

  constructor(keys: readonly Key[], options: PatternOptions) {
    this.keys = keys
    this.options = options
  }

  /** Undefined for a silent step; a text when the place in the pattern can't be told. */
  step(at: number): Strike | string | undefined {
    const { keys, options } = this
    const { style, offset, lastRound, transpositions } = options.settings
    while (this.pressed < keys.length && keys[this.pressed]!.from <= at + FX_EPS) {
      this.recent.push(keys[this.pressed++]!)
    }
    const held = this.recent.filter(({ to }) => to > at + FX_EPS)
    if (held.length === 0) return undefined

    const afresh = this.startsAfresh(at)
    if (!afresh && !this.followReleases(at)) return ARP_TURN_WHY
    this.recent = held
    this.lastStep = at
    const steps = this.advance(held, afresh)
    if (this.round >= lastRound) return undefined

    const draw = (count: number): number => Math.floor(options.dice() * count)
    const isRandom = style === STYLE.random
    const turned = this.position + (isShuffled(style) ? 0 : offset)
    const pitches = steps[isRandom ? draw(steps.length) : mod(turned, steps.length)] ?? []
    return {
      keys: pitches.map((pitch) => held.find((key) => key.pitch === pitch)!),
      transposition:
        isRandom && transpositions > 1 ? draw(transpositions) : this.round % transpositions,
      retriggered: this.retriggered,
    }
  }

  private startsAfresh(at: number): boolean {
    const { lastStep, options } = this
    const { retriggersOnKeys, retriggerBeats: beats } = options.settings
    if (beats) {
      const { origin } = options
      this.retriggered = Math.floor((at + origin + FX_EPS) / beats) * beats - origin
    }
    if (lastStep === undefined) return true
    const lastPress = this.recent.at(-1)!.from
    if (retriggersOnKeys && lastPress > lastStep + FX_EPS) this.retriggered = lastPress
    return this.retriggered > lastStep + FX_EPS
  }

  /** False when the order of keys that are let go together matters and isn't known. */
  private followReleases(at: number): boolean {
    const { settings, ordered } = this.options
    if (settings.style === STYLE.chord || settings.style === STYLE.random) return true
    if (isShuffled(settings.style)) return true
    const gone = this.recent.filter(({ to }) => to <= at + FX_EPS)
    const inOrder = (ties: 1 | -1): Key[] =>
      gone.toSorted((a, b) =>
        Math.abs(a.to - b.to) > FX_EPS ? a.to - b.to : ties * (a.index - b.index),
      )
    const position = this.positionAfter(inOrder(1))
    if (!ordered && this.positionAfter(inOrder(-1)) !== position) return false
    this.position = position
    return true
  }

  /** When the key being played is let go, the next step plays the key that followed it. */
  private positionAfter(releases: readonly Key[]): number {
    let { position, recent: down } = this
    for (const key of releases) {
      const steps = this.roundOf(down.filter(({ from }) => from < key.to - FX_EPS))
      if (position >= 0 && steps[position % steps.length]?.includes(key.pitch)) position--
      down = down.filter((other) => other !== key)
    }
    return position
  }

  /** Moves on by one step, and returns the steps of the round. */
  private advance(held: readonly Key[], afresh: boolean): number[][] {
    const { style } = this.options.settings
    const steps = this.roundOf(held)
    this.position = afresh || this.position + 1 >= steps.length ? 0 : this.position + 1
    if (afresh) this.round = 0
    else if (this.position === 0) this.round++
    if (!isShuffled(style)) return steps

    const of = steps.join()
    if (of !== this.shuffle.of || (style === STYLE.randomOther && this.position === 0)) {
      for (let i = steps.length - 1; i > 0; i--) {
        const other = Math.floor(this.options.dice() * (i + 1))
        ;[steps[i], steps[other]] = [steps[other]!, steps[i]!]
      }
      this.shuffle = { of, steps }
    }
    return this.shuffle.steps
  }

  private roundOf(held: readonly Key[]): number[][] {
    const order = [...new Set(held.map(({ pitch }) => pitch))]
    const ascending = order.toSorted((a, b) => a - b)
    return arpRound(this.options.settings.style, ascending, order)
  }
}

const isShuffled = (style: number): boolean =>
  style === STYLE.randomOther || style === STYLE.randomOnce
