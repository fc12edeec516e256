import { Checkbox } from '@heroui/react/checkbox'
import { ChevronDown, ChevronRight, RefreshCw } from 'lucide-react'
import { type ReactNode, useState } from 'react'
import type { ProcedurePayload } from '../../../contracts/procedures/catalogue.ts'
import type { McpServerConfig } from '../../../contracts/records/extensions/mcpServer.ts'
import type { Project } from '../../../contracts/records/projects/project.ts'
import { withMembership } from '../../../contracts/settings/collections.ts'
import { Button } from '../../../frame/controls/Button.tsx'
import { IconButton } from '../../../frame/controls/IconButton.tsx'
import { Modal } from '../../../frame/controls/Modal.tsx'
import { PixelLoader } from '../../../frame/controls/PixelLoader.tsx'
import { type Message, msg, t } from '../../../frame/text/t.ts'
import { useLoaded } from '../../../frame/util/useLoaded.ts'
import { callHost } from '../../../runtime/bridge.ts'
import { isFolderTrusted } from '../../../runtime/client/isFolderTrusted.ts'
import { useListedWslDistros } from '../../../projects/machines/useListedWslDistros.ts'
import {
  GLOBAL_SETTINGS_SCOPE_ID,
  projectSettingsScopeId,
  wslSettingsScopeId,
} from '../../../settings/widgets/scopeIds.ts'
import { ProjectScopeLabel, SettingsScopePicker } from '../../../settings/widgets/SettingsScopePicker.tsx'
import type { McpProjectSource } from '../mcpServerSource.ts'
import { describeMcpTransport } from '../page/McpServerRow.tsx'
import {
  buildMcpImportCandidates,
  type ExternalMcpServerGroup,
  type McpImportCandidate,
} from './buildMcpImportCandidates.ts'

type Props = {
  /**
   * The scope that is selected when the dialog opens: a project, or the settings for all projects. The dialog
   * searches for servers in this scope, and adds them to it.
   */
  defaultScopeId: string
  projects: readonly McpProjectSource[]
  userServers: readonly McpServerConfig[]
  onImport: (destinationId: string, servers: McpServerConfig[]) => void
  onClose: () => void
}

const REASONS: Record<NonNullable<McpImportCandidate['disabledReason']>, Message> = {
  reserved: msg('The name belongs to a built-in server'),
  existing: msg('This name is already taken'),
  duplicate: msg('Found twice'),
  authentication: msg("Needs that agent's sign-in"),
  'tool-restrictions': msg('That agent restricts its tools'),
  'sensitive-values': msg("Contains values that aren't copied"),
}

/** Finds MCP servers in the configurations of other agents on this machine, and imports them. */
export function McpImportDialog({ defaultScopeId, projects, userServers, onImport, onClose }: Props) {
  const [sourceId, setSourceId] = useState(defaultScopeId)
  const [destinationId, setDestinationId] = useState(defaultScopeId)
  const [selected, setSelected] = useState<readonly string[]>([])
  const distros = useListedWslDistros()
  const project = findProject(projects, sourceId)
  const request = requestFor(sourceId, distros, project)
  const found = useLoaded([request], async () => {
    if (!request) throw new Error(t('This project no longer exists.'))
    return callHost('discoverExternalMcpServers', request)
  })
  const refresh = () => void found.reload()

  const destination = findProject(projects, destinationId)
  const destinationServers = projects.find((source) => source.project === destination)?.servers ?? userServers
  const groups = found.value?.groups ?? []
  const candidates = buildMcpImportCandidates(groups, destinationServers)
  const selectable = candidates.filter(({ disabledReason }) => !disabledReason)
  const chosen = selectable.filter(({ key }) => selected.includes(key))

  function choose(keys: readonly string[], isChosen: boolean): void {
    setSelected(keys.reduce((all, key) => withMembership(all, key, isChosen), selected))
  }
  async function importChosen(): Promise<void> {
    // Each server is started as soon as it is in the list. A project's files say which program that is.
    if (project && !(await isFolderTrusted(project.location))) return
    onImport(
      destinationId,
      chosen.map(({ server: { unsupportedReason: _none, ...server } }) => ({ description: '', ...server })),
    )
    onClose()
  }

  return (
    <Modal
      isOpen
      size="lg"
      title={t('Import MCP servers from other agents')}
      onOpenChange={onClose}
      footer={
        <div className="flex w-full flex-wrap items-center justify-between gap-2">
          <span role="status" className="text-xs text-muted">
            {found.value &&
              t('{count, plural, one {# server} other {# servers}} can be imported', {
                count: selectable.length,
              })}
          </span>
          <div className="flex gap-px">
            <Button
              className="rounded-e-none"
              isDisabled={chosen.length === 0}
              onPress={() => void importChosen()}
            >
              {destination ? t('Import into {project}', { project: destination.name }) : t('Import')}
            </Button>
            <SettingsScopePicker
              projects={projects.map((source) => source.project)}
              value={destinationId}
              onChange={setDestinationId}
              globalLabel={t('All projects')}
              ariaLabel={t('Import to')}
              placement="top end"
              trigger={
                <Button
                  isIconOnly
                  className="rounded-s-none"
                  aria-label={t('Import to')}
                  isDisabled={chosen.length === 0}
                >
                  <ChevronDown />
                </Button>
              }
            />
          </div>
        </div>
      }
    >
      <div className="mb-2 flex items-center justify-between gap-2">
        <SettingsScopePicker
          projects={projects.map((source) => source.project)}
          value={sourceId}
          onChange={(id) => {
            setSourceId(id)
            setSelected([])
          }}
          wslDistros={distros}
          globalLabel={t('This user')}
          ariaLabel={t('Search in')}
          placement="bottom start"
          trigger={
            <Button variant="secondary" className="min-w-0">
              <SourceLabel sourceId={sourceId} project={project} distros={distros} />
              <ChevronDown aria-hidden className="text-muted" />
            </Button>
          }
        />
        <IconButton label={t('Search again')} isDisabled={found.isLoading} onPress={refresh}>
          <RefreshCw className={found.isLoading ? 'animate-spin motion-reduce:animate-none' : ''} />
        </IconButton>
      </div>
      {candidates.length > 0 && (
        <Tick
          isSelected={chosen.length > 0 && chosen.length === selectable.length}
          isIndeterminate={chosen.length > 0 && chosen.length < selectable.length}
          isDisabled={selectable.length === 0}
          onChange={(isAll) =>
            choose(
              selectable.map(({ key }) => key),
              isAll,
            )
          }
        >
          {t('Select all')}
          <span role="status" className="text-xs text-muted">
            {t('{chosen} of {all}', { chosen: chosen.length, all: selectable.length })}
          </span>
        </Tick>
      )}
      <div aria-busy={found.isLoading} className="min-h-40">
        {found.isLoading && !found.value && (
          <p className="flex items-center justify-center gap-2 py-10 text-sm text-muted">
            <PixelLoader size="sm" />
            {t('Looking for servers…')}
          </p>
        )}
        {found.error !== undefined && !found.isLoading && (
          <div role="alert" className="flex flex-col items-center gap-2 py-10 text-sm">
            {t('The search failed.')}
            <Button variant="secondary" onPress={refresh}>
              {t('Try again')}
            </Button>
          </div>
        )}
        {found.value && found.error === undefined && candidates.length === 0 && (
          <p className="py-10 text-center text-sm text-muted">{t('No other agent has MCP servers here.')}</p>
        )}
        {groups
          .filter(({ servers }) => servers.length > 0)
          .map((group) => (
            <CandidateGroup
              key={`${group.providerId} ${group.sourcePath}`}
              group={group}
              candidates={candidates.filter(({ server }) => group.servers.includes(server))}
              selected={selected}
              onSelect={choose}
            />
          ))}
      </div>
    </Modal>
  )
}

const findProject = (projects: readonly McpProjectSource[], scopeId: string): Project | undefined =>
  projects.find(({ project }) => projectSettingsScopeId(project.id) === scopeId)?.project

type Request = ProcedurePayload<'discoverExternalMcpServers'>

function requestFor(
  sourceId: string,
  distros: readonly string[],
  project: Project | undefined,
): Request | undefined {
  if (sourceId === GLOBAL_SETTINGS_SCOPE_ID) return { sourceScope: 'user' }
  const distro = distros.find((name) => wslSettingsScopeId(name) === sourceId)
  if (distro !== undefined) return { sourceScope: 'wsl-user', distro }
  return project && { sourceScope: 'workspace', projectLocation: project.location }
}

function SourceLabel({
  sourceId,
  project,
  distros,
}: {
  sourceId: string
  project: Project | undefined
  distros: readonly string[]
}) {
  if (project) return <ProjectScopeLabel project={project} />
  if (sourceId === GLOBAL_SETTINGS_SCOPE_ID) return distros.length > 0 ? t('Windows') : t('This user')
  const distro = distros.find((name) => wslSettingsScopeId(name) === sourceId)
  return distro === undefined ? t('Project') : t('WSL {distro}', { distro })
}

type GroupProps = {
  group: ExternalMcpServerGroup
  candidates: readonly McpImportCandidate[]
  selected: readonly string[]
  onSelect: (keys: readonly string[], isSelected: boolean) => void
}

function CandidateGroup({ group, candidates, selected, onSelect }: GroupProps) {
  const [isOpen, setOpen] = useState(false)
  const { providerLabel: provider, sourcePath } = group
  const selectable = candidates.filter(({ disabledReason }) => !disabledReason).map(({ key }) => key)
  const count = selectable.filter((key) => selected.includes(key)).length
  const listId = `mcp-import-${group.providerId}-${sourcePath}`
  return (
    <section className="border-t border-separator py-1">
      <div className="flex items-center gap-2">
        <Tick
          aria-label={t('All servers of {provider}', { provider })}
          isSelected={count > 0 && count === selectable.length}
          isIndeterminate={count > 0 && count < selectable.length}
          isDisabled={selectable.length === 0}
          onChange={(isAll) => onSelect(selectable, isAll)}
        />
        <div className="min-w-0 flex-1">
          <h3 className="text-sm font-medium">{provider}</h3>
          <p className="truncate font-mono text-xs text-muted" title={sourcePath}>
            {sourcePath}
          </p>
        </div>
        <span className="text-xs text-muted tabular-nums">{candidates.length}</span>
        <IconButton
          label={
            isOpen
              ? t('Hide the servers of {provider}', { provider })
              : t('Show the servers of {provider}', { provider })
          }
          aria-expanded={isOpen}
          aria-controls={listId}
          onPress={() => setOpen(!isOpen)}
        >
          {isOpen ? <ChevronDown /> : <ChevronRight />}
        </IconButton>
      </div>
      <ul id={listId} hidden={!isOpen} className="ps-6 pt-1">
        {candidates.map(({ key, server, disabledReason }) => {
          const reason = disabledReason && t(REASONS[disabledReason])
          return (
            <li key={key}>
              <Tick
                aria-label={[server.name, provider, reason].filter(Boolean).join(', ')}
                isSelected={!disabledReason && selected.includes(key)}
                isDisabled={disabledReason !== undefined}
                onChange={(isSelected) => onSelect([key], isSelected)}
              >
                {server.name}
                {reason && <span className="text-xs text-muted">{reason}</span>}
              </Tick>
              <p className="-mt-2 ps-6 pb-2 font-mono text-xs wrap-anywhere text-muted">
                {describeMcpTransport(server)}
              </p>
            </li>
          )
        })}
      </ul>
    </section>
  )
}

type TickProps = {
  'aria-label'?: string
  isSelected: boolean
  isIndeterminate?: boolean
  isDisabled: boolean
  onChange: (isSelected: boolean) => void
  children?: ReactNode
}

function Tick({ children, ...props }: TickProps) {
  return (
    <Checkbox {...props} className="min-h-row">
      <Checkbox.Content className="flex flex-wrap items-center gap-x-2 text-sm">
        <Checkbox.Control>
          <Checkbox.Indicator />
        </Checkbox.Control>
        {children}
      </Checkbox.Content>
    </Checkbox>
  )
}
