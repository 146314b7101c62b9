// What a render program can do, and the words for what it can't.

export const CAP_WORDS = {
  job: 'render',
  scan: 'look at plug-in files',
  probe: 'check that a plug-in loads',
  params: "list a plug-in's parameters",
  content: 'check what a plug-in needs besides its state',
  sandbox: 'keep a plug-in to a sandbox',
  serve: 'keep plug-ins loaded',
} as const

export type Capability = keyof typeof CAP_WORDS

export const WINDOWS_CAPS: ReadonlySet<string> = new Set(Object.keys(CAP_WORDS))

/** What is lost without a capability, for the set-up check on a Mac. */
export const RENDER_PIECES: readonly (readonly [Capability, string])[] = [
  [
    'content',
    "checking what a plug-in needs besides its sound (a sampler's library): a sound is given to your plug-in without that check, and nothing tells you which library you lack",
  ],
  [
    'sandbox',
    "keeping what another computer's sound reads to the plug-in's own files: a sound another computer made is not rendered here",
  ],
  ['serve', 'keeping plug-ins loaded for quick renders, and lending your plug-in to the others'],
]

export function parseCaps(text: string): Set<string> {
  const line = text.split('\n').find((candidate) => candidate.startsWith('caps '))
  return new Set(line?.slice('caps '.length).match(/\S+/g))
}
