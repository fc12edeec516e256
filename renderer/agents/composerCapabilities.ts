/*
 * Combines an agent's capabilities with the options of its running session and then lets the
 * provider's manifest reshape them for the composer.
 */
import type { ProviderCapabilities } from '../contracts/records/agents/capabilities.ts'
import type { SessionConfigOption } from '../contracts/records/threads/thread.ts'
import { getProviderManifest } from './providerManifest.ts'
import { foldSessionConfigOptions } from './sessionCapabilities.ts'

/** Returns what the composer can offer for an agent, including the options of its running session. */
export function buildComposerCapabilities(
  kind: string,
  capabilities: ProviderCapabilities,
  sessionOptions: readonly SessionConfigOption[] | null | undefined,
): ProviderCapabilities {
  // The session options go in first, so the manifest's projection also applies to models that only
  // the session reported.
  return foldComposerCapabilities(kind, foldSessionConfigOptions(capabilities, sessionOptions))
}

export function foldComposerCapabilities(
  kind: string,
  capabilities: ProviderCapabilities,
): ProviderCapabilities {
  // Without a manifest or a projection, the capabilities pass through unchanged.
  return getProviderManifest(kind)?.projectComposerCapabilities?.(capabilities) ?? capabilities
}
