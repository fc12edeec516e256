import { homedir } from 'node:os'
import { join } from 'node:path'
import { readForeignText } from '../../files/readForeignFile.ts'
import { parseJson } from '../../../renderer/contracts/helpers/parseJson.ts'
import { isRecord } from '../../../renderer/contracts/helpers/isRecord.ts'
import type { ProviderMetadata } from '../../../renderer/contracts/records/agents/agentStatus.ts'

const KINDS: Record<string, string> = { api: 'API key', oauth: 'Subscription' }

/** The folders of the agents that store their accounts as OpenCode does. */
const FOLDERS: Record<string, string> = { opencode: 'opencode', 'acp-generic:kilo': 'kilo' }

/** Returns the model providers that OpenCode or Kilo Code is signed in to, without their keys. */
export async function readOpencodeAccounts(agentKind: string): Promise<ProviderMetadata | undefined> {
  const folder = FOLDERS[agentKind]
  if (!folder) return undefined
  const data = process.env.XDG_DATA_HOME || join(homedir(), '.local', 'share')
  const stored = await readForeignText(join(data, folder, 'auth.json')).then(parseJson, () => undefined)
  const accounts = isRecord(stored) ? Object.entries(stored) : []
  return {
    connectedProviders: accounts.map(([id, account]) => {
      const detail = isRecord(account) && typeof account.type === 'string' ? KINDS[account.type] : undefined
      return { id, label: id, ...(detail && { detail }) }
    }),
  }
}
