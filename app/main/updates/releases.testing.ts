// The maker's side of an update: a key, and manifests signed with it.
import { createHash, generateKeyPairSync, sign } from 'node:crypto'
import type { Release, UpdateManifest } from './manifest.ts'
import { keyId, signedPayload, signedPayload2 } from './signatures.ts'
import type { UpdateOs } from './signatures.ts'

/** An installer for the stand-in desktop: it leaves its version and arguments in the resources folder. */
export const installer = (version: string): string =>
  `require('fs').writeFileSync(process.argv[2] + '/installed', ['${version}', ...process.argv.slice(3)].join(' '))`

export function maker() {
  const { privateKey, publicKey } = generateKeyPairSync('ed25519')
  const id = keyId(privateKey)
  const signed = (payload: string): string =>
    `${id}.${sign(null, Buffer.from(payload), privateKey).toString('base64url')}`
  return {
    id,
    key: publicKey.export({ format: 'jwk' }).x!,
    release(version: string, os: UpdateOs, more: Partial<UpdateManifest> = {}): UpdateManifest {
      const bytes = installer(version)
      const sha512 = createHash('sha512').update(bytes).digest('base64')
      const files = [{ url: 'setup.cjs', sha512, size: bytes.length }]
      const release: Release = { version, files, ...more }
      return {
        ...release,
        kestrinSignature: signed(signedPayload(release, os)),
        ...(more.kestrin && { kestrinSignature2: signed(signedPayload2(release, os)) }),
      }
    },
  }
}
