import { type ReactNode, Fragment } from 'react'
import { type AgentProfile, agentProfileKind } from '../../../contracts/records/agents/agentProfile.ts'
import { Button } from '../../../frame/controls/Button.tsx'
import { t } from '../../../frame/text/t.ts'
import { toast } from '../../../frame/toast/toast.ts'
import { useAgentHostAdapter, useAgentProfile } from '../host/agentHostContext.tsx'
import type { ProfileChanges } from '../host/agentWrites.ts'
import type { AgentHostAdapter } from '../host/createAgentHostAdapter.ts'
import { refreshProfileKind } from '../host/refreshProfileKind.ts'
import { profileIdOf, profileName } from './profileNames.ts'

/** Shows a profile's editor where it can be changed. What was typed for another host or profile is dropped. */
export function ProfileGate({
  agentKind,
  children,
}: {
  agentKind: string
  children: (instance: AgentProfile) => ReactNode
}) {
  const host = useAgentHostAdapter()
  const instance = useAgentProfile(profileIdOf(agentKind))
  if (!host.canManageProfiles || !instance || agentProfileKind(instance) !== agentKind) return null
  return <Fragment key={`${host.key}:${instance.id}`}>{children(instance)}</Fragment>
}

/** Stores the change, and says so once the profile's status shows it. */
export async function saveProfile(
  host: AgentHostAdapter,
  instance: AgentProfile,
  changes: ProfileChanges,
): Promise<void> {
  const saved = await host.updateProfile(instance.id, changes)
  await refreshProfileKind(host, agentProfileKind(instance))
  toast.success(t('Saved {name}.', { name: profileName(saved) }))
}

export function SaveButton(props: { isDisabled: boolean; isPending: boolean }) {
  return (
    <Button type="submit" {...props}>
      {t('Save')}
    </Button>
  )
}
