import { builtInSlashCommands, resolveBuiltInSlashAction } from '../../builtInSlashCommands.ts'
import { buildDefaultComposerControls } from '../../controls/builders.ts'
import {
  type ProviderComposerControls,
  registerProviderComposerControls,
  registerProviderSlashCommands,
} from '../../registries.ts'

/** Registers an agent's controls, and the built-in commands in addition to those of its session. */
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
