// The name and the colour that collaborators see.
import { PEER_COLORS, capitalize, textOf } from '@vantoro/core'
import type { Computer } from '../../live/index.ts'
import type { CallTable, Flow, Params, ServiceContext } from '../base/index.ts'

export const DEFAULT_COLOR = '#4dabf7'
const MAX_NAME = 64

export const defaultName = ({ userName }: Pick<Computer, 'userName'>): string =>
  capitalize(userName) || 'Producer'

export const profileName = (value: unknown): string => textOf(value).trim().slice(0, MAX_NAME)

const validColor = (value: unknown): string | undefined =>
  typeof value === 'string' && PEER_COLORS.some((color) => color === value.toLowerCase())
    ? value
    : undefined

/** The same on every start of one installation. */
function colorFor(peerId: string): string {
  let hash = 0
  for (let at = 0; at < peerId.length; at++) hash = (hash * 31 + peerId.charCodeAt(at)) >>> 0
  return PEER_COLORS[hash % PEER_COLORS.length]!
}

export class UserProfile implements Flow {
  readonly calls: CallTable = { 'profile.update': (params) => this.update(params) }
  readonly onStart = { settings: () => this.load() }

  private readonly ctx: ServiceContext

  constructor(ctx: ServiceContext) {
    this.ctx = ctx
  }

  private async load(): Promise<void> {
    const { state, config, options, computer } = this.ctx
    if (options.profile) return
    const { name, color } = config.current
    state.profile.name = name?.trim() || defaultName(computer)
    state.profile.color = validColor(color) ?? colorFor(await config.peerId().catch(() => 'x'))
  }

  private async update(params: Params): Promise<void> {
    const { state, store, config, events } = this.ctx
    const { profile } = state
    const [name, color] = [profileName(params.name), validColor(params.color)]
    const renamed = name !== '' && name !== profile.name
    const changed = { ...(name && { name }), ...(color && { color }) }
    Object.assign(profile, changed)
    if (renamed) events.emit('renaming')
    this.ctx.current?.shareIdentity()
    store.changed()
    await config.save((stored) => ({
      name: stored.name ?? profile.name,
      color: stored.color ?? profile.color,
      ...changed,
      ...(renamed && { nameDirty: true }),
    }))
    if (renamed) events.emit('renamed')
  }
}
