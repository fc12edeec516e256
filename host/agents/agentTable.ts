/** How to run an agent that speaks the Agent Client Protocol over its standard input and output. */
export type AgentDefinition = {
  /** As clients name it. Agents that they know nothing special about begin with `acp-generic:`. */
  kind: string
  label: string
  /** Looked up on PATH. */
  command: string
  args: readonly string[]
  env?: Readonly<Record<string, string>>
  /** Where it comes from, for people who want it. */
  npm?: string
}

/** The agents this host looks for. To support another one, add a row. */
export const AGENTS: readonly AgentDefinition[] = [
  {
    kind: 'claude',
    label: 'Claude',
    command: 'claude-agent-acp',
    args: [],
    npm: '@agentclientprotocol/claude-agent-acp',
  },
  { kind: 'codex', label: 'Codex', command: 'codex-acp', args: [], npm: '@agentclientprotocol/codex-acp' },
  { kind: 'copilot', label: 'Copilot', command: 'copilot', args: ['--acp'], npm: '@github/copilot' },
  { kind: 'cursor', label: 'Cursor', command: 'cursor-agent', args: ['acp'] },
  { kind: 'factory', label: 'Factory', command: 'droid', args: ['exec', '--output-format', 'acp-daemon'] },
  { kind: 'gemini', label: 'Gemini', command: 'gemini', args: ['--acp'], npm: '@google/gemini-cli' },
  { kind: 'kimi', label: 'Kimi', command: 'kimi', args: ['acp'] },
  { kind: 'opencode', label: 'OpenCode', command: 'opencode', args: ['acp'], npm: 'opencode-ai' },
  { kind: 'pi', label: 'Pi', command: 'pi-acp', args: [], npm: 'pi-acp' },
  { kind: 'qoder', label: 'Qoder', command: 'qodercli', args: ['--acp'], npm: '@qoder-ai/qodercli' },
  { kind: 'qwen', label: 'Qwen', command: 'qwen', args: ['--acp'], npm: '@qwen-code/qwen-code' },
  {
    kind: 'acp-generic:auggie',
    label: 'Auggie',
    command: 'auggie',
    args: ['--acp'],
    npm: '@augmentcode/auggie',
  },
  { kind: 'acp-generic:cline', label: 'Cline', command: 'cline', args: ['--acp'], npm: 'cline' },
  { kind: 'acp-generic:goose', label: 'Goose', command: 'goose', args: ['acp'] },
  { kind: 'acp-generic:kilo', label: 'Kilo Code', command: 'kilocode', args: ['acp'], npm: '@kilocode/cli' },
  { kind: 'acp-generic:vibe', label: 'Vibe', command: 'vibe-acp', args: [] },
]
