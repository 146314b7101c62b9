// What the window tells its person, for the texts that their computer's simulation keeps.
import { deepEqual } from 'node:assert/strict'
import type { AppState, CollabService } from '../../app/engine/service/index.ts'
import { outdatedNotices } from '../world/index.ts'
import type { ReadText, ReadTexts } from '../world/index.ts'
import type { App } from './apps.ts'

/** Stages in which the app goes on by itself. */
const ASKS_NOTHING = ['opening', 'closing', 'waiting']

/** By what tells one from the next. */
function shownIn({ notices, opening, session }: AppState): Map<string, ReadText> {
  const shown = new Map<string, ReadText>()
  for (const { id, title, body } of notices)
    shown.set(`notice ${id}`, { where: 'notice', text: `${title}: ${body}` })
  const { replace, save, stop, stalled } = session?.joining ?? {}
  for (const [kind, question] of Object.entries({ replace, save, stop, stalled })) {
    if (!question) continue
    const about = 'set' in question ? question.set : undefined
    shown.set(`question ${question.id}`, { where: 'question', text: kind, about })
  }
  if (opening && !ASKS_NOTHING.includes(opening.stage)) {
    const { id, stage, merges, closes } = opening
    const about = merges ? `merge “${merges}”` : `close “${closes}”`
    const text = `${stage}: open “${opening.session.name}”, ${about}`
    shown.set(`opening ${id} ${stage}`, { where: 'question', text })
  }
  return shown
}

/** Each is added as it appears. */
export function readWindow(service: CollabService, texts: ReadTexts): void {
  let before = new Map<string, ReadText>()
  service.on('state', (state) => {
    const shown = shownIn(state)
    for (const [id, text] of shown) if (!before.has(id)) texts.add(text)
    before = shown
  })
}

/** At the end everybody leaves, and no notice stands whose reason is gone. */
export async function checkTexts(apps: readonly App[]): Promise<void> {
  for (const app of apps) {
    const { session, opening } = app.state
    if (session) await app.call('session.leave')
    if (opening) await app.call('opening.cancel', { id: opening.id })
  }
  await apps[0]!.computer.clock.runAsync('1 min')
  for (const { name, state, computer } of apps) {
    deepEqual(computer.texts.repeated, [], `what ${name} was told again and again`)
    const standing = state.notices.map(({ title, body }) => `${title}: ${body}`)
    deepEqual(outdatedNotices(standing), [], `what ${name} still reads`)
  }
}
