// The fixed keys of devices.
import { checkParamInfoList } from './device-checks.ts'
import { checkPresetFiles } from './file-refs.ts'
import { checkContentShare, checkContentSummary } from './plugin-content.ts'
import {
  FILE_REF,
  INFO,
  MAX_JSON_BYTES,
  NAME,
  SIGNATURE,
  immutable,
  json,
  nullable,
  oneOf,
  required,
  text,
} from './specs.ts'
import type { KeyTable } from './types.ts'

/**
 * Shared by pcontent, pshare and, through the device families, the summaries of nested devices: a
 * new value changes all three.
 */
export const MAX_CONTENT_BYTES = 32_768

/**
 * Only className is required; it, kind and insertName can't change later. The limits of params
 * work together: checkParamInfoList allows 16,384 entries, which leaves 2,097,152 / 16,384 = 128
 * for each on average, so a list with long names meets the size limit before the count.
 */
export const DEVICE_KEYS: KeyTable = {
  className: immutable(required(text(128))),
  kind: immutable(oneOf('instrument', 'audio_effect', 'midi_effect', 'unknown')),
  name: NAME,
  insertName: immutable(nullable(text(128))),
  params: json(2_097_152, checkParamInfoList),
  file: FILE_REF,
  preset: FILE_REF,
  presetFiles: json(MAX_JSON_BYTES, checkPresetFiles),
  presetSig: SIGNATURE,
  pluginState: FILE_REF,
  pluginId: nullable(text(16)),
  pluginSig: SIGNATURE,
  pluginBase: nullable(text(140)),
  pcontent: nullable(json(MAX_CONTENT_BYTES, checkContentSummary)),
  pshare: nullable(json(MAX_CONTENT_BYTES, checkContentShare)),
  blob: FILE_REF,
  blobSig: SIGNATURE,
  loop: FILE_REF,
  loopSig: SIGNATURE,
  info: INFO,
}
