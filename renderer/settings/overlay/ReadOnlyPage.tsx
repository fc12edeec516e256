import { Eye } from 'lucide-react'
import type { ReactNode } from 'react'
import { EmptyState } from '../../frame/controls/EmptyState.tsx'
import { SettingsPage } from '../../frame/controls/SettingsForm.tsx'
import { t } from '../../frame/text/t.ts'
import { useReadOnlyReason } from '../../projects/machines/useHostRight.ts'
import { isRemoteHttpWebsocketTransport } from '../../runtime/clientRuntime.ts'
import type { SettingsMachine } from '../agents/machines/buildSettingsMachines.ts'
import { useSelectedSettingsMachine } from '../agents/machines/useSettingsMachines.ts'
import { settingsSectionLabel } from '../sectionList.tsx'
import {
  isAgentSection,
  isHostScopedSection,
  isInAgentsTree,
  type SettingsSectionId,
  readOnlyPageAccess,
} from '../sections.ts'
import { useSettingsHostKey } from '../widgets/usePairedHostSettingsView.ts'

type Props = { section: SettingsSectionId; machine: SettingsMachine | undefined; children: ReactNode }

/**
 * Wraps a page for a device with read-only access to the host. Disables the page's controls, or replaces the
 * page if the host doesn't send its data to such devices.
 */
export function ReadOnlyPage({ section, machine, children }: Props) {
  const reason = useReadOnlyReason(useHostOfPage(section, machine))
  const access = readOnlyPageAccess(section)
  if (!reason || access === 'open') return children
  if (access === 'locked' || isAgentSection(section))
    return <LockedControls reason={reason}>{children}</LockedControls>
  return (
    <SettingsPage title={settingsSectionLabel(section)}>
      <EmptyState
        icon={Eye}
        className="py-10"
        title={reason}
        description={t('These settings are only visible on devices that can change them.')}
      />
    </SettingsPage>
  )
}

/** Disables all controls inside it, including those that are added later. */
export function LockedControls({ reason, children }: { reason: string | undefined; children: ReactNode }) {
  if (!reason) return children
  return (
    // Don't give this element a fixed height. Otherwise, a page that fills the remaining space would push the
    // line that explains the restriction out of view.
    <div>
      <p role="status" className="mx-auto mb-4 flex w-full max-w-180 items-center gap-2 text-sm text-muted">
        <Eye aria-hidden className="size-4 shrink-0" />
        {reason}
      </p>
      <fieldset disabled className="contents">
        {children}
      </fieldset>
    </div>
  )
}

function useHostOfPage(section: SettingsSectionId, machine: SettingsMachine | undefined) {
  const agentsMachine = useSelectedSettingsMachine()
  const bound = useSettingsHostKey(undefined)
  if (isInAgentsTree(section)) return agentsMachine.desktopId
  return isHostScopedSection(section, isRemoteHttpWebsocketTransport()) ? machine?.desktopId : bound
}
