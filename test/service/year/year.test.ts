import { test } from 'node:test'
import { runRandomYear } from './random-year.ts'

for (const seed of [3, 8])
  test(`every song keeps its own parts, and all of them, in the year of seed ${seed}`, () =>
    runRandomYear(seed, [], 35))
