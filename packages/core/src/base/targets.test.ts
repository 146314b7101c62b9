import assert from 'node:assert/strict'
import { test } from 'node:test'
import {
  chainTarget,
  envelopeBaseTarget,
  isMidiCtrlTarget,
  isNativeEnvelope,
  nestedTarget,
  targetReferences,
} from './index.ts'
import { isApiEnvelopeTarget } from './targets.ts'

test("Live's API addresses mixer controls, sends and a device's parameters", () => {
  const api = ['mixer:volume', 'mixer:panL', 'mixer:send:r001', 'dev1:0', 'abcd:12345']
  const native = [
    'mixer:speaker',
    'mixer:volume:mod',
    'mixer:send:r001:mod',
    'clip:gain',
    'midi:7',
    'dev1:12:mod',
    'abcd:123456',
    'abcd:01',
    'dev1:n:0a1b2c:0.1:Name:7',
  ]
  for (const target of api) assert.ok(isApiEnvelopeTarget(target), target)
  for (const target of native) assert.ok(!isApiEnvelopeTarget(target), target)
  assert.ok(!isNativeEnvelope('session', 'dev1:0'))
  assert.ok(isNativeEnvelope('arrangement', 'dev1:0') && isNativeEnvelope('session', 'clip:gain'))
})

test('a knob inside a rack is identified by its signature and path', () => {
  const key = 'n:0a1b2c:0.1:Name:7'
  assert.deepEqual(nestedTarget(`rack:${key}`), { rack: 'rack', key })
  const path = (steps: number): string => Array.from({ length: steps }, () => 'r1.0').join('.')
  assert.ok(nestedTarget(`rack:n:0a1b2c:${path(5)}:Name:7`))
  for (const target of [
    `rack:n:0a1b2c:${path(6)}:Name:7`,
    `:${key}`,
    `a:b:${key}`,
    'rack:n:0A1B2C:0.1:Name:7',
    'rack:n:0a1b2c:0.1:Name:07',
  ]) {
    assert.equal(nestedTarget(target), null, target)
  }
})

test('a chain setting is identified by its chain', () => {
  const key = 'c:0a1b2c:0.2.r3:send12'
  assert.deepEqual(chainTarget(`rack:${key}`), { rack: 'rack', key })
  assert.equal(chainTarget('rack:c:0a1b2c:0.2:volume'), null)
  assert.equal(chainTarget('rack:c:0a1b2c:0:mute'), null)
})

test('MIDI controllers run from 0 to 130', () => {
  assert.ok(isMidiCtrlTarget('midi:0') && isMidiCtrlTarget('midi:130'))
  for (const target of ['midi:131', 'midi:07', 'midi:', 'midi:7:mod']) {
    assert.ok(!isMidiCtrlTarget(target), target)
  }
})

test('a target refers to its device or return, modulated or not', () => {
  assert.equal(envelopeBaseTarget('dev1:12:mod'), 'dev1:12')
  assert.ok(targetReferences('dev1:3', 'dev1'))
  assert.ok(targetReferences('mixer:send:r001:mod', 'r001'))
  assert.ok(!targetReferences('dev10:3', 'dev1'))
  assert.ok(!targetReferences('mixer:send:r0011', 'r001'))
  assert.ok(!targetReferences(undefined, 'dev1'))
})
