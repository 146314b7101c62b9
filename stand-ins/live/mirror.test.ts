import assert from 'node:assert/strict'
import { test } from 'node:test'
import { noopLogger } from '@vantoro/core'
import { seededRandom } from '@vantoro/core/testing'
import { startLive } from './index.ts'
import type { NodeChange } from './set/pending-changes.ts'
import { TestApp } from './testing/app.ts'
import { anyCommand } from './testing/commands.ts'
import { randomEdit } from './testing/random-edits.ts'
import { assertInvariants } from './testing/invariants.ts'

/** Keys that only apply to the batch that carries them. */
const ONCE = /^_(?:took$|hands\.|inputTracker\.)/

const plain = (nodes: Iterable<NodeChange>): Record<string, unknown> =>
  Object.fromEntries(
    Array.from(nodes, ({ id, type, parent, props }) => [
      id,
      {
        type,
        parent,
        props: Object.fromEntries(Object.entries(props).filter(([key]) => !ONCE.test(key))),
      },
    ]),
  )

for (const seed of [1, 2, 3, 4]) {
  test(`a mirror built from all messages equals the Set (seed ${seed})`, async (t) => {
    const random = seededRandom(seed)
    const broken: unknown[] = []
    const log = { ...noopLogger, error: (...line: unknown[]) => void broken.push(line) }
    const habits = { firstRead: 5, names: 2 }
    const live = await startLive({ demo: true, tickMs: 1, freezeMs: 1, habits, log })
    t.after(() => live.stop())
    const app = await TestApp.join(live)
    await app.request({ t: 'automation', op: 'start', clips: true, loops: true })
    for (let i = 0; i < 250; i++) {
      // Commands and manual edits overlap: a response reports both.
      const count = random.chance(0.4) ? 1 + random.int(4) : 0
      const commands = Array.from({ length: count }, () => anyCommand(live.set, random))
      const applied = count > 0 ? app.apply(...commands) : null
      await (random.chance(0.1) ? live.do.undo() : randomEdit(live, random))
      await applied
    }
    assert.deepEqual(broken, [])
    assertInvariants(live.set)
    await live.pass(50)
    await live.script.reporter.flushed()
    await app.request({ t: 'ping' })
    const [told, orders] = [plain(app.nodes.values()), app.orders]
    await app.look()
    assert.deepEqual(told, plain(app.nodes.values()))
    assert.deepEqual(orders, app.orders)
    const lanes = live.set.tree.allLanes()
    assert.deepEqual(
      new Map(Array.from(app.lanes, ([name, { points, loop }]) => [name, [points, loop]])),
      new Map(lanes.map((lane) => [`${lane.parent} ${lane.target}`, [lane.points, lane.loop]])),
    )
    app.close()
  })
}
