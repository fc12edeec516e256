/*
 * Sums up a profile in one short line: its local model, its folder or its sign-in, depending on
 * the agent. Where a configuration is needed, it is parsed during rendering. If that fails, the
 * Gemini, OpenCode and Devin lines show a warning, whereas the Claude and Codex lines fall back to
 * the profile's id.
 */
import { TriangleAlert } from 'lucide-react'
import type { AgentProfile } from '../../../contracts/records/agents/agentProfile.ts'
import {
  parseClaudeProfileConfig,
  parseCodexProfileConfig,
  parseGeminiProfileConfig,
  parseOpencodeProfileConfig,
} from '../../../contracts/records/agents/agentProfileConfig.ts'
import { readDevinProfileConfig } from '../../../contracts/records/agents/devinProfile.ts'
import { t } from '../../../frame/text/t.ts'
import { SettingsBadge } from '../../../frame/controls/SettingsForm.tsx'
import { useAgentProfiles } from '../host/agentHostContext.tsx'
import { profileName, readProfileConfig } from './profileNames.ts'

type Props = { instance: AgentProfile }

export function ClaudeProfileSubtitle({ instance }: Props) {
  // An unreadable configuration becomes `{}`, so it looks the same as one without a folder: both
  // show the id.
  const { local, configDir = instance.id } = readProfileConfig(parseClaudeProfileConfig, instance) ?? {}
  // A local model takes precedence over the folder and the badge. `baseModel` comes first because
  // `model` may name the copy made for a context length.
  if (local) return <code>{local.baseModel ?? local.model}</code>
  return (
    <span className="flex items-center gap-1.5">
      {instance.environment?.ANTHROPIC_BASE_URL && <SettingsBadge>{t('Other provider')}</SettingsBadge>}
      <code className="truncate">{configDir}</code>
    </span>
  )
}

export function CodexProfileSubtitle({ instance }: Props) {
  // The first value that is set wins: the original model, the model, the folder, then the id.
  const { local, homeDir } = readProfileConfig(parseCodexProfileConfig, instance) ?? {}
  return <code>{local?.baseModel ?? local?.model ?? homeDir ?? instance.id}</code>
}

export function GeminiProfileSubtitle({ instance }: Props) {
  const config = readProfileConfig(parseGeminiProfileConfig, instance)
  return config ? <code>{config.homeDir}</code> : <Unusable text={t("Its settings can't be read")} />
}

export function CursorProfileSubtitle({ instance }: Props) {
  // Tells only whether a key is set, without showing it. An empty value counts as no key.
  return instance.environment?.CURSOR_API_KEY?.value ? t('With its own API key') : t('No API key')
}

export function OpencodeProfileSubtitle({ instance }: Props) {
  const config = readProfileConfig(parseOpencodeProfileConfig, instance)
  if (!config) return <Unusable text={t("Its settings can't be read")} />
  // Returns before the model and the endpoint are read, which this kind of connection doesn't use.
  if (config.connection === 'agent') return t("Uses OpenCode's own sign-ins")
  return <code>{`${config.baseModel ?? config.model} · ${config.endpoint}`}</code>
}

export function DevinProfileSubtitle({ instance }: Props) {
  const profiles = useAgentProfiles()
  // Reports a status instead of going through `readProfileConfig`, which would turn an unsupported
  // format and invalid settings into the same undefined.
  const view = readDevinProfileConfig(instance.config)
  if (view.status === 'unsupported-format') return <Unusable text={t("Its format isn't supported")} />
  if (view.status === 'invalid') return <Unusable text={t("Its settings can't be read")} />
  const { auth, runtimeTarget, agentType } = view.config
  // Provisional for `owner-reference`, which the next block replaces with the owner's name.
  let signIn = auth.kind === 'native-default' ? t('Main Devin sign-in') : t('Separate sign-in')
  if (auth.kind === 'owner-reference') {
    // The owner may have been removed since. Its name is gone then, so the message uses the id.
    const owner = profiles[auth.ownerId]
    signIn = owner
      ? t('Shares the sign-in of {name}', { name: profileName(owner) })
      : t('Shared the sign-in of {name}, which was removed', { name: auth.ownerId })
  }
  // `filter` drops the `false` of a target other than the cloud, and an agent type that isn't set,
  // so no stray separators remain. A cloud profile without a type gives "Main Devin sign-in ·
  // Cloud".
  return [signIn, runtimeTarget === 'cloud' && t('Cloud'), agentType].filter(Boolean).join(' · ')
}

function Unusable({ text }: { text: string }) {
  return (
    <span className="flex items-center gap-1">
      <TriangleAlert aria-hidden className="size-3.5 shrink-0 text-warning" />
      {text}
    </span>
  )
}
