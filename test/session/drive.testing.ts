// Two musicians with one of everything that travels as a file. Ben's files lie on a drive.
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { TestContext } from 'node:test'
import { band } from '../world/index.ts'
import type { Band, Musician } from '../world/index.ts'
import { PLUGINS } from './contents.testing.ts'
import { named } from './returning.testing.ts'

export interface Content {
  /** Of its object in Live. */
  name: string
  put: (musician: Musician, id: string, text: string) => Promise<unknown>
  read: (object: ReturnType<Musician['live']['set']['get']>) => string
}

const latin = (bytes: Uint8Array | undefined): string => Buffer.from(bytes ?? []).toString('latin1')

const sample = ({ computer }: Musician, text: string): string =>
  computer.writeFile(`${text}.wav`, text)

export const CONTENTS = {
  sound: {
    name: 'Glass',
    put: (musician, id, sound) => musician.do.pickSound({ id, sound }),
    read: ({ inside }) => latin(inside?.sound),
  },
  'sound in a rack': {
    name: 'Audio Effect Rack',
    put: (musician, id, sound) => musician.do.pickSound({ id, inner: '0.0', sound }),
    read: ({ inside }) => latin(inside?.chains?.[0]?.devices[0]?.sound),
  },
  blob: {
    name: 'Steps',
    put: (musician, id, text) => musician.do.drawData({ id, data: JSON.stringify({ text }) }),
    read: ({ inside }) => latin(inside?.blob),
  },
  loop: {
    name: 'Looper',
    put: (musician, id, text) => musician.do.recordLoop({ id, audio: text.padEnd(16) }),
    read: ({ inside }) => latin(inside?.loop),
  },
  preset: {
    name: 'Drum Rack',
    put: (musician, id, text) =>
      musician.do.dropSample({ id, inner: '0.0', path: sample(musician, text) }),
    read: ({ inside }) => readFileSync(inside!.chains![0]!.devices[0]!.path!, 'latin1'),
  },
  sample: {
    name: 'Kick',
    put: (musician, id, text) => musician.do.sample({ id, path: sample(musician, text) }),
    read: ({ props }) => readFileSync(props._path as string, 'latin1'),
  },
} satisfies Record<string, Content>

export const heard = (musician: Musician, { name, read }: Content): string =>
  read(musician.live.set.get(named(musician, name)))

export const lostNotices = ({ problems }: Musician): string[] =>
  problems.filter(({ code }) => code === 'folder_change_lost').map(({ message }) => message)

/** The verdicts that the passes over what waited for the folder came to, each once. */
export function verdicts({ logged }: Pick<Band, 'logged'>): string[] {
  const passes = logged.filter(({ message }) => message.endsWith('was sorted out'))
  const counts = passes.flatMap(({ fields }) => Object.entries(fields ?? {}))
  return [...new Set(counts.flatMap(([name, n]) => (n === 0 || name === 'left' ? [] : name)))]
}

/** Each of the contents is "saved", in the session and in Ben's Set file. */
export async function onDrive(t: TestContext, contents: Content[]) {
  const person = { platform: 'darwin', live: { plugins: PLUGINS } } as const
  const group = await band(t, { people: { ann: person, ben: { ...person, drive: true } } })
  const { ann, ben, clock } = group
  const track = await ann.do.addTracks({ name: 'Lead' })
  await ann.do.load({ track, device: 'Glass', plugin: true })
  await ann.do.load({
    track,
    device: 'Audio Effect Rack',
    chains: [{ name: 'A', devices: [{ className: 'PluginDevice', name: 'Smoke' }] }],
  })
  await ann.do.loadMax({ track, name: 'Steps' })
  await ann.do.load({ track, device: 'Looper' })
  await ann.do.load({
    track: await ann.do.addTracks({ name: 'Drums' }),
    device: 'Drum Rack',
    chains: [
      {
        name: 'A',
        devices: [{ className: 'OriginalSimpler', name: 'Simpler', path: sample(ann, 'a snare') }],
      },
    ],
  })
  await ann.do.addClips({
    track: await ann.do.addTracks({ kind: 'audio' }),
    props: { view: 'arrangement', start: 0, length: 4, name: 'Kick' },
    path: sample(ann, 'a kick'),
  })

  // Longer than a rack's minute after it was made anew.
  const wait = () => clock.runAsync('70 s')
  const put = async (musician: Musician, text: string): Promise<void> => {
    for (const { name, put } of contents) await put(musician, named(musician, name), text)
    await wait()
  }
  await wait()
  await put(ann, 'saved')
  await ben.do.save({ path: join(ben.computer.homeDir, 'Song.als') })
  await wait()
  return {
    ...group,
    put,
    wait,
    restartLive: async ({ saves = false, plugins = PLUGINS } = {}): Promise<void> => {
      if (saves) await ben.do.save({})
      await clock.finish(ben.restartLive({ plugins }))
      await wait()
    },
    plug: async (plugged: boolean): Promise<void> => {
      ben.drive!.setPlugged(plugged)
      await wait()
      await clock.finish(ben.drive!.findMissingFiles())
      await clock.runAsync('10 s')
    },
  }
}
