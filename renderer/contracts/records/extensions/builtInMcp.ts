import type { AgentEnvironment } from '../agents/agentEnvironment.ts'
import { resolveMcpScopeForMode, type ProviderCapabilities } from '../agents/capabilities.ts'
import type { OverrideMap, PresentationMode, ThreadConfig } from '../threads/threadConfig.ts'

export type BuiltInMcpServerId = 'browser' | 'crossagents' | 'chrome' | 'computer-use' | 'app-controls'

/** The MCP servers that a host can attach to an agent, with the names under which agents see their tools. */
export const BUILT_IN_MCP_SERVER_NAMES: Readonly<Record<BuiltInMcpServerId, string>> = {
  browser: 'browser',
  crossagents: 'crossagents',
  chrome: 'chrome',
  'computer-use': 'computer_use',
  'app-controls': 'quorvane',
}

export const BUILT_IN_MCP_SERVER_IDS = Object.keys(BUILT_IN_MCP_SERVER_NAMES) as readonly BuiltInMcpServerId[]

const names = (list: string): readonly string[] => list.trim().split(/\s+/)

/** The tools of each server, in the order in which the settings list them. */
export const BUILT_IN_MCP_TOOLS: Readonly<Record<BuiltInMcpServerId, readonly string[]>> = {
  browser: names(`
    api perform enable disable list_tabs new_tab open activate_tab close_tab navigate back forward reload
    get_url get_title screenshot query wait_for click dblclick focus type fill check uncheck select eval
    snapshot inspect get is find hover press wait scroll wait_for_url wait_for_text wait_for_js console
    requests cookies storage dialog frames addscript addstyle`),
  crossagents: names(`
    run_workflow list_agents get_agent spawn_agent list_routing_preferences set_routing_preference
    remove_routing_preference wait_for_agent get_status list_runs steer_agent cancel`),
  chrome: names(`
    status enable disable list_tabs open attach navigate reload get_url get_title screenshot perform back
    forward query wait_for click dblclick focus type fill check uncheck select eval snapshot get is find
    hover press wait scroll wait_for_url wait_for_text wait_for_js cookies storage frames`),
  'computer-use': names(`
    api enable disable list_apps list_windows launch_app get_window get_window_state find_elements
    invoke_element set_element_value activate_window perform click press_key type_text scroll drag`),
  'app-controls': names('quorvane_discover quorvane_read quorvane_run list_devices'),
}

export type BuiltInMcpToggles = Partial<
  Record<'browserMcp' | 'crossagentMcp' | 'chromeMcp' | 'computerUse', true>
>

/**
 * The member of a thread's configuration that enables each server. The server with the app's own controls has
 * no such member.
 */
const toggles = {
  browser: 'browserMcp',
  crossagents: 'crossagentMcp',
  chrome: 'chromeMcp',
  'computer-use': 'computerUse',
} as const satisfies Partial<Record<BuiltInMcpServerId, keyof ThreadConfig>>

/** These MCP servers control programs on the machine's own desktop, which can't be reached from WSL. */
const needsDesktop: ReadonlySet<string> = new Set(['chrome', 'computer-use'])

export type BuiltInMcpRequest = {
  settings: { disabledBuiltInMcpServers: OverrideMap; enabledMcpServers: OverrideMap }
  capabilities: Pick<ProviderCapabilities, 'mcpScope'>
  mode: PresentationMode
  environment: AgentEnvironment
  /**
   * Servers to enable for a single launch, even if the agent doesn't declare support for them. Servers that
   * the user has disabled stay disabled.
   */
  overrides?: OverrideMap | undefined
  pluginServerIds?: readonly string[] | undefined
}

export function resolveBuiltInMcpToggles(request: BuiltInMcpRequest): BuiltInMcpToggles {
  const { settings, overrides = {}, pluginServerIds = [] } = request
  const reachable = resolveMcpScopeForMode(request.capabilities.mcpScope, request.mode) !== 'none'
  const isOn = (id: string) => {
    if (settings.disabledBuiltInMcpServers[id]) return false
    if (overrides[id]) return true
    const wanted = pluginServerIds.includes(id) || settings.enabledMcpServers[id] === true
    return wanted && reachable && !(needsDesktop.has(id) && request.environment.kind === 'wsl')
  }
  return Object.fromEntries(
    Object.entries(toggles).flatMap(([id, toggle]) => (isOn(id) ? [[toggle, true]] : [])),
  )
}
