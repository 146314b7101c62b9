// Small presets of Live's structure.
import { escapeXml } from '../../live/index.ts'
import type { FileRefBlock } from './types.ts'

export function fileRef(file: Partial<FileRefBlock>): string {
  const { relType = 1, relPath = '', path = '', pack = '', packId = '', size = 0, crc = 0 } = file
  const fields = {
    RelativePathType: relType,
    RelativePath: relPath,
    Path: path,
    LivePackName: pack,
    LivePackId: packId,
    OriginalFileSize: size,
    OriginalCrc: crc,
  }
  const children = Object.entries(fields).map(
    ([name, value]) => `<${name} Value="${escapeXml(`${value}`)}" />`,
  )
  return `<FileRef>${children.join('')}</FileRef>`
}

export const device = (cls: string, inside = ''): string =>
  `<AbletonDevicePreset Id="0"><Device><${cls} Id="0">${inside}</${cls}></Device></AbletonDevicePreset>`

export const maxDevice = (patch: Partial<FileRefBlock>): string =>
  device('MxDeviceAudioEffect', `<PatchSlot>${fileRef(patch)}</PatchSlot>`)

export const vst3 = (uid: readonly number[], on = true): string =>
  `<Vst3Preset Id="0"><IsOn Value="${on}" /><Uid>${uid.map((word, i) => `\n<Fields.${i} Value="${word}" />`).join('')}</Uid></Vst3Preset>`

/** Each entry stands on a line of its own. */
export function rack(chains: string[][], returns: string[][] = []): string {
  const chain = (entries: string[]): string =>
    entries.length === 0
      ? '<BranchPreset><DevicePresets /></BranchPreset>'
      : `<BranchPreset><DevicePresets>\n${entries.map((entry) => `\t${entry}\n`).join('')}</DevicePresets></BranchPreset>`
  return (
    '<GroupDevicePreset Id="0"><OverwriteProtectionNumber Value="3075" />' +
    '<Device><InstrumentGroupDevice Id="0" /></Device>' +
    `<BranchPresets>${chains.map(chain).join('')}</BranchPresets>` +
    `<ReturnBranchPresets>${returns.map(chain).join('')}</ReturnBranchPresets></GroupDevicePreset>`
  )
}

export const preset = (content: string, version = '12.1'): string =>
  `<?xml version="1.0" encoding="UTF-8"?>\n<Ableton MajorVersion="5" MinorVersion="12.0_12120" Creator="Ableton Live ${version}">${content}</Ableton>`
