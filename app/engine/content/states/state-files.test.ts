import assert from 'node:assert/strict'
import { createHash } from 'node:crypto'
import { existsSync, readFileSync, readdirSync, writeFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { test } from 'node:test'
import type { TestContext } from 'node:test'
import { systemClock } from '@vantoro/core'
import { temporaryFolder } from '../../temporary-folder.testing.ts'
import { asContainerFile, componentOf, keepState, stateSig, uidOf } from './index.ts'

function rig(t: TestContext) {
  const dir = temporaryFolder(t)
  let now = 1_700_000_000_000
  const computer = { clock: { ...systemClock, now: () => (now += 1000) } }
  const file = (text: string) => {
    writeFileSync(join(dir, 'state'), text, 'latin1')
    return join(dir, 'state')
  }
  const keep = (text: string, named = text) =>
    keepState(file(text), createHash('sha256').update(named).digest('hex'), dir, computer)
  return { dir, file, keep }
}

test('only verified states are kept, and the 32 last used stay', async (t) => {
  const { dir, keep } = rig(t)
  assert.equal(await keep('tampered', 'original'), null)
  assert.ok(!existsSync(join(dir, 'states')))

  const kept: string[] = []
  for (let n = 0; n < 32; n++) kept.push((await keep(`state ${n}`)) ?? '')
  assert.equal(await keep('not read again', 'state 0'), kept[0])
  await keep('one more')
  assert.equal(readdirSync(join(dir, 'states')).length, 32)
  assert.equal(readFileSync(kept[0] ?? '', 'utf8'), 'state 0')
  assert.ok(!existsSync(kept[1] ?? ''))
})

test('a bare VST3 state is wrapped, and keeps its signature', async (t) => {
  const { dir, file } = rig(t)
  const wrapped = await asContainerFile(file('123456789'), 'vst3', join(dir, 'lend'))
  assert.equal(basename(wrapped), 'wrapped-cbf43926-9.bin')
  assert.equal(componentOf(readFileSync(wrapped)).toString(), '123456789')
  assert.equal(stateSig(uidOf('a:b:00000000:4', 'id'), readFileSync(wrapped)), 'a:b:cbf43926:9')

  for (const [path, format] of [
    [file('KTV3 whose lengths are nonsense'), 'vst3'],
    [wrapped, 'vst2'],
    [join(dir, 'missing'), 'vst3'],
  ] as const) {
    assert.equal(await asContainerFile(path, format, dir), path)
  }
})
