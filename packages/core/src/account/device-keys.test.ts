/*
 * Checks that device keys can sign, that other kinds of key are refused, and that a computer's
 * hash is stable. `signedBy` reads a key through `privateKeyFrom` and signs with Web Crypto, while
 * Node's own `verify` checks the signature against the public key.
 */
import assert from 'node:assert/strict'
import { createPublicKey, generateKeyPairSync, verify } from 'node:crypto'
import { test } from 'node:test'
import { toB64url } from '../base/index.ts'
import { machineHash, newKeyPair } from './index.ts'
import { privateKeyFrom } from './device-keys.ts'

const message = new TextEncoder().encode('it is me')
const signedBy = async (text: string) =>
  Buffer.from(await crypto.subtle.sign('Ed25519', await privateKeyFrom(text), message))

test('a new key pair signs what its public key verifies', async () => {
  const { publicKey, privateKey } = await newKeyPair()
  // In base64url without padding, the 32 bytes of the raw public key take 43 characters and the 48
  // bytes of the PKCS#8 form take 64.
  assert.deepEqual([publicKey.length, privateKey.length], [43, 64])
  const key = createPublicKey({ key: { kty: 'OKP', crv: 'Ed25519', x: publicKey }, format: 'jwk' })
  // The line break and the space around the key must be trimmed before it is read.
  assert.ok(verify(null, message, key, await signedBy(`\n${privateKey} `)))
})

test('a key is read from PEM, and only an Ed25519 key is taken', async () => {
  const pem = { type: 'pkcs8', format: 'pem' } as const
  const { publicKey, privateKey } = generateKeyPairSync('ed25519')
  assert.ok(verify(null, message, publicKey, await signedBy(privateKey.export(pem).toString())))

  const elliptic = generateKeyPairSync('ec', { namedCurve: 'P-256' }).privateKey
  // The RSA key's DER is long enough to need several length bytes, which moves the version further
  // in. The SEC1 form has a version but names no algorithm after it, and the last key comes
  // without PEM lines.
  const others = [
    generateKeyPairSync('x25519').privateKey.export(pem),
    generateKeyPairSync('rsa', { modulusLength: 1024 }).privateKey.export(pem),
    elliptic.export({ type: 'sec1', format: 'pem' }),
    toB64url(elliptic.export({ type: 'pkcs8', format: 'der' })),
  ]
  for (const other of others) {
    await assert.rejects(privateKeyFrom(other.toString()), /^Error: not an Ed25519 private key$/)
  }
  // What isn't the DER of a private key at all must fail with another message than a key of the
  // wrong kind.
  for (const text of ['', 'nothing', '-----']) {
    await assert.rejects(privateKeyFrom(text), (error: Error) => !/not an Ed/.test(error.message))
  }
})

test('a computer keeps its name at the account service', async () => {
  // The hash is written out because comparing two calls would not show that the label or the
  // encoding had changed.
  assert.equal(await machineHash('machine 1'), 'nJwEwHPLWo7AVIC7CsUQZz4z1DD8qyuHTWny3zZiyNY')
  assert.notEqual(await machineHash('machine 2'), await machineHash('machine 1'))
})
