import { type ClientContext, RequestError } from '@agentclientprotocol/sdk/unstable'
import { isRecord, type Fields } from '../../renderer/contracts/helpers/isRecord.ts'
import { parseJson } from '../../renderer/contracts/helpers/parseJson.ts'
import type { ThreadConfig } from '../../renderer/contracts/records/threads/threadConfig.ts'
import { discardFolder } from '../discardFolder.ts'
import { HostError } from '../http/hostError.ts'
import { userEnvironment } from '../terminals/userEnvironment.ts'
import { keepsTools } from './agentErrorMessage.ts'
import { startAgentProcess } from './agentProcess.ts'
import type { AgentDefinition } from './agentTable.ts'
import type { Errand } from './askOnce.ts'
import { makeTaskFolder } from './taskFolders.ts'
import { wellFormed } from './wellFormed.ts'

/**
 * The adapter passes everything after `cli` on to Codex. A session can't disable the program that runs a
 * model's scripts, because Codex starts it for all sessions.
 */
const ARGS = ['cli', 'app-server', '-c', 'features.code_mode_host=false']

/**
 * Features that only concern the connection to Codex's service. All others are disabled, because any of them
 * may give the model a tool. One of them would also make Codex retry forever if the service can't be reached.
 */
const KEPT_FEATURES = ['fast_mode', 'respect_system_proxy', 'system_proxy_fallback']

type Item = { type: string; text?: string }
type Turn = { status: string; error?: { message: string } | null }

/**
 * Asks Codex a single question, without giving it any tools. Throws if this version of Codex would keep some.
 *
 * This uses the protocol of Codex's app server. Over ACP, Codex's adapter would also ask for a title of the
 * session. It does so in a second session, which quotes the question and has all tools.
 */
export async function askCodex(errand: Errand): Promise<string> {
  const { definition, prompt, host, signal } = errand
  const cwd = await makeTaskFolder(host)
  let answer = ''
  let end = (_turn: Turn) => {}
  const ended = new Promise<Turn>((resolve) => (end = resolve))
  try {
    const { agent, exited, explain, stop } = await startAgentProcess({
      definition: { ...definition, args: [...definition.args, ...ARGS] },
      isAppServer: true,
      cwd,
      capabilities: {},
      appVersion: host.appVersion,
      signal,
      handlers: (app) =>
        app
          .onNotification('item/completed', read<{ item: Item }>, ({ params: { item } }) => {
            // The answer is the last message. Some models first say what they are about to do.
            if (item.type === 'agentMessage') answer = item.text ?? ''
          })
          .onNotification('turn/completed', read<{ turn: Turn }>, ({ params }) => end(params.turn)),
    })
    try {
      await agent.request('turn/start', {
        ...(await openSession(agent, errand, cwd)),
        input: [{ type: 'text', text: wellFormed(prompt) }],
      })
      const turn = await Promise.race([ended, exited.then(() => undefined)])
      if (turn?.status !== 'completed') throw new Error(turn?.error?.message)
      return answer.trim()
    } catch (error) {
      throw await explain(error)
    } finally {
      await stop()
    }
  } finally {
    await discardFolder(cwd)
  }
}

const read = <Params>(params: unknown) => params as Params

/** Opens a session without tools. */
async function openSession(agent: ClientContext, { definition, config }: Errand, cwd: string) {
  const { account, requiresOpenaiAuth } = await agent.request<Account>('account/read', {})
  // Codex would send the question even without an account.
  if (requiresOpenaiAuth && !account)
    throw new HostError(502, 'agent_failed', `${definition.label} needs you to sign in.`)
  const settings = { ...settingsOfService(definition), ...(await settingsWithoutTools(agent, cwd)) }
  const opening = agent.request<Opened>('thread/start', {
    cwd,
    // Codex keeps no record of the session.
    ephemeral: true,
    // Without an environment, no tool can reach files or run commands.
    environments: [],
    sandbox: 'read-only',
    config: settings,
    modelProvider: variablesOf(definition).MODEL_PROVIDER,
  })
  // Older versions of Codex reject the settings, or don't confirm that there is no environment.
  const { thread, model } = await opening.catch((error: unknown) => {
    throw error instanceof RequestError ? keepsTools(definition) : error
  })
  if (thread.environments?.length !== 0) throw keepsTools(definition)
  return { threadId: thread.id, ...(await chooseModel(agent, config, model)) }
}

type Account = { account: unknown; requiresOpenaiAuth: boolean }
type Opened = { thread: { id: string; environments?: unknown[] }; model: string }

const variablesOf = ({ env, secretEnv }: AgentDefinition): NodeJS.ProcessEnv => ({
  ...userEnvironment(),
  ...env,
  ...secretEnv,
})

/**
 * Returns the settings for Codex's adapter that decide which service gets the question. Others could enable
 * tools.
 */
function settingsOfService(definition: AgentDefinition): Fields {
  const settings = parseJson(variablesOf(definition).CODEX_CONFIG ?? '')
  const isOfService = (key: string) => /^(?:model|openai_|chatgpt_)/.test(key)
  return Object.fromEntries(
    Object.entries(isRecord(settings) ? settings : {}).filter(([key]) => isOfService(key)),
  )
}

/**
 * Returns settings that disable Codex's features and what the user has added to it. Codex would even follow a
 * skill if a quoted script has a variable with the skill's name, such as `$deploy`.
 */
async function settingsWithoutTools(agent: ClientContext, cwd: string): Promise<Fields> {
  const [{ data: features }, { config }, { data: folders }] = await Promise.all([
    agent.request<{ data: { name: string; enabled: boolean }[] }>('experimentalFeature/list', {}),
    agent.request<{ config: { mcp_servers?: Fields | null } }>('config/read', { cwd }),
    agent.request<{ data: { skills: { name: string }[] }[] }>('skills/list', { cwds: [cwd] }),
  ])
  const unwanted = features.filter(({ name, enabled }) => enabled && !KEPT_FEATURES.includes(name))
  const servers = Object.keys(config.mcp_servers ?? {})
  const skills = folders.flatMap((folder) => folder.skills)
  return {
    agents: { enabled: false },
    features: Object.fromEntries(unwanted.map(({ name }) => [name, false])),
    mcp_servers: Object.fromEntries(servers.map((name) => [name, { enabled: false }])),
    notify: [],
    orchestrator: { skills: { enabled: false } },
    skills: { config: skills.map(({ name }) => ({ name, enabled: false })) },
    web_search: 'disabled',
  }
}

type CodexModel = {
  model: string
  supportedReasoningEfforts?: { reasoningEffort: string }[]
  additionalSpeedTiers?: string[]
}

/** Returns the model, effort and speed of the config, as far as Codex offers them. */
async function chooseModel(agent: ClientContext, { model, effort, fast }: ThreadConfig, usual: string) {
  const { data } = await agent.request<{ data: CodexModel[] }>('model/list', {})
  const offered = (id: string | undefined) => data.find((each) => each.model === id)
  const chosen = offered(model) ?? offered(usual)
  const hasEffort = chosen?.supportedReasoningEfforts?.some(({ reasoningEffort: id }) => id === effort)
  return {
    model: chosen?.model ?? usual,
    ...(hasEffort && { effort }),
    ...(fast && chosen?.additionalSpeedTiers?.includes('fast') && { serviceTier: 'fast' }),
  }
}
