// Musicians whose computers have drive letters, and a patch of Ann's that plays her own recordings.
import { createHash } from 'node:crypto'
import { existsSync, readFileSync, readdirSync } from 'node:fs'
import { join, relative } from 'node:path'
import type { TestContext } from 'node:test'
import { FakeSubst } from '../../app/engine/content/content.testing.ts'
import { shareOf } from '../../app/engine/content/index.ts'
import type { ContentSharesOptions, ShareAsk } from '../../app/engine/content/index.ts'
import { synthTrack } from '../peersound/peer-sound.testing.ts'
import { band } from '../world/index.ts'
import type { Musician, SimComputer } from '../world/index.ts'
import { KIT, checking, docId, install } from './checks.testing.ts'

export const DRUMS = 'D:\\Samples\\Drums'

export const patchOf = (folder: string, names = Object.keys(KIT)): string =>
  `drums ${names.map((name) => `sample="${folder}\\${name}"`).join(' ')}`

/** The engine and the render program see the same letters. */
export function withLetters(finalPaths = true) {
  const subst = new FakeSubst()
  return {
    subst,
    render: { paths: subst.paths, finalPaths },
    shares: { subst, realPath: subst.realPath },
  }
}

export function recordKit(computer: SimComputer, subst: FakeSubst): void {
  subst.paths['D:\\Samples'] = join(computer.homeDir, 'Samples')
  install(computer, 'Samples/Drums', KIT)
}

/** The contents of the share store, by path. */
export function storeOf({ computer }: Pick<Musician, 'computer'>): Record<string, string> {
  const store = join(computer.dataDir, 'cache', 'shared')
  const files = existsSync(store)
    ? readdirSync(store, { recursive: true, withFileTypes: true })
    : []
  const paths = files
    .filter((file) => file.isFile())
    .map((file) => join(file.parentPath, file.name))
  return Object.fromEntries(
    paths.map((path) => [relative(store, path), readFileSync(path, 'utf8')]),
  )
}

export const shareOn = ({ session }: Musician, id: string) => shareOf(session.client.doc.get(id))

export const toldOfShares = ({ problems }: Musician): string[] =>
  problems.filter(({ code }) => code.startsWith('plugin_share')).map(({ message }) => message)

interface DuoOptions {
  anns?: ContentSharesOptions
  bens?: ContentSharesOptions
  finalPaths?: boolean
}

export async function sharingDuo(t: TestContext, { anns, bens, finalPaths }: DuoOptions = {}) {
  const [annsDisk, bensDisk] = [withLetters(finalPaths), withLetters(finalPaths)]
  const person = ({ render, shares }: typeof annsDisk, own?: ContentSharesOptions) => {
    const options = checking()
    return { ...options, render, session: { ...options.session, shares: { ...shares, ...own } } }
  }
  const people = { ann: person(annsDisk, anns), ben: person(bensDisk, bens) }
  const made = await band(t, { onDisk: true, people })
  const { ann, clock, settle } = made
  recordKit(ann.computer, annsDisk.subst)
  const asks: ShareAsk[] = []
  ann.session.sync.on('shareAsk', (ask) => asks.push(ask))

  const addPatch = async (sound = patchOf(DRUMS)) => {
    const { device } = await synthTrack(ann)
    await ann.do.pickSound({ id: device, sound })
    await settle(30)
    return { device, id: docId(ann, device) }
  }
  const share = (id: string) => clock.finish(ann.session.sync.shares.share(id))
  /** Into the session's files. */
  const upload = async (bytes: string) => {
    const name = createHash('sha1').update(bytes).digest('hex')
    return (await clock.finish(ann.session.files!.share(ann.computer.writeFile(name, bytes))))!
  }
  const [annsSubst, bensSubst] = [annsDisk.subst, bensDisk.subst]
  return { ...made, annsSubst, bensSubst, asks, addPatch, share, upload }
}
