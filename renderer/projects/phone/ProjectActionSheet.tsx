/*
 * Offers the actions for one project of a paired machine: show or hide it on this device, or
 * remove it from the machine. Hiding takes effect at once, while removal first replaces the menu
 * with a question in the same sheet. The sheet doesn't wait for the removal, so a failure appears
 * as a toast.
 */
import { EyeOff, Plus, Trash2 } from 'lucide-react'
import { useState } from 'react'
import type { Project } from '../../contracts/records/projects/project.ts'
import { Button } from '../../frame/controls/Button.tsx'
import type { ContextMenuItem } from '../../frame/controls/menu/contextMenuEntry.ts'
import { SheetMenuList } from '../../frame/controls/menu/SheetMenuList.tsx'
import { MobileSheet } from '../../frame/controls/sheet/MobileSheet.tsx'
import { rich } from '../../frame/text/rich.ts'
import { t } from '../../frame/text/t.ts'
import { showFailure } from '../../frame/toast/showFailure.ts'
import { runProjectCommand, setRemoteProjectSynced } from '../../remote/servers/serverActions.ts'

type Props = {
  connectionKey: string
  /** The project as its host lists it, with the id that the project has on that host. */
  project: Project
  /**
   * Whether this device shows the project. It decides the wording of the first entry and which way
   * that entry switches.
   */
  isSynced: boolean
  canManage: boolean
  isOnline: boolean
  onClose: () => void
}

export function ProjectActionSheet({
  connectionKey,
  project,
  isSynced,
  canManage,
  isOnline,
  onClose,
}: Props) {
  const [isConfirming, setConfirming] = useState(false)
  const { id: projectId, name } = project
  const entries: ContextMenuItem[] = [
    {
      id: 'sync',
      label: t(isSynced ? 'Stop showing here' : 'Show here'),
      icon: isSynced ? <EyeOff /> : <Plus />,
    },
  ]
  // Showing or hiding needs no such permission, so that entry is there in any case.
  if (canManage) {
    // While the host is offline, the entry stays visible but disabled, since the command has to
    // run there.
    entries.push({
      id: 'remove',
      label: t('Remove project'),
      icon: <Trash2 />,
      variant: 'danger',
      isDisabled: !isOnline,
    })
  }

  function handleChoose(id: string) {
    // Returns without closing, because the sheet itself goes on to show the question.
    if (id === 'remove') return setConfirming(true)
    // Passes the opposite of the current state: a project that is shown gets `false` and
    // disappears from this device.
    setRemoteProjectSynced(connectionKey, projectId, !isSynced)
    onClose()
  }
  function remove() {
    // Closes before the host has answered, so the result can't be shown in this sheet any more.
    onClose()
    runProjectCommand(connectionKey, { kind: 'remove', projectId }).catch(showFailure)
  }

  return (
    <MobileSheet label={isConfirming ? t('Remove {name}', { name }) : name} onClose={onClose}>
      <div className="m-sheet-head">{name}</div>
      {isConfirming ? (
        <div className="flex flex-col gap-4 px-4 text-base">
          <p>
            {rich(
              "<b>{name}</b> and its threads will be removed from this machine's list. Its folder and files are kept.",
              { name, b: <b className="font-medium" /> },
            )}
          </p>
          <Button fullWidth size="lg" variant="danger" onPress={remove}>
            {t('Remove project')}
          </Button>
        </div>
      ) : (
        <SheetMenuList entries={entries} onChoose={handleChoose} />
      )}
    </MobileSheet>
  )
}
