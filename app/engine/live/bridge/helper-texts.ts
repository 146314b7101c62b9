// The native helper's messages say "control surface"; the person knows it as Vantoro.

const REWORDINGS: readonly [pattern: RegExp, words: string][] = [
  [/reinstall Vantoro's control surface/gi, 'reinstall Vantoro'],
  [
    /\(an older Kestrin or [^()]* control surface still selected in Live's settings\?\)/gi,
    "(an older Vantoro still chosen in Live's settings?)",
  ],
  [/(?:(?:Vantoro's|Kestrin's|the) )?control[ -]surfaces?/gi, 'Vantoro'],
]

/**
 * The patterns run in the order of the list, each on the result of the one before. Were the broad
 * last one to run first, the parenthesis about an older control surface would no longer match.
 */
export const plainHelperDetail = (text: string): string =>
  REWORDINGS.reduce((plain, [pattern, words]) => plain.replace(pattern, words), text)

/**
 * Gives back the same object when `detail` isn't text, otherwise a shallow copy, so the caller's
 * record stays as it was.
 */
export function plainNative<T extends Record<string, unknown>>(native: T): T {
  if (typeof native.detail !== 'string') return native
  return { ...native, detail: plainHelperDetail(native.detail) }
}
