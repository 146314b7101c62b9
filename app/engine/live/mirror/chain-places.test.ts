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
