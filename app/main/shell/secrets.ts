// The engine's short secrets, one file each, encrypted by the operating system.
import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { messageOf } from '@vantoro/core'
import type { Encryption } from './desktop.ts'
import type { Run } from './run.ts'

const SECRET_NAME = /^[a-z0-9-]{1,64}$/
const TOKEN_SECRET = /-(?:refresh|token)$/
/** Older versions wrote this and the value where the system offered no encryption. */
const PLAIN_FORM = 'v1:'

export interface SecretRequest {
  op?: unknown
  name?: unknown
  value?: unknown
}

export type SecretAnswer = { ok: true; value?: string | null } | { ok: false; message: string }

export class Secrets {
  private readonly folder: string
  private readonly platform: NodeJS.Platform
  private readonly encryption: Encryption

  constructor(run: Pick<Run, 'dataDir' | 'platform'>, encryption: Encryption) {
    this.folder = join(run.dataDir, 'secrets')
    this.platform = run.platform
    this.encryption = encryption
  }

  /** Synchronous, so that requests take effect in the order they arrive. */
  handleSecret({ op, name, value }: SecretRequest): SecretAnswer {
    try {
      const file = this.secretFile(name)
      if (op === 'get') return { ok: true, value: this.read(file, TOKEN_SECRET.test(String(name))) }
      if (op === 'set' && typeof value === 'string') this.write(file, value)
      else if (op === 'delete') rmSync(file, { force: true })
      else throw new Error('unknown secret operation')
      return { ok: true }
    } catch (error) {
      return { ok: false, message: messageOf(error) }
    }
  }

  private secretFile(name: unknown): string {
    if (typeof name !== 'string' || !SECRET_NAME.test(name)) throw new Error('invalid secret name')
    return join(this.folder, `${name}.bin`)
  }

  private read(file: string, isToken: boolean): string | null {
    if (!existsSync(file)) return null
    const bytes = readFileSync(file)
    if (bytes.toString('latin1', 0, PLAIN_FORM.length) !== PLAIN_FORM) {
      return this.encryption.decrypt(bytes)
    }
    if (!isToken) return bytes.toString('utf8', PLAIN_FORM.length)
    rmSync(file)
    return null
  }

  private write(file: string, value: string): void {
    // Keys as much as tokens: the invite key opens sealed session links.
    if (!this.realEncryption()) {
      throw new Error("this system offers no encryption for the sign-in: it isn't stored")
    }
    mkdirSync(this.folder, { recursive: true, mode: 0o700 })
    writeFileSync(file, this.encryption.encrypt(value), { mode: 0o600 })
  }

  /** Linux without a key store "encrypts" with a key that everybody knows. */
  private realEncryption(): boolean {
    if (!this.encryption.isAvailable()) return false
    return this.platform !== 'linux' || this.encryption.backend() !== 'basic_text'
  }
}
