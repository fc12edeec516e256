/** Agents name the tools of a server in several ways: `id`, `id__tool`, `id.tool`, `mcp__id__tool`. */
export function matchesMcpName(name: string, serverId: string): boolean {
  const [used, id] = [name.trim().toLowerCase(), serverId.toLowerCase()]
  return used === id || [`${id}__`, `${id}.`, `mcp__${id}__`].some((prefix) => used.startsWith(prefix))
}
