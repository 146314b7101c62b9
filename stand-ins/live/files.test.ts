import assert from 'node:assert/strict'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test, type TestContext } from 'node:test'
import { seededRandom } from '@vantoro/core/testing'
import { SetWriter } from './file/write-set.ts'
import { startLive, type Live, type LiveOptions } from './index.ts'
import { doAnything } from './testing/deeds.ts'
import { assertPossible } from './testing/possible.ts'

/** What the open Set says in a file: the same for the same music, whatever ids it has. */
const textOf = (live: Live): string => new SetWriter(live.set, live.fileOptions).wholeSet()

/** Says where two files part, not all that they hold. */
function sameText(here: string, there: string): void {
  const [a, b] = [here.split('\r\n'), there.split('\r\n')]
  const at = a.findIndex((line, i) => line !== b[i])
  if (at >= 0 || a.length !== b.length)
    assert.deepEqual(a.slice(at - 12, at + 3), b.slice(at - 12, at + 3))
}

async function begin(
  t: TestContext,
  options: LiveOptions = {},
): Promise<{ live: Live; path: string }> {
  const folder = mkdtempSync(join(tmpdir(), 'vantoro-'))
  const live = await startLive({
    demo: true,
    tickMs: 1,
    habits: { firstRead: 0, names: 0 },
    ...options,
  })
  t.after(async () => {
    await live.stop()
    rmSync(folder, { recursive: true })
  })
  return { live, path: join(folder, 'Take 1.als') }
}

for (const seed of [1, 2, 3, 4]) {
  test(`a Set comes back whole from its file, and from Live’s own undo (seed ${seed})`, async (t) => {
    const random = seededRandom(seed)
    const { live, path } = await begin(t)
    const before = textOf(live)
    for (let i = 0; i < 150; i++) {
      await doAnything(live, random)
      assertPossible(live.set)
    }
    await live.pass(20)
    const worked = textOf(live)

    live.save(path)
    const saved = live.set
    live.open(path)
    sameText(textOf(live), worked)

    live.set = saved
    while (live.set.history.top('undo')) live.set.takeBack('undo')
    await live.pass(20)
    sameText(textOf(live), before)
    while (live.set.history.top('redo')) live.set.takeBack('redo')
    await live.pass(20)
    sameText(textOf(live), worked)
  })
}
