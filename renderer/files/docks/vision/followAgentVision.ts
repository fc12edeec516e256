import { shallow } from 'zustand/shallow'
import { declaresCapability } from '../../../contracts/records/hosts/hostEnvironment.ts'
import type { AgentVisionSnapshot } from '../../../contracts/records/threads/agentVision.ts'
import { hostAdapterForThreadId } from '../../../remote/adapters/hostAdapterFor.ts'
import { hasAgentVisionSender, watchAgentVision } from '../../../runtime/sockets/agentVision.ts'

const PAUSE_MS = 1000

type HostAdapter = NonNullable<ReturnType<typeof hostAdapterForThreadId>>

/**
 * Whether the host of each connection can report what an agent sees. Other hosts must not be asked, because
 * each refused request would be an error in the browser's console.
 */
const offers = new Map<string, boolean>()

async function showsAgentVision({ sessionKey, withClient }: HostAdapter): Promise<boolean> {
  const known = offers.get(sessionKey)
  if (known !== undefined) return known
  const does = declaresCapability(await withClient((client) => client.environment()), 'agentVision')
  offers.set(sessionKey, does)
  return does
}

/**
 * Reports what the thread's agent sees on the screen that it controls, or undefined if it sees nothing. Polls
 * the host until the host's stream has started. Includes pictures only with `preview`. Returns a function
 * that stops this.
 */
export function followAgentVision(
  threadId: string,
  preview: boolean,
  onChange: (snapshot: AgentVisionSnapshot | undefined) => void,
): () => void {
  const ending = new AbortController()
  const { signal } = ending
  let ownerId: string | undefined
  let unwatch: (() => void) | undefined
  let held: AgentVisionSnapshot | undefined
  let timer: ReturnType<typeof setTimeout> | undefined

  const isStreamed = () => unwatch !== undefined && hasAgentVisionSender(ownerId)
  function show(snapshot: AgentVisionSnapshot | undefined) {
    if (signal.aborted || (snapshot && shallow(held, snapshot))) return
    held = snapshot
    onChange(snapshot)
  }

  async function ask() {
    const host = hostAdapterForThreadId(threadId)
    if (!host || !(await showsAgentVision(host))) return
    const snapshot = await host.withClient((client) => client.agentVision(host.hostId, preview, signal))
    if (signal.aborted || !host.isCurrent()) return
    if (!isStreamed()) show(snapshot)
    if (!preview || snapshot?.streamVersion !== 1 || unwatch) return
    ownerId = host.connectionKey
    unwatch = watchAgentVision(ownerId, host.hostId, show)
  }

  async function next() {
    if (!isStreamed()) {
      await ask().catch(() => {
        if (!isStreamed()) show(undefined)
      })
    }
    if (!signal.aborted) timer = setTimeout(next, PAUSE_MS)
  }
  void next()
  return () => {
    ending.abort()
    clearTimeout(timer)
    unwatch?.()
  }
}
