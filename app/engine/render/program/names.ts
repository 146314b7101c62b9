// Names and texts as the catalog and the content checks compare and shorten them.

/** Lower-case letters and digits only: "Grand Piano 2" and "grand_piano-2" are one name. */
export const normName = (name: string): string => name.toLowerCase().replace(/[^a-z0-9]/g, '')

export const cutTo = (text: string, most: number): string =>
  text.length > most ? `${text.slice(0, most - 1)}…` : text
