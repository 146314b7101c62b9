// Commands that Live carried out: what it didn't take of them, and who waited for the new object.
import { isFileRef, nodePath } from '@vantoro/core'
import type { Clock, DocNode } from '@vantoro/core'
import type { SyncContext } from '../../context/index.ts'
import type { FormerKnobs } from '../corrections/former-knobs.ts'
import type { ValueCorrections } from '../corrections/value-corrections.ts'
import type { DirtySet } from '../dirty-set.ts'
import type { SampleFiles } from '../options.ts'
import type { WriteJournal } from '../run/write-journal.ts'
import type { Dependents } from '../waits/dependents.ts'
import type { RoutingWaits } from '../waits/routing-waits.ts'
import type { WaitingSets } from '../waits/waiting-sets.ts'
import type { ContentResults } from './content-results.ts'
import { isOf, warningOn } from './outcome.ts'
import type { Outcome, OutcomeOf } from './outcome.ts'

/** Live makes a take lane last on its track: it gets its place in a second pass. */
const TAKE_AGAIN_MS = 50
const NOT_YET = '(yet)'

interface WarningRule {
  topics: readonly string[]
  code: string
  message: (where: string, words: string) => string
}

/** In the order in which they are told. */
const WARNINGS: readonly WarningRule[] = [
  {
    topics: ['groove'],
    code: 'groove',
    message: (where, words) => `${where} didn't get its groove here: ${words}`,
  },
  {
    topics: ['defaultGroove'],
    code: 'groove_default',
    message: (_, words) => `The Groove Pool's default groove isn't the session's here: ${words}`,
  },
  {
    topics: ['inType', 'inCh', 'outType', 'outCh'],
    code: 'routing',
    message: (where, words) => `${where} isn't routed here as in the session: ${words}`,
  },
  { topics: ['take'], code: 'take_lane', message: (_, words) => words },
  { topics: ['groove pool'], code: 'groove_pool', message: (_, words) => words },
  {
    topics: ['sample'],
    code: 'sample',
    message: (where, words) => `${where} didn't get its sample: ${words}`,
  },
]

const isDeviceRoutePending = (warning: string): boolean =>
  warning.includes('routing_type: ') && warning.endsWith(NOT_YET)

type Context = Pick<SyncContext, 'client' | 'ids' | 'failed' | 'lackedPlugins' | 'log' | 'problem'>

interface Parts {
  clock: Clock
  dirty: DirtySet
  waiting: WaitingSets
  dependents: Dependents
  routing: RoutingWaits
  contents: ContentResults
  values: ValueCorrections
  formerKnobs: FormerKnobs
  journal: WriteJournal
  samples: Pick<SampleFiles, 'created'>
  deviceMade(docId: string): void
}

export class Successes {
  private readonly ctx: Context
  private readonly parts: Parts

  constructor(ctx: Context, parts: Parts) {
    this.ctx = ctx
    this.parts = parts
  }

  handle(outcome: Outcome): void {
    const { routing, contents, values, formerKnobs } = this.parts
    const { docId, node, result } = outcome
    const { translated, warnings = [], skipped = [] } = result
    if (node?.type === 'device') {
      if (translated) {
        if (isOf(outcome, 'set')) formerKnobs.noteWritten(docId, outcome.cmd.props)
        values.translated(node, translated)
      }
      routing.routeAgain(node, warnings.some(isDeviceRoutePending))
    }
    if (warnings.length > 0) this.tellWarnings(outcome)
    this.ctx.failed.delete(docId)
    this.ctx.lackedPlugins.delete(docId)
    if (!node) return

    if (isOf(outcome, 'create')) this.created(outcome, node)
    if (node.type === 'device') contents.noteContents(outcome, node)
    if (isOf(outcome, 'set')) {
      const { id, props } = outcome.cmd
      const written = Object.entries(props).filter(([key]) => !skipped.includes(key))
      const asked = this.ctx.ids.props(node.type, Object.fromEntries(written), 'toDoc', id)
      values.checkNormalized(docId, asked, outcome.before)
    }
  }

  /** Live replaced the track by a new one of the other kind. */
  afterRetype({ docId, node }: Outcome): void {
    const { dirty, waiting, dependents, journal } = this.parts
    journal.noteReloaded(docId)
    for (const { id } of this.ctx.client.doc.children(docId, 'device')) journal.noteReloaded(id)
    waiting.delete('kind', docId)
    dirty.mark(docId)
    if (node) dependents.wakeUnder(node)
  }

  private tellWarnings({ docId, result }: Outcome): void {
    const { ctx } = this
    ctx.log.info("Live didn't take all of a change", { node: docId, warnings: result.warnings })
    for (const { code, topics, message } of WARNINGS) {
      const words = warningOn(result, ...topics)
      if (words === undefined) continue
      const pending = code === 'routing' && words.endsWith(NOT_YET)
      if (pending && !this.parts.routing.routeLater(docId)) continue
      ctx.problem({ nodeId: docId, code, message: message(nodePath(ctx.client.doc, docId), words) })
    }
  }

  private created(outcome: OutcomeOf<'create'>, node: DocNode): void {
    const { clock, dirty, waiting, dependents, contents, samples } = this.parts
    const { id, type, props } = node
    if (waiting.forgetRoom(id) || type === 'scene') dependents.wakeUnder(node)
    dependents.wakeChildren(id, outcome.work)
    samples.created(id)
    switch (type) {
      case 'track':
        dependents.wakeGroup(props.group)
        dependents.wakeRoutedTo(id)
        // It gets its place among the others in a second pass.
        if (typeof props.group === 'string' || props.kind === 'group') dirty.mark(id)
        break
      case 'return':
        dependents.wakeSends(id)
        dependents.wakeRoutedTo(id)
        break
      case 'groove':
        dependents.wakeGrooveUsers(node)
        break
      case 'take':
        dependents.wakeLaneClips(node)
        clock.after(TAKE_AGAIN_MS, () => {
          if (this.ctx.client.doc.has(id)) dirty.mark(id)
          dirty.soon(0)
        })
        break
      case 'device':
        this.parts.deviceMade(id)
        // Its state goes in a second pass.
        if (isFileRef(props.pluginState)) dirty.mark(id)
        contents.tellIfEmpty(outcome, node)
    }
  }
}
