// One connection to Live's plug-in database. The app writes only groups of its own into it.
import { createHash } from 'node:crypto'
import { existsSync } from 'node:fs'
import { DatabaseSync } from 'node:sqlite'
import type { SQLInputValue, SQLOutputValue } from 'node:sqlite'
import type { PluginFormat } from '../../live/index.ts'

const GROUP_PREFIX = 'kestrin:'
const BUSY_MS = 5000
const ARCH: Record<PluginFormat, number> = { vst2: 2, vst3: 3 }
/** The scan states of a module that wasn't read. */
const UNREAD = new Set<unknown>([0, 4])

const COLUMNS = {
  plugin_modules: 'module_id, path, arch, processor, scanstate, fingerprint',
  plugin_domains: 'id, module_id, relpath, enabled',
  plugins:
    'plugin_id, module_id, dev_identifier, name, vendor, version, sdk_version, flags, scanstate, subcategories, enabled',
}

export interface ProbedPlugin extends Record<
  'dev' | 'name' | 'vendor' | 'version' | 'sdk' | 'sub',
  string
> {
  flags: number
}

/** What Live's scanner made of one module. */
export interface ProbeReading {
  arch: SQLOutputValue
  processor: SQLOutputValue
  plugins: ProbedPlugin[]
}

export interface GroupedModule {
  group: string
  path: string
}

export const groupOf = (module: string): string =>
  GROUP_PREFIX + createHash('sha1').update(module.toLowerCase()).digest('hex').slice(0, 12)

export const isOurs = (group: string): boolean => group.startsWith(GROUP_PREFIX)

const text = (value: SQLOutputValue | undefined): string => String(value ?? '')

/** A database of another version, or of another layout, is never touched. */
function shapeOk(db: DatabaseSync): boolean {
  for (const [table, columns] of Object.entries(COLUMNS))
    db.prepare(`SELECT ${columns} FROM ${table}`)
  return db.prepare('SELECT 1 FROM version WHERE version = 1').get() !== undefined
}

export class PluginDatabase {
  private readonly db: DatabaseSync

  private constructor(db: DatabaseSync) {
    this.db = db
  }

  static open(path: string | undefined, readOnly: boolean): PluginDatabase | undefined {
    if (path === undefined || !existsSync(path)) return undefined
    let db: DatabaseSync | undefined
    try {
      db = new DatabaseSync(path, { readOnly, timeout: BUSY_MS })
      if (shapeOk(db)) return new PluginDatabase(db)
    } catch {
      // Not a database, or one that lacks a column.
    }
    db?.close()
    return undefined
  }

  close(): void {
    this.db.close()
  }

  /** The modules that Live offers in its browser. */
  listed(): GroupedModule[] {
    return this.modules(`WHERE d.enabled = 1 AND m.scanstate = 1 AND EXISTS (
      SELECT 1 FROM plugins p WHERE p.module_id = m.module_id AND p.scanstate = 1)`)
  }

  ours(): GroupedModule[] {
    return this.modules('').filter(({ group }) => isOurs(group))
  }

  customOff(format: PluginFormat): string[] {
    const query = `SELECT DISTINCT p.name FROM plugins p
      JOIN plugin_modules m USING (module_id) JOIN plugin_domains d USING (module_id)
      WHERE d.id = 'custom' AND d.enabled = 0 AND m.arch = ? AND m.scanstate = 1 AND p.scanstate = 1
      ORDER BY p.name`
    return this.db
      .prepare(query)
      .all(ARCH[format])
      .map(({ name }) => text(name))
  }

  /** Takes the write lock at its start, so that Live's own use of the file can't fail it half-way. */
  transaction<T>(work: () => T): T {
    this.db.exec('BEGIN IMMEDIATE')
    try {
      const result = work()
      this.db.exec('COMMIT')
      return result
    } catch (error) {
      if (this.db.isTransaction) this.db.exec('ROLLBACK')
      throw error
    }
  }

  /** Inside a transaction. Returns how many modules the group named. */
  removeGroup(group: string): number {
    if (!isOurs(group)) return 0
    const own = `SELECT module_id FROM plugin_domains WHERE id = ?1
      EXCEPT SELECT module_id FROM plugin_domains WHERE id <> ?1`
    const modules = this.db.prepare(own).all(group)
    this.run(`DELETE FROM plugins WHERE module_id IN (${own})`, group)
    const { changes } = this.run('DELETE FROM plugin_domains WHERE id = ?', group)
    // After the rows that name them: Live's tables may declare that reference.
    for (const { module_id: id } of modules)
      this.run('DELETE FROM plugin_modules WHERE module_id = ?', id ?? null)
    return Number(changes)
  }

  /** Inside a transaction. */
  insert(module: string, fingerprint: string, { arch, processor, plugins }: ProbeReading): void {
    const { lastInsertRowid: id } = this.run(
      'INSERT INTO plugin_modules (path, arch, processor, scanstate, fingerprint) VALUES (?, ?, ?, 1, ?)',
      module,
      arch,
      processor,
      fingerprint,
    )
    this.run(
      "INSERT INTO plugin_domains (id, module_id, relpath, enabled) VALUES (?, ?, '', 1)",
      groupOf(module),
      id,
    )
    const insertPlugin = this.db.prepare(`INSERT INTO plugins
      (module_id, dev_identifier, name, vendor, version, sdk_version, flags, scanstate, subcategories, enabled)
      VALUES (:id, :dev, :name, :vendor, :version, :sdk, :flags, 1, :sub, 1)`)
    for (const plugin of plugins) insertPlugin.run({ id, ...plugin })
  }

  private run(sql: string, ...values: SQLInputValue[]) {
    return this.db.prepare(sql).run(...values)
  }

  private modules(condition: string): GroupedModule[] {
    const query = `SELECT d.id, m.path FROM plugin_modules m JOIN plugin_domains d USING (module_id) ${condition}`
    return this.db
      .prepare(query)
      .all()
      .map(({ id, path }) => ({ group: text(id), path: text(path) }))
  }
}

/** The first module of a scratch database; undefined when the scanner didn't get through it. */
export function readProbe(list: string): ProbeReading | undefined {
  let db: DatabaseSync | undefined
  try {
    db = new DatabaseSync(list, { readOnly: true })
    const module = db.prepare('SELECT * FROM plugin_modules ORDER BY module_id').get()
    if (!module || UNREAD.has(module.scanstate)) return undefined
    const plugins = db
      .prepare('SELECT * FROM plugins WHERE module_id = ? AND scanstate = 1 ORDER BY plugin_id')
      .all(module.module_id ?? null)
      .map((row) => ({
        dev: text(row.dev_identifier),
        name: text(row.name),
        vendor: text(row.vendor),
        version: text(row.version),
        sdk: text(row.sdk_version),
        flags: Number(row.flags ?? 0),
        sub: text(row.subcategories),
      }))
      .filter(({ dev }) => dev.startsWith('device:'))
    return { arch: module.arch ?? null, processor: module.processor ?? null, plugins }
  } catch {
    return undefined
  } finally {
    db?.close()
  }
}
