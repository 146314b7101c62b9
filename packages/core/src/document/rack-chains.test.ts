import { deepEqual } from 'node:assert/strict'
import { test } from 'node:test'
import { chainMoves, followChains } from './rack-chains.ts'
import type { Props } from './types.ts'

/** "Kick-" is a muted chain. Those behind a bar are return chains. */
function rack(text: string): Props {
  const [chains = [], returns = []] = text.split('|').map((part) => part.split(' ').filter(Boolean))
  const names = chains.map((name, i) => [`${i}`, name] as const)
  const all = [...names, ...returns.map((name, i) => [`r${i}`, name] as const)]
  return Object.fromEntries(
    all.flatMap(([place, name]) => [
      [`c:${place}:name`, name.replace('-', '')],
      [`c:${place}:mute`, name.endsWith('-')],
    ]),
  )
}

test('a chain is found again by what is said of it, then by its name, then by its neighbours', () => {
  for (const [before, now, moves] of [
    ['Kick Hat- Clap', 'Kick Hat- Clap', null],
    ['Kick Hat- Clap', 'Kick Hat Clap-', null],
    ['Kick Hat- Clap', 'Hat- Clap', '1>0 2>1'],
    ['Kick Hat- Clap', 'Hat Clap-', '1>0 2>1'],
    ['Kick Hat Clap', 'Kick Tom Hat Clap', '0>0 1>2 2>3'],
    ['Kick Hat Clap', 'Clap Hat Kick', '0>2 1>1 2>0'],
    ['Kick Hat Clap', 'Hat Cow Bell', '1>0'],
    ['Kick Hat Clap', 'Hat Cow', '1>0 2>1'],
    ['A- A A', 'A A', '1>0 2>1'],
    ['Kick Hat | A B', 'Hat | B', '1>0 r1>r0'],
    ['Kick Hat', 'Kick Hat Tom', '0>0 1>1'],
  ] as const) {
    const found = chainMoves(rack(before), rack(now))
    const told =
      found &&
      Array.from(found, (pair) => pair.join('>'))
        .sort()
        .join(' ')
    deepEqual(told, moves, `${before} to ${now}`)
  }
})

test('a pad that got another name and another place is found by its note', () => {
  const pads = (...names: string[]): Props =>
    Object.fromEntries(
      names.flatMap((pad, i) => [
        [`c:${i}:name`, pad.slice(2)],
        [`c:${i}:in`, Number(pad.slice(0, 2))],
      ]),
    )
  const moves = chainMoves(pads('36Kick', '38Hat', '39Clap'), pads('39Clap', '36Boom'))
  deepEqual(Object.fromEntries(moves!), { 2: '0', 0: '1' })
})

test('what is said of a chain follows it, and goes with it', () => {
  const moves = new Map([['2', '1']])
  const props = {
    'c:0:mute': true,
    'c:2:pan': 1,
    'ov:c:2:pan': true,
    'c:abc123:2.0.1:pan': 0,
    'p:2': 3,
  }
  const now = { 'c:1:pan': 1, 'ov:c:1:pan': true, 'c:abc123:2.0.1:pan': 0, 'p:2': 3 }
  deepEqual(followChains(props, moves), now)
})
