// Makes what can't run from its sources: the scripts and styles of pages, and the window bridge, which
// a sandboxed window takes only as one CommonJS file.
import { join } from 'node:path'
import { build as bundle } from 'esbuild'
import type { Format } from 'esbuild'

const ROOT = join(import.meta.dirname, '..')

export interface Built {
  /** The folders of the window's page and of the demo's. */
  window: string
  demo: string
  /** The window bridge for a browser. */
  browserPreload: string
}

export async function build(folder: string): Promise<Built> {
  const built = {
    window: join(folder, 'window'),
    demo: join(folder, 'demo'),
    browserPreload: join(folder, 'browser-preload.js'),
  }
  const common = { absWorkingDir: ROOT, bundle: true, target: 'es2023' }
  const page = (source: string, styles: string, outdir: string) =>
    bundle({
      ...common,
      entryPoints: ['index.html', 'main.ts', styles].map((file) => `${source}/${file}`),
      loader: { '.html': 'copy' },
      format: 'esm',
      outdir,
    })
  const script = (source: string, format: Format, outfile: string) =>
    bundle({ ...common, entryPoints: [source], external: ['electron'], format, outfile })
  await Promise.all([
    page('stand-ins/window', 'window.css', built.window),
    page('stand-ins/demo/page', 'demo.css', built.demo),
    script('app/main/electron/preload.ts', 'cjs', join(folder, 'bridge.cjs')),
    script('stand-ins/desktop/browser/preload.ts', 'iife', built.browserPreload),
  ])
  return built
}

if (import.meta.main) await build(join(ROOT, 'dist'))
