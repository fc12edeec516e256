import { join } from 'node:path'
import { root } from './tools.mjs'

/** Returns the script that runs first in every desktop window, bundled into a single text without imports. */
export async function buildPreload() {
  const { build } = await import('vite')
  const [{ output }] = await build({
    configFile: false,
    root,
    logLevel: 'error',
    build: {
      write: false,
      target: 'es2023',
      lib: { entry: join(root, 'desktop/preload/main.ts'), formats: ['iife'], name: 'preload' },
    },
  })
  return output[0].code
}
