// An FL project as the script reports it: one flat key space, with the rack's tokens under "rack".
import type { Json } from '@vantoro/core'

/** A plug-in begins with its own values, whatever stood in its place. */
const NEW_PLUGIN = { p0: 0.5, p1: 0.5 }

/**
 * Everything is in one map, the rack too, so comparing the map before and after a change finds all
 * that differs.
 */
export class Project {
  readonly keys = new Map<string, Json>([
    ['tempo', 140],
    ['mx.1.vol', 0.8],
    ['rack', []],
  ])
  private readonly tokenPrefix: string
  /**
   * Never goes down, so the token of a deleted channel isn't given out again.
   */
  private channelsMade = 0

  constructor(tokenPrefix: string) {
    this.tokenPrefix = tokenPrefix
  }

  get rack(): string[] {
    return this.keys.get('rack') as string[]
  }

  /**
   * Needs a new array for each change: `changedBy` compares by identity and wouldn't see one that
   * was altered in place.
   */
  set rack(tokens: string[]) {
    this.keys.set('rack', tokens)
  }

  addChannel(name: string, plugin: string, kind: number): string {
    const token = `${this.tokenPrefix}${++this.channelsMade}`
    for (const [prop, value] of Object.entries({ name, plugin, kind, vol: 0.78, ...NEW_PLUGIN }))
      this.keys.set(`ch.${token}.${prop}`, value)
    this.rack = [...this.rack, token]
    return token
  }

  deleteChannel(token: string): void {
    this.rack = this.rack.filter((other) => other !== token)
    // Also removes the channel's keys under `nt`, `lp` and `pe`, not only those under `ch`.
    for (const key of this.keys.keys()) if (ownerOf(key) === token) this.keys.delete(key)
  }

  /** Returns why the key was not written. */
  write(key: string, value: Json, expect: Record<string, Json> = {}): string | undefined {
    const owner = ownerOf(key)
    if (owner && !this.rack.includes(owner)) return 'no such channel'
    // For a knob, the key of the plug-in it belongs to: `ch.A1.p0` gives `ch.A1.plugin`, and
    // `mx.1.fx2p0` gives `mx.1.fx2`. Other keys stay as they are, so a guard that differs from the
    // key means a knob.
    const guard = key
      .replace(/^(ch\.\w+\.)p\d+$/, '$1plugin')
      .replace(/^(mx\.\d+\.fx\d+)p\d+$/, '$1')
    const lower = (name: Json | undefined): string => JSON.stringify(name ?? '').toLowerCase()
    // Only checked when the caller says which plug-in it expects; upper and lower case count as
    // equal.
    if (guard !== key && guard in expect && lower(expect[guard]) !== lower(this.keys.get(guard)))
      return 'another plug-in is there'
    if (guard !== key && !this.keys.get(guard)) return 'no plug-in is there'
    const previous = this.keys.get(key)
    const isFile = /^ch\.\w+\.(sample|state)$/.test(key) && Array.isArray(value)
    this.keys.set(key, isFile ? [value[0] ?? '', value[0] ?? ''] : value)
    // Writing the same plug-in again leaves its knobs alone, while another one resets them to 0.5.
    if (value !== previous && /^(ch\.\w+\.plugin|mx\.\d+\.fx\d+)$/.test(key))
      this.makeKnobs(key.replace(/plugin$/, ''), value)
    return undefined
  }

  /**
   * An empty plug-in removes the knobs instead.
   */
  private makeKnobs(prefix: string, plugin: Json): void {
    for (const [knob, value] of Object.entries(NEW_PLUGIN))
      if (plugin) this.keys.set(prefix + knob, value)
      else this.keys.delete(prefix + knob)
  }

  /** Makes the change, and returns the keys that differ afterwards: null for those that are gone. */
  changedBy(change: () => void): Record<string, Json> {
    const before = new Map(this.keys)
    change()
    // Both key sets are needed, since a deleted key is only in the old one and a new key only in
    // the other.
    const changed = [...new Set([...this.keys.keys(), ...before.keys()])].filter(
      (key) => before.get(key) !== this.keys.get(key),
    )
    return Object.fromEntries(changed.map((key) => [key, this.keys.get(key) ?? null]))
  }
}

/**
 * The token of the channel a key belongs to: `ch.A1.vol` and `nt.3.A1.x` both give `A1`. Keys such
 * as `tempo` have none, and `g` in that place doesn't count as a channel.
 */
function ownerOf(key: string): string | undefined {
  const token = /^(?:ch|(?:nt|lp|pe)\.\d+)\.(\w+)/.exec(key)?.[1]
  return token === 'g' ? undefined : token
}
