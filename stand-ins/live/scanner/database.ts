// Live's plug-in database: its scanner writes it, and Live lists the plug-ins that it names.
import { existsSync, mkdirSync } from 'node:fs'
import { dirname } from 'node:path'
import { DatabaseSync } from 'node:sqlite'

const ARCH = { vst2: 2, vst3: 3 } as const
export type Format = keyof typeof ARCH

const SCHEMA = `
  CREATE TABLE version (version INTEGER, platform INTEGER);
  INSERT INTO version VALUES (1, 1);
  CREATE TABLE plugin_modules (module_id INTEGER PRIMARY KEY AUTOINCREMENT, path TEXT, arch INTEGER,
    processor INTEGER, scanstate INTEGER, fingerprint TEXT);
  CREATE TABLE plugin_domains (id TEXT, module_id INTEGER, relpath TEXT, enabled INTEGER);
  CREATE TABLE plugins (plugin_id INTEGER PRIMARY KEY AUTOINCREMENT, module_id INTEGER,
    dev_identifier TEXT, name TEXT, vendor TEXT, version TEXT, sdk_version TEXT, flags INTEGER,
    scanstate INTEGER, subcategories TEXT, enabled INTEGER);`

export interface ScannedModule {
  path: string
  format: Format
  /** The folder group that holds it; Live's custom folder is "custom". */
  group: string
  enabled?: boolean
  /** None: the scanner couldn't read it. */
  names: readonly string[]
}

/** Makes the database when there is none. */
function withDatabase<T>(path: string, work: (db: DatabaseSync) => T): T {
  const isNew = !existsSync(path)
  mkdirSync(dirname(path), { recursive: true })
  const db = new DatabaseSync(path)
  try {
    if (isNew) db.exec(SCHEMA)
    return work(db)
  } finally {
    db.close()
  }
}

export function writeModules(database: string, modules: readonly ScannedModule[]): void {
  withDatabase(database, (db) => {
    for (const { path, format, group, enabled = true, names } of modules) {
      const { lastInsertRowid: id } = db
        .prepare("INSERT INTO plugin_modules VALUES (NULL, ?, ?, 2, ?, '0:0')")
        .run(path, ARCH[format], names.length > 0 ? 1 : 4)
      db.prepare("INSERT INTO plugin_domains VALUES (?, ?, '', ?)").run(group, id, Number(enabled))
      for (const name of names) {
        db.prepare(
          "INSERT INTO plugins VALUES (NULL, ?, ?, ?, 'Somebody', '1.0', '3.7', 0, 1, 'Fx', 1)",
        ).run(id, `device:${format}:${name}`, name)
      }
    }
  })
}

export const listedPlugins = (database: string, format: Format): string[] =>
  withDatabase(database, (db) =>
    db
      .prepare(
        `SELECT DISTINCT p.name FROM plugins p JOIN plugin_modules m USING (module_id)
           JOIN plugin_domains d USING (module_id)
         WHERE m.arch = ? AND m.scanstate = 1 AND p.scanstate = 1 AND p.enabled = 1 AND d.enabled = 1`,
      )
      .all(ARCH[format])
      .map(({ name }) => String(name)),
  )
