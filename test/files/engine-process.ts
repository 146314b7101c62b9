// An engine that a test directs, in a process of its own.
import { fork } from 'node:child_process'
import type { ChildProcess } from 'node:child_process'
import { join } from 'node:path'
import { Emitter } from '@vantoro/core'
import type { FileRef } from '@vantoro/core'
import type { FileTransfer } from '../../app/engine/storage/index.ts'
import type { EngineCommand, EngineOptions, EngineEvent } from './engine.ts'

interface EngineEvents {
  /** A shared file has been read: others may fetch it. */
  ready: [ref: FileRef]
  transfer: [transfer: FileTransfer]
}

type Without<T> = T extends { n: number } ? Omit<T, 'n'> : never

export class EngineProcess extends Emitter<EngineEvents> {
  readonly process: ChildProcess
  private readonly answers = new Map<number, PromiseWithResolvers<unknown>>()
  private orders = 0

  constructor(place: EngineOptions) {
    super()
    this.process = fork(join(import.meta.dirname, 'engine.ts'), [JSON.stringify(place)])
    this.process.on('message', (word: EngineEvent) => this.hear(word))
  }

  share(path: string): Promise<FileRef> {
    return this.order({ share: path }) as Promise<FileRef>
  }

  fetch(ref: FileRef, project?: string): Promise<string> {
    return this.order({ fetch: ref, ...(project && { project }) }) as Promise<string>
  }

  async retryNow(): Promise<void> {
    await this.order({ retry: true })
  }

  /** The most memory that it ever held. */
  peakBytes(): Promise<number> {
    return this.order({ peakBytes: true }) as Promise<number>
  }

  stop(): void {
    this.process.kill('SIGKILL')
  }

  private order(order: Without<EngineCommand>): Promise<unknown> {
    const n = this.orders++
    const answer = Promise.withResolvers<unknown>()
    this.answers.set(n, answer)
    this.process.send({ n, ...order })
    return answer.promise
  }

  private hear(word: EngineEvent): void {
    if ('ready' in word) return this.emit('ready', word.ready)
    if ('transfer' in word) return this.emit('transfer', word.transfer)
    const answer = this.answers.get(word.n)!
    this.answers.delete(word.n)
    if ('error' in word) answer.reject(new Error(word.error))
    else answer.resolve(word.answer)
  }
}
