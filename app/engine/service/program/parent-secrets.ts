// The secret store that the main process keeps for the engine, under the system's encryption.
import type { Params, SecretStore } from '../base/index.ts'
import type { ParentPort } from './parent-port.ts'

export class ParentSecrets implements SecretStore {
  private readonly port: Pick<ParentPort, 'post'>
  private readonly waiting = new Map<unknown, PromiseWithResolvers<string | null>>()
  private requests = 0

  constructor(port: Pick<ParentPort, 'post'>) {
    this.port = port
  }

  get(name: string): Promise<string | null> {
    return this.request('get', name)
  }

  async set(name: string, value: string): Promise<void> {
    await this.request('set', name, value)
  }

  async delete(name: string): Promise<void> {
    await this.request('delete', name)
  }

  /** A message "secret-result". */
  settle({ id, ok, value, message }: Params): void {
    const request = this.waiting.get(id)
    this.waiting.delete(id)
    if (ok === true) request?.resolve(typeof value === 'string' ? value : null)
    else request?.reject(new Error(typeof message === 'string' ? message : 'secret store failed'))
  }

  private request(
    op: 'get' | 'set' | 'delete',
    name: string,
    value?: string,
  ): Promise<string | null> {
    const id = ++this.requests
    const request = Promise.withResolvers<string | null>()
    this.waiting.set(id, request)
    this.port.post({ t: 'secret', id, op, name, ...(value !== undefined && { value }) })
    return request.promise
  }
}
