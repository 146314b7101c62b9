// The tray icon, whose tooltip and menu follow the published state.
import { join } from 'node:path'
import type { AppState, SessionView, UpdateState } from '../../engine/service/index.ts'
import type { MenuItem, System, TrayIcon } from './desktop.ts'
import type { Run } from './run.ts'

const PHASE_LABEL: Partial<Record<SessionView['sync'], string>> = {
  connecting: 'Connecting…',
  syncing: 'Syncing…',
  'in-sync': 'In sync',
  offline: 'Offline',
  'live-lost': 'Waiting for Live',
  paused: 'Paused',
  stopped: 'Stopped',
}

export interface TrayActions {
  showWindow: () => void
  leave: () => void
  restartToUpdate: () => void
  quit: () => void
}

export class Tray {
  private readonly icon: TrayIcon
  private readonly title: string
  private readonly system: Pick<System, 'writeClipboard'>
  private readonly actions: TrayActions
  private key = ''

  constructor(run: Run, system: System, actions: TrayActions) {
    const picture = run.platform === 'darwin' ? 'trayTemplate.png' : 'tray.png'
    this.icon = system.createTray(join(run.files.icons, picture), actions.showWindow)
    this.title = run.title
    this.system = system
    this.actions = actions
  }

  updateTray(state: AppState | null, update: UpdateState): void {
    const session = state?.session
    const status = statusLine(state)
    const invite = session ? inviteToCopy(session) : null
    const version = update.status === 'ready' ? update.version : undefined
    // States arrive twenty times a second, and building a menu closes it under the person's mouse.
    const key = JSON.stringify([session?.id, status, invite, state?.live.status, version])
    if (key === this.key) return
    this.key = key

    const { showWindow, leave, restartToUpdate, quit } = this.actions
    const copy = (link: string) => () => void this.system.writeClipboard(link).catch(() => {})
    const items: MenuItem[] = [{ label: status }, 'separator']
    if (invite) items.push({ label: invite.label, click: copy(invite.link) })
    items.push({ label: 'Open Vantoro', click: showWindow })
    if (session) items.push({ label: 'Leave session', click: leave })
    if (version) {
      items.push('separator', { label: `Restart to update to ${version}`, click: restartToUpdate })
    }
    items.push('separator', { label: 'Quit Vantoro', click: quit })
    this.icon.setToolTip(`${this.title}\n${status}`)
    this.icon.setMenu(items)
  }
}

function statusLine(state: AppState | null): string {
  if (!state?.session) {
    if (state?.live.status === 'connected') return 'Not in a session'
    return `Waiting for ${state?.daw?.name ?? 'Ableton Live'}`
  }
  const { name, sync, peers } = state.session
  const others = peers.filter((peer) => !peer.me).length
  const company = others === 0 ? '' : `, with ${others} ${others === 1 ? 'other' : 'others'}`
  return `${name}: ${PHASE_LABEL[sync] ?? sync}${company}`
}

function inviteToCopy({ invite }: SessionView): { label: string; link: string } | null {
  const edit = invite.share?.edit ?? invite.edit
  if (edit) return { label: 'Copy invite link', link: edit }
  const view = invite.share?.view ?? invite.view
  return view ? { label: 'Copy view-only link', link: view } : null
}
