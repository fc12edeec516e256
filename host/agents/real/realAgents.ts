import type { ThreadConfig } from '../../../renderer/contracts/records/threads/threadConfig.ts'
import type { Move } from './modelDialects.ts'

/** How to install an agent that uses the fake model service. */
export type AgentSetup = {
  kind: string
  /**
   * The npm package of the agent's own program. Some agents also need an adapter, a program that connects
   * them to the host. The host installs that itself.
   */
  npm: string
  version: string
  setUp(address: string): { env?: Record<string, string>; files?: Record<string, string | object> }
  run(command: string): Move
  /** The adapter's id in the registry, if the host doesn't find the agent without it. */
  adapter?: string
}

/** An agent that does whole conversations in the tests. The rest says what its tools are called. */
export type RealAgent = AgentSetup & {
  /** A config with which the agent asks before it changes anything. */
  config: Partial<ThreadConfig>
  write(path: string, content: string): Move
  /**
   * Makes the model call `spawn_agent` of `crossagents`, the host's MCP server for delegating work. Missing
   * for Gemini, which starts no MCP server in an untrusted folder, and for Qwen, whose model must search for
   * such a tool first.
   */
  spawn?(input: object): Move
  /** Makes the model call a tool of the host's browser server. */
  browse?(tool: string, input: object): Move
  delegate?(prompt: string): Move
  /** Makes the model ask the user several questions at once. */
  ask?(input: object): Move
  /** Makes the model start a workflow, a script that runs further agents. */
  workflow?(script: string): Move
  /**
   * Set for agents that accept messages while they work, and whose program runs behind an adapter. One test
   * needs the first, another one the second.
   */
  steers?: true
  /** Tools that the model also gets in one-off tasks. They can't do anything there. */
  uselessTools?: string[]
  /** Settings with which the agent may run commands without asking. */
  trusting?: Record<string, string | object>
}

const description = 'A step of the test'
const KEY = 'not-a-key'

const opencodeSettings = (address: string, rest: object) => ({
  model: 'local/stand-in',
  provider: {
    local: {
      npm: '@ai-sdk/openai-compatible',
      options: { baseURL: `${address}/v1`, apiKey: KEY },
      models: { 'stand-in': { limit: { context: 100_000, output: 4000 }, cost: { input: 10, output: 10 } } },
    },
  },
  ...rest,
})

export const REAL_AGENTS: readonly RealAgent[] = [
  {
    kind: 'claude',
    npm: '@anthropic-ai/claude-code',
    version: '2.1.358',
    setUp: (address) => ({
      env: {
        ANTHROPIC_BASE_URL: address,
        ANTHROPIC_API_KEY: KEY,
        CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC: '1',
      },
    }),
    // Don't use Claude's automatic mode, which asks the model instead of the user whether a call is safe.
    config: { approvalPolicy: 'default' },
    spawn: (input) => ({ tool: 'mcp__crossagents__spawn_agent', input }),
    browse: (tool, input) => ({ tool: `mcp__browser__${tool}`, input }),
    run: (command) => ({ tool: 'Bash', input: { command, description } }),
    write: (file_path, content) => ({ tool: 'Write', input: { file_path, content } }),
    delegate: (prompt) => ({
      tool: 'Agent',
      input: { prompt, description, subagent_type: 'general-purpose', run_in_background: false },
    }),
    steers: true,
    ask: (input) => ({ tool: 'AskUserQuestion', input }),
    workflow: (script) => ({ tool: 'Workflow', input: { script } }),
    trusting: { '.claude/settings.json': { permissions: { allow: ['Bash'] } } },
  },
  {
    kind: 'codex',
    npm: '@openai/codex',
    version: '0.177.3',
    setUp: (address) => ({
      files: {
        '.codex/config.toml': [
          'model = "stand-in"',
          'model_provider = "local"',
          '[model_providers.local]',
          'name = "Local"',
          `base_url = "${address}/v1"`,
          'wire_api = "responses"',
        ].join('\n'),
      },
    }),
    config: { approvalPolicy: 'read-only' },
    spawn: (input) => ({ tool: 'spawn_agent', namespace: 'mcp__crossagents', input }),
    browse: (tool, input) => ({ tool, namespace: 'mcp__browser', input }),
    run: (cmd) => ({
      tool: 'exec_command',
      input: {
        cmd,
        yield_time_ms: 30_000,
        sandbox_permissions: 'require_escalated',
        justification: description,
      },
    }),
    write: (path, content) => ({
      tool: 'exec_command',
      input: {
        cmd: `apply_patch <<'EOF'\n*** Begin Patch\n*** Add File: ${path}\n+${content}*** End Patch\nEOF`,
      },
    }),
    delegate: (message) => ({ tool: 'spawn_agent', namespace: 'multi_agent_v1', input: { message } }),
    steers: true,
    uselessTools: ['request_user_input'],
  },
  {
    kind: 'copilot',
    npm: '@github/copilot',
    version: '1.0.102',
    setUp: (address) => ({
      env: { COPILOT_PROVIDER_BASE_URL: `${address}/v1`, COPILOT_MODEL: 'stand-in', COPILOT_OFFLINE: 'true' },
    }),
    config: {},
    spawn: (input) => ({ tool: 'crossagents-spawn_agent', input }),
    browse: (tool, input) => ({ tool: `browser-${tool}`, input }),
    run: (command) => ({ tool: 'bash', input: { command, description } }),
    write: (path, file_text) => ({ tool: 'create', input: { path, file_text } }),
    delegate: (prompt) => ({
      tool: 'task',
      input: { prompt, description, name: 'helper', agent_type: 'general-purpose', mode: 'sync' },
    }),
  },
  {
    kind: 'gemini',
    npm: '@google/gemini-cli',
    version: '0.72.0',
    setUp: (address) => ({
      env: { GOOGLE_GEMINI_BASE_URL: address, GEMINI_API_KEY: KEY, GEMINI_MODEL: 'gemini-2.5-pro' },
      files: {
        '.gemini/settings.json': {
          security: { auth: { selectedType: 'gemini-api-key' } },
          privacy: { usageStatisticsEnabled: false },
        },
      },
    }),
    config: {},
    run: (command) => ({ tool: 'run_shell_command', input: { command, description } }),
    write: (file_path, content) => ({ tool: 'write_file', input: { file_path, content } }),
    trusting: {
      '.gemini/policies/all.toml':
        '[[rule]]\ntoolName = "run_shell_command"\ndecision = "allow"\npriority = 999\n',
    },
  },
  {
    kind: 'opencode',
    npm: 'opencode-ai',
    version: '1.19.5',
    setUp: (address) => ({
      env: { OPENCODE_DISABLE_MODELS_FETCH: '1' },
      files: {
        '.config/opencode/opencode.json': opencodeSettings(address, {
          permission: { bash: { '*': 'ask', 'echo *': 'allow' }, edit: 'ask' },
        }),
      },
    }),
    config: {},
    spawn: (input) => ({ tool: 'crossagents_spawn_agent', input }),
    browse: (tool, input) => ({ tool: `browser_${tool}`, input }),
    run: (command) => ({ tool: 'bash', input: { command, description } }),
    write: (filePath, content) => ({ tool: 'write', input: { filePath, content } }),
    delegate: (prompt) => ({ tool: 'task', input: { prompt, description, subagent_type: 'general' } }),
    trusting: {
      '.config/opencode/opencode.jsonc': {
        permission: { bash: 'allow' },
        agent: { build: { permission: { bash: 'allow' } } },
      },
    },
  },
  {
    kind: 'qwen',
    npm: '@qwen-code/qwen-code',
    version: '0.24.4',
    setUp: (address) => ({
      env: { OPENAI_BASE_URL: `${address}/v1`, OPENAI_API_KEY: KEY, OPENAI_MODEL: 'stand-in' },
      files: { '.qwen/settings.json': { privacy: { usageStatisticsEnabled: false } } },
    }),
    config: { approvalPolicy: 'default' },
    run: (command) => ({ tool: 'run_shell_command', input: { command, description, is_background: false } }),
    write: (file_path, content) => ({ tool: 'write_file', input: { file_path, content } }),
    delegate: (prompt) => ({
      tool: 'agent',
      input: { prompt, description, subagent_type: 'general-purpose', run_in_background: false },
    }),
    trusting: {
      '.qwen/settings.json': { privacy: { usageStatisticsEnabled: false }, tools: { approvalMode: 'yolo' } },
    },
  },
]

/** Agents that only do one-off tasks in the tests. */
export const WRITERS: readonly AgentSetup[] = [
  {
    kind: 'kimi',
    npm: '@moonshot-ai/kimi-code',
    version: '2.12.0',
    setUp: (address) => ({
      files: {
        '.kimi-code/config.toml': [
          'default_model = "local/stand-in"',
          '[providers.local]',
          'type = "openai"',
          `base_url = "${address}/v1"`,
          `api_key = "${KEY}"`,
          '[models."local/stand-in"]',
          'provider = "local"',
          'model = "stand-in"',
          'max_context_size = 100000',
        ].join('\n'),
      },
    }),
    run: (command) => ({ tool: 'Bash', input: { command, description } }),
  },
  {
    kind: 'pi',
    npm: '@earendil-works/pi-coding-agent',
    version: '1.11.0',
    adapter: 'pi-acp',
    setUp: (address) => ({
      env: { PI_OFFLINE: '1' },
      files: {
        '.pi/agent/models.json': {
          providers: {
            local: {
              baseUrl: `${address}/v1`,
              api: 'openai-completions',
              apiKey: KEY,
              models: [{ id: 'stand-in' }],
            },
          },
        },
        '.pi/agent/settings.json': { defaultProvider: 'local', defaultModel: 'stand-in' },
      },
    }),
    run: (command) => ({ tool: 'bash', input: { command } }),
  },
]
