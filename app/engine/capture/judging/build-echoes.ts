// While the session is first written into Live, objects report values that the app hasn't written yet.
// This names the keys of a change that Live made rather than the person, for the build guard to hold.
import { OVERRIDE_PREFIX, isNestedMaxMapKey, isObjectSettingKey, listOf } from '@vantoro/core'
import type { DocNode, Json, Props } from '@vantoro/core'
import { isRouteKey, isRouteNone, lanedKeys, sameValue } from '../../context/index.ts'
import { isMaxClass, paramKeyIndex, paramName } from '../../live/index.ts'
import type { CaptureScope } from '../scope.ts'
import { isDefaultGrooveKey, isNestedMacroDefaultKey, isSongToolKey } from './key-families.ts'
import type { PersonActivity } from './person-activity.ts'
import type { Report } from './report.ts'

/** The names that Live gives tracks and returns by itself. */
const LIVES_OWN_NAME: Partial<Record<DocNode['type'], RegExp>> = {
  track: /^\d+-(?:Audio|MIDI|Group)$/,
  return: /^[A-L]-Return$/,
}
export const isLivesOwnName = (type: string, name: unknown): boolean =>
  typeof name === 'string' && LIVES_OWN_NAME[type as DocNode['type']]?.test(name) === true

const SONG_SCALE: ReadonlySet<string> = new Set(['rootNote', 'scaleName', 'scaleMode'])
const CLIP_SCALE: ReadonlySet<string> = new Set(['scale.on', 'scale.root', 'scale.name'])

interface Echo {
  key: string
  value: Json
  node: DocNode
  /** What the upsert carries, and what the mirror held before it. */
  reported: Props
  before: Props
  /** `before` in the document's form. */
  told: Props
  grown: Props | undefined
  fromSession: boolean
  laned: ReadonlySet<string>
  /** The person may have changed the object just now. */
  isAtWork: boolean
  /** As far as can be seen, the person is at the object's routing. */
  isRouting: boolean
}

/** True: Live made the value. False: it didn't. Undefined: the next rule decides. */
type MadeRule = (echo: Echo) => boolean | undefined

const madeIf =
  (test: (echo: Echo) => boolean | undefined): MadeRule =>
  (echo) =>
    test(echo) || undefined

const MADE_RULES: readonly MadeRule[] = [
  // What leaves the session's value while the person is at work is theirs.
  ({ key, node, told, isAtWork }) => {
    const wasSessions = key.startsWith(OVERRIDE_PREFIX)
      ? Boolean(told[key]) === Boolean(node.props[key])
      : told[key] !== undefined && sameValue(told[key], node.props[key], key)
    return isAtWork && wasSessions ? false : undefined
  },
  madeIf(({ key, value, node }) => key === 'name' && isLivesOwnName(node.type, value)),
  ({ key, node, fromSession, grown }) =>
    key === 'params' ? fromSession && (isMaxClass(node.props.className) || !grown) : undefined,
  madeIf(({ key, node, fromSession }) => key === 'fades' && node.type === 'clip' && fromSession),
  ({ key, value, node, told, fromSession, isRouting }) => {
    if (node.type !== 'device' || !fromSession || !isRouteKey(key)) return undefined
    // Live tells of a side chain only once it is set.
    const isNew = told[key] === undefined && node.props[key] === undefined
    return !isRouting || !isNew || isRouteNone(key, value)
  },
  madeIf(({ key, node }) => key.startsWith(OVERRIDE_PREFIX) && node.props[key] !== true),
  madeIf(({ key, laned }) => laned.has(key)),
  madeIf(
    ({ key, node }) => node.type === 'song' && (isDefaultGrooveKey(key) || SONG_SCALE.has(key)),
  ),
  madeIf(
    ({ key, node, fromSession }) => node.type === 'clip' && fromSession && CLIP_SCALE.has(key),
  ),
  madeIf(
    ({ key, node: { type }, told }) =>
      told[key] === undefined &&
      (isObjectSettingKey(type, key) || (type === 'song' && isSongToolKey(key))),
  ),
  madeIf(
    ({ key, node, fromSession }) =>
      fromSession && node.props[key] === undefined && isNestedMacroDefaultKey(key),
  ),
  madeIf(
    ({ key, node, reported: { _nmread: reads }, before }) =>
      isNestedMaxMapKey(key) &&
      node.props[key] !== undefined &&
      typeof reads === 'number' &&
      reads !== before._nmread,
  ),
  // A parameter that came with a new list has the value that Live gave it.
  ({ key, node, reported, before, grown }) => {
    const index = paramKeyIndex(key)
    if (reported.params === undefined || index === undefined) return undefined
    const name = paramName(listOf((grown ?? node.props).params)[index])
    const listed = before.params
    return Array.isArray(listed) && name !== null && !listed.some((was) => paramName(was) === name)
  },
  ({ key, node, told }) =>
    node.props[key] === undefined || told[key] === undefined ? false : undefined,
]

export class BuildEchoes {
  private readonly scope: CaptureScope
  private readonly person: PersonActivity
  /** By Live id: keys whose value was the session's at some moment of the build. */
  private given: Map<string, Set<string>> | undefined

  constructor(scope: CaptureScope, person: PersonActivity) {
    this.scope = scope
    this.person = person
  }

  /** Says whether the batch comes during the build. */
  beginBatch(): boolean {
    this.given = this.scope.ctx.building() ? (this.given ?? new Map()) : undefined
    return this.given !== undefined
  }

  noteGiven(liveId: string, key: string): void {
    this.given?.set(liveId, (this.given.get(liveId) ?? new Set<string>()).add(key))
  }

  madeNotChanged(report: Report, changed: Props, grown: Props | undefined): string[] {
    const { scope } = this
    const { node, live, up, before, inBuild } = report
    if (!inBuild || scope.ctx.madeInBuild(node.id)) return []
    if (!before) return Object.keys({ ...changed, ...grown })
    const entries = Object.entries(changed)
    if (entries.length === 0) return []
    const told = scope.docProps({ ...live, props: before })
    const laned = lanedKeys(scope.doc, node)
    const fromSession = scope.fromSession(node.id)
    const isAtWork = this.person.mayChangeInBuild(node.id)
    const madeAgo = scope.since(scope.ctx.clipsFromSession.get(node.id))
    const isRouting = this.person.holds(node.id, isRouteKey, madeAgo)
    const common = {
      node,
      reported: up.props,
      before,
      told,
      grown,
      fromSession,
      laned,
      isAtWork,
      isRouting,
    }
    return entries
      .filter(([key]) => !this.person.hasTouched(node.id, (one) => one === key))
      .filter(([key, value]) => this.isMade(live.id, { ...common, key, value }))
      .map(([key]) => key)
  }

  private isMade(liveId: string, echo: Echo): boolean {
    for (const rule of MADE_RULES) {
      const made = rule(echo)
      if (made !== undefined) return made
    }
    // A value that once was the session's can only have been changed since.
    const { key, node, told } = echo
    if (sameValue(told[key], node.props[key], key)) this.noteGiven(liveId, key)
    return !this.given?.get(liveId)?.has(key)
  }
}
