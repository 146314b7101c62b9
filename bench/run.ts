// Runs every bench/*.bench.ts, or those whose names contain one of the words given. Each prints its
// figures beside a plain lower bound measured in the same run, since machines differ.
import { readdirSync } from 'node:fs'

export type Bench = () => void | Promise<void>

const wanted = process.argv.slice(2)
const files = readdirSync(import.meta.dirname)
  .filter((file) => file.endsWith('.bench.ts'))
  .filter((file) => wanted.length === 0 || wanted.some((word) => file.includes(word)))

for (const file of files) {
  console.log(`\n${file.replace('.bench.ts', '')}`)
  const { default: bench } = (await import(`./${file}`)) as { default: Bench }
  await bench()
}
