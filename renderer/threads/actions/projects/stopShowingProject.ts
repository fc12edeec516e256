import type { Project } from '../../../contracts/records/projects/project.ts'
import { t } from '../../../frame/text/t.ts'
import { toast } from '../../../frame/toast/toast.ts'
import { setRemoteProjectSynced } from '../../../remote/servers/serverActions.ts'
import { isCompactLayout } from '../../../runtime/values/viewport.ts'
import type { RemoteOwnerRef } from '../../../runtime/values/remoteIds.ts'

/**
 * Removes another machine's project and its threads from this window, and says how they come back. They stay on
 * their machine.
 */
export function stopShowingProject({ name }: Project, { desktopId, remoteId }: RemoteOwnerRef): void {
  setRemoteProjectSynced(desktopId, remoteId, false)
  toast(t('{name} and its threads are no longer shown here.', { name }), {
    description: isCompactLayout()
      ? t('To show them again, open their host under Hosts.')
      : t('To show them again, open their host in Settings, under Hosts.'),
    actionProps: {
      children: t('Show here'),
      onPress: () => setRemoteProjectSynced(desktopId, remoteId, true),
    },
    timeout: 10_000,
  })
}
