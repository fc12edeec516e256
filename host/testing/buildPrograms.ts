import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { build } from 'vite'

const ROOT = fileURLToPath(new URL('../..', import.meta.url))

/** Programs that the host starts for nearly every thread. Without a build, each start would compile them. */
const PROGRAMS = {
  practiceAgent: 'host/agents/practice/main.ts',
  mcpProbeWorker: 'main/mcpProbeWorker.ts',
  mcpStdioWorker: 'main/mcpStdioWorker.ts',
  mcpToolFilterWorker: 'main/mcpToolFilterWorker.ts',
}

/** Vitest's global setup for tests that run a host from its sources. */
export async function setup(): Promise<(() => void) | undefined> {
  if (process.env.QUORVANE_PROGRAMS) return undefined
  const folder = mkdtempSync(join(tmpdir(), 'quorvane-programs-'))
  await build({
    configFile: false,
    root: ROOT,
    logLevel: 'error',
    ssr: { noExternal: true },
    build: {
      ssr: true,
      target: 'node20',
      outDir: folder,
      emptyOutDir: false,
      rollupOptions: {
        input: Object.fromEntries(Object.entries(PROGRAMS).map(([name, path]) => [name, join(ROOT, path)])),
      },
    },
  })
  process.env.QUORVANE_PROGRAMS = folder
  return () => rmSync(folder, { recursive: true, force: true })
}
