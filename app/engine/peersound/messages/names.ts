// How the notices name people and plug-ins.
import { listed } from '../../setup/index.ts'

export type Names = readonly string[]

export const listOfNames = (names: Names, none = ''): string =>
  names.length === 0 ? none : listed(names)

export const byCount = (names: Names, one: string, several: string): string =>
  names.length > 1 ? several : one

export function livesOf(who: Names): string {
  if (who.length === 0) return 'the Live of a collaborator who has it'
  return byCount(who, `${listed(who)}'s Live`, `the Lives of ${listed(who)}`)
}

export const computersMake = (who: Names): string =>
  byCount(who, `${listed(who)}'s computer makes`, `the computers of ${listed(who)} make`)

export const playerName = (effect: boolean): string =>
  effect ? "the Vantoro Player's effect" : 'the Vantoro Player'
