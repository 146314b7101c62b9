// Two musicians who both have the plug-in "Nova", and a sample library that each has or lacks.
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { TestContext } from 'node:test'
import type { PluginContentOptions } from '../../app/engine/content/index.ts'
import { band } from '../world/index.ts'
import type { Musician, MusicianOptions, SimComputer } from '../world/index.ts'

export const KIT = { 'kick.wav': 'a kick', 'snare.wav': 'a snare' }

export const checking = (content: PluginContentOptions = {}): MusicianOptions => ({
  render: true,
  live: { plugins: ['Nova'] },
  session: { render: { warm: false }, content },
})

export function install(
  computer: SimComputer,
  folder: string,
  files: Record<string, string>,
): void {
  for (const [name, bytes] of Object.entries(files)) computer.writeFile(join(folder, name), bytes)
}

/** Ann has the kit. Her patch names it at `folder` of Ben's computer, where he may or may not have it. */
export function kitPatch(ann: SimComputer, ben: SimComputer, folder = 'Music/Kit') {
  const kit = join(ben.homeDir, folder)
  install(ann, 'Kit', KIT)
  ann.render.settings.paths = { [kit]: join(ann.homeDir, 'Kit') }
  const samples = Object.keys(KIT).map((name) => `sample="${join(kit, name)}"`)
  return { kit, sound: `drums ${samples.join(' ')}` }
}

export async function checkingDuo(t: TestContext, bens: PluginContentOptions = {}) {
  const made = await band(t, { onDisk: true, people: { ann: checking(), ben: checking(bens) } })
  return { ...made, ...kitPatch(made.ann.computer, made.ben.computer) }
}

export const contentOn = (person: Musician) => person.session.sync.content

export const docId = (person: Musician, liveId: string): string =>
  person.session.sync.ids.toDoc(liveId)!

/** The device as this person's Live has it. */
export function inLive({ session: { sync } }: Musician, id: string) {
  return sync.shadow.get(sync.ids.toLive(id) ?? '')
}

export const toldOfContent = ({ problems }: Musician): string[] =>
  problems.filter(({ code }) => code.startsWith('plugin_content')).map(({ message }) => message)

/** The checks of states so far: each state's text, and whether it ran in a sandbox. */
export function stateChecks({ computer }: Pick<Musician, 'computer'>) {
  return computer.render.started
    .filter(({ args }) => args[0] === 'content' && args[3] !== '-')
    .map(({ args }) => ({
      state: readFileSync(args[3]!, 'latin1'),
      sandboxed: args.includes('sandbox'),
    }))
}
