// The lines of the checks that differ between the app and a terminal.

const SLOT = 'an empty slot of its Settings › Tempo & MIDI'

export const IN_APP = {
  fixInstall: 'Install it in Settings › Ableton Live',
  noScript: "Vantoro isn't installed in Live.",
  afterInstall: 'then restart Live',
  outdatedScript: 'Live has an older version of Vantoro.',
  currentScript: 'Vantoro is installed in Live and up to date',
  answers: 'Live answers',
  openLive: 'Open Ableton Live',
  noTakeReader: 'Reinstall Vantoro',
  noRenderProgram: 'Reinstall Vantoro',
  installPlayer: 'Install it in Settings › Live',
  updatePlayer: 'Update it in Settings › Live',
}

export type Wording = typeof IN_APP

export const IN_TERMINAL: Wording = {
  fixInstall: 'Run `npm run app` and install it in Settings › Ableton Live',
  noScript: 'The Vantoro Remote Script is not installed in Live.',
  afterInstall: `then restart Live, and choose Vantoro in ${SLOT}`,
  outdatedScript: "The Remote Script in Live is not this version of Vantoro's.",
  currentScript: 'Remote Script installed and up to date',
  answers: 'Live answers through the Remote Script',
  openLive: `Open Live, with Vantoro chosen in ${SLOT}`,
  noTakeReader: 'Build the take reader from its sources, and name it in KESTRIN_TAKES_EXE',
  noRenderProgram: 'Build the render program from its sources, and name it in KESTRIN_RENDER_EXE',
  installPlayer: 'Run `npm run app` and install it in Settings › Live',
  updatePlayer: 'Run `npm run app` and update it in Settings › Live',
}
