// What a rack tells of its inside: the layout with its signature, each chain's mixer, and every knob of
// the devices in it under the signature, the path and the device's class.
import { fnv1a64 } from '@vantoro/core'
import type { Chain, Props } from '../set/objects.ts'
import { findDevice, listParameters } from './library.ts'

const shapeOf = (chains: readonly Chain[]): string[] =>
  chains.flatMap(({ devices }, i) => [
    `[${i}`,
    ...devices.flatMap(({ className, chains: inner }) => [
      className,
      ...(inner ? shapeOf(inner) : []),
    ]),
    ']',
  ])

export function rackProps(chains: readonly Chain[], minor: number): Props {
  const shape = shapeOf(chains)
  const signature = fnv1a64(shape.join(' ')).toString(16).padStart(16, '0').slice(0, 6)
  const props: Props = { _nsig: signature, _nshape: shape, _nlist: 1, _np: {} }
  chains.forEach(({ name }, i) => {
    const mixer: Props = {
      name,
      color: 0,
      mute: false,
      solo: false,
      volume: Math.fround(0.85),
      pan: 0,
    }
    for (const [key, value] of Object.entries(mixer)) props[`c:${i}:${key}`] = value
  })
  const list = (inner: readonly Chain[], above: string): void =>
    inner.forEach(({ devices }, chain) =>
      devices.forEach(({ className, chains: deeper }, place) => {
        const path = `${above}${chain}.${place}`
        const model = findDevice(className, minor)
        if (model) {
          listParameters(model, minor).forEach(({ value }, i) => {
            props[`n:${signature}:${path}:${className}:${i}`] = Math.fround(value)
          })
        }
        if (deeper) list(deeper, `${path}.`)
      }),
    )
  list(chains, '')
  return props
}
