import { homedir } from 'node:os'
import { join } from 'node:path'
import { readForeignText } from '../../files/readForeignFile.ts'
import { parseJson } from '../../../renderer/contracts/helpers/parseJson.ts'
import { isRecord } from '../../../renderer/contracts/helpers/isRecord.ts'
import type { ProviderMetadata } from '../../../renderer/contracts/records/agents/agentStatus.ts'

const KINDS: Record<string, string> = { api: 'API key', oauth: 'Subscription' }

/** The model providers that OpenCode is signed in to, without their keys. */
export async function readOpencodeAccounts(): Promise<ProviderMetadata> {
  const folder = process.env.XDG_DATA_HOME || join(homedir(), '.local', 'share')
  const stored = await readForeignText(join(folder, 'opencode', 'auth.json')).then(parseJson, () => undefined)
  const accounts = isRecord(stored) ? Object.entries(stored) : []
  return {
    connectedProviders: accounts.map(([id, account]) => {
      const detail = isRecord(account) && typeof account.type === 'string' ? KINDS[account.type] : undefined
      return { id, label: id, ...(detail && { detail }) }
    }),
  }
}
