import { homedir } from 'node:os'
import { join } from 'node:path'
import { isRecord } from '../../../renderer/contracts/helpers/isRecord.ts'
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

export function hasClaudeOtherService(home: Home, environment: ProfileEnvironment = {}): boolean {
  const folder = home?.path ?? process.env.CLAUDE_CONFIG_DIR ?? join(homedir(), '.claude')
  const ownVariables = valueAtPath(parseJson(readText(join(folder, 'settings.json'))), ['env'])
  const variables = [
    ...Object.entries({ ...process.env, ...(isRecord(ownVariables) && ownVariables) }),
    ...Object.entries(environment).map(([name, { value }]) => [name, value] as const),
  ]
  return variables.some(
    ([name, value]) => Boolean(value) && (name === 'ANTHROPIC_BASE_URL' || selectsClaudeCloud(name)),
  )
}

/**
 * Whether this variable makes Claude use its models in another company's cloud. Each cloud has its own variable, and
 * new ones are added, so only the names that are known to mean something else are excluded.
 */
export const selectsClaudeCloud = (name: string): boolean =>
  /^CLAUDE_CODE_USE_(?!(COWORK_PLUGINS|NATIVE_FILE_SEARCH|POWERSHELL_TOOL)$)/.test(name)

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
