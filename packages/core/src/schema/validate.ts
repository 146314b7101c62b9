// Whether values fit the schema. Every peer and every relay returns the same messages, which reach the
// person whose edit was refused.
import { isValidId } from '../base/index.ts'
import { jsonFits } from './json-size.ts'
import { NODE_TYPES, SCHEMA, specFor } from './schema.ts'
import type { NodeType, ValueSpec } from './types.ts'

const requiredKeys = new Map(
  NODE_TYPES.map((type) => [
    type,
    [...SCHEMA[type].props].filter(([, spec]) => spec.required).map(([key]) => key),
  ]),
)

/** An error text, or null when the value fits. */
export function validateValue(spec: ValueSpec, value: unknown): string | null {
  if (value === null) return spec.nullable ? null : 'null not allowed'
  switch (spec.kind) {
    case 'number':
    case 'int':
      if (!Number.isFinite(value)) return 'expected a finite number'
      if (spec.kind === 'int' && !Number.isInteger(value)) return 'expected an integer'
      if ((value as number) < spec.min) return `must be >= ${spec.min}`
      if ((value as number) > spec.max) return `must be <= ${spec.max}`
      return null
    case 'string':
      if (typeof value !== 'string') return 'expected a string'
      if (value.length > spec.maxLength) return `longer than ${spec.maxLength} characters`
      return spec.check ? spec.check(value) : null
    case 'boolean':
      return typeof value === 'boolean' ? null : 'expected a boolean'
    case 'id':
      return isValidId(value) ? null : 'expected a node id'
    case 'enum':
      return (spec.values as readonly unknown[]).includes(value) ? null : 'unexpected enum value'
    case 'json':
      if (!jsonFits(value, spec.maxBytes)) return 'value too large'
      return spec.check ? spec.check(value) : null
  }
}

/**
 * The text of the first fault, or null. A `create` must give the required keys, a `set` may not give
 * immutable ones; without a mode only the keys and values given are validated.
 */
export function validateProps(
  type: NodeType,
  props: Readonly<Record<string, unknown>>,
  mode?: 'create' | 'set',
): string | null {
  for (const key of Object.keys(props)) {
    const spec = specFor(type, key)
    if (!spec) return `unknown property '${key}' for ${type}`
    if (mode === 'set' && spec.immutable) return `property '${key}' cannot be changed`
    const error = validateValue(spec, props[key])
    if (error !== null) return `${type}.${key}: ${error}`
  }
  if (mode !== 'create') return null
  const missing = requiredKeys.get(type)!.find((key) => !Object.hasOwn(props, key))
  return missing === undefined ? null : `${type}.${missing} is required`
}
