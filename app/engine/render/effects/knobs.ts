// Reads a MIDI effect's knobs by the names that Live gives them.
import { clamp, isPlainObject } from '@vantoro/core'
import type { DocNode } from '@vantoro/core'
import { numberOr } from '../base/numbers.ts'

/** For each field, the knob's name and its default. */
export type KnobTable = Record<string, readonly [name: string, fallback: number]>

export type Knobs<Table extends KnobTable> = Record<keyof Table, number>

const indexOf = ({ props: { params } }: DocNode, name: string): number =>
  Array.isArray(params) ? params.findIndex((knob) => isPlainObject(knob) && knob.n === name) : -1

export const paramByName = (device: DocNode, name: string, fallback: number): number =>
  numberOr(device.props[`p:${indexOf(device, name)}`], fallback)

export const lists = (device: DocNode, names: readonly string[]): boolean =>
  names.every((name) => indexOf(device, name) >= 0)

export const namesOf = (table: KnobTable): string[] => Object.values(table).map(([name]) => name)

function fill<Table extends KnobTable>(
  table: Table,
  value: (name: string, fallback: number, index: number) => number,
): Knobs<Table> {
  const entries = Object.entries(table).map(([field, knob], i) => [field, value(...knob, i)])
  return Object.fromEntries(entries) as Knobs<Table>
}

export const readKnobs = <Table extends KnobTable>(device: DocNode, table: Table): Knobs<Table> =>
  fill(table, (name, fallback) => paramByName(device, name, fallback))

/** From values in the table's order, as a route lists them; the knobs beyond keep their defaults. */
export const knobsInOrder = <Table extends KnobTable>(
  values: readonly number[],
  table: Table,
): Knobs<Table> => fill(table, (_, fallback, index) => values[index] ?? fallback)

export const isOn = (value: number): boolean => value >= 0.5

export const usesClipScale = (device: DocNode): boolean =>
  isOn(paramByName(device, 'Use Current Scale', 0))

export const unlistedWhy = (effect: string): string =>
  `the session doesn't say its ${effect}'s knobs yet`

/** A time knob runs from 10 ms to 60 s. */
export const knobMs = (value: number): number => 10 * 6000 ** clamp(value, 0, 1)

/** The entry at an index, or at the list's nearer end. */
export const entryAt = (list: readonly number[], index: number): number =>
  list[clamp(index, 0, list.length - 1)]!
