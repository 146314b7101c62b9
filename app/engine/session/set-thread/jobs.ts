// What the thread can be asked about Set files.
import { SET_WORK } from '../../sets/index.ts'
import { compareSetToFile } from './compare-files.ts'

const WORK = { compareSetToFile, ...SET_WORK }

export type Kind = keyof typeof WORK
type Inputs = { [K in Kind]: Parameters<(typeof WORK)[K]> }
type Results = { [K in Kind]: ReturnType<(typeof WORK)[K]> }

export interface Job<K extends Kind = Kind> {
  kind: K
  input: Inputs[K]
}

export type Result<K extends Kind = Kind> = Results[K]

export interface WorkerAnswer {
  result?: Result
  error?: string
}

const JOBS: { [K in Kind]: (...input: Inputs[K]) => Results[K] } = WORK

export const runJob = <K extends Kind>({ kind, input }: Job<K>): Result<K> => JOBS[kind](...input)
