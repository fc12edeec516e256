import type { DesktopSettingsPatch } from '../../contracts/settings/desktopSettings.ts'
import { useSharedSettingsStore } from '../../contracts/settings/sharedSettingsStore.ts'
import { t } from '../../frame/text/t.ts'
import { type PairedHostSettingsView, usePairedHostSettingsView } from './usePairedHostSettingsView.ts'

/** Without either, a page edits this window's own host. */
export type HostScopeProps = { connectionKey?: string | undefined; unavailable?: boolean | undefined }

export type HostSettingsScope = Pick<PairedHostSettingsView, 'status'> & {
  remote: boolean
  /** None until they are read. Hosts of earlier builds lack some. */
  settings: DesktopSettingsPatch | undefined
  update: (patch: DesktopSettingsPatch) => void
}

/** The settings of the machine that a page is about. One that is out of reach never falls back on another. */
export function useHostSettingsScope({ connectionKey, unavailable }: HostScopeProps): HostSettingsScope {
  const paired = usePairedHostSettingsView(connectionKey)
  const local = useSharedSettingsStore()
  if (connectionKey || unavailable) return { ...paired, remote: true }
  return { remote: false, status: 'ready', settings: local, update: local.patchSettings }
}

/** Stands in for the rows of a machine whose settings aren't here. */
export function HostSettingsStatus({ scope }: { scope: Pick<HostSettingsScope, 'status'> }) {
  return (
    <p role="status" className="text-sm text-muted">
      {scope.status === 'loading'
        ? t("Loading this machine's settings…")
        : t("This machine's settings aren't available. They show once it is connected.")}
    </p>
  )
}
