// The commands that make one Live object like its document node.
import { isSourceNameKey, sourceTrackKey } from '@vantoro/core'
import type { DocNode } from '@vantoro/core'
import { fileHash, isRouteNone, routeChannelKey } from '../../context/index.ts'
import type { LiveNode, SetCommand } from '../../live/index.ts'
import { isMisplaced } from './child-order.ts'
import type { Loads } from './content-loads.ts'
import type { Findings } from './findings.ts'
import { planGroove } from './grooves.ts'
import { leftOutBy } from './key-rules.ts'
import { planNameOwn } from './names.ts'
import { NodeDiff } from './node-diff.ts'
import { paramsNotHere } from './param-checks.ts'
import { planned } from './plan-result.ts'
import { isPlanned } from './planned-keys.ts'
import type { Planning } from './planning.ts'
import { planRouting } from './routing.ts'

/** Live moves these when it is given warp markers. */
const WITH_WARPS = ['looping', 'loopStart', 'loopEnd', 'startMarker', 'endMarker', 'length']
/** Live resets each of these when it is given the other. */
const WRITTEN_TOGETHER = ['warping', 'fades']

/**
 * Adds to `found` and emits nothing itself. For a clip that changes tracks the order matters: an
 * Arrangement clip's move is added before its set command, a session clip's after it.
 */
export function diffNode(
  p: Planning,
  found: Findings,
  dn: DocNode,
  ln: LiveNode,
  loads: Loads,
): void {
  if (dn.type === 'envelope') return found.contents.diffEnvelope(dn, ln)
  const d = new NodeDiff(p, dn, ln, loads)
  diffKeys(d)
  const changes = Object.keys(d.changed).length > 0
  if (dn.type === 'note') {
    // A changed note is handed to the contents as a whole and gets no set command of its own.
    if (changes) found.contents.changeNote(ln, d.changed)
    return
  }

  const parent = p.ids.toLive(dn.parent)
  const otherTrack = dn.type === 'clip' && parent !== ln.parent ? parent : null
  const inSlot = dn.props.view === 'session'
  if (otherTrack && !inSlot && p.deps.clipTracks) {
    const { start, kind } = dn.props
    const at = typeof start === 'number' && { start }
    // The clip waits while Live's track is of another kind. Its other changes still go out below.
    if (p.shadow.prop(otherTrack, 'kind') !== kind) p.defer(dn.id)
    else found.updates.add(planned(dn.id, { c: 'move', id: ln.id, parent: otherTrack, ...at }))
  }
  const { samplePath: path, presetPath: preset, sounded } = loads
  // A sample or a preset to load is enough for a command, even when no key differs and `props` is
  // empty.
  if (changes || path || preset) {
    const set: SetCommand = {
      c: 'set',
      id: ln.id,
      props: d.translate(d.changed, 'toLive'),
      ...(path && { path }),
      ...(preset && { preset }),
      ...(sounded && { sounded }),
    }
    found.updates.add(planned(dn.id, set, (preset && fileHash(dn.props.preset)) ?? undefined))
  }
  if (otherTrack && inSlot) {
    found.updates.add(planned(dn.id, { c: 'move', id: ln.id, parent: otherTrack }))
  }
  if (isMisplaced(p, dn, ln)) found.misplaced.push(dn)
}

/**
 * Goes through the document's keys only, so what Live alone has isn't seen by the loop. The steps
 * after it can still add such keys, as when an override has ended.
 */
function diffKeys(d: NodeDiff): void {
  const { p, dn } = d
  const cut = dn.type === 'note' ? p.noteLimits(dn.parent!).cuts.get(dn.id) : undefined
  for (const key of Object.keys(dn.props)) {
    // A note that is cut short is compared by its cut duration, not the one in the document. The
    // test is for undefined, so a cut of 0 would count.
    const value = key === 'duration' && cut !== undefined ? cut : dn.props[key]!
    const rule = leftOutBy(d, key, value)
    if (rule === null) d.changed[key] = value
    else p.deps.leftOut?.(dn.id, key, rule)
  }
  if (d.missingParams.length > 0) paramsNotHere(p, dn, d.missingParams)
  d.planOverrides()
  switch (dn.type) {
    case 'device':
      return addRouteChannels(d)
    case 'clip':
      addClipCompanions(d)
      return planGroove(d)
    case 'song':
      return planGroove(d)
    case 'track':
    case 'return':
      planNameOwn(d)
      return planRouting(d)
  }
}

function addClipCompanions(d: NodeDiff): void {
  if ('warps' in d.changed) {
    // These are written even if they are equal now, since the new markers would move them.
    for (const key of WITH_WARPS) if (isPlanned(d.dn, key, d.p.deps.held)) d.write(key)
  }
  if (WRITTEN_TOGETHER.some((key) => key in d.changed)) {
    for (const key of WRITTEN_TOGETHER) if (d.reports(key)) d.write(key)
  }
}

/** Live chooses a channel of its own with every new source, and shows its track under a name of its own. */
function addRouteChannels(d: NodeDiff): void {
  // `Object.entries` takes its list before the loop, so the keys written here aren't visited in
  // turn. When the source changes from Keys to Bass its channel is written too; when it becomes
  // none, there is no channel to restore.
  for (const [key, value] of Object.entries(d.changed)) {
    if (isSourceNameKey(key)) d.write(sourceTrackKey(key))
    const channel = routeChannelKey(key)
    if (channel && !isRouteNone(key, value)) d.write(channel)
  }
}
