import assert from 'node:assert/strict'
import { test } from 'node:test'
import { Metrics } from './metrics.ts'

test('the export holds each described metric with its type, counters first', () => {
  const metrics = new Metrics()
  metrics.inc('kestrin_ops_total', 12)
  metrics.inc('nobody_described_this')
  metrics.gauge('kestrin_peers', 'Connected peers across all rooms', () => 1.5)

  const lines = metrics.render().split('\n')
  assert.equal(lines.pop(), '')
  assert.equal(lines.length % 3, 0)
  const found = new Map<string, string>()
  for (let i = 0; i < lines.length; i += 3) {
    const name = lines[i]!.split(' ')[2]!
    assert.match(lines[i]!, /^# HELP \w+ .+$/)
    assert.equal(lines[i + 1], `# TYPE ${name} ${name.endsWith('_total') ? 'counter' : 'gauge'}`)
    found.set(name, lines[i + 2]!.replace(`${name} `, ''))
  }
  assert.equal(found.size, 29)
  assert.equal([...found.keys()][0], 'kestrin_connections_total')
  assert.equal(found.get('kestrin_ops_total'), '12')
  assert.equal(found.get('kestrin_merges_total'), '0')
  assert.deepEqual([...found].at(-1), ['kestrin_peers', '1.5'])
  assert.equal(metrics.get('nobody_described_this'), 1)
  assert.equal(metrics.get('kestrin_peers'), 1.5)
})
