// Hears a limited stand-in through its Player. Its score comes from the capture side; what is left here
// is to tell the person how the sound reaches them.
import { textProp } from '../../../context/index.ts'
import { unitPluginOf } from '../../../render/index.ts'
import { isWithoutHelper } from '../../../setup/index.ts'
import type { LimitedScore } from '../../base/ports.ts'
import { editorsListing } from '../../base/render-words.ts'
import { WaitTimes } from '../../base/wait-times.ts'
import {
  exactCaptureOnlyMessage,
  limitedBusCaptureMessage,
  limitedEffectCaptureMessage,
  limitedEffectMessage,
  limitedFailedMessage,
  limitedFrozenMessage,
  limitedInnerInstrumentMadeMessage,
  limitedInnerInstrumentMessage,
  limitedInstrumentHeardMessage,
  limitedNobodyMessage,
  listOfNames,
} from '../../messages/index.ts'
import type { RenderScope } from '../scope.ts'
import type { NobodyWatch } from './nobody-watch.ts'
import type { Players } from './players.ts'
import type { LimitedStandIn } from './stand-ins.ts'

const PLAYER_STATUS_MS = 15_000
const STATUS_LOOK_MS = 1000
/** A peer's `can` comes a little after its `live`, and gives the better sentence. */
const INNER_WORDS_MS = 4000

const NO_SCORE: LimitedScore = { lines: [], makers: [], frozen: false }

export const WAYS = ['hear-heard', 'hear-notes', 'hear-bus-live', 'hear-live'] as const

/** One way in which the sound arrives. */
interface Way {
  /** Told once, until another way turns out. */
  tag: (typeof WAYS)[number]
  text: (where: string, makers: readonly string[]) => string
  /** Another way may still turn out. */
  undecided?: () => boolean
}

export class LimitedHearing {
  private readonly scope: RenderScope
  private readonly players: Players
  private readonly nobody: NobodyWatch
  private readonly statusSince: WaitTimes
  private readonly innerHeardFrom: WaitTimes

  constructor(scope: RenderScope, { players, nobody }: { players: Players; nobody: NobodyWatch }) {
    this.scope = scope
    this.players = players
    this.nobody = nobody
    this.statusSince = new WaitTimes(scope)
    this.innerHeardFrom = new WaitTimes(scope)
  }

  /** Forgets the waits of all other keys. */
  keepOnly(keys: Pick<ReadonlySet<string>, 'has'>): void {
    this.statusSince.keepOnly(keys)
    this.innerHeardFrom.keepOnly(keys)
  }

  async hearLimited(standIn: LimitedStandIn): Promise<void> {
    const { players, nobody } = this
    const { neighbours, notices, here } = this.scope
    const { key, trackId, kind, devices, inner, bus } = standIn
    const effect = kind === 'effect'
    const first = devices[0]!
    const score = await neighbours.limitedAudio?.scoreFor(trackId, devices.at(-1)!, kind)
    const { lines, makers, frozen } = score ?? NO_SCORE
    await players.writeScore(standIn, lines)

    const names = this.namesOf(standIn)
    const way = this.wayOf(standIn, listOfNames(names, 'the plug-in'))
    const isMade = makers.length > 0 || way.tag === 'hear-heard'
    const forContent = inner !== undefined && here.lackOnlyContent(devices)
    const tellHow = (): void => {
      if (way.undecided?.()) return
      for (const tag of WAYS) if (forContent || tag !== way.tag) notices.clear(`${tag}:${key}`)
      if (!forContent) notices.info(`${way.tag}:${key}`, first, (where) => way.text(where, makers))
    }
    const failureText = (where: string, why: string): string =>
      limitedFailedMessage(where, names, effect, why)
    if ((await players.putPlayer(standIn, failureText)) && isMade) tellHow()
    if (players.placed(key) === undefined) return
    if (effect && !bus) players.tellArmed(standIn, listOfNames(names))

    if (frozen) {
      return notices.info(`hear-frozen:${key}`, first, (where) =>
        limitedFrozenMessage(where, names, effect),
      )
    }
    notices.clear(`hear-frozen:${key}`)
    if (isMade) {
      for (const tag of ['hear', 'hear-gone']) notices.clear(`${tag}:${key}`)
      nobody.end(key)
      return tellHow()
    }
    if (!nobody.isTimeToTell(key, devices)) return
    const wasMade = WAYS.filter((tag) => notices.clear(`${tag}:${key}`)).length > 0
    if (wasMade || forContent)
      notices.info(`hear-gone:${key}`, first, (where) => limitedNobodyMessage(where, names, effect))
    else if (!notices.has(`hear-gone:${key}`))
      notices.info(`hear:${key}`, first, (where) => way.text(where, []))
  }

  private namesOf({ inner, devices }: LimitedStandIn): string[] {
    const { ctx, here } = this.scope
    const classOf = (id: string): string => textProp(ctx.client.doc.get(id), 'className') ?? ''
    return inner
      ? [inner.name]
      : devices.map((id) => here.nameOf({ deviceId: id, name: classOf(id) }))
  }

  private wayOf(standIn: LimitedStandIn, name: string): Way {
    const { key, kind, devices, inner, why } = standIn
    if (kind === 'effect' && !inner?.instrument) return this.effectWay(standIn, name)
    const renderers = editorsListing(this.scope.ctx.client.peers, 'can', devices.at(-1)!)
    if (inner && renderers.length > 0) {
      this.innerHeardFrom.end(key)
      return {
        tag: 'hear-notes',
        text: (where) =>
          limitedInnerInstrumentMadeMessage(where, name, renderers, inner.rackIsEmpty),
      }
    }
    if (inner) {
      return {
        tag: 'hear-live',
        text: (where, makers) =>
          limitedInnerInstrumentMessage(where, name, makers, inner.rackIsEmpty),
        undecided: () => !this.innerHeardFrom.lasted(key, INNER_WORDS_MS),
      }
    }
    const { notesWritten } = this.scope.neighbours
    const logsNotes = notesWritten ? notesWritten(this.players.linkFor(key)) : false
    const waits = this.waitsForStatus(
      key,
      logsNotes === undefined || (logsNotes && renderers.length === 0),
    )
    if (logsNotes && renderers.length > 0) {
      return {
        tag: 'hear-heard',
        text: (where) => limitedInstrumentHeardMessage(where, name, why, renderers),
      }
    }
    return {
      tag: 'hear-live',
      text: (where, makers) => exactCaptureOnlyMessage(where, name, why, makers),
      undecided: () => waits,
    }
  }

  private effectWay(standIn: LimitedStandIn, name: string): Way {
    const { devices, why, bus } = standIn
    const { bridge, client } = this.scope.ctx
    const capturing = editorsListing(client.peers, 'live', devices.at(-1)!)
    if (bus && capturing.length > 0) {
      return {
        tag: 'hear-bus-live',
        text: (where) => limitedBusCaptureMessage(where, name, why, capturing),
      }
    }
    return {
      tag: 'hear-live',
      text: (where, makers) => {
        const inexact = bus ? undefined : this.inexactWhy(standIn)
        return inexact === undefined
          ? limitedEffectMessage(where, name, why, makers, bus, isWithoutHelper(bridge.welcome))
          : limitedEffectCaptureMessage(where, name, inexact, capturing)
      },
    }
  }

  private inexactWhy({ trackId, devices }: LimitedStandIn): string | undefined {
    const { ctx, model } = this.scope
    const { doc } = ctx.client
    const plugins = devices.flatMap((id) =>
      model.unitOff(doc, id) ? [] : (unitPluginOf(doc, id) ?? []),
    )
    return model.pluginsInexact(doc, trackId, plugins)[0]?.why
  }

  /** A new Player writes its status file a moment after it was put; nothing tells when. */
  private waitsForStatus(key: string, unknown: boolean): boolean {
    if (!unknown) this.statusSince.end(key)
    if (!unknown || this.statusSince.lasted(key, PLAYER_STATUS_MS)) return false
    this.scope.loop.schedule(STATUS_LOOK_MS)
    return true
  }
}
