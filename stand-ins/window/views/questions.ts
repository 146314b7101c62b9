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
  /** A third answer, for a Set that was made from the session's. */
  merge?: string | false | undefined
  confirm?: string
}

type Answers = Record<'cancel' | 'merge' | 'confirm', () => void>

function ask(page: Page, key: string, wording: Wording, answers: Answers): View {
  return modal(page, {
    key,
    title: wording.title,
    content: wording.lines.map((line) => note(line)),
    buttons: [
      button(wording.cancel ?? 'Cancel', answers.cancel),
      wording.merge ? button(wording.merge, answers.merge) : nothing,
      wording.confirm ? button(wording.confirm, answers.confirm, 'primary') : nothing,
    ],
    onEscape: answers.cancel,
  })
}

export function question(page: Page, { session, opening }: AppState): View | null {
  const asked = session?.joining && joiningQuestion(session.joining)
  if (asked) {
    const { id } = asked
    return ask(page, id, asked, {
      cancel: page.action('session.replace', { id, use: false }),
      merge: page.action('session.replace', { id, use: false, merge: true }),
      confirm: page.action('session.replace', { id, use: true }),
    })
  }
  if (!opening) return null
  const { id, stage } = opening
  return ask(page, `${id} ${stage}`, openingWording(opening), {
    cancel: page.action('opening.cancel', { id }),
    merge: page.action('opening.confirm', { id, merge: true }),
    confirm:
      stage === 'missing'
        ? page.action('recent.open', { id: opening.session.id, fresh: true })
        : page.action('opening.confirm', { id, merge: false }),
  })
}

const WHY_REPLACE = {
  unknown: "Vantoro can't tell what this Set has that the session hasn't.",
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
      merge: replace.merge && 'Merge it',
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
  const { stage, session, set, starts, closes, merges, switchTo, missing, host, addresses } =
    opening
  const name = `“${session.name}”`
  const target = !set || set.fresh ? 'a new Set' : `“${set.name}”`
  const merge = merges && `Merge “${merges}”`
  const copy =
    merges &&
    `“${merges}” and the Set of ${name} come from the same one. If they are the same song, what you did in “${merges}” can be merged.`
  const closing = closes && `Live closes “${closes}” first, and asks you about unsaved changes.`
  switch (stage) {
    case 'ask':
      return {
        title: `Open ${name} in ${switchTo ?? 'Live'}?`,
        lines: [copy, `The session goes on in ${target}.`, closing],
        merge,
        confirm: merges ? `Open ${target}` : 'Open',
      }
    case 'elsewhere':
      return {
        title: `Is this link to ${name} from its host?`,
        lines: [
          `${name} was at ${addresses?.known} until now. This link leads to ${addresses?.opened}`,
          'If you go on, what is in your Set goes there too.',
        ],
        cancel: "Don't join",
        confirm: 'Join there',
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
        lines: [
          missing && `It was at ${missing}`,
          copy,
          'Open it in Live, then open the session again; or go on in a new Set.',
        ],
        cancel: 'Close',
        merge,
        confirm: 'Use a new Set',
      }
  }
}
