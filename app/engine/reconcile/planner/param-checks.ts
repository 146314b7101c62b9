// Parameters that this Live's device lists otherwise than the session's, and how the person is told.
import type { DocNode, Props } from '@vantoro/core'
import { textProp } from '../../context/index.ts'
import { listedOnceLoaded, paramKeyIndex, paramName } from '../../live/index.ts'
import type { LiveNode } from '../../live/index.ts'
import { listed } from '../../setup/index.ts'
import type { Planning } from './planning.ts'

/** The parameter is left out without a notice: Live's list is about to change. */
export const PARAM_WAITS = '\u0001waits'

/** For a key: null when it can be written, else `PARAM_WAITS` or the text of a notice. */
export type ParamCheck = (key: string) => string | null

const NAMES_SHOWN = 3

export const paramNameAt = ({ params }: Props, index: number): string | null =>
  Array.isArray(params) ? paramName(params[index]) : null

export function paramMismatch(dn: DocNode, ln: LiveNode): ParamCheck | null {
  const [want, have] = [dn.props.params, ln.props.params]
  if (!Array.isArray(want) || !Array.isArray(have)) return null
  let waits: boolean | undefined
  return (key) => {
    const index = paramKeyIndex(key)
    if (index === undefined) return null
    const [theirs, mine] = [paramName(want[index]), paramName(have[index])]
    if (theirs === null || mine === null || theirs === mine) return null
    waits ??= dn.props.className === 'PluginDevice' && isBeingConfigured(dn, ln, want, have)
    if (waits) return PARAM_WAITS
    const device = textProp(dn, 'name') || textProp(dn, 'className')
    return (
      `${device}: “${theirs}” isn't synced, as this Live has “${mine}” in its place ` +
      '(another version of the device?)'
    )
  }
}

/** Live's Configure list is another, or its parameters haven't followed it yet. */
function isBeingConfigured(dn: DocNode, ln: LiveNode, want: unknown[], have: unknown[]): boolean {
  const [wanted, shown] = [dn.props['x:configure'], textProp(ln, 'x:configure')]
  if (wanted !== undefined && wanted !== shown) return true
  if (shown !== undefined && have.length !== (shown === '' ? 0 : shown.split(' ').length) + 1) {
    return true
  }
  const sortedNames = (params: unknown[]): string =>
    JSON.stringify(params.map((param) => paramName(param) ?? '').sort())
  return sortedNames(want) === sortedNames(have)
}

export function paramsNotHere(p: Planning, dn: DocNode, names: readonly string[]): void {
  const className = textProp(dn, 'className')
  const quoted = names
    .filter((name) => !listedOnceLoaded(className, name))
    .map((name) => `“${name}”`)
  if (quoted.length === 0) return
  const more = quoted.length - NAMES_SHOWN
  const what =
    more > 0
      ? `${quoted.slice(0, NAMES_SHOWN).join(', ')} and ${more} more of its settings`
      : listed(quoted)
  const [isnt, it, stays, them] =
    quoted.length > 1 ? ["aren't", 'they', 'They stay', 'them'] : ["isn't", 'it', 'It stays', 'it']
  const device = deviceLabel(dn)
  tellOnce(
    p,
    `params:${className}`,
    (lives) =>
      `${device} differs between ${lives}: ${what} ${isnt} in your Live's ${device}, so ${it} ` +
      `${isnt} changed here. ${stays} in the session for everyone, as the others set ${them}.`,
  )
}

export function nestedNotHere(p: Planning, dn: DocNode, innerClass: string): void {
  tellOnce(
    p,
    `nested:${innerClass}`,
    (lives) =>
      `${deviceLabel(dn)} holds a ${innerClass} device, whose settings ${lives} list in another ` +
      "order: what is turned in it isn't changed here while you work with that Live (it stays in " +
      'the session for everyone).',
  )
}

const deviceLabel = (dn: DocNode): string =>
  textProp(dn, 'insertName') || textProp(dn, 'className') || 'A device'

/** Nothing is told while nobody with another version is there to make the difference. */
function tellOnce(p: Planning, key: string, text: (lives: string) => string): void {
  const { liveVersion, otherLives = [], alone, paramTold } = p.deps
  if (alone || paramTold?.has(key) || p.hasNotice(key)) return
  const others = [...new Set(otherLives)].filter((version) => version !== liveVersion)
  if (otherLives.length > 0 && others.length === 0) return
  const mine = liveVersion ? `your Live ${liveVersion}` : 'your Live'
  const theirs = others.length > 0 ? `Live ${others.join(' and ')}` : 'another version of Live'
  p.notice({
    docId: '',
    code: 'param_mismatch',
    keys: [key],
    message: text(`${mine} and ${theirs}`),
  })
}
