// FL's key space as last reported, and the translation of its values to and from the document's:
// FL names a channel by its token, the document by "ch:" and its id.
import type { Json, JsonObject } from '@vantoro/core'
import { SESSION_ID } from '../document.ts'
import type { RelayClient } from '../relay/client.ts'
import { listOf, same, textOf } from '../values.ts'
import type { Value } from '../values.ts'
import type { Channels } from './channels.ts'
import { guardOf, isReadOnly } from './key-model.ts'
import type { KeyModel } from './key-model.ts'

const SAME_START_MS = 1000

// One locale for everybody: peers who sorted differently would rewrite each other's lists.
const collator = new Intl.Collator('en-US')
const byText = (a: Value, b: Value): number => collator.compare(textOf(a), textOf(b))
const byNumber = (a: Value, b: Value): number => Number(textOf(a)) - Number(textOf(b))
function byClip(one: Json, other: Json): number {
  const [a, b] = [listOf(one), listOf(other)]
  return byNumber(a[0], b[0]) || byText(a[1], b[1]) || byNumber(a[2], b[2]) || byText(a[3], b[3])
}

/** The keys whose values can name channels. */
const FAMILIES = {
  links: /^links$/,
  target: /^ch\.[^.]+\.target$/,
  tie: /^pl\.\d+\.tie$/,
  children: /^ch\.[^.]+\.children$/,
  clips: /^cl\./,
}
const FAMILY_NAMES = Object.keys(FAMILIES) as (keyof typeof FAMILIES)[]
export const familyOf = (key: string): keyof typeof FAMILIES | undefined =>
  FAMILY_NAMES.find((name) => FAMILIES[name].test(key))

export const isGroupKey = (key: string): boolean => /^ch\.[^.]+\.group$/.test(key)
const namesChannel = (end: Json): end is Json[] => Array.isArray(end) && end[0] === 'c'
const isChannelClip = (clip: Json): clip is Json[] =>
  Array.isArray(clip) && typeof clip[1] === 'string'
const idIn = (ref: Value): string =>
  typeof ref === 'string' && ref.startsWith('ch:') ? ref.slice(3) : ''

/** The channels that one entry of a list names. */
const REFERENCES = {
  links: (link) =>
    listOf(link)
      .filter(namesChannel)
      .map((end) => end[1]),
  target: (end) => (namesChannel(end) ? [end[1]] : []),
  children: (child) => [child],
  clips: (clip) => [listOf(clip)[1]],
} satisfies Record<string, (entry: Json) => Value[]>

export class Mirror {
  readonly local = new Map<string, Json>()
  private readonly keys: KeyModel
  private readonly relay: Pick<RelayClient, 'doc' | 'toRelay' | 'toLocal'>
  private readonly channels: Pick<Channels, 'exists'>

  constructor(keys: KeyModel, relay: Mirror['relay'], channels: Mirror['channels']) {
    this.channels = channels
    this.keys = keys
    this.relay = relay
  }

  take(values: JsonObject): void {
    for (const [key, value] of Object.entries(values)) {
      if (value === null) this.local.delete(key)
      else this.local.set(key, value)
    }
  }

  /** The document's value for an FL key. */
  sessionValue(key: string): Value {
    const place = this.keys.placeOf(key)
    return place && this.relay.doc.prop(place.id, place.prop)
  }

  /** What FL could not be given stays in the value: the person has not seen it, so not removed it. */
  toRoom(key: string, reported: Json): Json {
    const withheld = this.withheld(key)
    const value = reported ?? (withheld.length > 0 ? [] : null)
    if (!Array.isArray(value)) return value
    const whole = (list: Json[]): Json[] => {
      for (const [index, entry] of withheld) list.splice(index, 0, entry)
      return list
    }
    if (key === 'playgo') return withTime(value, (t) => this.relay.toRelay(t))
    const refTo = (token: Value): string => `ch:${this.keys.idOf(textOf(token)) ?? '?'}`
    const withRef = (list: Json[]): Json[] => list.toSpliced(1, 1, refTo(list[1]))
    const ends = (list: Json[]): Json[] =>
      list.map((end) => (namesChannel(end) ? withRef(end) : end))
    switch (familyOf(key)) {
      case 'links':
        return whole(value.map((link) => (Array.isArray(link) ? ends(link) : link))).sort(byText)
      case 'target':
        return whole(ends(value))
      case 'tie':
        return value[0] === 'ch' ? withRef(value) : value
      case 'children':
        return whole(value.map((child) => (typeof child === 'string' ? refTo(child) : child)))
      case 'clips':
        return whole(value.map((clip) => (isChannelClip(clip) ? withRef(clip) : clip))).sort(byClip)
      default:
        return value
    }
  }

  toFl(key: string, value: Json): Json {
    if (isGroupKey(key)) return this.groupToFl(value)
    if (!Array.isArray(value)) return value
    if (key === 'playgo') return withTime(value, (t) => this.relay.toLocal(t))
    const tokenOf = (ref: Value): string | undefined => this.keys.tokOf(idIn(ref))
    const withToken = (list: Json[]): Json[] | undefined => {
      const token = tokenOf(list[1])
      return token ? list.with(1, token) : undefined
    }
    switch (familyOf(key)) {
      case 'links':
        return value.flatMap((link) => {
          const ends = this.targetsToFl(link)
          return Array.isArray(link) && ends.length === link.length ? [ends] : []
        })
      case 'target':
        return this.targetsToFl(value)
      case 'tie':
        if (value[0] !== 'ch') return value
        // Where FL lacks the channel its own tie stays; to a deleted one there is none.
        if (this.channels.exists(idIn(value[1])))
          return withToken(value) ?? this.local.get(key) ?? 0
        return 0
      case 'children':
        return value.flatMap((child) => tokenOf(child) ?? [])
      case 'clips':
        return value
          .map((clip) => (isChannelClip(clip) ? withToken(clip) : clip))
          .filter((clip) => clip !== undefined)
      default:
        return value
    }
  }

  /** A channel of `making` is named by its id, as the rack request that makes it does. */
  targetsToFl(targets: Value, making?: ReadonlySet<string>): Json[] {
    return listOf(targets).flatMap((target): Json[] => {
      if (!namesChannel(target)) return [target]
      const id = idIn(target[1])
      const token = making?.has(id) ? id : this.keys.tokOf(id)
      return token ? [['c', token, target[2] ?? 0, ...target.slice(3)]] : []
    })
  }

  /** Whether FL already holds the document's value. */
  hasRoom(key: string, value: Json): boolean {
    const here = this.local.get(key) ?? null
    if (isGroupKey(key)) return same(here, this.toFl(key, value))
    const translated = this.toRoom(key, here)
    if (key !== 'playgo') return same(translated, value)
    if (!Array.isArray(translated) || !Array.isArray(value)) return false
    return (
      same(translated[0], value[0]) && Math.abs(byNumber(translated[1], value[1])) < SAME_START_MS
    )
  }

  writable(key: string): boolean {
    const place = this.keys.placeOf(key)
    if (!place || isReadOnly(place.prop)) return false
    const guard = guardOf(key)
    if (!guard) return true
    const bothKnown = this.local.has(guard) && this.sessionValue(guard) !== undefined
    return (place.type !== 'mixer' || bothKnown) && this.hasSessionPlugin(guard)
  }

  hasSessionPlugin(guard: string): boolean {
    const [here, there] = [this.local.get(guard), this.sessionValue(guard)]
    return textOf(here).toLowerCase() === textOf(there).toLowerCase()
  }

  /** The entries of the session's list that name one of its channels which this FL lacks. */
  private withheld(key: string): [index: number, entry: Json][] {
    const family = familyOf(key)
    if (!family || family === 'tie') return []
    const isLacking = (id: string): boolean => !this.keys.tokOf(id) && this.channels.exists(id)
    return [...listOf(this.sessionValue(key)).entries()].filter(([, entry]) =>
      REFERENCES[family](entry).map(idIn).some(isLacking),
    )
  }

  private groupToFl(group: Json): Json {
    const groups = this.relay.doc.prop(SESSION_ID, 'groups')
    if (typeof group !== 'string' || !group || !Array.isArray(groups) || groups.includes(group))
      return group
    return groups.includes('Unsorted') ? 'Unsorted' : ''
  }
}

const withTime = (start: Json[], convert: (time: number) => number): Json[] =>
  typeof start[1] === 'number' ? start.with(1, Math.round(convert(start[1]))) : start
