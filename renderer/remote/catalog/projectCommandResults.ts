/** Hosts that answer a project command with the one project instead of all. Noted when a host is described. */
const hosts = new Set<string>()

export function setProjectCommandResults(connectionKey: string, isSupported: boolean): void {
  if (isSupported) hosts.add(connectionKey)
  else hosts.delete(connectionKey)
}

export const hasProjectCommandResults = (connectionKey: string): boolean => hosts.has(connectionKey)
