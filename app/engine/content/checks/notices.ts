// Tells the person, once each, what a plug-in's sound lacks here and what they hear meanwhile, and asks
// before another peer's state may read one of their folders.
import { compareText } from '@vantoro/core'
import { textProp } from '../../context/index.ts'
import {
  SOON_MAX_MS,
  authorHasNone,
  busKindOf,
  libraryLetters,
  soonBy,
  standInOf,
} from '../../render/index.ts'
import type { ContentSummary, ContentVerdict } from '../../render/index.ts'
import {
  NO_STAND_IN,
  contentBackMessage,
  contentBlockedMessage,
  contentCantLoadMessage,
  contentDifferentMessage,
  contentMissingMessage,
  contentNobodyMessage,
  contentRefusedMessage,
  contentVersionMessage,
  heardNobody,
  libraryText,
} from '../messages/index.ts'
import type { HeardFrom } from '../messages/index.ts'
import type { ForeignSandbox } from '../sandbox/index.ts'
import type { ContentEntry } from './entries.ts'
import type { ContentScope } from './options.ts'
import { refOf } from './units.ts'
import type { ContentUnit } from './units.ts'
import { lettersOf, otherPeers, wordOf } from './words.ts'

interface Told {
  /** The keys of the last notice, and of the last one that nobody has a library. */
  said?: string
  nobody?: string
  /** While nobody plays the unit: since when, and since when somebody promises to. */
  wait?: { since: number; soonSince?: number } | undefined
}

interface Hearing {
  /** Whose sound of the unit this person hears. */
  player: string | undefined
  who: HeardFrom
}

const lacks = (letter: string | undefined): boolean => letter === 'm' || letter === 'd'

export class ContentNotices {
  private readonly scope: ContentScope
  private readonly told = new WeakMap<ContentEntry, Told>()
  /** In lower case. */
  private readonly askedFolders = new Set<string>()

  constructor(scope: ContentScope) {
    this.scope = scope
  }

  /** After every judgement. */
  tell(entry: ContentEntry, wasLacking: boolean): void {
    const { sandbox } = this.scope
    const { verdict, status, unit } = entry
    if (!verdict || status === 'checking') return
    const told = this.told.get(entry) ?? {}
    this.told.set(entry, told)
    const ref = refOf(unit)
    const hearing = this.hearing(unit, ref)
    if (status === 'missing' && verdict.refused?.length && sandbox)
      return this.tellRefused(entry, told, sandbox, hearing.player)
    if (!entry.lacking || !heardNobody(hearing.who)) told.wait = undefined
    else if (this.waitsForPlayer(unit, told)) return

    // The key is stored also when nothing is told, so that a status that returns is told again.
    const key = this.keyOf(entry, verdict, hearing)
    if (key !== told.said) {
      told.said = key
      const text = this.textOf(unit, verdict, hearing.who, wasLacking)
      if (text) this.raise(entry, text)
    }
    if (entry.lacking && ref && verdict.refLacks.length > 0) this.tellNobody(entry, told, ref)
  }

  private hearing({ id, place, trackId }: ContentUnit, ref: ContentSummary | undefined): Hearing {
    const { client } = this.scope.ctx
    const way = place ? 'capture' : standInOf(client.doc, id)
    const players = otherPeers(client)
      .filter(({ role, focus }) => {
        const { can, live } = focus?.render ?? {}
        return role !== 'viewer' && (can?.includes(id) || (way === 'capture' && live?.includes(id)))
      })
      .sort((a, b) => compareText(a.clientId, b.clientId))
    const player = (players.find(({ name }) => name === ref?.name) ?? players[0])?.name
    if (way !== 'capture') return { player, who: player ?? (way ? undefined : NO_STAND_IN) }
    return {
      player,
      who: { live: player, bus: busKindOf(client.doc, trackId ?? '') !== undefined },
    }
  }

  /** Somebody who has it usually says so within moments. */
  private waitsForPlayer({ id }: ContentUnit, told: Told): boolean {
    const { ctx, loop, settings } = this.scope
    const now = ctx.clock.monotonic()
    const wait = (told.wait ??= { since: now })
    if (soonBy(ctx.client, [id]) && now - (wait.soonSince ??= now) < SOON_MAX_MS) wait.since = now
    return !loop.reached(wait.since + settings.nobodyGraceMs)
  }

  private keyOf(
    { found, unit }: ContentEntry,
    verdict: ContentVerdict,
    { player }: Hearing,
  ): string {
    const { status, libs, ref, version } = verdict
    return [
      status,
      libraryLetters(verdict) ?? libs.map((library) => library.status[0]).join(''),
      player !== undefined,
      ref,
      ...(version ? [version.here, version.theirs] : []),
      ...(found === null ? [`m${this.scope.entries.here(unit)?.missing === true}`] : []),
    ].join('|')
  }

  private textOf(
    unit: ContentUnit,
    verdict: ContentVerdict,
    who: HeardFrom,
    wasLacking: boolean,
  ): string | undefined {
    const { status, libs, version, window, dlls = [] } = verdict
    const [where, plugin] = [this.scope.entries.where(unit), unit.name]
    const author = this.authorOf(unit) ?? 'the author'
    const affected = libs.filter((library) => library.status === status)
    switch (status) {
      case 'missing':
        return contentMissingMessage(where, plugin, affected, who, window?.text)
      case 'different':
        return version
          ? contentVersionMessage(where, plugin, version.here, version.theirs, author, who)
          : contentDifferentMessage(where, plugin, affected, author, who)
      case 'blocked':
        return contentBlockedMessage(where, plugin, author, who, window?.text)
      case 'cantLoad':
        return contentCantLoadMessage(where, plugin, dlls, who)
      case 'same':
        return wasLacking
          ? contentBackMessage(
              where,
              plugin,
              libs.map(({ name }) => name),
            )
          : undefined
      default:
        return undefined
    }
  }

  private tellRefused(
    entry: ContentEntry,
    told: Told,
    sandbox: ForeignSandbox,
    heard: string | undefined,
  ): void {
    const { ctx, entries, hooks, shares } = this.scope
    const { unit, verdict, force } = entry
    if (force) return
    const drives = shares?.drives().map((letter) => `${letter[0]}:`.toLowerCase()) ?? []
    const [folder, ...others] = (verdict?.refused ?? [])
      .map((refused) => refused.folder)
      .filter(
        (path) => !sandbox.isAllowed(path) && !drives.includes(path.slice(0, 2).toLowerCase()),
      )
    if (folder === undefined) return
    const { kind, why } = sandbox.kindOf(folder)
    const key = ['refused', folder.toLowerCase(), kind, heard !== undefined].join('|')
    if (key === told.said) return
    told.said = key

    const [who, plugin] = [this.authorOf(unit) ?? 'A collaborator', unit.name]
    const parent = ctx.client.doc.get(unit.trackId ?? '')
    const track = parent?.type === 'track' ? textProp(parent, 'name') : undefined
    const text = contentRefusedMessage({
      who,
      plugin,
      track,
      folder,
      kind,
      why,
      more: others.length,
      heard,
    })
    if (kind === 'never') return this.raise(entry, text)
    this.report(entry, text)
    if (this.askedFolders.has(folder.toLowerCase())) return
    this.askedFolders.add(folder.toLowerCase())
    if (hooks.ask)
      hooks.ask({ deviceId: unit.id, where: entries.where(unit), plugin, who, folder, kind, text })
    else ctx.problem({ nodeId: unit.nodeId, code: 'plugin_content', message: text })
  }

  private tellNobody(entry: ContentEntry, told: Told, ref: ContentSummary): void {
    const { ctx, entries, me } = this.scope
    const peers = otherPeers(ctx.client)
    const needs = ref.libs.flatMap((library, index) => {
      const letters = peers.map((peer) => wordOf(peer, entry.id)?.[2]?.[index])
      if (!authorHasNone(library) || letters.includes('s')) return []
      const people = new Set([
        ref.name ?? 'the author',
        ...(lacks(lettersOf(entry)?.[index]) ? [me.name || 'you'] : []),
        ...peers.filter((_, at) => lacks(letters[at])).map(({ name }) => name),
      ])
      return { library: libraryText(library), people: [...people] }
    })
    const key = needs.map(({ library, people }) => `${library}:${people.join()}`).join('|')
    if (needs.length === 0 || key === told.nobody) return
    told.nobody = key
    this.raise(entry, contentNobodyMessage(entries.where(entry.unit), needs))
  }

  private authorOf(unit: ContentUnit): string | undefined {
    const { entries, me } = this.scope
    return refOf(unit)?.name ?? (entries.ownDoing(unit) ? me.name : undefined)
  }

  private raise(entry: ContentEntry, message: string): void {
    const code = entry.lacking ? 'plugin_content' : 'plugin_content_info'
    this.scope.ctx.problem({ nodeId: entry.unit.nodeId, code, message })
    this.report(entry, message)
  }

  private report({ unit, status }: ContentEntry, text: string): void {
    const { hooks, entries } = this.scope
    hooks.report?.({ deviceId: unit.id, where: entries.where(unit), status, text })
  }
}
