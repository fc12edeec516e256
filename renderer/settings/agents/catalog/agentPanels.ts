/*
 * Maps an agent kind to the component of its settings panel. Each entry wraps a loader whose
 * dynamic `import()` names the panel's module, so this module has no static import of a panel. A
 * kind without an entry, such as `pi`, gives undefined, so the caller must handle an agent that
 * has no panel of its own.
 */
import type { ComponentType } from 'react'
import { createDeferredComponent } from '../../../shell/deferred/createDeferredComponent.tsx'
import type { AgentPanelProps } from '../panels/agentPanelProps.ts'

/**
 * Fixes the type of the props without calling the function, so the entries below pass only a
 * loader.
 */
const panel = createDeferredComponent<AgentPanelProps>

/**
 * The settings panel of each agent kind. Kept out of the catalog to avoid circular imports, because the
 * panels import the catalog.
 */
export const AGENT_PANELS: Readonly<Record<string, ComponentType<AgentPanelProps> | undefined>> = {
  claude: panel(() => import('../panels/claude/ClaudeSettingsPanel.tsx').then((m) => m.ClaudeSettingsPanel)),
  codex: panel(() => import('../panels/codex/CodexSettingsPanel.tsx').then((m) => m.CodexSettingsPanel)),
  cursor: panel(() => import('../panels/cursor/CursorSettingsPanel.tsx').then((m) => m.CursorSettingsPanel)),
  deepseek: panel(() =>
    import('../panels/deepseek/DeepseekSettingsPanel.tsx').then((m) => m.DeepseekSettingsPanel),
  ),
  devin: panel(() => import('../panels/devin/DevinSettingsPanel.tsx').then((m) => m.DevinSettingsPanel)),
  fx: panel(() => import('../panels/fx/FxSettingsPanel.tsx').then((m) => m.FxSettingsPanel)),
  gemini: panel(() => import('../panels/gemini/GeminiSettingsPanel.tsx').then((m) => m.GeminiSettingsPanel)),
  opencode: panel(() =>
    import('../panels/opencode/OpencodeSettingsPanel.tsx').then((m) => m.OpencodeSettingsPanel),
  ),
}
