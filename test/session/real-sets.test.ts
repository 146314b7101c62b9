// Sets that real Lives saved, shared by people who first leave them alone and then edit them.
import { deepEqual, equal } from 'node:assert/strict'
import { readFileSync } from 'node:fs'
import { join, win32 } from 'node:path'
import { test } from 'node:test'
import type { TestContext } from 'node:test'
import { gunzipSync, gzipSync } from 'node:zlib'
import { UNSHOWN_PROBLEMS } from '../../app/engine/context/index.ts'
import { realFiles } from '../real-files.ts'
import type { RealFile } from '../real-files.ts'
import {
  ACTIONS,
  THEMES,
  assertSameSets,
  band,
  describeSet,
  picker,
  unlessRefused,
} from '../world/index.ts'
import type { Band, Musician, SimComputer } from '../world/index.ts'
import { commands } from './contents.testing.ts'

/** The first Live whose Sets the virtual one opens. */
const OLDEST = 11
const PLAYED_FILE =
  /<RelativePathType Value="\d+" \/>\s*<RelativePath Value="[^"]*" \/>\s*<Path Value="([^"]*\.(?:wav|aiff?|mp3|m4a|flac|ogg|amxd))" \/>/gi
const PLUGIN_NAME =
  /<(?:PlugName Value="([^"]+)"|Vst3PluginInfo [^]*?<\/Preset>\s*<Name Value="([^"]+)")/g
/** The virtual Live writes too little of these to tell one that it made from a real one. */
const HALF_WRITTEN = new Set<unknown>(['Operator', 'OriginalSimpler', 'DrumCell'])
/** What brings or moves things; plain values may be written again. */
const LOADS = ['create', 'delete', 'move', 'pstate', 'blobset', 'loopset', 'clipcopy', 'notes']

/** The samples and Max patches didn't come with the Sets: each gets a small file of its name. */
function withFiles(xml: string, computer: SimComputer): string {
  const paths = new Map<string, string>()
  return xml.replace(PLAYED_FILE, (_, was: string) => {
    const name = win32.basename(was).replace(/&\w+;/g, '_')
    if (!paths.has(was)) paths.set(was, computer.writeFile(`Files/${paths.size}/${name}`, was))
    return `<RelativePathType Value="0" /><RelativePath Value="" /><Path Value="${paths.get(was)}" />`
  })
}

/** The lines of their Set's file, but for the one in which the session leaves its mark. */
function saved({ live, computer }: Musician): string[] {
  const path = join(computer.homeDir, 'Copy.als')
  live.write(path)
  const lines = gunzipSync(readFileSync(path)).toString().split('\n')
  return lines.map((line) => (line.startsWith('\t\t<ViewData ') ? '' : line))
}

/** The Set in Ann's Live, whose app isn't in the session yet. `plugins` are those that it plays. */
async function setOf(t: TestContext, { xml: read }: RealFile) {
  const xml = read()
  const plugins = Array.from(xml.matchAll(PLUGIN_NAME), ([, vst2, vst3]) => (vst2 ?? vst3)!)
  const group = await band(t, { people: {} })
  const session = { watchdog: {} }
  const ann = await group.add('ann', { role: 'host', live: false, session })
  const setFile = ann.computer.writeFile(
    'Song.als',
    gzipSync(withFiles(xml, ann.computer), { level: 1 }),
  )
  await ann.computer.startLive({ plugins, setFile })
  await group.clock.runAsync('5 s')
  return { ...group, ann, plugins, session }
}

const problemsOf = (people: Musician[]) =>
  people.flatMap(({ problems }) => problems).filter(({ code }) => !UNSHOWN_PROBLEMS.has(code))

async function share(t: TestContext, file: RealFile): Promise<void> {
  const { ann, plugins, add, clock, settle, logged } = await setOf(t, file)
  const before = saved(ann)
  await clock.finish(ann.join())
  await settle()

  // One guest gets it piece by piece, the other as a copy.
  const ben = await add('ben', { live: { plugins } })
  await clock.finish(ben.join())
  await settle()

  const cat = await add('cat', { live: { plugins } })
  await cat.do.save({ path: cat.computer.writeFile('New Project/New.als', '') })
  const stages: string[] = []
  const openInLive = async (copy: string) => cat.live.open(copy)
  const session = cat.newSession({ take: true, joinCopy: { minNodes: 0, openInLive } })
  session.on('joinCopy', ({ stage }) => stages.push(stage))
  await clock.finish(session.start())
  await settle()
  equal(stages.at(-1), 'opened')
  assertSameSets(ann, ben, cat)
  deepEqual(problemsOf([ann, ben, cat]), [])
  const after = saved(ann)
  const changed = before.findIndex((line, i) => line !== after[i])
  equal(after[changed], before[changed], `line ${changed} of the host's Set`)

  // No guest shares anything that it was only given.
  deepEqual(
    logged.filter(({ level, message }) => level === 'error' || message.startsWith('shared what')),
    [],
  )

  // Once is enough, with the Set that has the most for a guest to lack.
  if (plugins.length < 20) return
  // What a guest's Live can't hold stays in the host's, which only gets Players to record it for them.
  const values = describeSet(ann.live)
  const dan = await add('dan', { live: { liveVersion: '12.0.20', noMax: true } })
  await clock.finish(dan.join())
  await settle(40)
  deepEqual(describeSet(ann.live), values)
}

/** Nobody touches the Set, and one of them leaves, reopens their own and returns. */
async function leaveAlone(t: TestContext, file: RealFile): Promise<void> {
  const { ann, plugins, session, add, ...group } = await setOf(t, file)
  const { clock, settle } = group
  await clock.finish(ann.join())
  const ben = await add('ben', { live: { plugins }, session })
  const news: unknown[] = []
  const join = async (): Promise<void> => {
    const joined = ben.newSession()
    for (const one of [ann.session, joined]) {
      one.sync.on('watchdog', ({ kind, device, docId }) => {
        const { className } = one.client.doc.get(docId)?.props ?? {}
        if (!HALF_WRITTEN.has(className)) news.push([kind, device])
      })
      one.on('activity', ({ lines }) => news.push(lines))
    }
    await clock.finish(joined.start())
    await settle()
  }
  const loads = (): number =>
    [ann, ben].flatMap((one) => LOADS.flatMap((kind) => commands(one, kind))).length
  const restAlone = async (): Promise<void> => {
    const count = loads()
    await clock.runAsync('30 min')
    deepEqual([news, problemsOf([ann, ben]), loads() - count], [[], [], 0])
    assertSameSets(ann, ben)
  }

  await join()
  await restAlone()
  await ben.do.save({ path: ben.computer.writeFile('Theirs.als', '') })
  await clock.runAsync('3 s')
  await clock.finish(ben.leave())
  await ben.restartLive({ plugins })
  await join()
  await restAlone()
  deepEqual(ben.session.sync.conflicts.list(), [])
  await editAll({ ...group, add }, [ann, ben])
}

/** Everything that people do at random, once and in turns. */
async function editAll(
  { clock, random, settle }: Pick<Band, 'clock' | 'random' | 'settle' | 'add'>,
  people: Musician[],
) {
  const actions = THEMES.flatMap((theme) => Object.entries(ACTIONS[theme]![1]))
  for (const [i, [name, action]] of actions.entries()) {
    const musician = people[i % people.length]!
    const any = picker(musician.live, random, () => false)
    const turn = { musician, hand: musician.live.do, random, any, beat: random.int(32) }
    await clock.finish(unlessRefused(() => action({ ...turn, later: () => {} })))
    await settle(12)
    try {
      assertSameSets(...(people as [Musician, Musician]))
    } catch (error) {
      throw new Error(`${musician.name}'s "${name}" went wrong`, { cause: error })
    }
  }
}

// A busy computer may take minutes for each.
for (const file of realFiles('als').filter((one) => one.live() >= OLDEST))
  for (const [what, run] of [
    ["stands alike in its guests' Lives, and the host's is unchanged", share],
    [
      'is left as it is while nobody touches it, also by who comes back, and then edited',
      leaveAlone,
    ],
  ] as const)
    test(`a real Set ${what}: ${file.name}`, (t) => run(t, file))
