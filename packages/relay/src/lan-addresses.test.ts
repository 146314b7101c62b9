import assert from 'node:assert/strict'
import { test } from 'node:test'
import { type Candidate, rankAddresses } from './lan-addresses.ts'

test('the addresses that others reach most likely come first', () => {
  const found: Candidate[] = [
    { name: 'Wi-Fi', address: '169.254.3.4' },
    { name: 'vEthernet (WSL)', address: '172.22.0.1' },
    { name: 'Ethernet 3', address: '192.168.7.1', mac: '00:15:5D:01:02:03' },
    { name: 'tap', address: '10.8.0.2' },
    { name: 'Tailscale', address: '100.101.102.103' },
    { name: 'Ethernet 2', address: '203.0.113.9' },
    { name: 'tapestry', address: '172.31.0.5' },
    { name: 'docker0', address: '192.168.1.20' },
    { name: 'Ethernet', address: '192.168.1.20' },
    { name: 'utun3', address: '172.32.0.1' },
  ]
  assert.equal(
    rankAddresses(found, '192.168.1.20').join(' '),
    '192.168.1.20 172.31.0.5 203.0.113.9 10.8.0.2 100.101.102.103 172.32.0.1 172.22.0.1 192.168.7.1 169.254.3.4',
  )
  assert.deepEqual(rankAddresses(found, null).slice(0, 3), [
    '172.31.0.5',
    '192.168.1.20',
    '203.0.113.9',
  ])
})
