// Carries commands out in their order. The answer reports what they did, with every value that they
// wrote as Live has it now; what the person did meanwhile is reported beside it.
import { isPlainObject, messageOf } from '@vantoro/core'
import type { Live } from '../../live.ts'
import { Refusal, isSystemError, type Props } from '../../set/objects.ts'
import type { Message } from '../client.ts'
import { COMMANDS, type Command, type Result } from '../commands/index.ts'

const MAX_COMMANDS = 250

export async function apply(live: Live, { cmds }: Message): Promise<Message> {
  const { set, script, options } = live
  const commands: unknown[] = Array.isArray(cmds) ? cmds : []
  if (commands.length > MAX_COMMANDS) throw new Refusal('protocol', 'Too many commands at once')
  // The person's changes until now are reported before the batch, theirs during it after the answer.
  const release = script.reporter.hold()
  set.beginRequest()
  try {
    const results: Result[] = []
    for (const command of commands) {
      const ms = isPlainObject(command) ? durationOf(live, command) : 0
      if (ms > 0) await live.pass(ms)
      results.push(carryOut(live, command))
    }
    if (options.slowApplyTicks > 0) await live.pass(options.slowApplyTicks * options.tickMs)
    const pending = set.scriptPending!
    pending.adopt(set.pending)
    const state = pending.take(set.tree, script.reporter.isReported)
    set.habits.answered(set, state)
    return { results, state }
  } finally {
    set.endRequest()
    release()
  }
}

function carryOut(live: Live, command: unknown): Result {
  const kind = isPlainObject(command) ? String(command.c) : ''
  const run = Object.hasOwn(COMMANDS, kind) ? COMMANDS[kind] : undefined
  if (!run) return { ok: false, code: 'protocol', error: `Live knows no command “${kind}”` }
  live.addToRecord('command', command)
  try {
    const refusal = live.refusals.next(kind, 'any')
    if (refusal) throw refusal
    return { ok: true, ...live.set.edit('script', kind, () => run(live, command as Command)) }
  } catch (error) {
    const message = messageOf(error)
    if (error instanceof Refusal) return { ok: false, code: error.code, error: message }
    if (!isSystemError(error)) live.log.error('a command failed', { command: kind, error: message })
    return { ok: false, code: 'failed', error: message }
  }
}

/** Freezing renders a track first, and a Max device loads its patch. */
function durationOf({ set, options }: Live, { c, id, op, type, max, props }: Command): number {
  if (c === 'create' && type === 'device' && max) return options.maxLoadSeconds * 1000
  const freezes = c === 'set' && isPlainObject(props) && (props as Props).frozen === true
  const renders = freezes || (c === 'player' && op === 'render')
  const thawed = set.tree.get(String(id))?.props.frozen === false
  return renders && thawed && !set.ui.playing ? options.freezeMs : 0
}
