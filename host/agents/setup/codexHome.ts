import { homedir } from 'node:os'
import { join } from 'node:path'
import { userEnvironment } from '../../terminals/userEnvironment.ts'
import type { AgentDefinition } from '../agentTable.ts'

/** Where Codex keeps its settings, its sessions and their goals. */
export const codexHome = ({ home, env }: Pick<AgentDefinition, 'home' | 'env'>): string =>
  home?.path ?? env?.CODEX_HOME ?? userEnvironment().CODEX_HOME ?? join(homedir(), '.codex')
