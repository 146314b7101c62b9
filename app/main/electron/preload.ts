// Runs in the window before the page. A sandboxed window takes only CommonJS: scripts/build.ts makes it.
import { contextBridge, ipcRenderer } from 'electron'
import { createBridge } from '../bridge/index.ts'
import type { PageChannels } from '../bridge/index.ts'

const channels: PageChannels = {
  invoke: (channel, ...args) => ipcRenderer.invoke(channel, ...args),
  on: (channel, listener) => void ipcRenderer.on(channel, (_event, value) => listener(value)),
}

contextBridge.exposeInMainWorld('kestrin', createBridge(channels, process))
