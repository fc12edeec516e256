import type { HostEventOf } from '../../contracts/records/hosts/hostEvent.ts'
import { t } from '../../frame/text/t.ts'
import { toast } from '../../frame/toast/toast.ts'
import { machineNameOf } from '../../remote/servers/machineNameOf.ts'
import { listBelow, showStashOutcome } from './stashNotices.ts'
import { showKeptWork } from './showKeptWork.tsx'

/** Shows a host's git events as toasts, and ignores all other events. */
export function noteGitEvent(event: { type: string }, connectionKey?: string): void {
  // The host reapplies stashed changes by itself if an agent or a terminal has ended the merge, or if a crash
  // has interrupted a pull. This event reports that some are still in the stash.
  if (event.type === 'stash-kept') {
    const { folder, ...outcome } = event as HostEventOf<'stash-kept'>
    showStashOutcome({ ...outcome, stashPreserved: true }, placeOf(folder, connectionKey))
  }
  if (event.type === 'checkout-hook-failed') {
    const { output } = event as HostEventOf<'checkout-hook-failed'>
    const text = t('The branch is checked out, but the post-checkout hook of this repository failed.')
    toast.warning(text, { description: output })
  }
  if (event.type === 'work-kept' || event.type === 'folder-kept')
    showKeptWork(event as HostEventOf<'work-kept' | 'folder-kept'>, connectionKey)
  if (event.type === 'submodules-unpushed') {
    const { folder, submodules } = event as HostEventOf<'submodules-unpushed'>
    const text = t(
      "You pushed references to submodule commits that aren't on their remote yet. Push the submodules, too.",
    )
    const place = folder && placeOf(folder, connectionKey)
    toast.warning(text, { description: listBelow(place, submodules), timeout: 0 })
  }
}

/** Names the machine of the folder, because this machine may have a folder at the same path. */
function placeOf(folder: string, connectionKey = ''): string {
  const machine = machineNameOf(connectionKey)
  return machine ? `${t('Machine: {currentLabel}', { currentLabel: machine })}\n${folder}` : folder
}
