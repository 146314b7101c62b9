// A relay that takes the data folder as soon as it can, checks that it is alone there, and dies
// without giving it back.
import { once } from 'node:events'
import { rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout } from 'node:timers/promises'
import { Store } from '@vantoro/relay'

const dir = process.argv[2]!
const inside = join(dir, 'inside')

process.send!('ready')
await once(process, 'message')
for (;;) {
  try {
    new Store(dir)
    break
  } catch (error) {
    if (!(error as Error).message.startsWith('Another relay')) throw error
  }
}
// Fails when someone else is inside.
writeFileSync(inside, '', { flag: 'wx' })
await setTimeout(2)
rmSync(inside)
process.send!('killed now')
await once(process, 'message')
