import type { AgentProfile } from '../../renderer/contracts/records/agents/agentProfile.ts'

/** How to run an agent that speaks the Agent Client Protocol over its standard input and output. */
export type AgentDefinition = {
  /**
   * The id that clients use for the agent. Agents without special support
   * have ids that begin with `acp-generic:`.
   */
  kind: string
  label: string
  /** The agent's program. The host first looks for a copy that it has installed itself, then on PATH. */
  command: string
  args: readonly string[]
  env?: Readonly<Record<string, string>>
  /**
   * Environment variables that only the agent's process gets. Those in `env` are also sent to clients, which
   * need them for signing in through a terminal.
   */
  secretEnv?: Readonly<Record<string, string>>
  /**
   * How often the user has signed in or out so far. A running agent keeps the account of its start, so it's
   * restarted when this number has changed.
   */
  signIns?: number
  /** Set if this definition is for one of the user's profiles of an agent. */
  profile?: AgentProfile
  /** The agent's own settings folder, and the values that the host writes into its `config.toml`. */
  home?: { path: string; config?: Readonly<Record<string, unknown>> }
  /** The installed version. It takes precedence over the version that the program reports. */
  version?: string
  /** Sent to the agent as `_meta` whenever it opens a session. */
  sessionMeta?: Record<string, unknown>
  /** The package from which the host can install and update the command. */
  npm?: string
  /** The oldest version of Node.js that can run the package, if the host itself also runs on older ones. */
  oldestNode?: string
  /** The id that clients use to install the agent. */
  registryId?: string
  /**
   * Set if the command is an adapter, which connects the host to this program. The user has installed the
   * program, and the variable tells the adapter where it is.
   */
  adapts?: { program: string; variable: string }
  /** Arguments that make the command show a code in the terminal, with which the user signs in. */
  codeSignInArgs?: string[]
  /** The program that shows the agent's own interface when it is run without arguments. */
  interactive?: string
  /**
   * Arguments that pass the user's settings to the agent when it shows its own interface in a terminal. In
   * all other cases, the host passes the settings differently.
   */
  interactiveArgs?: readonly string[]
  /** The text with which the agent's own interface asks why the user has rejected a sub-agent's question. */
  interactiveAsksWhy?: string
  /** How to start and resume a session in the agent's own interface. */
  interactiveSessions?: {
    /** The command-line option for the id of a new session. */
    begin?: string
    /** The command-line option for the id of the session to resume. */
    resume: string
    /** The command-line option for a resumed session's folder. Without it, the agent would ask for one. */
    folder?: string
    /** What the agent prints if the session doesn't exist, as opposed to other failures. */
    saysMissing: string
    /**
     * How the agent's own interface reports to the host which session it shows. If undefined, the host finds
     * the session in the records that Codex writes.
     */
    toldBy?: 'hook' | 'plugin'
  }
  /**
   * How to run the agent without any tools. Without this, it gets no one-off tasks, such as writing a title.
   * `npm run test:agents` checks that it works.
   */
  withoutTools?: WithoutTools
  /** Commands keep running when the agent is told to stop. */
  leavesCommandsRunning?: true
  /** A turn keeps the permissions that it began with. Later changes apply to the next turn. */
  permitsByTurn?: true
  /** The agent doesn't support MCP servers. It gets their tools from a module in its own process. */
  loadsMcpModule?: true
  /**
   * An MCP server in the agent's own settings overrides the host's server of the same name, as with Codex.
   */
  prefersOwnServers?: true
  /** The agent writes the limits of the account's plan into the records of its sessions, as Codex does. */
  recordsLimits?: true
  /** The tokens that sub-agents use are only in the records of their sessions, as with Codex. */
  recordsSubAgents?: true
  /** The agent records which messages its model has read, but doesn't report it, as with Codex. */
  recordsMessages?: true
  /**
   * The agent can work towards a goal over many turns, and stores the
   * goal beside its sessions, as Codex does.
   */
  keepsGoals?: true
  /**
   * Set if the agent's program sends its own remarks, such as errors, as if its model had written them. The
   * value says whose wording to look for.
   */
  speaksAsModel?: 'copilot' | 'pi'
  /**
   * The time limit for opening a session. Without a limit, the host would wait forever if the agent's program
   * or Node.js is too old, because the agent then never answers. There is no limit if the agent uses MCP
   * servers of the user, which may take as long as they like to start.
   */
  opensWithinMs?: number
  /** The agent doesn't report why a turn has failed, but writes it into the session's record, as Pi does. */
  recordsFailures?: true
  /**
   * The agent's `terminal_output` always has everything that a command has printed. Other agents only send
   * what is new.
   */
  retellsOutput?: true
  /** The agent listens on a port, and its sub-agents ask for permission only there, as with OpenCode. */
  asksOnPort?: true
  /** The agent lists the sessions of one folder at a time, as Qwen does. */
  listsOneFolder?: true
  /** A resumed session stays in the folder where it began, even if the host resumes it in another one. */
  staysInFolder?: true
  /** The agent expects a command at the end of a message. Others expect it at the start. */
  readsCommandLast?: true
  /**
   * The agent takes every message that begins with a slash for a command, and silently drops it if there is
   * no such command.
   */
  dropsUnknownCommands?: true
  /**
   * While the agent waits for the user's answer, it doesn't read messages. It
   * reads them after its turn, if at all.
   */
  isDeafWhileAsking?: true
  /** The agent's answer includes the tokens of sub-agents only in its counts per model. */
  countsByModel?: true
  /** The agent reports the tokens since its start, not those of the turn. */
  sumsTokens?: true
}

export type WithoutTools = Partial<Pick<AgentDefinition, 'args' | 'env' | 'sessionMeta'>> & {
  /** Files to create in the folder where the agent runs, by name. */
  files?: Readonly<Record<string, string>>
  /** One-off tasks use the protocol of Codex's app server instead of ACP (`askCodex.ts`). */
  usesAppServer?: true
  /**
   * How to open a session without tools in the process of a thread that has tools. Without this, each one-off
   * task gets its own process.
   */
  besideThread?: {
    files?: Readonly<Record<string, string>>
    /** The session mode in which the agent has no tools. */
    mode?: string
    /** While the agent opens a session, its other sessions are blocked. */
    holdsUpTurns?: true
  }
}

/**
 * Defines an agent within OpenCode that has no tools, for one-off tasks. The user may have given OpenCode's
 * usual agents permissions that override a general ban.
 */
const OPENCODE_ERRANDS = JSON.stringify({
  default_agent: 'quorvane-errand',
  agent: { 'quorvane-errand': { mode: 'primary', permission: { '*': 'deny' } } },
})

/** Shared by OpenCode and the agents that are based on it. */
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

/**
 * A script that starts Pi without tools. The program that connects Pi to the host can't pass on arguments, but
 * can start such a script instead of Pi.
 */
const PI_WITHOUT_TOOLS =
  process.platform === 'win32'
    ? { name: '.\\pi-errand.cmd', text: '@pi --no-tools %*\r\n' }
    : { name: './pi-errand', text: '#!/bin/sh\nexec pi --no-tools "$@"\n' }

/**
 * The agents that this host looks for. To support another one, add a row with
 * the command that its makers document.
 */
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
    oldestNode: '22.15',
    registryId: 'codex-acp',
    adapts: { program: 'codex', variable: 'CODEX_PATH' },
    codeSignInArgs: ['cli', 'login', '--device-auth'],
    // Wait up to ten seconds for MCP servers, as Codex does by itself. Otherwise, the first turn would begin
    // without the servers that take a moment to start.
    sessionMeta: { mcpStartupAwaitTimeoutMs: 10_000 },
    leavesCommandsRunning: true,
    permitsByTurn: true,
    prefersOwnServers: true,
    recordsLimits: true,
    recordsSubAgents: true,
    recordsMessages: true,
    keepsGoals: true,
    withoutTools: { usesAppServer: true },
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
    // Name a tool that doesn't exist, because an empty list would allow all tools.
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
    withoutTools: {
      args: ['--agent-file', 'errand.md'],
      files: {
        'errand.md':
          '---\nname: quorvane-errand\ndescription: Answers without tools\ntools: []\n---\nAnswer the request.\n',
      },
    },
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
    withoutTools: {
      env: { PI_ACP_PI_COMMAND: PI_WITHOUT_TOOLS.name },
      files: { [PI_WITHOUT_TOOLS.name]: PI_WITHOUT_TOOLS.text },
    },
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
    // `--bare` ignores MCP servers and extensions, and leaves only the few tools that are excluded here. It also
    // ignores the user's permissions, so a tool of a newer version would have to ask, and the host refuses. And
    // it ignores the protocol of the user's provider, which is "openai" for all that Qwen suggests.
    withoutTools: {
      args: ['--bare', '--auth-type', 'openai', '--exclude-tools', 'Read,Edit,Bash,get_goal,update_goal'],
    },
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
