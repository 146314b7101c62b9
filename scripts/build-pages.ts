// Bundles what runs in a browser: the stand-ins' pages, and the window bridge as a browser takes it.
import { join } from 'node:path'
import { build } from 'esbuild'

export const ROOT = join(import.meta.dirname, '..')

const FOR_A_BROWSER = { absWorkingDir: ROOT, bundle: true, target: 'es2023' }

export interface BuiltPages {
  /** The folders of the window's page and of the demo's. */
  window: string
  demo: string
  /** The window bridge for a browser. */
  browserPreload: string
}

const buildPage = (source: string, styles: string, outdir: string) =>
  build({
    ...FOR_A_BROWSER,
    entryPoints: ['index.html', 'main.ts', styles].map((file) => `${source}/${file}`),
    loader: { '.html': 'copy' },
    format: 'esm',
    outdir,
  })

export const buildWindowPage = (folder: string) =>
  buildPage('stand-ins/window', 'window.css', folder)

export async function buildPages(folder: string): Promise<BuiltPages> {
  const built = {
    window: join(folder, 'window'),
    demo: join(folder, 'demo'),
    browserPreload: join(folder, 'browser-preload.js'),
  }
  await Promise.all([
    buildWindowPage(built.window),
    buildPage('stand-ins/demo/page', 'demo.css', built.demo),
    build({
      ...FOR_A_BROWSER,
      entryPoints: ['stand-ins/desktop/browser/preload.ts'],
      format: 'iife',
      outfile: built.browserPreload,
    }),
  ])
  return built
}
