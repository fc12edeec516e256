/*
 * Registers Codex's icon, runtime adapter, utility-task label and composer controls as side
 * effects of importing the module. Nothing is exported, so the module has to be imported for its
 * effect. The composer callback gets the context and returns the plan-mode controls first, then
 * the permission controls.
 */
import { msg } from '../../frame/text/t.ts'
import { registerUtilityTaskDefaults } from '../../agents/utilityTaskDefaults.ts'
import { buildPermissionPresetControl, type PermissionPreset } from './shared/buildPermissionPresetControl.ts'
import { offeredPolicyControls, planModeControls } from './shared/permissionControls.ts'
import { registerAdapterRuntime } from './shared/registerAdapterRuntime.ts'
import { registerGlyph } from './shared/registerGlyph.ts'
import { registerStandardComposer } from './shared/registerStandardComposer.ts'

/**
 * The first two presets share their approval policies and differ only in sandbox mode, so a policy
 * alone can't tell them apart.
 */
const PRESETS: PermissionPreset[] = [
  {
    id: 'read-only',
    label: msg('Read only'),
    hint: msg('Asks before every change'),
    approvalPolicies: ['on-request', 'untrusted'],
    sandboxModes: ['read-only'],
  },
  {
    id: 'workspace',
    label: msg('Supervised'),
    hint: msg('Works in the project, and asks before going beyond it'),
    approvalPolicies: ['on-request', 'untrusted'],
    sandboxModes: ['workspace-write'],
  },
  {
    id: 'full-access',
    label: msg('Full access'),
    hint: msg('Never asks, and runs without a sandbox'),
    approvalPolicies: ['never'],
    sandboxModes: ['danger-full-access'],
  },
]

registerGlyph('codex', 'M3 3h7v3H6v12h4v3H3zm18 0h-7v3h4v12h-4v3h7z')
registerAdapterRuntime('codex')
registerUtilityTaskDefaults('codex', { label: 'Codex' })
registerStandardComposer('codex', (context) => {
  // If no preset control is built, the separate policy controls take its place, never both.
  const presets = buildPermissionPresetControl(context, PRESETS)
  return [...planModeControls(context), ...(presets ? [presets] : offeredPolicyControls(context))]
})
