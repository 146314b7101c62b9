// What the person is told when a plug-in's sound can't play here as it does on its author's computer.
import { listOfNames } from '../../peersound/index.ts'
import type { FolderKind } from '../sandbox/index.ts'
import { countText, filesText, hearInstead, libraryText, onTrack, saidText } from './wording.ts'
import type { HeardFrom, NamedLibrary } from './wording.ts'

type MissingLibrary = NamedLibrary & { have?: number }
type DifferentLibrary = NamedLibrary & { differ?: number }

export interface RefusedFolder {
  who: string
  plugin: string
  track?: string | undefined
  folder: string
  kind: FolderKind['kind']
  why?: string | undefined
  /** How many other folders were refused. */
  more: number
  /** Whose sound of it the person hears meanwhile. */
  heard?: string | undefined
}

function missingText(library: MissingLibrary): string {
  if (!library.have) return libraryText(library)
  const lacked = library.files - library.have
  return `all of ${libraryText(library)}: ${filesText(lacked)} of it ${lacked === 1 ? "isn't" : "aren't"} here`
}

export const contentMissingMessage = (
  where: string,
  plugin: string,
  missing: readonly MissingLibrary[],
  who: HeardFrom,
  window?: string,
): string =>
  `${where}: you don't have ${listOfNames(missing.map(missingText), 'what its sound needs')}${saidText(plugin, window)}. ${hearInstead(who, 'until you have it')}`

const differentText = ({ name, files, differ }: DifferentLibrary): string =>
  differ === undefined
    ? `“${name}” (another version?)`
    : `“${name}” (${countText(differ)} of ${filesText(files)} differ: another version?)`

export const contentDifferentMessage = (
  where: string,
  plugin: string,
  different: readonly DifferentLibrary[],
  author: string,
  who: HeardFrom,
): string =>
  `${where}: your ${listOfNames(different.map(differentText), 'library')} ${different.length > 1 ? "aren't" : "isn't"} the same as ${author}'s, so ${plugin} wouldn't sound the same here. ${hearInstead(who, 'until it is')}`

export const contentVersionMessage = (
  where: string,
  plugin: string,
  here: string,
  theirs: string,
  author: string,
  who: HeardFrom,
): string =>
  `${where}: your ${plugin} is version ${here}, and this sound was made with version ${theirs} (${author}'s), which may not sound the same. So that everybody hears the same, yours isn't used for it. ${hearInstead(who, `until you have ${plugin} ${theirs}`)}`

export function contentBlockedMessage(
  where: string,
  plugin: string,
  author: string,
  who: HeardFrom,
  window?: string,
): string {
  const what = window
    ? `${plugin} shows a window here that it doesn't on ${author}'s computer (“${window}”): it may need an activation, an account or a license here`
    : `${plugin} plays silence here where it plays on ${author}'s computer (a demo that ran out, an activation or an account?)`
  return `${where}: ${what}. ${hearInstead(who, 'until it plays here')}`
}

export const contentCantLoadMessage = (
  where: string,
  plugin: string,
  files: readonly string[],
  who: HeardFrom,
): string =>
  `${where}: ${plugin} can't load here: ${files.length > 1 ? "files it needs aren't" : "a file it needs isn't"} on this computer (a runtime its maker installs with it, such as Microsoft's Visual C++ Redistributable, may be missing). ${hearInstead(who, 'until it loads')}`

export function contentRefusedMessage(refused: RefusedFolder): string {
  const { who, plugin, track, folder, kind, why = 'it is too broad', more, heard } = refused
  const others = more > 0 ? ` (and in ${more} other ${more === 1 ? 'folder' : 'folders'})` : ''
  const wants = `${who}'s sound for ${plugin}${onTrack(track)} wants to read files in ${folder}${others}`
  const meanwhile = heard
    ? `you hear ${heard}'s sound of it`
    : `${plugin} is silent here for this sound`
  switch (kind) {
    case 'never':
      return `${wants}. Vantoro never lets its checks of the others' sounds read that folder (${why}), so ${meanwhile}.`
    case 'personal':
      return `${wants}, one of your own folders. Allow it only if it holds a library and nothing private: what the others' sounds read there can end up in what everybody hears. Until then ${meanwhile}.`
    case 'plain':
      return `${wants}. If that's one of your libraries, allow it: Vantoro's checks and renders of the others' sounds may then read that folder. Until then ${meanwhile}.`
  }
}

export function contentBackMessage(
  where: string,
  plugin: string,
  libraries: readonly string[],
): string {
  const names =
    libraries.length > 0 ? ` (${listOfNames(libraries.map((name) => `“${name}”`))})` : ''
  return `${where}: ${plugin} has what its sound needs here now${names}: it plays the session's sound live again`
}

export function contentNobodyMessage(
  where: string,
  needs: readonly { library: string; people: readonly string[] }[],
): string {
  const each = needs.map(
    ({ library, people }) => `${listOfNames(people, 'everybody')} would need ${library}`,
  )
  return `${where}: nobody in the session has what this sound needs, so nobody can play it: ${each.join('; ')}`
}

export const contentPutBackMessage = (where: string, plugin: string): string =>
  `${where}: you put ${plugin} on the track yourself, so Vantoro leaves it there: it plays what your own copy has (not the session's sound), and the Vantoro Player plays the session's sound of its clips after it`

export const contentTurnedOnMessage = (where: string, plugin: string): string =>
  `${where}: you turned ${plugin} on yourself, so Vantoro leaves it on: it plays what your own copy has (not the session's sound), and the Vantoro Player still plays the session's sound of its clips where it has it`
