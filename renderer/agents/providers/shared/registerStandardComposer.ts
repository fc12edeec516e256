/*
 * Registers composer controls and slash commands under one agent kind. A caller that passes only
 * the kind, as the Gemini module does, gets the default controls; the slash command setup is the
 * same whichever controls are passed.
 */
import { builtInSlashCommands, resolveBuiltInSlashAction } from '../../../composer/builtInSlashCommands.ts'
import { buildDefaultComposerControls } from '../../../composer/controls/builders.ts'
import {
  type ProviderComposerControls,
  registerProviderComposerControls,
  registerProviderSlashCommands,
} from '../../../composer/registries.ts'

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
