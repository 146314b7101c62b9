import assert from 'node:assert/strict'
import { readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { setImmediate } from 'node:timers/promises'
import { eventually } from '@vantoro/core/testing'
import type { PlaceMissing } from '../place/index.ts'
import type { FilesPlace, WriteGate, SpaceGrant, WaitOptions } from '../space/index.ts'
import { cachePath } from './content-cache.ts'
import { TestSession } from './session.testing.ts'

const GONE: PlaceMissing = { why: 'drive', drive: 'E:', path: 'E:\\Files', code: 'ENOENT' }
const WAITS = 'Waiting for E: to be connected: Vantoro keeps its files on it.'
const coded = (code: string): Error => Object.assign(new Error(code), { code })

/** A disk that a test fills, and a drive that it unplugs. */
class TestGate implements WriteGate {
  readonly noted: string[] = []
  /** A drive that is gone, which nobody has noticed yet. */
  unnoticed: PlaceMissing | null = null
  private missing: PlaceMissing | null = null
  private full = false
  private readonly looks = new Set<() => void>()
  private readonly answers = new Set<(missing: boolean) => void>()
  readonly place: FilesPlace = {
    missingFor: () => this.missing,
    unusableFor: () => false,
    definite: true,
    check: async () => {
      await setImmediate()
      if (this.unnoticed) this.set({ missing: this.unnoticed })
    },
    on: (_event, listener) => {
      this.answers.add(listener)
      return () => this.answers.delete(listener)
    },
  }

  set(now: { missing?: PlaceMissing | null; full?: boolean }): void {
    this.missing = now.missing ?? null
    this.unnoticed = null
    this.full = now.full ?? false
    for (const answer of this.answers) answer(this.missing !== null)
    for (const look of this.looks) look()
  }

  async whenFits(
    _path: string,
    size: number,
    kind: string,
    options: WaitOptions & { full?: number } = {},
  ): Promise<SpaceGrant> {
    this.noted.push(`${kind} ${size} full ${options.full ?? 0}`)
    await this.until(() => !this.full && !this.missing, options)
    return { release: () => void this.noted.push('released') }
  }

  whenReachable(_path: string, options: WaitOptions = {}): Promise<void> {
    return this.until(() => !this.missing, options)
  }

  async allows(_path: string, size: number, hold?: { id: string }): Promise<boolean> {
    this.noted.push(`allows ${size} ${hold?.id}`)
    return !this.full
  }

  drop(id: string): void {
    this.noted.push(`drop ${id}`)
  }

  private async until(isFine: () => boolean, { signal, onWait }: WaitOptions): Promise<void> {
    if (isFine()) return
    const { missing } = this
    onWait?.({ disk: 'E:', free: 0, need: missing ? 0 : 1, ...(missing && { missing }) })
    await new Promise<void>((resolve, reject) => {
      const look = (): void => {
        if (isFine()) resolve()
      }
      this.looks.add(look)
      signal?.addEventListener('abort', () => reject(signal.reason))
    })
  }
}

test('a download waits for space, and goes on when its disk was full', async (t) => {
  const session = await TestSession.start(t)
  const ref = await session.share(session.join('ann'), 'kick.wav', 'boom')
  const gate = new TestGate()
  const ben = session.join('ben', { space: gate })
  const partial = `${cachePath(ben.cache, ref)}.part`
  let tries = 0
  ben.api.before = () => {
    // The disk fills after a byte more, then without one.
    if (tries++ < 2) writeFileSync(partial, 'b')
    if (tries <= 3) throw coded('ENOSPC')
  }
  session.write(`ben/cache/${ref.sha256.slice(0, 2)}/other`, '')
  gate.set({ full: true })
  const fetching = ben.files.fetch(ref, null, { kind: 'recreatable' })
  await eventually(t, () => ben.transfers.length > 0)
  const why =
    'Not enough space on E: for “kick.wav” (4 bytes): free up 1 MB and it comes by itself.'
  assert.deepEqual([ben.transfers[0]!.state, ben.transfers[0]!.detail], ['waiting', why])
  gate.set({})
  assert.equal(readFileSync(await fetching, 'utf8'), 'boom')
  assert.deepEqual(gate.noted, [
    'recreatable 4 full 0',
    'released',
    'recreatable 3 full 1',
    'released',
    'recreatable 3 full 2',
    'released',
    'recreatable 3 full 3',
    'released',
  ])
  assert.equal(ben.transfers.at(-1)!.state, 'done')
})

test('what needs the storage folder waits while its drive is unplugged', async (t) => {
  const session = await TestSession.start(t)
  const ann = session.join('ann')
  const [kick, snare] = [
    await session.share(ann, 'kick.wav', 'boom'),
    await session.share(ann, 'snare.wav', 'tschak'),
  ]
  const gate = new TestGate()
  const ben = session.join('ben', { space: gate })
  const { folder } = ben.files
  const answers: boolean[] = []
  const forget = folder!.answered((missing) => answers.push(missing))
  assert.deepEqual([folder!.out(), folder!.words(), await folder!.look()], [false, null, 'fine'])

  // Unplugged during a download.
  ben.api.before = () => {
    ben.api.before = () => {}
    gate.unnoticed = GONE
    throw coded('ENOENT')
  }
  const project = session.project()
  const first = ben.files.fetch(kick, project)
  await eventually(t, () => ben.transfers.at(-1)?.state === 'waiting')
  assert.equal(ben.transfers.at(-1)!.detail, WAITS)
  assert.deepEqual(
    [ben.files.waitsForFolder(kick.sha256), ben.files.waitsForFolder(snare.sha256)],
    [true, false],
  )
  assert.deepEqual([folder!.words(), await folder!.look()], ["E: wasn't connected", 'out'])
  const paths = [ben.cache, join(ben.cache, 'AB', 'x'), `${ben.cache}-old`]
  assert.deepEqual(
    paths.map((path) => folder!.holds(path)),
    [true, true, false],
  )

  // Asked for while it is out: the file may be there when the drive is back.
  const second = ben.files.fetch(snare)
  await eventually(t, () => ben.transfers.some(({ name }) => name === 'snare.wav'))
  session.write(`ben/cache/${snare.sha256.slice(0, 2)}/${snare.sha256}.wav`, 'tschak')
  gate.set({})
  assert.equal(readFileSync(await first, 'utf8'), 'boom')
  assert.equal(await second, cachePath(ben.cache, snare))
  const ofSnare = ben.transfers.filter(({ name }) => name === 'snare.wav')
  assert.deepEqual(
    ofSnare.map(({ state, detail }) => detail ?? state),
    [WAITS, 'done'],
  )
  assert.deepEqual([answers, ben.files.waitsForFolder(kick.sha256)], [[true, false], false])
  forget()

  // Whoever leaves the session waits no longer.
  gate.set({ missing: GONE })
  rmSync(ben.cache, { recursive: true })
  const never = assert.rejects(ben.files.fetch(snare), { message: 'the session was left' })
  await eventually(t, () => ben.files.waitsForFolder(snare.sha256))
  assert.equal(folder!.left(), false)
  ben.files.leave()
  await never
  assert.equal(folder!.left(), true)
  assert.equal(ben.files.stopped, false)
})

test('space is requested only by the writes that need it, and released afterwards', async (t) => {
  const session = await TestSession.start(t)
  const gate = new TestGate()
  let held = true
  const hash = async (): Promise<string> => {
    if (held) throw coded('EBUSY')
    return 'a'.repeat(64)
  }
  const readLocked = async (): Promise<{ size: number }> => assert.fail('there is no room')
  const ann = session.join('ann', { space: gate, hash, readLocked })
  gate.set({ full: true })
  assert.equal(await ann.files.hasRoom('/disk', 5, 'render:1'), false)
  assert.equal(await session.join('ben').files.hasRoom('/disk', 5), true)
  const take = session.write('take.wav', 'take')
  const sharing = ann.files.share(take, () => held)
  await eventually(t, () => ann.log.some((line) => line.includes("there isn't room for it")))
  held = false
  await sharing
  const hold = `take:${take}`
  assert.deepEqual(
    new Set(gate.noted),
    new Set(['allows 5 render:1', `allows 4 ${hold}`, `drop ${hold}`]),
  )
  assert.equal(gate.noted.at(-1), `drop ${hold}`)
})
