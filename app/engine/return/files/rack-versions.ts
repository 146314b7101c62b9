// The sounds of the plug-ins inside a rack belong to one layout of it. A return keeps them together with
// the rack's contents, whichever side those are kept from.
import { isFileRef, isNestedSoundKey, nestedSoundKey, parseNestedSoundKey } from '@vantoro/core'
import type { Props, SyncClient } from '@vantoro/core'
import { fileHash, innerAt, innerPlugins, pluginIdOfValue, textProp } from '../../context/index.ts'
import { hashOf } from '../merge-base.ts'
import type { LiveNode } from '../../live/index.ts'
import { filesOf, lackingLabels } from './file-slots.ts'
import type { SlotRead } from './slot-export.ts'

export function propsIn(byNode: Map<string, Props>, docId: string): Props {
  if (!byNode.has(docId)) byNode.set(docId, {})
  return byNode.get(docId)!
}

/** The keys of the sounds that the session has for the plug-ins inside the rack. */
const soundsIn = (session: Props): string[] =>
  Object.keys(session).filter((key) => session[key] !== null && isNestedSoundKey(key))

/** Plug-ins that change places leave a rack's signature as it is. */
function isOfLayout(key: string, session: Props, live: LiveNode): boolean {
  const { sig = '', path = '' } = parseNestedSoundKey(key) ?? {}
  if (sig !== textProp(live, '_nsig')) return false
  const words = [session[nestedSoundKey(sig, path, 'v')], innerAt(live, path)?.value]
  const [theirs, mine] = words.map((word) => typeof word === 'string' && pluginIdOfValue(word))
  return !theirs || !mine || theirs === mine
}

/** Those of them for other layouts than Live's, once Live has told that. */
export const formerSounds = (session: Props, live: LiveNode): string[] =>
  textProp(live, '_nsig') === undefined
    ? []
    : soundsIn(session).filter((key) => !isOfLayout(key, session, live))

/** The plug-in was missing on this computer, so its sound now is the one that it was new with. */
export const wasMissing = ({ liveAtPoint }: SlotRead, name: string | undefined): boolean =>
  innerPlugins(liveAtPoint).some((inner) => inner.missing && inner.name === name)

/**
 * Of a plug-in that this computer lacks, or lacked, the session's sound follows it to its present place. In another
 * run of Live each of several with one name gets the one whose turn it was.
 */
function soundsOfLacked(session: Props, former: readonly string[], read: SlotRead): Props {
  const { live, liveAtPoint, runsOn } = read
  const order = new Intl.Collator('en', { numeric: true }).compare
  const lacked = innerPlugins(live).filter((inner) => inner.missing || wasMissing(read, inner.name))
  const sounds: Props = {}
  for (const key of former.toSorted(order)) {
    const was = parseNestedSoundKey(key)
    if (was?.what !== 's') continue
    const name = session[nestedSoundKey(was.sig, was.path, 'n')]
    const isAtPoint = runsOn && textProp(liveAtPoint, '_nsig') === was.sig
    const object = isAtPoint && innerAt(liveAtPoint, was.path)?.object
    const place = lacked.findIndex((inner) =>
      object ? inner.object === object : inner.name === name,
    )
    const [now] = place < 0 ? [] : lacked.splice(place, 1)
    for (const what of now ? (['s', 'v', 'k', 'n'] as const) : [])
      sounds[nestedSoundKey(textProp(live, '_nsig')!, now!.path, what)] =
        session[nestedSoundKey(was.sig, was.path, what)] ?? null
  }
  return sounds
}

/**
 * Whether a collaborator's new contents took the place of those in Live, whose file is `held`, and have none
 * for the sounds that the person picked inside: their version is then the whole rack.
 */
export function isReplaced(
  session: Props,
  live: LiveNode,
  held: string | null | undefined,
): boolean {
  const isRead = textProp(live, '_nsig') !== undefined
  const hasPlace = soundsIn(session).some((key) => isOfLayout(key, session, live))
  return isRead && !hasPlace && fileHash(session.preset) !== held
}

type Session = Pick<SyncClient, 'confirmedDoc' | 'wroteBefore'>

export class RackVersions {
  /** By document id: keys of which all are kept from one side. */
  readonly whole = new Map<string, string[]>()

  /** By document id: what Live holds, and the values that it is merged from. */
  private readonly sides: Readonly<Record<'mine' | 'base', Map<string, Props>>>
  private readonly client: Session
  /** The contents that are the person's version. */
  private readonly contents = new Set<SlotRead>()
  /** Racks with a new sound inside, by document id. */
  private readonly sounding = new Set<string>()

  constructor(sides: RackVersions['sides'], client: Session) {
    this.sides = sides
    this.client = client
  }

  /** The slot holds something new. */
  noteNew(read: SlotRead): void {
    if (read.file.kind === 'preset') this.contents.add(read)
    if (read.file.inner) this.sounding.add(read.docId)
  }

  /** Where the whole rack is the person's version. Gives the contents that are still to be read for that. */
  replaced<Read extends SlotRead>(seen: readonly Read[]): Read[] {
    const replaced = seen.filter(({ docId, file, live, against }) => {
      const isSounding = file.kind === 'preset' && this.sounding.has(docId)
      return isSounding && isReplaced(this.session(docId), live, heldFile(against))
    })
    for (const read of replaced) this.contents.add(read)
    return replaced.filter(({ docId }) => !isFileRef(this.sides.mine.get(docId)?.preset))
  }

  /** Where the session's contents or sounds changed as well, all of the rack is kept from one side. */
  join(): void {
    for (const read of this.contents) {
      const { docId, file, live } = read
      if (textProp(live, '_nsig') === undefined) continue
      const session = this.session(docId)
      const [mine, base] = [propsIn(this.sides.mine, docId), propsIn(this.sides.base, docId)]
      const former = formerSounds(session, live)
      Object.assign(mine, soundsOfLacked(session, former, read))
      for (const one of filesOf(live))
        if (isFileRef(mine[one.keys[0]])) Object.assign(mine, lackingLabels(one, session))
      const own = Object.keys(mine).filter(
        (key) => isNestedSoundKey(key) && (session[key] == null || former.includes(key)),
      )
      if (this.isCrossed(read, own, former))
        this.whole.set(docId, [...file.keys, ...own, ...former])
      else for (const key of own) delete base[key]
      for (const key of former) {
        mine[key] ??= null
        base[key] = session[key]!
      }
    }
  }

  /** Whether a collaborator changed the contents or a sound inside them, too. */
  private isCrossed(
    { docId, against, atPoint = {} }: SlotRead,
    own: readonly string[],
    former: readonly string[],
  ): boolean {
    const [session, base] = [this.session(docId), propsIn(this.sides.base, docId)]
    const files = former.filter((key) => isFileRef(session[key]))
    const isTheirs = (key: string, before: string | null): boolean =>
      fileHash(session[key]) !== before && !this.client.wroteBefore(docId, key)
    // Changed while the drive was away, and then moved: a collaborator may have picked another sound.
    const isOutdated = (key: string): boolean => {
      const sha = fileHash(base[key])
      return sha !== null && !files.some((other) => fileHash(session[other]) === sha)
    }
    return (
      own.some(isOutdated) ||
      isTheirs('preset', heldFile(against)) ||
      files.some((key) => isTheirs(key, fileHash(atPoint[key])))
    )
  }

  private session(docId: string): Props {
    return this.client.confirmedDoc.get(docId)?.props ?? {}
  }
}

/** A ledger's reference may carry only its hash. */
const heldFile = ({ preset }: Props): string | null => hashOf(preset) ?? null
