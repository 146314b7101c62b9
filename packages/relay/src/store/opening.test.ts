import assert from 'node:assert/strict'
import { existsSync, mkdtempSync, readFileSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { type TestContext, test } from 'node:test'
import { Store } from './index.ts'
import { STORE_SCHEMA, STORE_SCHEMA_VERSION } from './schema.ts'

function folder(t: TestContext): string {
  const dir = mkdtempSync(join(tmpdir(), 'kestrin-store-'))
  t.after(() => rmSync(dir, { recursive: true, force: true }))
  return dir
}

const files = (dir: string): string[] => readdirSync(dir).filter((name) => name !== 'relay.guard')

function write(dir: string, sql: string): void {
  const db = new DatabaseSync(join(dir, 'kestrin.sqlite'))
  db.exec(sql)
  db.close()
}

function columns(dir: string): string[] {
  const db = new DatabaseSync(join(dir, 'kestrin.sqlite'))
  const rows = db
    .prepare(`
      SELECT tables.name AS "table", columns.* FROM pragma_table_list AS tables
      JOIN pragma_table_info(tables.name) AS columns WHERE tables.schema = 'main' ORDER BY 1, cid`)
    .all()
  db.close()
  return rows.map((row) => Object.values(row).join(' '))
}

// What the first relays wrote.
const SCHEMA_1 = STORE_SCHEMA.replace(/CREATE TABLE (room_bans|room_old_keys)[^;]*;/g, '')
  .replace(/,\n *owner_key_hash[^)]*/, '\n')
  .replace(/\n *checksum_v INTEGER,/, '')

const ROOM = `INSERT INTO rooms (id, name, created_at, updated_at, editor_key_hash, viewer_key_hash)
  VALUES ('amber-chord-417', 'Demo', 1, 1, 'e', 'v');`

test('a new folder gets a database, whose epoch lasts', (t) => {
  const dir = join(folder(t), 'a', 'b')
  const store = new Store(dir)
  const { epoch, upgraded } = store
  assert.equal(upgraded, null)
  assert.match(epoch, /^[0-9A-Za-z]{16}$/)
  assert.equal(readFileSync(join(dir, 'relay.lock'), 'utf8'), String(process.pid))
  store.close()
  assert.deepEqual(files(dir), ['kestrin.sqlite'])
  const again = new Store(dir, { durable: true })
  assert.equal(again.epoch, epoch)
  assert.equal(again.upgraded, null)
  again.close()
})

test('a busy store closes completely: its folder can be deleted immediately', (t) => {
  const dir = folder(t)
  const store = new Store(dir)
  const batch = {
    from: 'ann1',
    ops: [],
    actor: { name: 'Ann', color: '#ff5c5c', kind: 'live' as const },
  }
  for (let seq = 1; seq <= 1000; seq++) {
    store.appendBatch('amber-chord-417', { seq, b: `b${seq}`, at: 1, sum: '', ...batch })
  }
  const start = performance.now()
  store.close()
  assert.ok(performance.now() - start < 4000, 'closing must not wait for a timeout')
  assert.deepEqual(files(dir), ['kestrin.sqlite'])
})

test("the first relays' database is upgraded, with a copy from before", (t) => {
  const [dir, fresh] = [folder(t), folder(t)]
  const file = join(dir, 'kestrin.sqlite')
  for (const meta of ['', 'DROP TABLE meta;']) {
    write(dir, SCHEMA_1 + ROOM + meta)
    const store = new Store(dir)
    assert.deepEqual(store.upgraded, { from: 1, to: 6, backup: `${file}.schema-1.bak` })
    assert.equal(store.getRoom('amber-chord-417')?.ownerKeyHash, null)
    store.close()
    new Store(fresh).close()
    assert.deepEqual(columns(dir), columns(fresh))

    const copy = new DatabaseSync(`${file}.schema-1.bak`)
    assert.equal(copy.prepare('SELECT name FROM rooms').get()!['name'], 'Demo')
    copy.close()
    assert.deepEqual(files(dir), ['kestrin.sqlite', 'kestrin.sqlite.schema-1.bak'])
    rmSync(file)
    rmSync(`${file}.schema-1.bak`)
  }
})

test('a copy from before is never overwritten', (t) => {
  const dir = folder(t)
  const backup = join(dir, 'kestrin.sqlite.schema-1.bak')
  writeFileSync(backup, 'precious')
  write(dir, SCHEMA_1)
  new Store(dir).close()
  assert.equal(readFileSync(backup, 'utf8'), 'precious')
})

test('a database that this relay cannot read is refused and left alone', (t) => {
  const cases: [version: string, message: string][] = [
    ['x', `The relay's database has an unknown schema ("x").`],
    ['0', `The relay's database has an unknown schema ("0").`],
    [
      '7',
      `The relay's data was written by a newer relay (database schema 7; this one knows up to ${STORE_SCHEMA_VERSION}). Update this relay, or give it another data folder.`,
    ],
  ]
  for (const [version, message] of cases) {
    const dir = folder(t)
    write(dir, `${STORE_SCHEMA} INSERT INTO meta VALUES ('schema', '${version}')`)
    const before = readFileSync(join(dir, 'kestrin.sqlite'))
    assert.throws(() => new Store(dir), { message })
    assert.deepEqual(readFileSync(join(dir, 'kestrin.sqlite')), before)
    assert.deepEqual(files(dir), ['kestrin.sqlite'], 'the folder is free again')
  }
})

test('an upgrade that fails keeps the steps before it and names the copy', (t) => {
  const dir = folder(t)
  write(dir, `${SCHEMA_1} ALTER TABLE rooms ADD COLUMN kind TEXT`)
  assert.throws(() => new Store(dir), {
    message: `Upgrading the relay's database to schema 4 failed: duplicate column name: kind (a copy from before is at ${join(dir, 'kestrin.sqlite.schema-1.bak')})`,
  })
  write(dir, 'ALTER TABLE rooms DROP COLUMN kind')
  const store = new Store(dir)
  assert.equal(store.upgraded?.from, 3)
  store.close()
  assert.ok(!existsSync(join(dir, 'relay.lock')))
})
