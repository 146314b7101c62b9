// The lines of job texts and of a warm instance's requests: fields separated by tabs.

export type Field = string | number

/** Every field passes through here, so that no name or path can add a field or a line. */
export const fieldLine = (...fields: Field[]): string =>
  fields.map((field) => String(field).replace(/[\t\r\n]/g, ' ')).join('\t')

/** A rule of a sandbox policy, which must not become two. */
export const policyLine = (line: string): string => line.replace(/[\r\n]/g, ' ')

export const POLICY_HEAD = 'ktsandbox 1'
