// The hash by which contents, keys and names are known.
import { hash } from 'node:crypto'

export const sha256Hex = (data: string | Uint8Array): string => hash('sha256', data)
