// What one computer's Live is: its version, its edition, and what is installed beside it.

export const PRODUCTS = ['lite', 'intro', 'standard', 'suite'] as const
export type Product = (typeof PRODUCTS)[number]

export interface Edition {
  product: Product
  limits: Record<'tracks' | 'returns' | 'scenes' | 'inputs' | 'outputs', number | null>
  linkedTracks: boolean
}

export interface Rig {
  version: string
  /** The 4 of Live 12.4. */
  minor: number
  edition: Edition
  /** Plug-ins that load here, by name. */
  plugins: readonly string[]
  /** Plug-ins that Live lists but can't load: it makes a placeholder. */
  dead?: readonly string[]
  max: boolean
  /** The folders of the installed packs, by their ids. */
  packs: Map<string, string>
}

const LIMITS: Record<
  Product,
  readonly [tracks: number | null, scenes: number | null, returns: number]
> = {
  lite: [8, 8, 2],
  intro: [16, 16, 2],
  standard: [null, null, 12],
  suite: [null, null, 12],
}

export function editionOf(
  product: Product,
  {
    maxTracks,
    linksLimited,
  }: { maxTracks?: number | undefined; linksLimited?: boolean | undefined } = {},
): Edition {
  const [tracks, scenes, returns] = LIMITS[product]
  return {
    product,
    limits: { tracks: maxTracks ?? tracks, scenes, returns, inputs: null, outputs: null },
    linkedTracks: !linksLimited && product !== 'lite' && product !== 'intro',
  }
}

export const minorOf = (version: string): number => Number(version.split('.')[1] ?? 0) || 0
