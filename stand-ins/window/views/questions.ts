// The questions that the engine waits on: before a Set is replaced, and while Live switches Sets.
import { nothing } from 'lit-html'
import type { AppState, Joining, Opening } from '../../../app/engine/service/index.ts'
import { setName } from '../format.ts'
import type { Page } from '../page.ts'
import { button, modal, note } from './elements.ts'
import type { View } from './elements.ts'

interface Wording {
  title: string
  lines: (string | undefined)[]
  cancel?: string
  confirm?: string
}

function ask(
  page: Page,
  key: string,
  wording: Wording,
  cancel: () => void,
  confirm: () => void,
): View {
  return modal(page, {
    key,
    title: wording.title,
    content: wording.lines.map((line) => note(line)),
    buttons: [
      button(wording.cancel ?? 'Cancel', cancel),
      wording.confirm ? button(wording.confirm, confirm, 'primary') : nothing,
    ],
    onEscape: cancel,
  })
}

export function question(page: Page, { session, opening }: AppState): View | null {
  const asked = session?.joining && joiningQuestion(session.joining)
  if (asked) {
    const { id } = asked
    const answer = (use: boolean) => page.action('session.replace', { id, use })
    return ask(page, id, asked, answer(false), answer(true))
  }
  if (!opening) return null
  const { id, stage } = opening
  const cancel = page.action('opening.cancel', { id })
  return ask(
    page,
    `${id} ${stage}`,
    openingWording(opening),
    cancel,
    page.action('opening.confirm', { id }),
  )
}

const WHY_REPLACE = {
  unknown: "Vantoro can't tell that this Set belongs to the session.",
  poor: 'This Set has little in common with the session.',
  copy: "This Set is a copy of the session's Set, and may hold other work.",
}

function joiningQuestion({ replace, save, stop }: Joining): (Wording & { id: string }) | undefined {
  if (replace) {
    const kept = replace.copy ?? replace.backup
    return {
      id: replace.id,
      title: `Replace what is in ${setName(replace.set)}?`,
      lines: [
        `${WHY_REPLACE[replace.why]} Going on puts the session's version in its place.`,
        kept ? `A copy of it is kept in ${kept}` : 'No copy of it could be kept.',
      ],
      cancel: 'Keep my Set',
      confirm: "Use the session's version",
    }
  }
  if (save) {
    const why =
      'Vantoro reads your automation from the saved file, and goes on as soon as it is saved.'
    return { id: save.id, title: `Save ${setName(save.set)} in Live`, lines: [why] }
  }
  if (!stop) return undefined
  const why = `Vantoro reads the sound of ${stop.name}, and goes on as soon as Live stands still.`
  return { id: stop.id, title: 'Stop playback in Live', lines: [why] }
}

function openingWording(opening: Opening): Wording {
  const { stage, session, set, starts, closes, switchTo, missing, host } = opening
  const name = `“${session.name}”`
  const target = !set || set.fresh ? 'a new Set' : `“${set.name}”`
  const closing = closes && `Live closes “${closes}” first, and asks you about unsaved changes.`
  switch (stage) {
    case 'ask':
      return {
        title: `Open ${name} in ${switchTo ?? 'Live'}?`,
        lines: [`The session goes on in ${target}.`, closing],
        confirm: 'Open',
      }
    case 'stillOpen':
      return {
        title: 'Live is still open',
        lines: [`Quit it, so that ${switchTo ?? 'the other Live'} can start with ${target}.`],
        confirm: 'Try again',
      }
    case 'closing':
      return { title: 'Closing Live…', lines: ['If Live asks about saving, answer it there.'] }
    case 'opening':
      return {
        title: starts ? `Starting ${switchTo ?? 'Live'}…` : `Opening ${target} in Live…`,
        lines: [`${name} goes on as soon as the Set is open.`, closing],
      }
    case 'waiting':
      return {
        title: `Waiting for ${host ?? 'the host'}…`,
        lines: [`You rejoin ${name} as soon as it is open again.`],
        cancel: 'Stop waiting',
      }
    case 'manual':
      return {
        title: 'Open a new Set in Live',
        lines: [`Choose File › New Live Set. Then open ${name} again.`],
        cancel: 'Close',
      }
    case 'missing':
      return {
        title: `The Set of ${name} wasn't found`,
        lines: [missing && `It was at ${missing}`, 'Open it in Live, then open the session again.'],
        cancel: 'Close',
      }
  }
}
