/*
 * Renders a settings row with a menu of the given projects, from which the user goes to the MCP
 * part of a project's own settings. Each menu item has the project's id as its key, and that key
 * is what reaches `open`. With no projects, the button is disabled, so an empty menu can't be
 * opened.
 */
import { Dropdown } from '@heroui/react/dropdown'
import { ChevronDown } from 'lucide-react'
import type { Project } from '../../contracts/records/projects/project.ts'
import { Button } from '../../frame/controls/Button.tsx'
import { DropdownRoot } from '../../frame/controls/menu/DropdownRoot.tsx'
import { t } from '../../frame/text/t.ts'
import { rowProps } from '../../settings/search/defineRows.ts'
import { MCP_SERVERS_ROWS } from '../../settings/search/rows/mcpServers.ts'
import { SettingsRow } from '../../frame/controls/SettingsForm.tsx'
import { ProjectScopeLabel } from '../../settings/widgets/SettingsScopePicker.tsx'
import { usePanelStore } from '../../state/panels/usePanelStore.ts'

export function McpProjectsRow({ projects }: { projects: readonly Project[] }) {
  // The menu reports a key that may be a string or a number by type, so the caller converts it
  // first.
  function open(projectId: string): void {
    // `getState` reads the store at the time of the click, without subscribing the row to its
    // changes.
    usePanelStore.getState().closeSettings()
    usePanelStore.getState().openProjectSettings(projectId, 'mcp')
  }
  return (
    <SettingsRow {...rowProps(MCP_SERVERS_ROWS.projects)}>
      <DropdownRoot>
        <Button variant="secondary" isDisabled={projects.length === 0}>
          {t('Open a project')}
          <ChevronDown aria-hidden className="text-muted" />
        </Button>
        <Dropdown.Popover placement="bottom end">
          <Dropdown.Menu aria-label={t('Projects')} onAction={(id) => open(String(id))}>
            {projects.map((project) => (
              <Dropdown.Item key={project.id} id={project.id} textValue={project.name}>
                <ProjectScopeLabel project={project} />
              </Dropdown.Item>
            ))}
          </Dropdown.Menu>
        </Dropdown.Popover>
      </DropdownRoot>
    </SettingsRow>
  )
}
