/*
 * Defines the sections of a project's settings as one ordered table of id, label, icon and body
 * component. Three of the bodies come from dynamic imports wrapped by `createDeferredComponent`,
 * while the others are imported with this module. The type of the section ids is derived from the
 * table, so adding an entry extends the type as well.
 */
import { Blocks, BookOpen, Brain, FolderGit2, Play, Plug, Search, Settings2 } from 'lucide-react'
import type { ComponentType } from 'react'
import type { Project } from '../../contracts/records/projects/project.ts'
import { msg } from '../../frame/text/t.ts'
import { createDeferredComponent } from '../../shell/deferred/createDeferredComponent.tsx'
import { ProjectActionsSection } from './ProjectActionsSection.tsx'
import { ProjectGeneralSection } from './ProjectGeneralSection.tsx'
import { ProjectMcpSection } from './ProjectMcpSection.tsx'
import { ProjectSearchSection } from './ProjectSearchSection.tsx'
import { ProjectWorktreesSection } from './ProjectWorktreesSection.tsx'

/**
 * `import()` resolves to the whole module, so `then` picks the named export that is the component.
 */
const ProjectSkillsSection: ComponentType<{ project: Project }> = createDeferredComponent(() =>
  import('../../extensions/skills/page/SkillsSettingsSection.tsx').then((m) => m.ProjectSkillsSection),
)

const ProjectMemorySection: ComponentType<{ project: Project }> = createDeferredComponent(() =>
  import('../../extensions/memory/MemorySettings.tsx').then((m) => m.ProjectMemorySection),
)

const ProjectPluginsSection: ComponentType<{ project: Project }> = createDeferredComponent(() =>
  import('../../extensions/plugins/ProjectPluginsSection.tsx').then((m) => m.ProjectPluginsSection),
)

/**
 * The labels are messages and not finished texts, because the table is built only once, when the
 * module loads. `as const` keeps each id as a literal type.
 */
export const PROJECT_SECTIONS = [
  { id: 'general', label: msg('General'), Icon: Settings2, Body: ProjectGeneralSection },
  { id: 'worktrees', label: msg('Worktrees'), Icon: FolderGit2, Body: ProjectWorktreesSection },
  { id: 'actions', label: msg('Actions'), Icon: Play, Body: ProjectActionsSection },
  { id: 'skills', label: msg('Skills'), Icon: BookOpen, Body: ProjectSkillsSection },
  { id: 'memory', label: msg('Memory'), Icon: Brain, Body: ProjectMemorySection },
  { id: 'mcp', label: msg('MCP servers'), Icon: Plug, Body: ProjectMcpSection },
  { id: 'plugins', label: msg('Plugins'), Icon: Blocks, Body: ProjectPluginsSection },
  { id: 'search', label: msg('Search'), Icon: Search, Body: ProjectSearchSection },
] as const

/**
 * A union such as `'general' | 'worktrees' | …`. Without `as const` above, it would widen to
 * `string`.
 */
export type ProjectSettingsSectionId = (typeof PROJECT_SECTIONS)[number]['id']
