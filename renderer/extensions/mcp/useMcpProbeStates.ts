import { useEffect, useEffectEvent, useRef, useState } from 'react'
import type { McpProbeErrorCode, McpProbeResult } from '../../contracts/records/extensions/mcpProbe.ts'
import type { McpServerConfig } from '../../contracts/records/extensions/mcpServer.ts'
import type { ProjectLocation } from '../../contracts/records/projects/location.ts'
import { translateErrorMessage } from '../../frame/text/describeError.ts'
import { callHost } from '../../runtime/bridge.ts'

export type McpProbeState =
  | { status: 'idle' | 'disabled' | 'checking' | 'auth-required' }
  | { status: 'connected'; toolCount: number; tools: readonly string[] }
  | { status: 'unavailable'; errorCode: Exclude<McpProbeErrorCode, 'auth-required'>; message?: string }

type Probe = (server: McpServerConfig) => Promise<McpProbeResult>

/**
 * Checks whether each MCP server responds. With `probeByHand`, which is set for paired hosts, a server is
 * only checked when `probe` is called.
 */
export function useMcpProbeStates(
  servers: readonly McpServerConfig[],
  projectLocation?: ProjectLocation,
  probeByHand?: Probe,
) {
  const [states, setStates] = useState<Readonly<Record<string, McpProbeState>>>({})
  /**
   * The last check of each server, by server id, with the configuration that was checked. Each check adds a
   * new object, by which late results of earlier checks are recognized and ignored.
   */
  const seen = useRef(new Map<string, { configKey: string }>())
  const configKeyOf = (server: McpServerConfig) => JSON.stringify([server, projectLocation ?? null])

  function start(server: McpServerConfig, asks: boolean): void {
    const entry = { configKey: configKeyOf(server) }
    seen.current.set(server.id, entry)
    const show = (state: McpProbeState) => {
      if (seen.current.get(server.id) === entry) setStates((known) => ({ ...known, [server.id]: state }))
    }
    if (!server.enabled) return show({ status: 'disabled' })
    if (!asks) return show({ status: 'idle' })
    show({ status: 'checking' })
    const ask = async () => probeByHand?.(server) ?? callHost('probeMcpServer', { server, projectLocation })
    ask().then(
      (result) => show(mapMcpProbeResult(result)),
      (error: unknown) =>
        show({
          status: 'unavailable',
          errorCode: 'probe-unavailable',
          // The check itself has failed, for example because the server's secrets are locked. So it is
          // unknown whether the server responds.
          message: translateErrorMessage(error),
        }),
    )
  }

  const follow = useEffectEvent(() => {
    for (const id of seen.current.keys())
      if (!servers.some((server) => server.id === id)) seen.current.delete(id)
    for (const server of servers) {
      const known = seen.current.get(server.id)
      if (!known && probeByHand) seen.current.set(server.id, { configKey: configKeyOf(server) })
      else if (known?.configKey !== configKeyOf(server)) start(server, !probeByHand)
    }
    setStates((known) => {
      const kept = Object.entries(known).filter(([id]) => seen.current.has(id))
      return kept.length === Object.keys(known).length ? known : Object.fromEntries(kept)
    })
  })
  const listKey = servers.map(configKeyOf).join()
  useEffect(() => follow(), [listKey])

  return { states, probe: (server: McpServerConfig) => start(server, true) }
}

export function mapMcpProbeResult(result: McpProbeResult): McpProbeState {
  if (result.status === 'available')
    return { status: 'connected', toolCount: result.toolCount, tools: result.tools ?? [] }
  if (result.status === 'auth-required') return { status: 'auth-required' }
  const code = result.error?.code ?? 'connection-failed'
  return { status: 'unavailable', errorCode: code === 'auth-required' ? 'connection-failed' : code }
}
