// Where tokens and keys are kept. The desktop app hands in its encrypted store; files serve without one.
import { mkdir, readFile, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { errorCode } from '@vantoro/core'
import { replaceFile } from '../../live/index.ts'
import type { Computer } from '../../live/index.ts'

export interface SecretStore {
  /** Null when there is none; rejects when that can't be told. */
  get(name: string): Promise<string | null>
  set(name: string, value: string): Promise<void>
  delete(name: string): Promise<void>
}

export class FileSecretStore implements SecretStore {
  private readonly dir: string
  private readonly computer: Pick<Computer, 'clock'>

  constructor(dir: string, computer: Pick<Computer, 'clock'>) {
    this.dir = dir
    this.computer = computer
  }

  async get(name: string): Promise<string | null> {
    try {
      return (await readFile(this.path(name), 'utf8')).trim() || null
    } catch (error) {
      if (errorCode(error) === 'ENOENT') return null
      throw error
    }
  }

  async set(name: string, value: string): Promise<void> {
    const path = this.path(name)
    await mkdir(this.dir, { recursive: true, mode: 0o700 })
    await replaceFile(path, value, undefined, { mode: 0o600, clock: this.computer.clock })
  }

  async delete(name: string): Promise<void> {
    await rm(this.path(name), { force: true })
  }

  private path(name: string): string {
    if (!/^[a-z0-9-]{1,64}$/.test(name)) throw new Error(`invalid secret name: ${name}`)
    return join(this.dir, `${name}.secret`)
  }
}
