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

/**
 * Renders a profile's editor, or nothing if this window can't manage the host's profiles. The key resets the
 * editor's state when the host or the profile changes.
 */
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

/** Saves the changes of a profile, then shows a toast once the profile's new status is known. */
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
