// This computer's side of the session's devices: which of them it can lend, what it runs for one, and
// the states that its lent instances must follow.
import { isFileRef, nodePath } from '@vantoro/core'
import type { DocNode, FileRef } from '@vantoro/core'
import { fileHash, textProp } from '../../context/index.ts'
import type { SyncContext } from '../../context/index.ts'
import { formatOf } from '../../render/index.ts'
import { UNNAMED, pluginName } from '../checks/index.ts'
import { keepState } from '../states/index.ts'
import type { LendState } from './lend-sandbox.ts'
import type { Lender } from './lender/lender.ts'
import type { LendablePlugin } from './lender/types.ts'
import type { PluginLendParts } from './options.ts'

function soundOf(node: DocNode | undefined): { state: FileRef; pluginId: string } | undefined {
  const [state, pluginId] = [node?.props.pluginState, node && textProp(node, 'pluginId')]
  return isFileRef(state) && pluginId !== undefined ? { state, pluginId } : undefined
}

export class Lendables {
  private readonly client: SyncContext['client']
  private readonly computer: SyncContext['computer']
  private readonly parts: PluginLendParts
  private readonly folder: string
  private readonly tool: () => string | undefined
  /** By lent device, the SHA-256 of the state that was last seen in the document. */
  private readonly stateSeen = new Map<string, string>()

  constructor(
    { client, computer }: Pick<SyncContext, 'client' | 'computer'>,
    parts: PluginLendParts,
    folder: string,
    tool: () => string | undefined,
  ) {
    this.client = client
    this.computer = computer
    this.parts = parts
    this.folder = folder
    this.tool = tool
  }

  get canLend(): boolean {
    return this.client.role !== 'viewer' && !!this.parts.files && this.tool() !== undefined
  }

  ids(): string[] {
    const renderable = this.parts.render.words()?.can ?? []
    const ids = renderable.filter((id) => soundOf(this.client.doc.get(id)))
    return ids.length > 0 && this.canLend ? ids : []
  }

  async lendable(dev: string): Promise<LendablePlugin | undefined> {
    const { catalog } = this.parts.render
    const node = this.client.doc.get(dev)
    const sound = soundOf(node)
    if (!node || !sound || !this.ids().includes(dev)) return undefined
    const { pluginId } = sound
    const id = pluginId.replace(/^VST[23]:/, '')
    const wanted = { format: formatOf(id), id, name: pluginName(node) || UNNAMED }
    const where = nodePath(this.client.doc, dev)
    const found = catalog.peek(wanted) ?? (await catalog.resolve(wanted).catch(() => null))
    const state = found && (await this.stateOf(dev, sound.state))
    if (!state) return undefined
    const { format, name } = wanted
    return { format, classId: found.classId, module: found.module, name, where, pluginId, state }
  }

  /** A kept copy, which no clean-up of the cache takes away from a running instance. */
  async statePath(ref: FileRef): Promise<Omit<LendState, 'own'> | undefined> {
    const { samples, files } = this.parts
    const keep = (path: string | null | undefined) =>
      path ? keepState(path, ref.sha256, this.folder, this.computer) : null
    const path =
      (await keep(samples.cachedPath(ref))) ??
      (await keep(await files?.fetch(ref).catch(() => null)))
    return path === null ? undefined : { path, sha: ref.sha256 }
  }

  /** An instance of the device is about to be opened with this state. */
  opensWith(dev: string, sha: string): void {
    this.stateSeen.set(dev, sha)
  }

  /** Brings each lent instance to the state that its device has in the document. */
  follow(lender: Lender): void {
    for (const dev of lender.devices()) {
      const ref = this.client.doc.get(dev)?.props.pluginState
      if (!isFileRef(ref)) {
        this.stateSeen.delete(dev)
        lender.drop(dev)
      } else if (this.stateSeen.get(dev) !== ref.sha256) {
        const sha = ref.sha256
        this.stateSeen.set(dev, sha)
        const cameBack = lender.cameBack(dev, sha)
        // The driver chose what it holds, so it never counts as this computer's own doing.
        if (cameBack || lender.made(dev) === sha)
          this.parts.plugins.noteAuthored(dev, sha, { lent: true })
        if (!cameBack) void this.handOver(lender, dev, ref)
      }
    }
  }

  private async handOver(lender: Lender, dev: string, ref: FileRef): Promise<void> {
    const state = await this.stateOf(dev, ref)
    if (state && fileHash(this.client.doc.get(dev)?.props.pluginState) === state.sha)
      await lender.sessionState(dev, state)
  }

  private async stateOf(dev: string, ref: FileRef): Promise<LendState | undefined> {
    const { plugins, content } = this.parts
    const kept = await this.statePath(ref)
    return (
      kept && { ...kept, own: plugins.ownDoing(dev, kept.sha) || content.ownDoing(dev, kept.sha) }
    )
  }
}
