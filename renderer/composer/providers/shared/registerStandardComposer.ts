import { builtInSlashCommands, resolveBuiltInSlashAction } from '../../builtInSlashCommands.ts'
import { buildDefaultComposerControls } from '../../controls/builders.ts'
import {
  type ProviderComposerControls,
  registerProviderComposerControls,
  registerProviderSlashCommands,
} from '../../registries.ts'

/** An agent's controls, and our own commands beside those of its session. */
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
