/*
 * Shows a menu of scopes and reports the chosen one as a scope id. The ids from `scopeIds.ts`
 * serve as the menu keys, so `value` marks the current item and a chosen key can be passed on as
 * it is. The first section holds the global scope and the WSL distributions, and the second holds
 * the projects, if there are any. Projects get their remote details from a hook, both in the menu
 * and in the label that other components can use for a button.
 */
import { Dropdown } from '@heroui/react/dropdown'
import { Header } from '@heroui/react/header'
import type { ComponentProps, ReactNode } from 'react'
import { projectLocationPath } from '../../contracts/records/projects/location.ts'
import type { Project } from '../../contracts/records/projects/project.ts'
import { DropdownRoot } from '../../frame/controls/menu/DropdownRoot.tsx'
import { t } from '../../frame/text/t.ts'
import { ProjectIcon } from '../../projects/icons/ProjectIcon.tsx'
import { ComputerIcon, WslIcon } from '../../projects/machines/MachineIcon.tsx'
import { useProjectRemoteInfo } from '../../projects/machines/useProjectMachines.ts'
import { GLOBAL_SETTINGS_SCOPE_ID, projectSettingsScopeId, wslSettingsScopeId } from './scopeIds.ts'

type Props = {
  /**
   * Listed in the order given. If empty, the section and its heading are left out.
   */
  projects: readonly Project[]
  /** A scope id, as created in `scopeIds.ts`. */
  value: string
  /**
   * Gets an id such as `user`, `wsl:Ubuntu` or `project:42`. The caller must pass it back as
   * `value` for the check mark to move.
   */
  onChange: (scopeId: string) => void
  /**
   * Each name becomes part of an id and a React key, so names must be unique.
   */
  wslDistros?: readonly string[]
  /**
   * Has no effect while there are WSL distributions.
   */
  globalLabel?: string
  ariaLabel: string
  placement?: ComponentProps<typeof Dropdown.Popover>['placement']
  /** The button that opens the menu. */
  trigger: ReactNode
}

/**
 * Selects where something applies, such as a new skill: everywhere, in one WSL distribution, or in one
 * project.
 */
export function SettingsScopePicker({
  projects,
  value,
  onChange,
  wslDistros = [],
  globalLabel,
  ariaLabel,
  placement = 'bottom end',
  trigger,
}: Props) {
  // Beside WSL distributions, the global item stands for Windows itself. With `globalLabel`
  // "Everywhere", the item reads "Windows" if `wslDistros` is `['Ubuntu']`, and "Everywhere" if it
  // is empty. Without either, it reads "Global".
  const ownLabel = wslDistros.length > 0 ? t('Windows') : (globalLabel ?? t('Global'))
  return (
    <DropdownRoot>
      {trigger}
      <Dropdown.Popover placement={placement}>
        <Dropdown.Menu
          aria-label={ariaLabel}
          selectionMode="single"
          selectedKeys={[value]}
          onAction={(key) => onChange(String(key))}
        >
          <Dropdown.Section>
            <Header>{t('Global')}</Header>
            <Dropdown.Item id={GLOBAL_SETTINGS_SCOPE_ID} textValue={ownLabel}>
              <ScopeText icon={<ComputerIcon />} label={ownLabel} />
            </Dropdown.Item>
            {wslDistros.map((distro) => (
              <Dropdown.Item
                key={distro}
                id={wslSettingsScopeId(distro)}
                textValue={t('WSL {distro}', { distro })}
              >
                <ScopeText icon={<WslIcon />} label="WSL" description={distro} />
              </Dropdown.Item>
            ))}
          </Dropdown.Section>
          {projects.length > 0 && (
            <Dropdown.Section>
              <Header>{t('Projects')}</Header>
              {projects.map((project) => (
                <Dropdown.Item
                  key={project.id}
                  id={projectSettingsScopeId(project.id)}
                  textValue={project.name}
                >
                  <ProjectScopeItem project={project} />
                </Dropdown.Item>
              ))}
            </Dropdown.Section>
          )}
        </Dropdown.Menu>
      </Dropdown.Popover>
    </DropdownRoot>
  )
}

/**
 * A component of its own, because a hook can't be called inside the `map` over projects: the
 * number of calls would change with the list.
 */
function ProjectScopeItem({ project }: { project: Project }) {
  // A project with a server name shows that name below its own. Otherwise, its location path
  // appears there.
  const remote = useProjectRemoteInfo(project)
  return (
    <ScopeText
      icon={<ProjectIcon project={project} remote={remote} />}
      label={project.name}
      description={remote.serverName ?? projectLocationPath(project.location)}
    />
  )
}

/** The name of a project, with its icon and machine, for buttons and menus. */
export function ProjectScopeLabel({ project }: { project: Project }) {
  // Unlike the menu item, the label shows no path if there is no server name.
  const remote = useProjectRemoteInfo(project)
  return (
    <span className="flex min-w-0 items-center gap-1.5">
      <ProjectIcon project={project} remote={remote} className="size-3.5" />
      <span className="truncate">{project.name}</span>
      {remote.serverName && <span className="truncate text-muted">{remote.serverName}</span>}
    </span>
  )
}

/**
 * Returns a fragment, so that the icon, the texts and the check mark are direct children of the
 * menu item and follow its layout. An empty description adds no second line.
 */
function ScopeText({ icon, label, description }: { icon: ReactNode; label: string; description?: string }) {
  return (
    <>
      {icon}
      <span className="flex max-w-72 min-w-0 flex-1 flex-col">
        <span className="truncate">{label}</span>
        {description && <span className="truncate text-xs text-muted">{description}</span>}
      </span>
      <Dropdown.ItemIndicator />
    </>
  )
}
