// Whether and how the system syncs one value of a device or chain.
import { familiesOf, tableStatus } from '../tables/device-classes.ts'
import { setOf, SYNCED, tableOf } from '../tables/status.ts'
import type { Status } from '../tables/status.ts'
import { familyOf, FILE_PLACE, isOfFileRef, lastBareName, withoutIndex } from './places.ts'

/**
 * `device.ts` builds the families of parameters with this set too. Both must use the same one, or
 * a family would miss its entry in the tables.
 */
export const COLLAPSED = setOf(`LastPresetRef SourceContext SampleRef SampleRef[] FileRef PatchSlot
  ParameterList IdRefList BlobSlot`)
/**
 * These count as internal where they are the last step of a path. The parts below make everything
 * under them internal as well.
 */
const ALWAYS_INTERNAL_LEAF =
  setOf(`LomId LomIdView {Device,DeviceView,IsOn,ParametersListWrapper}LomId
  OverwriteProtectionNumber LastModDate ScrollPosArranger ScrollPosEnvelope`)
const ALWAYS_INTERNAL_PART = setOf('LastPresetRef PresetRef SourceContext IdRefList')
const FILE_FACT = setOf('OriginalCrc OriginalFileSize')

const SAMPLE_PART = 'Player/MultiSampleMap/SampleParts/MultiSamplePart[]'
const ATTRIBUTES = tableOf({
  h: 'ModulationConnections/ModulationConnectionsFor{InstrumentVector,Meld}[]@TargetId',
  i: `${SAMPLE_PART}@{InitUpdateAreSlicesFromOnsetsEditableAfterRead,NeedsAnalysisData}`,
})
/** The beginnings of attribute families. */
const CLASS_ATTRIBUTES = new Map([
  ['MultiSampler', tableOf({ i: `${SAMPLE_PART}{/SlicePoints/,@HasImportedSlicePoints}` })],
])

/** A chain preset names some settings otherwise than a chain inside a rack. */
const CHAIN_ALIASES = new Map([
  ['Name', 'Name/UserName'],
  ['DocumentColorIndex', 'Color'],
  ['ZoneSettings/ChokeGroup', 'BranchInfo/ChokeGroup'],
  ['ZoneSettings/ReceivingNote', 'BranchInfo/ReceivingNote'],
  ['ZoneSettings/SendingNote', 'BranchInfo/SendingNote'],
])

export interface Verdict {
  family: string
  status: Status
  /** A file's checksum or size, for which Live writes 0 when it didn't record it. */
  isFileFact: boolean
}

/**
 * An internal place stays internal even when `untracked` names its family. A family in `untracked`
 * skips the tables, and one that no table lists ends up untracked too, so an unknown setting is
 * still compared.
 */
export function judge(cls: string, shape: string, untracked?: ReadonlySet<string>): Verdict {
  const steps = shape.split('/')
  const family = familyOf(steps, COLLAPSED)
  const status = isInternal(steps)
    ? 'internal'
    : (!untracked?.has(family) && listedStatus(cls, family, steps)) || 'untracked'
  return { family, status, isFileFact: isOfFileRef(steps, FILE_FACT) }
}

const isInternal = (steps: string[]): boolean =>
  ALWAYS_INTERNAL_LEAF.has(lastBareName(steps)) ||
  steps.some((step) => ALWAYS_INTERNAL_PART.has(withoutIndex(step))) ||
  isOfFileRef(steps, FILE_PLACE)

function listedStatus(cls: string, family: string, steps: string[]): Status | undefined {
  const [element, attribute] = steps.at(-1)!.split('@')
  const alias = cls.endsWith('Branch') ? CHAIN_ALIASES.get(family) : undefined
  // The class's own entry goes before the one under the alias, which is tried only for chains.
  const listed = tableStatus(cls, family) ?? (alias ? tableStatus(cls, alias) : undefined)
  if (attribute === undefined) return listed
  // From the most to the least specific: the exact attribute, the class's beginnings, the class's
  // table, and last what the element or its neighbours suggest.
  return (
    ATTRIBUTES.get(family) ??
    [...(CLASS_ATTRIBUTES.get(cls) ?? [])].find(([start]) => family.startsWith(start))?.[1] ??
    listed ??
    attributeStatus(cls, familyOf(steps.with(-1, element!), COLLAPSED))
  )
}

/** An attribute that no table lists takes after its element, or else after the element's neighbours. */
function attributeStatus(cls: string, element: string): Status | undefined {
  const own = tableStatus(cls, element)
  if (own) return own
  const steps = element.split('/')
  // Climbs from the nearest surroundings outwards. For 'A/B/C/D' it looks below 'A/B/C/', then
  // below 'A/B/', and stops there, so a whole top-level part never lends its status.
  for (let n = steps.length - 1; n >= 2; n--) {
    const start = `${steps.slice(0, n).join('/')}/`
    const near = familiesOf(cls).filter((family) => family.startsWith(start))
    const statuses = [...new Set(near.map((family) => tableStatus(cls, family)!))]
    if (statuses.length === 1) return statuses[0]
    // The first level with listed neighbours decides. If they disagree but are all synced,
    // 'content' stands for them; otherwise the result is undefined, which `judge` turns into
    // untracked.
    if (statuses.length > 1) return statuses.every((one) => SYNCED.has(one)) ? 'content' : undefined
  }
  return undefined
}
