// Live in another language puts other words into the names that it makes by itself: “3-Groupe”. Which ones nobody here has
// seen.
import { asText } from '../set/objects.ts'
import type { OpenSet } from '../set/open-set.ts'
import type { Habit } from './habit.ts'

const WORDS: Record<string, Record<string, string>> = {
  fr: { Group: 'Groupe', Return: 'Retour' },
  ja: { MIDI: 'ミディ', Audio: 'オーディオ', Group: 'グループ', Return: 'リターン' },
}

export const language: Habit = {
  start: false,
  accepts: (setting) => typeof setting === 'string' && Object.hasOwn(WORDS, setting),
}

export const wordHere = (set: OpenSet, word: string): string =>
  WORDS[asText(set.habits.list().language)]?.[word] ?? word

/** As a Live in English would have named the track. */
export function nameInEnglish(name: string): string {
  const [, place, rest] = /^(\w+-)(.*)$/s.exec(name) ?? []
  const word = Object.values(WORDS)
    .flatMap((words) => Object.entries(words))
    .find(([, there]) => there === rest)
  return word ? `${place}${word[0]}` : name
}
