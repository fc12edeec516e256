import { existsSync } from 'node:fs'
import { createRequire } from 'node:module'
import { fileURLToPath, pathToFileURL } from 'node:url'
import type { AgentDefinition } from './agentTable.ts'

export const PRACTICE_AGENT_KIND = 'acp-generic:practice'

/** The agent that comes with the host: it runs offline and needs no account. */
export function practiceAgent(): AgentDefinition {
  // Beside the host's own program once built; from the sources it needs their loader.
  const built = fileURLToPath(new URL('./practiceAgent.js', import.meta.url))
  const args = existsSync(built)
    ? [built]
    : [
        '--import',
        pathToFileURL(createRequire(import.meta.url).resolve('tsx')).href,
        fileURLToPath(new URL('./practice/main.ts', import.meta.url)),
      ]
  return { kind: PRACTICE_AGENT_KIND, label: 'Practice agent', command: process.execPath, args }
}
