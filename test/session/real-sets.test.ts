// Sets that real Lives saved, from the folder that LIVE_FILES names, hosted and joined.
import { deepEqual, equal } from 'node:assert/strict'
import { readFileSync, readdirSync } from 'node:fs'
import { join, win32 } from 'node:path'
import { test } from 'node:test'
import type { TestContext } from 'node:test'
import { gunzipSync, gzipSync } from 'node:zlib'
import { UNSHOWN_PROBLEMS } from '../../app/engine/context/index.ts'
import { withRealFiles } from '../../app/engine/sets/presets/preset.testing.ts'
import { assertSameSets, band, describeSet } from '../world/index.ts'
import type { Musician, SimComputer } from '../world/index.ts'

const PLAYED_FILE =
  /<RelativePathType Value="\d+" \/>\s*<RelativePath Value="[^"]*" \/>\s*<Path Value="([^"]*\.(?:wav|aiff?|mp3|m4a|flac|ogg|amxd))" \/>/gi
const PLUGIN_NAME =
  /<(?:PlugName Value="([^"]+)"|Vst3PluginInfo [^]*?<\/Preset>\s*<Name Value="([^"]+)")/g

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

async function share(t: TestContext, path: string): Promise<void> {
  const xml = gunzipSync(readFileSync(path)).toString()
  const plugins = Array.from(xml.matchAll(PLUGIN_NAME), ([, vst2, vst3]) => (vst2 ?? vst3)!)
  const { add, clock, settle, logged } = await band(t, { people: {} })
  const ann = await add('ann', { role: 'host', live: false })
  const setFile = ann.computer.writeFile(
    'Song.als',
    gzipSync(withFiles(xml, ann.computer), { level: 1 }),
  )
  await ann.computer.startLive({ plugins, setFile })
  await clock.runAsync('5 s')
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
  deepEqual(
    [ann, ben, cat]
      .flatMap(({ problems }) => problems)
      .filter(({ code }) => !UNSHOWN_PROBLEMS.has(code)),
    [],
  )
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

test(
  "a real Set stands alike in its guests' Lives, and the host's is unchanged",
  withRealFiles,
  async (t) => {
    const folder = join(process.env.LIVE_FILES!, 'sets')
    for (const name of readdirSync(folder).filter((file) => file.startsWith('12.')))
      await t.test(name, (t) => share(t, join(folder, name)))
  },
)
