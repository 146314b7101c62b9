// The sounds of the plug-ins inside a rack belong to one layout of it. A return keeps them together with
// the rack's contents, whichever side those are kept from.
import { isFileRef, isNestedSoundKey, parseNestedSoundKey } from '@vantoro/core'
import type { Props, SyncClient } from '@vantoro/core'
import { fileHash, textProp } from '../../context/index.ts'
import { hashOf } from '../merge-base.ts'
import { hasLayout } from './file-slots.ts'
import type { SlotRead } from './slot-export.ts'

export function propsIn(byNode: Map<string, Props>, docId: string): Props {
  if (!byNode.has(docId)) byNode.set(docId, {})
  return byNode.get(docId)!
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

  /**
   * A collaborator's new contents have no place for the person's sound, whose version is then the whole
   * rack. Gives the contents that are still to be read for that.
   */
  replaced<Read extends SlotRead>(seen: readonly Read[]): Read[] {
    const replaced = seen.filter(({ docId, file, live, against }) => {
      if (file.kind !== 'preset' || !this.sounding.has(docId)) return false
      const session = this.session(docId)
      return fileHash(session.preset) !== heldFile(against) && !hasLayout(session, live)
    })
    for (const read of replaced) this.contents.add(read)
    return replaced.filter(({ docId }) => !isFileRef(this.sides.mine.get(docId)?.preset))
  }

  /** Where the session's contents or sounds changed as well, all of the rack is kept from one side. */
  join(): void {
    for (const { docId, file, live, against, atPoint = {} } of this.contents) {
      const layout = textProp(live, '_nsig')
      if (layout === undefined) continue
      const session = this.session(docId)
      const [mine, base] = [propsIn(this.sides.mine, docId), propsIn(this.sides.base, docId)]
      const isStanding = (key: string): boolean => (session[key] ?? null) !== null
      const former = Object.keys(session).filter((key) => {
        const sound = parseNestedSoundKey(key)
        return sound && sound.sig !== layout && isStanding(key)
      })
      const files = former.filter((key) => isFileRef(session[key]))
      const own = Object.keys(mine).filter((key) => isNestedSoundKey(key) && !isStanding(key))
      // Changed while the drive was away, and then moved: a collaborator may have picked another sound.
      const isOutdated = own.some((key) => {
        const sha = fileHash(base[key])
        return sha !== null && !files.some((other) => fileHash(session[other]) === sha)
      })
      const isTheirs = (key: string, before: string | null): boolean =>
        fileHash(session[key]) !== before && !this.client.wroteBefore(docId, key)
      const isCrossed =
        isOutdated ||
        isTheirs('preset', heldFile(against)) ||
        files.some((key) => isTheirs(key, fileHash(atPoint[key])))
      for (const key of former) {
        mine[key] = null
        base[key] = session[key]!
      }
      if (isCrossed) this.whole.set(docId, [...file.keys, ...own, ...former])
      else for (const key of own) delete base[key]
    }
  }

  private session(docId: string): Props {
    return this.client.confirmedDoc.get(docId)?.props ?? {}
  }
}

/** A ledger's reference may carry only its hash. */
const heldFile = ({ preset }: Props): string | null => hashOf(preset) ?? null
