// Somebody leaves, starts Live again with their Set as it was last saved, and comes back without having worked.
// That must change nothing for anyone.
import { deepEqual } from 'node:assert/strict'
import { statSync } from 'node:fs'
import { join } from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import { isClipCopyKey, isObjectSettingKey, isRenderKey, parseNestedSoundKey } from '@vantoro/core'
import type { DocNode } from '@vantoro/core'
import type { Band } from './band.ts'
import { isOnMac } from './macs.ts'
import type { Musician } from './musician.ts'

/** The signature of a Max device without data. */
const NO_DATA = '00000000:0'

/**
 * Some seconds later the session also has by itself a sound that came inside a rack's contents, and the level of a send
 * that came without one, as a new return's to itself does, or that a group which somebody made beside a Mac isn't frozen.
 */
const isToldLate = (key: string, was: Map<string, unknown>): boolean =>
  (parseNestedSoundKey(key) !== null || key.startsWith('send:') || key === 'frozen') &&
  !was.has(key)

/** What a computer that has the plug-in says of its contents, also inside a rack. */
const isAboutContent = (key: string): boolean =>
  key === 'pcontent' || key === 'pshare' || parseNestedSoundKey(key)?.what === 'c'

const short = (value: unknown): string => JSON.stringify(value)?.slice(0, 1500) ?? 'nothing'

interface Shared extends DocNode {
  /** What their Live has inside it. */
  inside: unknown
}

const nodesOf = ({ session, live }: Musician): Map<string, Shared> =>
  new Map(
    session.client.confirmedDoc.all().map((node) => {
      const inside = live.set.tree.get(session.sync.ids.toLive(node.id))?.inside
      return [node.id, { ...node, inside }]
    }),
  )

/** What Live derives or tells late, and what apps write beside it, is nobody's work. */
function workIn({ type, parent, props }: DocNode): Map<string, unknown> {
  const isStrip = type === 'track' || type === 'return'
  const keys = Object.entries(props).filter(
    ([key, value]) =>
      value !== null &&
      value !== NO_DATA &&
      !(isStrip && key === 'name') &&
      !key.startsWith('preset') &&
      !isAboutContent(key) &&
      !isObjectSettingKey(type, key) &&
      !isClipCopyKey(key) &&
      !isRenderKey(key),
  )
  return new Map<string, unknown>([['parent', parent], ...keys])
}

/**
 * The watchdog signs what a device's file holds, and may write that file anew, as when a Set from before a heal comes
 * back: the others' Lives stay as they are. Its signature names first the file and the synced keys as they were then,
 * which are compared by themselves.
 */
function isOtherPreset(was: Shared, is: Shared): boolean {
  const [{ props: a }, { props: b }] = [was, is]
  if (b.presetSig && isDeepStrictEqual(was.inside, is.inside)) return false
  const [one, other] = [a, b].map(({ presetSig: text }) =>
    typeof text === 'string' ? text.split(':').slice(2).join() : '',
  )
  const isSigned = one !== '' && one === other
  return !isSigned && JSON.stringify(a.preset) !== JSON.stringify(b.preset)
}

function changesBetween(before: Map<string, Shared>, after: Map<string, Shared>): string[] {
  const ids = [...new Set([...before.keys(), ...after.keys()])]
  return ids.flatMap((id) => {
    const [was, is] = [before.get(id), after.get(id)]
    const { type, props } = (is ?? was)!
    const name = `${type} ${id} ${short(props.name ?? props.what)}`
    if (!was || !is) return is ? `${name} is new: ${short(props)}` : `${name} is gone`
    const [a, b] = [workIn(was), workIn(is)]
    if (isOtherPreset(was, is)) b.set('preset', is.props.preset)
    return [...new Set([...a.keys(), ...b.keys()])]
      .filter((key) => !isToldLate(key, a))
      .filter((key) => JSON.stringify(a.get(key)) !== JSON.stringify(b.get(key)))
      .map((key) => `${name} ${key}: ${short(a.get(key))} became ${short(b.get(key))}`)
  })
}

export async function assertIdleReturn(
  { clock, musicians, settle }: Band,
  one: Musician,
): Promise<void> {
  const other = musicians.find((musician) => musician !== one)!
  const { path } = one.live.set.record
  // A Set from before the session's version replaced it is other work.
  if (!path || statSync(path).mtimeMs < one.replacedAt) {
    await one.do.save({ path: path ?? join(one.computer.homeDir, 'Song.als') })
    await settle()
  }
  const questions = one.asked.length
  one.computer.log.debug('leaves, and returns without having worked')
  await clock.finish(one.leave())
  // A sound that the other picked just as the session's had come is shared 8 s later.
  await settle(10)
  const before = nodesOf(other)
  await clock.finish(one.restartLive())
  await clock.finish(one.join())
  await settle(60)
  const asked = one.asked.slice(questions).map(({ detail }) => `asked: ${detail}`)
  // Automation that is drawn on a Mac may have missed the last save.
  const changes = changesBetween(before, nodesOf(other)).filter(
    (line) => !isOnMac(one) || !line.startsWith('lane '),
  )
  deepEqual([...changes, ...asked], [], `${one.name} had done nothing`)
}

/** The same, from a Set that was saved among the last things that they did. */
export async function assertIdleAfterSave(
  group: Band,
  one: Musician,
  act: () => Promise<unknown>,
): Promise<void> {
  const { clock, random, settle } = group
  const work = async (): Promise<void> => {
    for (let actions = random.int(3); actions > 0; actions--) {
      await clock.finish(act())
      await clock.runAsync(random.pick([0, 50, 300, 1500]))
    }
  }
  await work()
  // Nobody's hands are quicker.
  await clock.runAsync(random.pick([300, 600, 1500, 2500]))
  one.computer.log.debug('does', { action: 'save' })
  await one.do.save({})
  await clock.runAsync(random.pick([150, 300, 1500, 2500]))
  await work()
  await settle(random.pick([4, 15, 70]))
  await assertIdleReturn(group, one)
}
