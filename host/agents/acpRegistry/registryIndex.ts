import * as z from 'zod'
import { parseJson } from '../../../renderer/contracts/helpers/parseJson.ts'
import { AcpRegistryAgentSchema } from '../../../renderer/contracts/records/agents/acpRegistry.ts'
import type { HostContext } from '../../hostContext.ts'
import { HostError } from '../../http/hostError.ts'
import { readHostValue, writeHostValue } from '../../store/hostValues.ts'
import { download } from './download.ts'

const { distribution } = AcpRegistryAgentSchema.shape
const link = z
  .url({ protocol: /^https?$/ })
  .optional()
  .catch(undefined)
const archive = distribution.shape.binary.unwrap().valueType.extend({ sha256: z.string().optional() })

/** Ids and versions are restricted, because they become names of folders. */
const ListedAgentSchema = AcpRegistryAgentSchema.extend({
  id: z.string().regex(/^[a-z\d][a-z\d._-]{0,63}$/),
  version: z.string().regex(/^\w[\w.+-]{0,63}$/),
  repository: link,
  website: link,
  icon: link,
  distribution: distribution.extend({ binary: z.record(z.string(), archive).optional() }),
})
export type ListedAgent = z.infer<typeof ListedAgentSchema>
export type RegistryIndex = { version: string; agents: ListedAgent[] }

const IndexSchema = z.object({ version: z.string().min(1), agents: z.array(z.unknown()) })
const LAST_GOOD = 'acp-registry-index'
const LIMITS = { maxBytes: 8 * 1024 * 1024, timeoutMs: 15_000 }

/** Reads the protocol's public list of agents. Falls back to the last good copy if the list can't be read. */
export async function readRegistryIndex(
  { settings, store }: HostContext,
  signal: AbortSignal,
): Promise<RegistryIndex> {
  const address = settings.read().acpRegistryUrl
  if (!address) return { version: '0', agents: [] }
  try {
    const index = parseIndex(await download(address, { ...LIMITS, signal }))
    writeHostValue(store, LAST_GOOD, { address, index })
    return index
  } catch (error) {
    signal.throwIfAborted()
    const kept = readHostValue<{ address: string; index: RegistryIndex }>(store, LAST_GOOD)
    if (kept?.address === address) return kept.index
    const reason = error instanceof HostError ? error.message : 'Check its address.'
    throw new HostError(502, 'registry_unreadable', `The agent registry could not be read. ${reason}`)
  }
}

function parseIndex(bytes: Buffer): RegistryIndex {
  const index = IndexSchema.safeParse(parseJson(bytes.toString('utf8'))).data
  if (!index) throw new HostError(502, 'registry_unreadable', "Its answer isn't a list of agents.")
  const agents = index.agents.flatMap((entry) => ListedAgentSchema.safeParse(entry).data ?? [])
  return {
    version: index.version,
    agents: agents.filter(({ id }, at) => agents.findIndex((other) => other.id === id) === at),
  }
}
