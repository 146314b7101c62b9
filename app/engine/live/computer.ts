// Everything that belongs to one computer, as one record. Engine code takes it, or a `Pick` of it, in
// place of the process's globals, so that several engines can run in one process on a simulated clock.
import { spawn } from 'node:child_process'
import { randomBytes } from 'node:crypto'
import { readFile } from 'node:fs/promises'
import type { Agent } from 'node:http'
import { connect } from 'node:net'
import {
  homedir,
  hostname,
  networkInterfaces,
  release,
  setPriority,
  tmpdir,
  totalmem,
  userInfo,
} from 'node:os'
import type { Duplex } from 'node:stream'
import { newId, systemClock, errorCode } from '@vantoro/core'
import type { Clock } from '@vantoro/core'
import type { RelayConfig, RunningRelay } from '@vantoro/relay'
import { FolderMemo, runCommand, runCommandSync } from './files/index.ts'
import type { RunCommand, RunCommandSync } from './files/index.ts'
import { configDir } from './settings/index.ts'
import type { Environment } from './settings/index.ts'

export interface Computer {
  readonly clock: Clock
  /** From 0 up to, but not including, 1. Never for secrets. */
  readonly random: () => number
  /** A fresh id for a node, a batch or a request. */
  readonly newId: (length?: number) => string
  /** Fit for secrets. */
  readonly randomBytes: (count: number) => Buffer

  readonly env: Environment
  readonly platform: NodeJS.Platform
  readonly arch: string
  /** The system's kernel version, as "10.0.22631". */
  readonly osRelease: string
  /** In bytes. */
  readonly totalMemory: number
  readonly pid: number
  readonly hostName: string
  /** Empty when the system doesn't say. */
  readonly userName: string

  /** The user's home folder. */
  readonly homeDir: string
  /** The app's own files: `KESTRIN_HOME`, else ".kestrin" in the home folder. */
  readonly dataDir: string
  readonly tempDir: string
  /** What is known about folders on drives that may go away. */
  readonly folders: FolderMemo
  /** The bytes of the disk that holds the path; without it the system is asked. */
  readonly diskSpace?: (path: string) => Promise<{ free: number; total: number }>

  /** A TCP connection, which emits "connect". */
  readonly openSocket: (host: string, port: number) => Duplex
  readonly fetch: (url: string, request?: RequestInit) => Promise<Response>
  /** For `node:http` requests and WebSockets to this URL; undefined is Node's default agent. */
  readonly httpAgent: (url: string) => Agent | undefined
  readonly networkInterfaces: typeof networkInterfaces
  /** Starts a relay inside the engine; without it the relay's own code is loaded when needed. */
  readonly startRelay?: (config: RelayConfig) => Promise<RunningRelay>

  /** One of the system's own text files, as "/etc/machine-id". */
  readonly readSystemFile: (path: string) => Promise<string>
  /** Runs a system command to its end. */
  readonly run: RunCommand
  /** The same, holding the event loop: only for answers that are kept. */
  readonly runSync: RunCommandSync
  /** What each render program file said it can do. Asking holds the event loop, so it is asked once. */
  readonly capsKept: Map<string, ReadonlySet<string>>
  /** Starts a child process that lives on or is talked to. */
  readonly spawn: typeof spawn
  readonly setPriority: (pid: number, priority: number) => void
  readonly processExists: (pid: number) => boolean
}

/** The real computer. Each call has its own `folders`: an engine makes one and passes it on. */
export function thisComputer(overrides: Partial<Computer> = {}): Computer {
  const { clock = systemClock, env = process.env, homeDir = homedir() } = overrides
  return {
    clock,
    random: Math.random,
    newId,
    randomBytes,
    env,
    platform: process.platform,
    arch: process.arch,
    osRelease: release(),
    totalMemory: totalmem(),
    pid: process.pid,
    hostName: hostname(),
    userName: userName(),
    homeDir,
    dataDir: configDir(env, homeDir),
    tempDir: tmpdir(),
    folders: new FolderMemo(clock),
    openSocket: (host, port) => connect({ host, port, noDelay: true }),
    fetch: (url, request) => fetch(url, request),
    httpAgent: () => undefined,
    networkInterfaces,
    readSystemFile: (path) => readFile(path, 'utf8'),
    run: runCommand,
    runSync: runCommandSync,
    capsKept: new Map(),
    spawn,
    setPriority,
    processExists,
    ...overrides,
  }
}

function userName(): string {
  try {
    return userInfo().username
  } catch {
    return ''
  }
}

function processExists(pid: number): boolean {
  try {
    return process.kill(pid, 0)
  } catch (error) {
    // Another user's process can't be signalled, but it exists.
    return errorCode(error) === 'EPERM'
  }
}
