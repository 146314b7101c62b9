// Paths in manifests. They are compared without regard to case or to the kind of slash.

export const lowerSlashPath = (path: string): string =>
  path.replaceAll('\\', '/').replace(/\/+$/, '').toLowerCase()

const lastSlash = (path: string): number => Math.max(path.lastIndexOf('/'), path.lastIndexOf('\\'))

/** In the path's own spelling, as is `parentOf`. */
export function lastPartOf(path: string): string {
  const trimmed = path.replace(/[\\/]+$/, '')
  return trimmed.slice(lastSlash(trimmed) + 1)
}

export function parentOf(path: string): string {
  const trimmed = path.replace(/[\\/]+$/, '')
  return trimmed.slice(0, Math.max(0, lastSlash(trimmed)))
}

export const dirOf = (path: string): string => parentOf(lowerSlashPath(path))

export const tailOf = (path: string): string => lowerSlashPath(path).split('/').slice(-2).join('/')

export function relUnder(root: string, path: string): string {
  const [folder, file] = [lowerSlashPath(root), lowerSlashPath(path)]
  if (file === folder) return ''
  return file.startsWith(`${folder}/`) ? file.slice(folder.length + 1) : lastPartOf(file)
}
