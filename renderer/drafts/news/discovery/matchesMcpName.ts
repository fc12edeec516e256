/**
 * Whether a tool belongs to an MCP server. Agents use several formats: `id`, `id__tool`, `id.tool` and
 * `mcp__id__tool`.
 */
export function matchesMcpName(name: string, serverId: string): boolean {
  const [used, id] = [name.trim().toLowerCase(), serverId.toLowerCase()]
  return used === id || [`${id}__`, `${id}.`, `mcp__${id}__`].some((prefix) => used.startsWith(prefix))
}
