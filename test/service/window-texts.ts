// What the window tells its person, among the texts that their computer's simulation keeps.
import type { AppState, CollabService } from '../../app/engine/service/index.ts'
import type { ReadText, ReadTexts } from '../world/index.ts'

type Shown = [id: string, ReadText]

function questionsIn({ opening, session }: AppState): Shown[] {
  const { replace, save, stop, stalled } = session?.joining ?? {}
  const shown = Object.entries({ replace, save, stop, stalled }).flatMap(([kind, question]) => {
    if (!question) return []
    const { id, ...asked } = question
    return [[`question ${id}`, { where: 'question', text: `${kind} ${JSON.stringify(asked)}` }]]
  }) as Shown[]
  if (!opening || opening.stage === 'opening' || opening.stage === 'closing') return shown
  const { id, ...asked } = opening
  shown.push([
    `opening ${id} ${opening.stage}`,
    { where: 'question', text: `open ${JSON.stringify(asked)}` },
  ])
  return shown
}

/** Each is added as it appears. */
export function readWindow(service: CollabService, texts: ReadTexts): void {
  let before = new Set<string>()
  service.on('state', (state) => {
    const notices = state.notices.map(({ id, title, body }): Shown => [
      `notice ${id}`,
      { where: 'notice', text: `${title}: ${body}` },
    ])
    const shown = new Map([...notices, ...questionsIn(state)])
    for (const [id, text] of shown) if (!before.has(id)) texts.add(text)
    before = new Set(shown.keys())
  })
}
