// Runs in the browser before the page: gives it the app's real window bridge, over a WebSocket.
import { createBridge } from '../../../app/main/bridge/index.ts'
import type { PageChannels, PageProcess } from '../../../app/main/bridge/index.ts'
import { decode, encode } from '../wire.ts'
import type { ToDesktop, ToPage } from '../wire.ts'

type Answer = Extract<ToPage, { t: 'answer' }>

const script = document.currentScript as HTMLScriptElement
const socket = new WebSocket(script.src.replace(/^http/, 'ws'))
const opened = new Promise((resolve) => socket.addEventListener('open', resolve))
const waiting = new Map<number, (answer: Omit<Answer, 't' | 'id'>) => void>()
const listeners = new Map<string, (value: never) => void>()
let nextId = 0

const send = (message: ToDesktop): void => void opened.then(() => socket.send(encode(message)))

socket.addEventListener('message', ({ data }: MessageEvent<string>) => {
  const message = decode<ToPage>(data)
  if (message.t === 'push') return listeners.get(message.channel)?.(message.value as never)
  waiting.get(message.id)?.(message)
  waiting.delete(message.id)
})
socket.addEventListener('close', () => {
  for (const settle of waiting.values()) settle({})
})

const channels: PageChannels = {
  invoke: (channel, ...args) =>
    new Promise((resolve, reject) => {
      if (socket.readyState > WebSocket.OPEN) return resolve(undefined as never)
      waiting.set(++nextId, ({ value, error }) =>
        error === undefined ? resolve(value as never) : reject(new Error(error)),
      )
      send({ t: 'invoke', id: nextId, channel, args })
    }),
  on: (channel, listener) => void listeners.set(channel, listener),
}

const tellFocus = (): void => send({ t: 'focus', focused: document.hasFocus() })
addEventListener('focus', tellFocus)
addEventListener('blur', tellFocus)
tellFocus()

const pageProcess = JSON.parse(script.dataset.process ?? '') as PageProcess
Object.assign(window, { kestrin: createBridge(channels, pageProcess) })
