/*
 * Shows the shared credentials section for fx, with a fixed set of three providers to sign in to.
 */
import { t } from '../../../../frame/text/t.ts'
import { type SignInOption, AgentCredentialsSection } from '../../shared/AgentCredentialsSection.tsx'
import type { AgentPanelProps } from '../agentPanelProps.ts'

/**
 * `statusId` is the id under which a connected provider is reported. It differs from `id` for
 * Vercel.
 */
const FX_SIGN_IN_OPTIONS: readonly SignInOption[] = [
  { id: 'vercel', statusId: 'vercel-ai-gateway', label: 'Vercel AI Gateway' },
  { id: 'codex', statusId: 'codex', label: 'Codex' },
  { id: 'grok', statusId: 'grok', label: 'Grok' },
]

export function FxSettingsPanel(props: AgentPanelProps) {
  return (
    <AgentCredentialsSection
      {...props}
      fallbackLabel="fx"
      description={t('The accounts that provide models for fx.')}
      signInOptions={FX_SIGN_IN_OPTIONS}
    />
  )
}
