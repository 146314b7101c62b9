// What a release build carries inside; the build puts the record in the constant's place.

export interface ReleaseBuild {
  relayUrl?: string
  siteUrl?: string
}

declare const KESTRIN_RELEASE: ReleaseBuild | undefined

export const releaseBuild = (): ReleaseBuild | null =>
  typeof KESTRIN_RELEASE === 'undefined' ? null : KESTRIN_RELEASE
