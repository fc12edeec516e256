import { declaresCapability } from '../../contracts/records/hosts/hostEnvironment.ts'
import { getManagedLoopbackHost, type ManagedLoopbackHost } from '../../runtime/managed/loopbackHost.ts'

/** The commands for projects and threads that a desktop window's own back end supports. */
export interface HostCatalogCapabilities {
  threadLaunchMetadata: boolean
  projectCommandResults: boolean
  flatThreadReorder: boolean
  experiments: boolean
  bulkThreadRemoval: boolean
}

const none: HostCatalogCapabilities = {
  threadLaunchMetadata: false,
  projectCommandResults: false,
  flatThreadReorder: false,
  experiments: false,
  bulkThreadRemoval: false,
}

/** The commands that the back end says it supports. It is asked once per connection, even if that fails. */
let probe: { seq: number; answer: Promise<HostCatalogCapabilities> } | undefined

export const hostSupportsProjectCommandResults = () => supports('projectCommandResults')
export const hostSupportsExperiments = () => supports('experiments')
export const hostSupportsBulkThreadRemoval = () => supports('bulkThreadRemoval')

async function supports(capability: keyof HostCatalogCapabilities): Promise<boolean> {
  const session = getManagedLoopbackHost()
  if (!session) return false
  if (probe?.seq !== session.seq) probe = { seq: session.seq, answer: ask(session) }
  const answer = await probe.answer
  // The result is invalid if the connection was replaced in the meantime.
  return getManagedLoopbackHost()?.seq === session.seq && answer[capability]
}

async function ask({ client }: ManagedLoopbackHost): Promise<HostCatalogCapabilities> {
  try {
    const host = await client.environment()
    const names = Object.keys(none) as (keyof HostCatalogCapabilities)[]
    return Object.fromEntries(
      names.map((name) => [name, declaresCapability(host, name)]),
    ) as unknown as HostCatalogCapabilities
  } catch {
    return none
  }
}
