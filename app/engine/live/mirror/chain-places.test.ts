import { equal } from 'node:assert/strict'
import { test } from 'node:test'
import { ChainPlaces } from './chain-places.ts'

const named = (...names: string[]) =>
  Object.fromEntries(names.map((name, place) => [`c:${place}:name`, name]))

test('chains that are moved away and back after Live wrote them to a file stand as in that file', () => {
  const places = new ChainPlaces()
  const [file, moved] = [named('Kick', 'Snare', 'Hat'), named('Kick', 'Hat', 'Snare')]
  const chains = Object.values(file).map((name, place) => ({ place: `${place}`, name }))
  places.exported('rack', chains)
  places.rearranged('rack', file, moved)
  equal(places.exportedFrom('rack')?.get('1'), '2')
  places.rearranged('rack', moved, file)
  equal(places.exportedFrom('rack'), null)
})

test('a chain that came back while its rack was settling after a load is where the session has it', () => {
  const places = new ChainPlaces()
  const [loaded, settled] = ['00000000', '135583c7'].map((part) => ({
    ...named('Kick', 'Snare'),
    _digest: `2cd74e73343c1261~${part}~m0`,
  }))
  const without = { ...named('Kick'), _digest: 'cbf29ce484222325~00000000~m0' }
  places.rearranged('rack', loaded!, without)
  equal(places.inSession('rack')?.get('1'), undefined)
  places.rearranged('rack', without, settled!)
  equal(places.inSession('rack'), null)
})
