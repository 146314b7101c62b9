// Takes back the announcement of a file that exists nowhere any more: the session's earlier value
// returns, in the document and in Live.
import { clearedProps, isFileRef, messageOf, valuesEqual } from '@vantoro/core'
import type { DocOp, Props } from '@vantoro/core'
import type { FolderEntry } from '../../context/index.ts'
import { isInLive, namesFile, tellLost } from './scope.ts'
import type { FolderScope } from './scope.ts'

const ANSWER_EVENTS = ['batch', 'dropped', 'rejected', 'idle'] as const
const NEXT_PAIRING = 'looked at again at the next pairing'

export class Withdrawals {
  private readonly scope: FolderScope
  private readonly pass: () => void
  /** Each ends one wait for the relay's answer. */
  private readonly waits = new Set<(taken: boolean) => void>()

  constructor(scope: FolderScope, pass: () => void) {
    this.scope = scope
    this.pass = pass
  }

  start(entry: FolderEntry, prev: Props, also: Props | undefined): void {
    this.withdraw(entry, prev, also).catch((error: unknown) => {
      const fields = { node: entry.docId, error: messageOf(error) }
      this.scope.ctx.log.warn("a change couldn't be withdrawn", fields)
    })
  }

  stop(): void {
    for (const end of this.waits) end(false)
  }

  private async withdraw(entry: FolderEntry, prev: Props, also: Props | undefined): Promise<void> {
    const { ctx, ledger, workers, started } = this.scope
    const { base, kind, docId: node } = entry
    if (base === null) return
    const lacking = await this.lackingOf(prev).catch((error: unknown) => {
      const message = `couldn't ask the session's server for the version before a change withdrawn: ${NEXT_PAIRING}`
      ctx.log.warn(message, { node, error: messageOf(error) })
    })
    if (!started()) return
    const mayWrite = ctx.status.ready && ctx.client.role !== 'viewer'
    if (!lacking || !mayWrite || !namesFile(ctx, entry)) return ledger.ungive(base)
    if (lacking.length === 0)
      return this.putBack(entry, base, workers.capture.folderWithdrawal(entry, prev, also))
    if (!isInLive(ctx, node)) return this.putBack(entry, base, clearedProps(Object.keys(prev)))
    ctx.log.info(
      "a change of this computer's is withdrawn, but the session's server hasn't got the version before it: what this Live holds is read and shared",
      { kind, node, lacking },
    )
    ledger.noEarlier(entry)
    ledger.ungive(base)
    this.pass()
  }

  private async lackingOf(prev: Props): Promise<string[]> {
    const sha256s = Object.values(prev).flatMap((value) =>
      isFileRef(value) && !('data' in value) ? [value.sha256] : [],
    )
    return sha256s.length === 0 ? [] : (this.scope.files?.missing([...new Set(sha256s)]) ?? [])
  }

  private async putBack(entry: FolderEntry, sha256: string, values: Props): Promise<void> {
    // The document refuses null for this key.
    const props = values.presetFiles === null ? { ...values, presetFiles: [] } : values
    const { ctx, ledger, workers, started } = this.scope
    const { kind, docId: node, slot } = entry
    const op: DocOp = { op: 'set', id: node, props }
    ledger.withdrawStarted(entry)
    workers.conflicts.beforeLocalEdit(op)
    const [result] = ctx.client.submit([op])
    const changes =
      result?.status === 'applied' && (await this.relayTook(node, props)) && result.changes
    if (!started()) return
    if (changes) {
      workers.capture.folderLost(entry)
      ledger.owed.settleOwed([sha256])
    }
    ledger.withdrawEnded(entry)
    ledger.ungive(sha256)
    if (!changes) {
      const message = `a change withdrawn wasn't taken by the session's server (somebody is changing it): ${NEXT_PAIRING}`
      return ctx.log.info(message, { node })
    }
    workers.reconciler.follow(changes)
    ctx.log.info(
      "Live was restarted before a file this computer owes was uploaded, and came back without that value: the session's earlier value is back",
      { kind, node, ...(slot !== undefined && { slot }) },
    )
    tellLost(
      ctx,
      node,
      "Live was restarted before its file reached the session, and the session's earlier version is back, in your Live too.",
    )
  }

  private relayTook(id: string, props: Props): Promise<boolean> {
    const { client } = this.scope.ctx
    const { promise, resolve } = Promise.withResolvers<boolean>()
    const keys = Object.keys(props)
    const end = (taken: boolean): void => {
      for (const unsubscribe of subscriptions) unsubscribe()
      this.waits.delete(end)
      resolve(taken)
    }
    const look = (): void => {
      if (keys.some((key) => client.hasPendingWrite(id, key))) return
      const confirmed = client.confirmedDoc.get(id)?.props
      end(keys.every((key) => valuesEqual(confirmed?.[key] ?? null, props[key] ?? null)))
    }
    const subscriptions = ANSWER_EVENTS.map((event) => client.on(event, look))
    this.waits.add(end)
    look()
    return promise
  }
}
