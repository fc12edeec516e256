import { homedir } from 'node:os'
import { join } from 'node:path'
import { parseJson } from '../../../renderer/contracts/helpers/parseJson.ts'
import { valueAtPath } from '../../../renderer/contracts/helpers/valueAtPath.ts'
import type { ProfileEnvironment } from '../../../renderer/contracts/records/agents/agentProfile.ts'
import { readForeignTextSync } from '../../files/readForeignFile.ts'
import type { AgentDefinition } from '../agentTable.ts'
import { codexHome } from './codexHome.ts'
import { readConfig } from './homeFolder.ts'

type Home = AgentDefinition['home']

/*
 * These functions tell whether the user has connected an agent to another service than its maker's, in the agent's own
 * settings. It may be a server on the user's machine, so what the agent reads has to stay with it.
 */

/** With one of these variables, Claude uses its models in another company's cloud. */
export const CLAUDE_CLOUDS = [
  'CLAUDE_CODE_USE_BEDROCK',
  'CLAUDE_CODE_USE_VERTEX',
  'CLAUDE_CODE_USE_FOUNDRY',
] as const

export function hasClaudeOtherService(home: Home, environment: ProfileEnvironment = {}): boolean {
  const folder = home?.path ?? process.env.CLAUDE_CONFIG_DIR ?? join(homedir(), '.claude')
  const settings = parseJson(readText(join(folder, 'settings.json')))
  return ['ANTHROPIC_BASE_URL', ...CLAUDE_CLOUDS].some(
    (name) => (environment[name]?.value ?? process.env[name]) || valueAtPath(settings, ['env', name]),
  )
}

export function hasCodexOtherService(home: Home): boolean {
  const config = readConfig(join(codexHome({ home }), 'config.toml')) ?? {}
  return (config.model_provider ?? 'openai') !== 'openai' || Boolean(config.openai_base_url)
}

/** Returns an empty text if the file can't be read. */
function readText(path: string): string {
  try {
    return readForeignTextSync(path)
  } catch {
    return ''
  }
}
