import type { AgentProfile } from '../../renderer/contracts/records/agents/agentProfile.ts'

/** How to run an agent that speaks the Agent Client Protocol over its standard input and output. */
export type AgentDefinition = {
  /** As clients name it. Agents that they know nothing special about begin with `acp-generic:`. */
  kind: string
  label: string
  /** Looked up among the host's own copies, then on PATH. */
  command: string
  args: readonly string[]
  env?: Readonly<Record<string, string>>
  /** Only the process gets these: `env` also goes out to clients, for a sign-in in a terminal. */
  secretEnv?: Readonly<Record<string, string>>
  /** How many sign-ins and sign-outs there had been. One that runs keeps the account with which it was started. */
  signIns?: number
  /** The row stands for this profile of an agent. */
  profile?: AgentProfile
  /** The folder of its own in which it keeps its settings, and those that the host sets in its `config.toml`. */
  home?: { path: string; config?: Readonly<Record<string, unknown>> }
  /** As it was installed, whatever the program says of itself. */
  version?: string
  /** Told to the agent with each session that it opens. */
  sessionMeta?: Record<string, unknown>
  /** The package from which the host can install and update the command. */
  npm?: string
  /** The name under which clients ask for its installation. */
  registryId?: string
  /** The command is an adapter: it drives this program of the user's, and learns from the variable where that is. */
  adapts?: { program: string; variable: string }
  /** The program that shows the agent's own interface when it is run without arguments. */
  interactive?: string
  /** What that program is told of the user's settings. The adapter learns of them in other ways. */
  interactiveArgs?: readonly string[]
  /** What that program shows over a field for the reason once a sub-agent's question is answered with a no. */
  interactiveAsksWhy?: string
  /**
   * How that program takes an id for its session, and goes on with it later. One that takes none writes down its sessions as
   * Codex does. With a folder's option, it doesn't ask where to go on. It refuses for several reasons: what it says when
   * there is no such session tells that one from the others. `toldBy`: how it is brought to tell which one it is in.
   */
  interactiveSessions?: {
    begin?: string
    resume: string
    folder?: string
    saysMissing: string
    toldBy?: 'hook' | 'plugin'
  }
  /** How it runs with no tools at all. Without this it is given no errands. `npm run test:agents` shows that it works. */
  withoutTools?: WithoutTools
  /** When it is told to stop, the command that it runs goes on. */
  leavesCommandsRunning?: true
  /** A turn goes on with the permissions that it began with, whatever the session is set to meanwhile. */
  permitsByTurn?: true
  /** It knows no MCP servers, and gets their tools from a module in its own process. */
  loadsMcpModule?: true
  /** An MCP server of its own settings wins over one of the same name that it is given, as with Codex. */
  prefersOwnServers?: true
  /** It writes what the account's plan allows into the record of its session, as Codex does. */
  recordsLimits?: true
  /** What its sub-agents use up stands in the records of their sessions alone, as with Codex. */
  recordsSubAgents?: true
  /** It works towards a goal over many turns when it is given one, and keeps it beside its sessions, as Codex does. */
  keepsGoals?: true
  /** Its program's own remarks come as words of its model, in the manner of this agent. */
  speaksAsModel?: 'copilot' | 'pi'
  /** Where its program or Node.js is too old, it never answers. With MCP servers of the user, it may take as long as they do. */
  opensWithinMs?: number
  /** It tells nothing of a turn that failed, and writes down why in the record of its session, as Pi does. */
  recordsFailures?: true
  /** By `terminal_output` it tells all that a command has printed. With others, that is what came since the last. */
  retellsOutput?: true
  /** It listens on a port, and only there do its sub-agents ask for permission, as OpenCode's do. */
  asksOnPort?: true
  /** It lists the sessions of one folder at a time, as Qwen does. */
  listsOneFolder?: true
  /** A session goes on in the folder where it began, whatever folder it is taken up with. */
  staysInFolder?: true
  /** A message is a command to it when that stands last. Others want it first. */
  readsCommandLast?: true
  /** It takes each message that begins with a slash for a command, and drops those that it doesn't know without a word. */
  dropsUnknownCommands?: true
  /** What it is told while it asks the user something, it reads only after its turn, if at all. */
  isDeafWhileAsking?: true
  /** Its answer counts the tokens of its sub-agents only by model. */
  countsByModel?: true
  /** The tokens that it tells are those since its start, not those of the turn. */
  sumsTokens?: true
}

export type WithoutTools = Partial<Pick<AgentDefinition, 'args' | 'env' | 'sessionMeta'>> & {
  /** Put into the folder in which it runs, by name. */
  files?: Readonly<Record<string, string>>
  /** How it has no tools in a session beside a thread that has them. Without this, errands get a process of their own. */
  besideThread?: {
    files?: Readonly<Record<string, string>>
    /** The session must be in this mode, or it has tools all the same. */
    mode?: string
    /** While it opens a session, its others get no further. */
    holdsUpTurns?: true
  }
}

/** An agent of its own, since the user may have given OpenCode's usual ones rights that outrank a general rule. */
const OPENCODE_ERRANDS = JSON.stringify({
  default_agent: 'quorvane-errand',
  agent: { 'quorvane-errand': { mode: 'primary', permission: { '*': 'deny' } } },
})

/** OpenCode, and what is made from it. */
const ofOpenCode = (name: 'opencode' | 'kilo'): Partial<AgentDefinition> => ({
  asksOnPort: true,
  permitsByTurn: true,
  staysInFolder: true,
  dropsUnknownCommands: true,
  withoutTools: {
    env: { [`${name.toUpperCase()}_CONFIG_CONTENT`]: OPENCODE_ERRANDS },
    besideThread: {
      files: { [`${name}.json`]: OPENCODE_ERRANDS },
      mode: 'quorvane-errand',
      holdsUpTurns: true,
    },
  },
})

/** The agents this host looks for. To support another one, add a row, with the command that its makers document. */
export const AGENTS: readonly AgentDefinition[] = [
  {
    kind: 'claude',
    label: 'Claude',
    command: 'claude-agent-acp',
    interactive: 'claude',
    interactiveSessions: {
      begin: '--session-id',
      resume: '--resume',
      saysMissing: 'No conversation found',
      toldBy: 'hook',
    },
    args: [],
    npm: '@agentclientprotocol/claude-agent-acp',
    registryId: 'claude-acp',
    adapts: { program: 'claude', variable: 'CLAUDE_CODE_EXECUTABLE' },
    readsCommandLast: true,
    retellsOutput: true,
    isDeafWhileAsking: true,
    countsByModel: true,
    withoutTools: {
      sessionMeta: { claudeCode: { options: { tools: [], strictMcpConfig: true } } },
      besideThread: {},
    },
  },
  {
    kind: 'codex',
    label: 'Codex',
    command: 'codex-acp',
    interactive: 'codex',
    interactiveSessions: { resume: 'resume', folder: '--cd', saysMissing: 'No saved session found' },
    args: [],
    npm: '@agentclientprotocol/codex-acp',
    registryId: 'codex-acp',
    adapts: { program: 'codex', variable: 'CODEX_PATH' },
    // Else its first turn begins without the servers that take a moment to start. Codex itself gives them as long.
    sessionMeta: { mcpStartupAwaitTimeoutMs: 10_000 },
    leavesCommandsRunning: true,
    permitsByTurn: true,
    prefersOwnServers: true,
    recordsLimits: true,
    recordsSubAgents: true,
    keepsGoals: true,
  },
  {
    kind: 'copilot',
    label: 'Copilot',
    command: 'copilot',
    interactive: 'copilot',
    args: ['--acp'],
    npm: '@github/copilot',
    registryId: 'github-copilot-cli',
    sumsTokens: true,
    speaksAsModel: 'copilot',
    // An empty list would mean all of them.
    withoutTools: { args: ['--disable-builtin-mcps', '--available-tools', 'none'] },
  },
  { kind: 'cursor', label: 'Cursor', command: 'cursor-agent', interactive: 'cursor-agent', args: ['acp'] },
  { kind: 'deepseek', label: 'DeepSeek', command: 'dsh', args: ['--profile', 'acp'] },
  {
    kind: 'factory',
    label: 'Factory',
    command: 'droid',
    interactive: 'droid',
    args: ['exec', '--output-format', 'acp-daemon'],
    npm: 'droid',
  },
  {
    kind: 'gemini',
    label: 'Gemini',
    command: 'gemini',
    interactive: 'gemini',
    args: ['--acp'],
    npm: '@google/gemini-cli',
    registryId: 'gemini',
    withoutTools: {
      args: ['--admin-policy', 'no-tools.toml'],
      files: { 'no-tools.toml': '[[rule]]\ntoolName = "*"\ndecision = "deny"\npriority = 999\n' },
    },
  },
  { kind: 'grok', label: 'Grok', command: 'grok', args: ['agent', 'stdio'] },
  {
    kind: 'kimi',
    label: 'Kimi',
    command: 'kimi',
    interactive: 'kimi',
    args: ['acp'],
    npm: '@moonshot-ai/kimi-code',
  },
  {
    kind: 'opencode',
    label: 'OpenCode',
    command: 'opencode',
    interactive: 'opencode',
    interactiveSessions: { resume: '--session', saysMissing: 'Session not found', toldBy: 'plugin' },
    interactiveAsksWhy: 'Tell OpenCode what to do differently',
    args: ['acp'],
    npm: 'opencode-ai',
    registryId: 'opencode',
    ...ofOpenCode('opencode'),
  },
  {
    kind: 'pi',
    label: 'Pi',
    command: 'pi-acp',
    args: [],
    npm: 'pi-acp',
    registryId: 'pi-acp',
    loadsMcpModule: true,
    speaksAsModel: 'pi',
    recordsFailures: true,
    opensWithinMs: 45_000,
  },
  {
    kind: 'qoder',
    label: 'Qoder',
    command: 'qodercli',
    args: ['--acp'],
    npm: '@qoder-ai/qodercli',
    registryId: 'qoder',
  },
  {
    kind: 'qwen',
    label: 'Qwen',
    command: 'qwen',
    interactive: 'qwen',
    args: ['--acp'],
    npm: '@qwen-code/qwen-code',
    listsOneFolder: true,
  },
  {
    kind: 'acp-generic:auggie',
    label: 'Auggie',
    command: 'auggie',
    args: ['--acp'],
    npm: '@augmentcode/auggie',
  },
  { kind: 'acp-generic:cline', label: 'Cline', command: 'cline', args: ['--acp'], npm: 'cline' },
  { kind: 'acp-generic:goose', label: 'Goose', command: 'goose', args: ['acp'] },
  {
    kind: 'acp-generic:kilo',
    label: 'Kilo Code',
    command: 'kilocode',
    args: ['acp'],
    npm: '@kilocode/cli',
    ...ofOpenCode('kilo'),
  },
  { kind: 'acp-generic:vibe', label: 'Vibe', command: 'vibe-acp', args: [] },
]
