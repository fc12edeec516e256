import type { DesktopSettingsPatch } from '../../contracts/settings/desktopSettings.ts'
import { useSharedSettingsStore } from '../../contracts/settings/sharedSettingsStore.ts'
import { t } from '../../frame/text/t.ts'
import { type PairedHostSettingsView, usePairedHostSettingsView } from './usePairedHostSettingsView.ts'

/**
 * Identifies the host whose settings a page edits. If both fields are missing, that is this window's own
 * host.
 */
export type HostScopeProps = { connectionKey?: string | undefined; unavailable?: boolean | undefined }

export type HostSettingsScope = Pick<PairedHostSettingsView, 'status'> & {
  remote: boolean
  /** Undefined until the settings are loaded. Some settings are missing on older hosts. */
  settings: DesktopSettingsPatch | undefined
  update: (patch: DesktopSettingsPatch) => void
}

/**
 * Returns the settings of the machine that a page edits. If that machine is unreachable, never returns
 * another machine's settings instead.
 */
export function useHostSettingsScope({ connectionKey, unavailable }: HostScopeProps): HostSettingsScope {
  const paired = usePairedHostSettingsView(connectionKey)
  const local = useSharedSettingsStore()
  if (connectionKey || unavailable) return { ...paired, remote: true }
  return { remote: false, status: 'ready', settings: local, update: local.patchSettings }
}

/** Shown in place of the rows while a machine's settings aren't available. */
export function HostSettingsStatus({ scope }: { scope: Pick<HostSettingsScope, 'status'> }) {
  return (
    <p role="status" className="text-sm text-muted">
      {scope.status === 'loading'
        ? t("Loading this machine's settings…")
        : t("This machine's settings aren't available. They'll appear once it's connected.")}
    </p>
  )
}
