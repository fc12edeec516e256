import { builtInSlashCommands, resolveBuiltInSlashAction } from '../../builtInSlashCommands.ts'
import { buildDefaultComposerControls } from '../../controls/builders.ts'
import {
  type ProviderComposerControls,
  registerProviderComposerControls,
  registerProviderSlashCommands,
} from '../../registries.ts'

/**
 * Registers the composer's controls for an agent, and the slash commands that the composer handles itself.
 * The agent's own commands are listed, too.
 */
export function registerStandardComposer(
  kind: string,
  controls: ProviderComposerControls = buildDefaultComposerControls,
): void {
  registerProviderComposerControls(kind, controls)
  registerProviderSlashCommands(kind, {
    buildCommands: builtInSlashCommands,
    includeSessionCommands: true,
    resolveLocalAction: resolveBuiltInSlashAction,
  })
}
