import { FolderGit2, FolderOpen, FolderPlus, Server } from 'lucide-react'
import { cloneElement, type ReactElement, useState } from 'react'
import type { ButtonProps } from '../../frame/controls/Button.tsx'
import type {
  ContextMenuEntry,
  ContextMenuItem,
  MenuPosition,
} from '../../frame/controls/menu/contextMenuEntry.ts'
import { ResponsiveContextMenu } from '../../frame/controls/menu/ResponsiveContextMenu.tsx'
import { t } from '../../frame/text/t.ts'
import { addExistingProjectFolder } from '../../projects/create/localProjects.ts'
import type { RuntimeChoice } from '../../projects/locations.ts'
import { ComputerIcon, WslIcon } from '../../projects/machines/MachineIcon.tsx'
import { localEnvironmentLabel } from '../../projects/machines/machineLabels.ts'
import { RemoteServerIcon } from '../../projects/machines/RemoteServerIcon.tsx'
import { useListedWslDistros } from '../../projects/machines/useListedWslDistros.ts'
import { useManageableMachines } from '../../projects/machines/useManageableMachines.ts'
import { hasClientCapability } from '../../runtime/clientRuntime.ts'
import { usePanelStore } from '../../state/panels/usePanelStore.ts'

type Action = ContextMenuItem & { run: () => void }

type Props = {
  trigger: ReactElement<Pick<ButtonProps, 'onPress' | 'aria-haspopup'>>
  /** Called before the chosen action runs. */
  onSelect?: () => void
}

/** The menu of a button that adds a project. */
export function FirstProjectActions({ trigger, onSelect }: Props) {
  const [position, setPosition] = useState<MenuPosition>()
  const isLocal = hasClientCapability('localBackend')
  const distros = useListedWslDistros(isLocal)
  const panels = usePanelStore.getState()

  const creators: Action[] = [
    { id: 'scratch', label: t('New project'), icon: <FolderPlus />, run: panels.openCreateProjectModal },
    { id: 'clone', label: t('Clone a repository'), icon: <FolderGit2 />, run: panels.openCloneProjectModal },
  ].filter(() => isLocal)
  const local = isLocal
    ? [localTarget({ kind: 'native' }), ...distros.map((distro) => localTarget({ kind: 'wsl', distro }))]
    : []
  const paired = useManageableMachines().map(({ connectionKey, label, status }) => ({
    id: `existing:machine:${connectionKey}`,
    label,
    icon: <RemoteServerIcon status={status} />,
    run: () => panels.openRemoteFolderPicker(connectionKey),
  }))
  const connect: Action = {
    id: 'remote',
    label: t('Connect to another machine'),
    icon: <Server />,
    run: () => panels.openSettingsSection('remoteServers'),
  }

  return (
    <>
      {cloneElement(trigger, {
        'aria-haspopup': 'menu',
        onPress({ target }) {
          const { left, bottom } = target.getBoundingClientRect()
          setPosition({ x: left, y: bottom + 4 })
        },
      })}
      <ResponsiveContextMenu
        position={position}
        label={t('Add a project')}
        items={[...creators, ...existingFolderEntries(local, paired), connect]}
        onClose={() => setPosition(undefined)}
        onAction={(id) => {
          onSelect?.()
          const chosen = [...creators, ...local, ...paired, connect].find((action) => action.id === id)
          chosen?.run()
        }}
      />
    </>
  )
}

function localTarget(choice: RuntimeChoice): Action {
  return {
    id: choice.kind === 'wsl' ? `existing:wsl:${choice.distro}` : 'existing:native',
    label: localEnvironmentLabel(choice),
    icon: choice.kind === 'wsl' ? <WslIcon /> : <ComputerIcon />,
    run: () => void addExistingProjectFolder(choice),
  }
}

/** Lists the machines on which the user can add an existing folder. With only one, no submenu is needed. */
function existingFolderEntries(local: Action[], paired: Action[]): ContextMenuEntry[] {
  const targets = [...local, ...paired]
  const entry = { label: t('Add folder'), icon: <FolderOpen /> }
  if (targets.length > 1) return [{ ...entry, type: 'submenu', id: 'existing', items: targets }]
  const trailingContent = paired[0] && <span className="max-w-32 truncate text-muted">{paired[0].label}</span>
  return targets.map(({ id }) => ({ ...entry, id, trailingContent }))
}
