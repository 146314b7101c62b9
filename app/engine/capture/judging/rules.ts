// Decides who caused a reported value: the person or Live. The first rule that applies and gives an
// outcome decides, so the order of the table is behaviour; a value that no rule claims is the person's
// edit.
import {
  MACRO_VARIATIONS,
  SONG_DOC_KEYS,
  SONG_ID,
  isChainZoneKey,
  isDeviceIoKey,
  isLiveOwnSlot,
  isMacroVariationKey,
  isNestedMaxMapKey,
  isObjectSettingKey,
  isPlainObject,
  isPluginKnobKey,
  listOf,
} from '@vantoro/core'
import type { DocNode, Json, NodeType } from '@vantoro/core'
import {
  AUDIO_TO_RE,
  fileHash,
  innerSlot,
  isRouteKey,
  isRouteNone,
  listedKnob,
  sameReturnName,
  sameValue,
  takesAudio,
  textProp,
} from '../../context/index.ts'
import {
  isMaxClass,
  isOtherVersions,
  notAKnobNow,
  ownMidiInput,
  paramsOf,
} from '../../live/index.ts'
import type { LiveNode } from '../../live/index.ts'
import { KNOBS_ECHO_MS, KNOB_REFUSED_MS } from '../contents/index.ts'
import type { CaptureScope } from '../scope.ts'
import type { BuildEchoes } from './build-echoes.ts'
import type { FirstReads } from './first-reads.ts'
import {
  apiInsideKey,
  LISTED_KNOB,
  SEND_SWITCH,
  TIMED_KEYS,
  isDefaultGrooveKey,
  isInsideKey,
  isLateDeviceKey,
  isLateSongKey,
  isListingKey,
  isMappingKey,
  isNestedMacroDefaultKey,
  isNestedMaxKnobKey,
  isNestedRouteKey,
} from './key-families.ts'
import type { KnobStops } from './knob-stops.ts'
import { isEmptyMapping } from './max-patches.ts'
import type { MaxPatches } from './max-patches.ts'
import type { PersonActivity } from './person-activity.ts'
import type { Report, ReportedValue } from './report.ts'
import type { ValueHolds } from './value-holds.ts'
import { isWarpKey } from './warp-watch.ts'
import type { WarpWatch } from './warp-watch.ts'

/** After the session's sound was set into a plug-in, its knobs report that sound. */
const SOUND_KNOBS_MS = 5000

export type Outcome =
  /** The person's edit. */
  | 'share'
  /** Neither shared nor written over. */
  | 'omit'
  /** The session's value is written into Live again. */
  | 'giveBack'
  /** Given back when the session has a value, else omitted. */
  | 'giveBackIfSet'
  /** Given back with the next run, which nobody asks for. */
  | 'mark'
  /** The person changed it before Live's first read: merged as their value. */
  | 'mineFirst'

export interface Rule {
  name: string
  /** The types of node that the rule is about; all when absent. */
  on?: readonly NodeType[]
  when: (value: ReportedValue, report: Report) => boolean
  /** Runs when the rule applies: what holds the value, or remembers it. */
  effect?: (value: ReportedValue, report: Report) => void
  log?: [level: 'debug' | 'info', message: string]
  /** A function that gives nothing leaves the value to the next rules. */
  outcome: Outcome | ((value: ReportedValue, report: Report) => Outcome | undefined)
}

/** What remembers Live's own doing between batches. */
export interface Trackers {
  person: PersonActivity
  reads: FirstReads
  warps: WarpWatch
  patches: MaxPatches
  knobStops: KnobStops
  holds: ValueHolds
  echoes: BuildEchoes
}

const DEVICE = ['device'] as const
const CLIP = ['clip'] as const
const SONG = ['song'] as const
const TRACK = ['track'] as const
const NAMED = ['track', 'return'] as const

export function createRules(scope: CaptureScope, trackers: Trackers): readonly Rule[] {
  const { ctx, reconcile } = scope
  const { plugins, presets } = scope.managers
  const { person, reads, warps, patches, knobStops, holds, echoes } = trackers
  // The document keeps the keys of a chain that was deleted: they say nothing of one added in its place.
  const isOfAddedChain = (key: string, { node, before }: Report): boolean =>
    isChainZoneKey(key) && before?._zread === true && !reads.justLoaded(node.id)
  /** Of what Live reports only once it is set: a Map target, a side chain, a plug-in's configured knobs. */
  const isSetByHand = ({ key, value, session }: ReportedValue, { id }: DocNode): boolean => {
    if (session !== undefined || isEmptyMapping(value)) return false
    const isMeant = [isMappingKey, isListingKey].find((isOne) => isOne(key)) ?? isLateDeviceKey
    return person.holds(id, isMeant, reads.madeAgo(id))
  }

  return [
    {
      name: "the session's value",
      when: ({ key, value, session }) => sameValue(value, session, key),
      effect: ({ key }, { live }) => echoes.noteGiven(live.id, key),
      outcome: 'omit',
    },
    {
      name: 'moved by hand before the first read',
      when: ({ key }, { node, newKeys }) =>
        newKeys.has(key) && person.hasTouched(node.id, (one) => one === key),
      outcome: ({ session }) => (session === undefined ? 'share' : 'mineFirst'),
    },
    {
      name: 'a knob that moves by itself',
      on: DEVICE,
      when: ({ key }, { node, live, isPlugin }) =>
        isPlugin &&
        (isPluginKnobKey(key) || LISTED_KNOB.test(key)) &&
        plugins.motions.noteKnobMove(node.id, key, live.props._pedit === true) &&
        // One that is dragged in Live's own panel.
        !person.holds(node.id),
      effect: ({ key, value }, { node }) => knobStops.watchMotions(node.id, key, value),
      outcome: 'omit',
    },
    {
      name: "a plug-in's knob that travels as a listed parameter",
      on: DEVICE,
      when: ({ key }, { node, live }) => isPluginKnobKey(key) && listedKnob(live, node, key),
      outcome: 'omit',
    },
    {
      name: "Live's own place behind the configured parameters",
      on: DEVICE,
      when: ({ key }, { live }) => isLiveOwnSlot(live.props, key),
      outcome: 'omit',
    },
    {
      name: 'a typed name that Live did not take',
      when: ({ key }, { notTaken }) => key === 'nameOwn' && notTaken.has(key),
      outcome: 'mark',
    },
    {
      name: 'the first typed name of a track that shows another name',
      on: NAMED,
      when: ({ key, session }, { node, live, before }) =>
        key === 'nameOwn' &&
        typeof session === 'string' &&
        before?.nameOwn === undefined &&
        !showsSessionName(node, live),
      outcome: 'giveBack',
    },
    {
      name: 'a name that Live did not take',
      on: NAMED,
      when: ({ key }, { notTaken }) => key === 'name' && notTaken.has(key),
      outcome: 'mark',
    },
    {
      name: 'a value that Live did not take',
      when: ({ key }, { notTaken }) => notTaken.has(key),
      effect: ({ key }, { node }) => holds.askTakenSoon(node.id, key),
      log: [
        'debug',
        "Live made another value of one that was written to it: not shared, the session's stays",
      ],
      outcome: 'omit',
    },
    {
      name: 'a chain setting that an older preset brought',
      on: DEVICE,
      when: (value, { node }) => value.key.startsWith('c:') && olderLoad(scope, node, value),
      outcome: 'giveBack',
    },
    {
      name: 'inside a previewed device that is loading',
      on: DEVICE,
      when: ({ key }, { node, previewed }) =>
        isInsideKey(key) && presets.records.loadUnderway(node.id) && previewed(),
      outcome: 'giveBackIfSet',
    },
    {
      name: 'a track that froze',
      on: TRACK,
      // A copy of a frozen track is frozen from the start.
      when: ({ key, value }, { before }) =>
        key === 'frozen' && value === true && before?.frozen !== undefined,
      effect: (_, { node }) => holds.holdFreeze(node.id),
      outcome: 'omit',
    },
    {
      name: "another Live version's list of parameters",
      on: DEVICE,
      when: ({ key }, { node, live }) =>
        key === 'params' &&
        isOtherVersions(node.props.className, paramsOf(node.props), paramsOf(live.props)),
      outcome: 'omit',
    },
    {
      name: "a parameter that is no knob in the device's mode",
      on: DEVICE,
      when: ({ key }, { node }) => notAKnobNow(node.props, key),
      outcome: 'omit',
    },
    {
      name: "this computer's own MIDI input",
      on: TRACK,
      when: ({ key, value, session }, { live }) =>
        key === 'inType' && ownMidiInput('track', live.props.kind, value, session),
      outcome: 'omit',
    },
    {
      // Shared, it would silence the instrument that somebody else is just putting in its place.
      name: 'the output that a MIDI track loses with its instrument',
      on: TRACK,
      when: ({ key, value, session }, { live }) =>
        key === 'outType' &&
        value === 'none' &&
        live.props._audioOut === false &&
        session !== undefined &&
        takesAudio(ctx.client.doc, session),
      outcome: 'omit',
    },
    {
      name: "the default groove, while the session's is not in this Live",
      on: SONG,
      when: ({ key }, { node }) => isDefaultGrooveKey(key) && defaultGrooveAway(scope, node),
      outcome: 'giveBack',
    },
    {
      name: 'a routing that a reload cut',
      on: DEVICE,
      when: ({ key, value, session }, { node }) =>
        isRouteKey(key) &&
        !person.holds(node.id, isRouteKey) &&
        session !== undefined &&
        !isRouteNone(key, session) &&
        isRouteNone(key, value) &&
        reconcile.reloadMoved?.() === true,
      outcome: 'giveBack',
    },
    {
      name: 'a routing inside a rack that just loaded',
      on: DEVICE,
      when: ({ key, value, session }, { node }) =>
        isNestedRouteKey(key) &&
        reads.loadedLately(node.id) &&
        !person.holds(node.id, isRouteKey) &&
        // The person has rearranged the rack since: nobody else can say where its devices listen now.
        (session !== undefined || isRouteNone(key, value)),
      outcome: 'giveBackIfSet',
    },
    {
      name: 'a macro default inside a rack that just loaded',
      on: DEVICE,
      when: ({ key }, { node }) => isNestedMacroDefaultKey(key) && reads.loadedLately(node.id),
      outcome: 'giveBackIfSet',
    },
    {
      name: 'the first read of the Max mappings inside a rack',
      on: DEVICE,
      when: ({ key }, { first, live }) =>
        first.maps && isNestedMaxMapKey(key) && live.props._nmload === live.props._nmread,
      outcome: 'giveBackIfSet',
    },
    {
      name: "a chain's output in a rack that just loaded",
      on: DEVICE,
      when: ({ key }, { node }) =>
        AUDIO_TO_RE.test(key) && reads.justLoaded(node.id) && !person.holds(node.id, isRouteKey),
      outcome: 'omit',
    },
    {
      name: "warp markers of Live's analysis",
      on: CLIP,
      when: ({ key }, { node }) => key === 'warps' && warps.liveWarped(node),
      effect: ({ value }, { node }) => warps.noteOwn(node.id, value),
      outcome: 'giveBack',
    },
    {
      name: "warp markers that wait for Live's analysis file",
      on: CLIP,
      when: ({ key }, { waitsForWarps }) => waitsForWarps && isWarpKey(key),
      effect: (_, { node, up }) => warps.holdWarps(node.id, up),
      outcome: 'omit',
    },
    {
      name: "a clip's times that follow Live's own warp markers",
      on: CLIP,
      when: ({ key }, { node, live }) => TIMED_KEYS.has(key) && warps.liveTimed(node, live),
      outcome: 'giveBack',
    },
    {
      name: "an envelope that follows Live's own warp markers",
      on: ['envelope'],
      when: ({ key }, { node }) => key === 'points' && warps.liveWarpedClip(node.parent),
      outcome: 'giveBack',
    },
    {
      name: "a clip that Live's analysis unmuted",
      on: CLIP,
      when: ({ key, value, session }, { node }) =>
        key === 'muted' &&
        value === false &&
        session === true &&
        node.props.kind === 'audio' &&
        warps.liveAnalysing(node.id),
      outcome: 'giveBack',
    },
    {
      name: "a listed knob after the session's sound was set",
      on: DEVICE,
      when: ({ key, session }, { node, isPlugin }) =>
        isPlugin &&
        LISTED_KNOB.test(key) &&
        session !== undefined &&
        plugins.setLately(node.id, SOUND_KNOBS_MS),
      outcome: 'giveBack',
    },
    {
      name: "a plug-in's knob after the session's sound was set",
      on: DEVICE,
      when: ({ key }, { node, isPlugin }) =>
        isPlugin && isPluginKnobKey(key) && plugins.settingOrSetLately(node.id, SOUND_KNOBS_MS),
      outcome: ({ session }) => (typeof session === 'number' ? 'giveBack' : 'omit'),
    },
    {
      name: 'a knob that the plug-in refused',
      on: DEVICE,
      when: ({ key, value }, { node, isPlugin }) =>
        isPlugin &&
        LISTED_KNOB.test(key) &&
        plugins.knobs.refusedKnob(node.id, key, value, KNOB_REFUSED_MS),
      log: [
        'info',
        "a plug-in didn't take a knob a collaborator's value was written into: not this person's turn",
      ],
      outcome: 'omit',
    },
    {
      name: "a plug-in's knob that echoes the session's knobs",
      on: DEVICE,
      when: ({ key }, { node, live }) =>
        isPluginKnobKey(key) &&
        live.props._pedit === false &&
        plugins.knobs.knobsSetLately(node.id, KNOBS_ECHO_MS),
      outcome: 'omit',
    },
    {
      name: "a listed knob that echoes the session's knobs",
      on: DEVICE,
      when: ({ key, value }, { node, live, isPlugin }) =>
        isPlugin &&
        LISTED_KNOB.test(key) &&
        live.props._pedit === false &&
        plugins.knobs.isListedEcho(node.id, key, value) &&
        person.nobodyAtWork(),
      outcome: 'omit',
    },
    {
      name: "a knob inside a rack after its plug-in's sound was set",
      on: DEVICE,
      when: ({ key, session }, { node }) =>
        key.startsWith('n:') &&
        session !== undefined &&
        plugins.setLately(innerSlot(node.id, key.split(':')[2] ?? ''), SOUND_KNOBS_MS),
      outcome: 'giveBack',
    },
    {
      name: "the first read of a clip's fades",
      when: ({ key }, { first }) => key === 'fades' && first.fades,
      outcome: ({ session }, { fromSession }) => firstRead(session, fromSession),
    },
    {
      name: 'a Map target that the patch put on a second reference',
      on: DEVICE,
      when: ({ key, value }, { node, live, first }) =>
        isMappingKey(key) &&
        patches.patchHandedOn(node, live, key, value, first.references || first.maps).length > 0,
      log: [
        'info',
        "a Max device's patch has one of the session's Map targets on a second reference: its own doing, not shared",
      ],
      outcome: 'giveBackIfSet',
    },
    {
      name: "the first read of a device's setting",
      on: DEVICE,
      when: (value, report) =>
        report.newKeys.has(value.key) &&
        !isMacroVariationKey(value.key) &&
        (isLateDeviceKey(value.key) || isMax(report.node)) &&
        !isOfAddedChain(value.key, report) &&
        !isSetByHand(value, report.node),
      outcome: ({ session }, { node }) => firstRead(session, reads.inFirstRead(node.id)),
    },
    {
      name: 'the first read of the knobs inside a rack',
      on: DEVICE,
      when: ({ key }, { before, fromSession }) =>
        fromSession &&
        before !== undefined &&
        before._nsig === undefined &&
        key.startsWith('n:') &&
        apiInsideKey(key),
      outcome: ({ session }) => firstRead(session, true),
    },
    {
      name: 'a knob that its Max patch moved',
      on: DEVICE,
      when: ({ key, value, session }, { node }) =>
        isMax(node) &&
        key.startsWith('p:') &&
        session !== undefined &&
        patches.patchMoved(node.id, key, value),
      outcome: 'omit',
    },
    {
      name: 'a routing that its Max patch set',
      on: DEVICE,
      when: ({ key, value, session }, { node, live, before }) =>
        isMax(node) &&
        isDeviceIoKey(key) &&
        patches.patchRouted(node.id, key, value, () => {
          // The Live that the device was made in may have ended before it told where that was routed. What has no
          // channels has an empty one, which says nothing.
          const base = before && scope.docProps({ ...live, props: before })[key]
          if (session === undefined && base) scope.setBase(node.id, { [key]: base })
        }),
      log: ['info', "a Max device's patch routed itself: not shared, the session's is given back"],
      outcome: 'omit',
    },
    {
      name: 'a knob inside a rack that its Max patch moved',
      on: DEVICE,
      when: ({ key, value, session }, { node, up }) =>
        isNestedMaxKnobKey(key) &&
        patches.patchMoved(node.id, key, value, () => {
          // Without a value in the session there would be nothing to give back.
          const base = baseValue(up, key)
          if (session !== undefined || typeof base !== 'number') return
          scope.setBase(node.id, { [key]: base })
        }),
      outcome: 'omit',
    },
    {
      name: "the first read of a rack's macro variations",
      when: ({ key }, { first }) => first.variations && isMacroVariationKey(key),
      outcome: (_, { node, fromSession }) => firstRead(node.props[MACRO_VARIATIONS], fromSession),
    },
    {
      name: 'the parameters that a loading Max patch lists so far',
      on: DEVICE,
      when: ({ key, value, session }, { node }) =>
        key === 'params' && isMax(node) && loadingPrefix(listOf(value), listOf(session)),
      outcome: 'omit',
    },
    {
      name: 'a mapping that the reload of its target emptied',
      when: ({ key, value, session }) => isMappingKey(key) && patches.clearedBySwap(session, value),
      outcome: 'giveBack',
    },
    {
      name: 'an empty mapping that the session never had',
      when: ({ key, value, session }) =>
        isMappingKey(key) && session === undefined && isEmptyMapping(value),
      outcome: 'omit',
    },
    {
      // Its maker may have duplicated a frozen track, and shares that a moment later.
      name: "the first read of a track's frozen state",
      on: TRACK,
      when: ({ key }, { before, fromSession }) =>
        key === 'frozen' && fromSession && before?.frozen === undefined,
      outcome: 'giveBackIfSet',
    },
    {
      name: "the first read of an object's setting",
      when: ({ key }, { node, newKeys }) => newKeys.has(key) && isObjectSettingKey(node.type, key),
      outcome: (value, { node }) => {
        // A return's sends start on or off by the order of arrival, so its maker says which.
        const isOwnReturn = node.type === 'return' && !scope.fromSession(node.id)
        const isDefault = !isOwnReturn && isLiveDefault(scope, value)
        return firstRead(value.session, reads.inFirstRead(node.id) || isDefault)
      },
    },
    {
      name: "the first read of the song's tools and default groove",
      on: SONG,
      when: ({ key, session }, { newKeys }) =>
        newKeys.has(key) && isLateSongKey(key) && session !== undefined,
      outcome: 'giveBack',
    },
    {
      name: "the first read of the song's settings",
      on: SONG,
      when: ({ key, session }, { first }) =>
        first.settings && SONG_DOC_KEYS.has(key) && session !== undefined,
      outcome: 'giveBack',
    },
    {
      name: "the first read of a clip's warp settings",
      when: ({ key }, { first }) => first.settings && key.startsWith('ws:'),
      outcome: ({ session }, { fromSession }) => firstRead(session, fromSession),
    },
    {
      name: 'an inside key, first seen since the load, of a device that a conflict previews',
      when: ({ firstInside }) => firstInside,
      outcome: ({ key, value, session }, { node }) => {
        const kept = ctx.keepInside(node.id, key, value)
        // What a change of the session's version brings with it is told like the change.
        if (kept === null || (kept === 'theirs' && session === undefined)) return undefined
        return kept === 'kept' ? 'omit' : 'giveBackIfSet'
      },
    },
    {
      name: "a change that the person made while Live carried out the session's",
      when: ({ key }, { changedInMaking }) => changedInMaking.has(key),
      outcome: 'share',
    },
    {
      // During the build the guard holds it, and has the session's value written again.
      name: 'a value that Live only repeats',
      when: ({ key }, { repeated, inBuild }) => repeated.has(key) && !inBuild,
      outcome: 'omit',
    },
    { name: "the person's edit", when: () => true, outcome: 'share' },
  ]
}

/** The session's value wins over Live's first one; without one, only what Live made stays here. */
function firstRead(session: Json | undefined, isLivesOwn: boolean): Outcome | undefined {
  if (session !== undefined) return 'giveBack'
  return isLivesOwn ? 'omit' : undefined
}

const isMax = (node: DocNode): boolean => isMaxClass(node.props.className)

export function showsSessionName({ type, props }: DocNode, live: LiveNode): boolean {
  const [here, session] = [textProp(live, 'name'), textProp({ props }, 'name')]
  if (here === session) return true
  return type === 'return' && !!here && !!session && sameReturnName(here, session)
}

/** The value that a key inside a rack had before its first report. */
export const baseValue = ({ props: { _nbase: bases } }: LiveNode, key: string): Json | undefined =>
  isPlainObject(bases) ? bases[key] : undefined

const NULL_BY_DEFAULT: ReadonlySet<string> = new Set(['expr', 'tuning', 'link'])

/** A setting that says nothing, or the send switch that came with a return of the session's. */
const isLiveDefault = (scope: CaptureScope, { key, value }: ReportedValue): boolean =>
  key.startsWith(SEND_SWITCH)
    ? scope.fromSession(key.slice(SEND_SWITCH.length))
    : value === null && NULL_BY_DEFAULT.has(key)

function olderLoad(scope: CaptureScope, { id, props }: DocNode, reported: ReportedValue): boolean {
  const { presets } = scope.managers
  if (!presets.records.loadSettling(id)) return false
  const [loaded, wanted] = [presets.records.loadedOf(id), fileHash(props.preset)]
  if (!loaded || !wanted || loaded === wanted) return false
  // The older preset has the chain where Live has it.
  const { chains } = scope.ctx.ids
  const inLive = chains.translate(id, { [reported.key]: reported.value }, 'toLive')
  return Object.entries(inLive).some(([key, value]) =>
    sameValue(presets.records.olderValueOf(id, loaded, key), value, key),
  )
}

function defaultGrooveAway(scope: CaptureScope, { props }: DocNode): boolean {
  const { defaultGrooveId: id, defaultGroove: name } = props
  if (typeof id === 'string') return !scope.liveOf(id)
  if (typeof name !== 'string') return false
  return !scope.ctx.shadow.children(SONG_ID, 'groove').some((groove) => groove.props.name === name)
}

const loadingPrefix = (here: readonly unknown[], session: readonly unknown[]): boolean =>
  here.length < session.length &&
  here.every((param, index) => {
    const known = session[index]
    return isPlainObject(param) && isPlainObject(known) && param.n === known.n
  })
