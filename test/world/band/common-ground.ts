// A Set as far as two different Lives can both hold it: without a plug-in that one lacks, and with only
// the knobs that both versions have, called by their names.
import type { Json } from '@vantoro/core'
import { findDevice, listParameters } from '../../../stand-ins/live/index.ts'
import type { Live } from '../../../stand-ins/live/index.ts'
import { describeSet } from './same-sets.ts'
import type { SomeLive } from './same-sets.ts'

type LiveObject = ReturnType<Live['set']['get']>
type Chains = NonNullable<LiveObject['inside']>['chains']

export interface Ground {
  lackedPlugin?: string
  /** The minor versions of both Lives. */
  minors?: [number, number]
}

/** A knob's key or lane, by its device and its place in that version's list. */
const OWN_KNOB = /^((?:ov:)?p:)(\d+)$/
const KNOB_TARGET = /^([\w-]+:)(\d+)$/
const INNER_KNOB = /^(.*\bn:\w+:[\w.]+:(\w+):)(\d+)$/

function knobNames(className: unknown, minor: number): string[] | undefined {
  const model = typeof className === 'string' ? findDevice(className, minor) : undefined
  return model && listParameters(model, minor).map(({ info }) => info.n)
}

function emptied({ inside: _, ...rack }: LiveObject): LiveObject {
  const own = Object.entries(rack.props).filter(([key]) => !/^(?:ov:)?(?:c|n|nm):/.test(key))
  return { ...rack, props: Object.fromEntries(own) }
}

export function describeOnGround(live: SomeLive, ground: Ground): Map<string, unknown> {
  const { lackedPlugin, minors } = ground
  const { tree } = live.set

  /** Null for a knob that only one of the versions has. */
  const named = (key: string, owner: unknown): string | null => {
    const [inner, target] = [INNER_KNOB.exec(key), KNOB_TARGET.exec(key)]
    const own = OWN_KNOB.exec(key)
    const match = inner ?? own ?? target
    const className = inner?.[2] ?? (own ? owner : tree.get(key.split(':')[0]!)?.props.className)
    const name = knobNames(className, live.rig.minor)?.[Number(match?.at(-1))]
    if (!minors || !match || !name) return key
    return minors.every((minor) => knobNames(className, minor)?.includes(name))
      ? match[1] + name
      : null
  }
  const holdsIt = (chains: Chains = []): boolean =>
    chains.some(({ devices }) =>
      devices.some((one) => one.name === lackedPlugin || holdsIt(one.chains)),
    )
  const isLacked = (id: string): boolean => {
    const { props, inside } = tree.get(id) ?? {}
    return (
      lackedPlugin !== undefined && (props?.insertName === lackedPlugin || holdsIt(inside?.chains))
    )
  }
  const targetOf = (target: string): string | null =>
    isLacked(target.split(':')[0]!) ? null : named(target, undefined)

  const objects = [...tree.all()].flatMap((object): LiveObject[] => {
    const { id, type, props } = object
    if (isLacked(id)) return []
    // A groove travels as a file too, which an older Live can't read.
    if (minors && type === 'groove') return []
    if (type === 'envelope') {
      const target = targetOf(props.target as string)
      return target === null ? [] : [{ ...object, props: { ...props, target } }]
    }
    if (type === 'return' && !props.nameOwn && lackedPlugin !== undefined)
      // It is called after its first device.
      return [{ ...object, props: { ...props, name: '' } }]
    if (type !== 'device' || !minors || !knobNames(props.className, live.rig.minor)) return [object]
    // An older Live can't read the presets of a newer one, in which a rack's chains travel.
    if ((props.className as string).endsWith('GroupDevice')) return [emptied(object)]
    const rename = (key: string): string[] => [named(key, props.className) ?? []].flat()
    const kept = Object.entries(props).flatMap(([key, value]): [string, Json][] => {
      if (key === '_automated') return [[key, ((value ?? []) as string[]).flatMap(rename)]]
      return key === 'params' ? [] : rename(key).map((name) => [name, value])
    })
    return [{ ...object, props: Object.fromEntries(kept) }]
  })
  const lanes = tree.allLanes().flatMap((lane) => {
    const target = targetOf(lane.target)
    return target === null ? [] : [{ ...lane, target }]
  })
  return describeSet({
    set: {
      tree: {
        all: () => objects.values(),
        get: (id) => tree.get(id),
        allLanes: () => lanes,
        order: (list) => tree.order(list).filter((id) => !isLacked(id)),
        children: (parent, type) => tree.children(parent, type),
      },
    },
  })
}
