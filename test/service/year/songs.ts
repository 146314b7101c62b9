// What the simulation knows of a band's songs: which tracks belong in each, which file holds which, and
// what somebody has saved.
import { ok } from 'node:assert/strict'
import { existsSync, readFileSync, readdirSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { gunzipSync } from 'node:zlib'
import type { Member } from './member.ts'

/** Unlike any name that Live gives. */
const TRACK = /\bpart-\d+-of-\w+/g

export interface Song {
  name: string
  /** The parts that were ever made for it, or taken over from the song that it was made from. */
  parts: Set<string>
}

export const partIn = (text: unknown): string | undefined => String(text).match(TRACK)?.[0]

export const setsIn = (folder: string): string[] =>
  readdirSync(folder, { recursive: true, encoding: 'utf8' })
    .filter((path) => path.endsWith('.als'))
    .map((path) => join(folder, path))

export class Songs {
  readonly all: Song[] = []
  /** By room. */
  readonly ofSession = new Map<string, Song>()
  private readonly ofFile = new Map<string, Song>()
  private readonly saved = new Set<string>()
  private readonly deleted = new Set<string>()
  private made = 0
  /** By inode, time and size: most files are looked at many times. */
  private readonly read = new Map<string, string[]>()

  partsIn(file: string): string[] {
    const { ino, mtimeMs, size } = statSync(file)
    const key = [ino, mtimeMs, size].join()
    const parts = this.read.get(key) ?? [
      ...new Set(gunzipSync(readFileSync(file)).toString('latin1').match(TRACK)),
    ]
    this.read.set(key, parts)
    return parts
  }

  begin(parts: Iterable<string> = []): Song {
    const song = { name: `Song${this.all.length + 1}`, parts: new Set(parts) }
    this.all.push(song)
    return song
  }

  newPart(song: Song): string {
    const part = `part-${++this.made}-of-${song.name}`
    song.parts.add(part)
    return part
  }

  delete(part: string): void {
    this.deleted.add(part)
  }

  /** A file is that song's, and stays so. */
  file(path: string, song: Song): void {
    const before = this.ofFile.get(path)
    ok(!before || before === song, `${path} was ${before?.name}'s, and is ${song.name}'s now`)
    this.ofFile.set(path, song)
    for (const part of this.partsIn(path)) this.saved.add(part)
  }

  at(path: string | undefined): Song | undefined {
    return path === undefined ? undefined : this.ofFile.get(path)
  }

  moved(from: string, to: string): void {
    for (const [path, song] of this.ofFile) {
      if (path !== from && !path.startsWith(`${from}/`)) continue
      this.ofFile.delete(path)
      this.ofFile.set(to + path.slice(from.length), song)
    }
  }

  filesIn(folder: string): [path: string, song: Song][] {
    return [...this.ofFile].filter(([path]) => path.startsWith(folder) && existsSync(path))
  }

  /** Parts of another song, each with where it is. */
  misplaced(members: readonly Member[]): string[] {
    const inLives = members.flatMap(({ name, song, parts }) =>
      song ? [[name, song, parts] as const] : [],
    )
    const inFiles = [...this.ofFile]
      .filter(([path]) => existsSync(path))
      .map(([path, song]) => [path, song, this.partsIn(path)] as const)
    return [...inLives, ...inFiles].flatMap(([where, { name, parts }, found]) =>
      found.filter((part) => !parts.has(part)).map((part) => `${part} in ${name} (${where})`),
    )
  }

  /** Parts that were saved, that nobody deleted, and that no Set and no copy of one holds. */
  lost(members: readonly Member[]): string[] {
    const kept = new Set(
      members.flatMap(({ parts, app }) => [
        ...parts,
        ...setsIn(app.computer.homeDir).flatMap((path) => this.partsIn(path)),
      ]),
    )
    return [...this.saved].filter((part) => !kept.has(part) && !this.deleted.has(part))
  }
}
