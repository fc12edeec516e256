import { Download, FileUp, Import, Plug, Plus } from 'lucide-react'
import { useRef, useState } from 'react'
import {
  formatMcpServersExport,
  MCP_SERVERS_FILE_NAME,
} from '../../../contracts/records/extensions/mcpJson.ts'
import { unmaskMcpSecrets } from '../../../contracts/records/extensions/mcpSecrets.ts'
import type { McpServerConfig } from '../../../contracts/records/extensions/mcpServer.ts'
import { withMembership } from '../../../contracts/settings/collections.ts'
import { Button } from '../../../frame/controls/Button.tsx'
import { EmptyState } from '../../../frame/controls/EmptyState.tsx'
import { IconButton } from '../../../frame/controls/IconButton.tsx'
import { SearchField } from '../../../frame/controls/SearchField.tsx'
import { t } from '../../../frame/text/t.ts'
import { showFailure } from '../../../frame/toast/showFailure.ts'
import { offerDownload } from '../../../frame/util/offerDownload.ts'
import { noteFailedCall, withdrawReports } from '../../../runtime/failureReports.ts'
import { SETTINGS_HEADING_CLASS } from '../../../frame/controls/SettingsForm.tsx'
import { McpServerEditorDialog } from '../editor/McpServerEditorDialog.tsx'
import { type EditedMcpServer, typedMcpServer } from '../editor/typedMcpServer.ts'
import { McpImportDialog } from '../import/McpImportDialog.tsx'
import {
  type McpProjectSource,
  type McpServerSource,
  revealMcpServers,
  sourceScopeId,
} from '../mcpServerSource.ts'
import { BuiltInMcpServers, type BuiltInMcpServersProps, matchingBuiltIns } from './BuiltInMcpServers.tsx'
import { importDiscoveredServers, importServersFile } from './importServers.ts'
import { describeMcpTransport, McpServerRow } from './McpServerRow.tsx'
import { McpToolsDialog, type McpToolsDialogProps } from './McpToolsDialog.tsx'
import { changeMcpServer, deleteMcpServer, type McpRemoteActions, saveMcpServer } from './serverActions.ts'
import { type ListedServer, useListedServers } from './useListedServers.ts'

type Props = {
  /** Undefined for the lists of this window's own host. */
  connectionKey?: string | undefined
  sources: { user: McpServerSource; workspace?: McpProjectSource | undefined }
  defaultScope: 'user' | 'workspace'
  /** The projects to which servers can be added. */
  importProjects?: readonly McpProjectSource[]
  /** Set only for the lists of a paired host. */
  remoteActions?: McpRemoteActions
  /** Set only if the host's built-in servers can be turned on and off. */
  builtIns?: BuiltInMcpServersProps
}

type Editor = {
  /** A new key each time the editor opens, so that its state is reset. */
  key: string
  edited?: EditedMcpServer | undefined
  destinationId: string
}

/** Lists the MCP servers that a host uses for all projects, and those of one project if `sources` has one. */
export function McpServersSettings({
  connectionKey,
  sources,
  importProjects = [],
  remoteActions,
  builtIns,
  ...props
}: Props) {
  const { user, workspace } = sources
  const preferred = props.defaultScope === 'workspace' && workspace ? workspace : user
  const ofUser = useListedServers(user, remoteActions)
  const ofWorkspace = useListedServers(workspace, remoteActions)
  const [query, setQuery] = useState('')
  const formPlace = `${connectionKey ?? ''} ${sourceScopeId(preferred)}`
  const [editor, setEditor] = useState<Editor | undefined>(() => {
    const typed = typedMcpServer.read(formPlace)
    return typed && { key: crypto.randomUUID(), ...typed }
  })
  const [tools, setTools] = useState<Omit<McpToolsDialogProps, 'onClose'>>()
  const [isImporting, setImporting] = useState(false)

  const isKnownProject = importProjects.some(({ project }) => project.id === workspace?.project.id)
  const projects = workspace && !isKnownProject ? [workspace, ...importProjects] : importProjects
  const destinations = [user, ...projects]
  const findDestination = (id: string) => destinations.find((source) => sourceScopeId(source) === id)
  const origin = editor?.edited && findDestination(editor.edited.originId)
  const edited = editor?.edited && latestOf(editor.edited.server, origin)

  const wanted = query.trim().toLowerCase()
  const listed = preferred === user ? [...ofUser, ...ofWorkspace] : [...ofWorkspace, ...ofUser]
  const shown = listed.filter(({ server }) =>
    [server.name, server.description, describeMcpTransport(server)].join(' ').toLowerCase().includes(wanted),
  )
  const shownBuiltIns = builtIns ? matchingBuiltIns(wanted, builtIns) : []

  const openEditor = (opened?: EditedMcpServer) =>
    setEditor({
      key: crypto.randomUUID(),
      edited: opened,
      destinationId: opened?.originId ?? sourceScopeId(preferred),
    })
  function closeEditor(): void {
    typedMcpServer.forget(formPlace)
    setEditor(undefined)
  }
  async function edit({ source, server }: ListedServer): Promise<void> {
    // If the server's secrets can't be read, still open the editor, because the user can change everything
    // else.
    const [revealed = server] = await revealMcpServers(source, [server]).catch((error: unknown) => {
      showFailure(error)
      return []
    })
    openEditor({ server: revealed, originId: sourceScopeId(source) })
  }
  async function exportServers(): Promise<void> {
    const servers = await revealMcpServers(preferred, preferred.servers)
    offerDownload(`${formatMcpServersExport(servers)}\n`, MCP_SERVERS_FILE_NAME, 'application/json')
  }
  async function save(server: McpServerConfig): Promise<void> {
    const destination = editor && findDestination(editor.destinationId)
    if (!destination) return showFailure(new Error(t('This project no longer exists.')))
    const isDone = await saveMcpServer({
      server,
      destination,
      // If the server's project no longer exists, its original list is gone, too. Use the selected list
      // instead.
      edited: edited && { server: edited, origin: origin ?? destination },
      remoteActions,
    })
    if (isDone) closeEditor()
  }
  const change = ({ source, server }: ListedServer, update: (server: McpServerConfig) => McpServerConfig) =>
    changeMcpServer(source, server.id, update, remoteActions)
  function viewTools(entry: ListedServer, names: readonly string[]): void {
    setTools({
      label: entry.server.name,
      tools: names,
      disabledTools: entry.server.disabledTools ?? [],
      onToolEnabledChange: (tool, isEnabled) =>
        change(entry, (server) => ({
          ...server,
          disabledTools: withMembership(server.disabledTools ?? [], tool, !isEnabled),
        })),
    })
  }

  return (
    <div className="space-y-4">
      <div className="flex flex-wrap items-center gap-2">
        <SearchField
          className="min-w-40 flex-1"
          label={t('Search MCP servers')}
          value={query}
          onChange={setQuery}
        />
        {remoteActions ? (
          <ImportFileButton onFile={(file) => importServersFile(file, preferred, remoteActions)} />
        ) : (
          <IconButton label={t('Import from other agents')} onPress={() => setImporting(true)}>
            <Import />
          </IconButton>
        )}
        <IconButton
          label={remoteActions ? t("Export this host's servers") : t('Export servers')}
          isDisabled={preferred.servers.length === 0}
          onPress={() => void exportServers().catch(showFailure)}
        >
          <Download />
        </IconButton>
        <Button onPress={() => openEditor()}>
          <Plus />
          {t('Add server')}
        </Button>
      </div>

      {shown.length > 0 && (
        <section>
          <h2 className={SETTINGS_HEADING_CLASS}>
            {t('{count, plural, one {# server} other {# servers}}', { count: shown.length })}
          </h2>
          <ul className="divide-y divide-separator">
            {shown.map((entry) => (
              <McpServerRow
                key={`${sourceScopeId(entry.source)} ${entry.server.id}`}
                server={entry.server}
                scopeLabel={entry.source.project?.name ?? t('All projects')}
                signIn={entry.signIn}
                probeState={entry.probeState}
                onProbe={entry.probe}
                onViewTools={(names) => viewTools(entry, names)}
                onEnabledChange={(enabled) =>
                  void change(entry, (server) => ({ ...server, enabled })).catch(showFailure)
                }
                onEdit={() => void edit(entry)}
                onDelete={() =>
                  void deleteMcpServer(entry.source, entry.server, remoteActions).catch(showFailure)
                }
              />
            ))}
          </ul>
        </section>
      )}
      {listed.length === 0 && !wanted && (
        <EmptyState
          icon={Plug}
          className="py-10"
          title={t('No MCP servers yet')}
          description={t('Add one so that your agents can use its tools.')}
        />
      )}
      {builtIns && shownBuiltIns.length > 0 && (
        <BuiltInMcpServers {...builtIns} servers={shownBuiltIns} onViewTools={setTools} />
      )}
      {wanted && shown.length === 0 && shownBuiltIns.length === 0 && (
        <p className="py-6 text-center text-sm text-muted">{t('No matching servers.')}</p>
      )}

      {editor && (
        <McpServerEditorDialog
          key={editor.key}
          formPlace={formPlace}
          opened={editor.edited}
          server={edited}
          neighbours={findDestination(editor.destinationId)?.servers ?? []}
          destinationId={editor.destinationId}
          projects={projects.map(({ project }) => project)}
          onDestinationChange={(destinationId) => setEditor({ ...editor, destinationId })}
          onSave={save}
          onCancel={closeEditor}
        />
      )}
      {tools && <McpToolsDialog {...tools} onClose={() => setTools(undefined)} />}
      {isImporting && (
        <McpImportDialog
          defaultScopeId={sourceScopeId(preferred)}
          projects={projects}
          userServers={user.servers}
          onImport={(destinationId, servers) => {
            const destination = findDestination(destinationId)
            if (destination) importDiscoveredServers(servers, destination).catch(showFailure)
          }}
          onClose={() => setImporting(false)}
        />
      )}
    </div>
  )
}

/**
 * Returns the latest state of the edited server, because another window may have changed it. Its masked
 * secrets are replaced by those with which the editor opened.
 */
function latestOf(opened: McpServerConfig, source: McpServerSource | undefined): McpServerConfig {
  const latest = source?.servers.find(({ id }) => id === opened.id)
  return latest ? (unmaskMcpSecrets(latest, [opened]) ?? latest) : opened
}

function ImportFileButton({ onFile }: { onFile: (file: File) => Promise<void> }) {
  const input = useRef<HTMLInputElement>(null)
  const [isBusy, setBusy] = useState(false)
  async function take(file: File | undefined): Promise<void> {
    if (!file || isBusy) return
    setBusy(true)
    const call = { name: 'importServersFile', args: [] }
    // Close the error messages about an earlier import, because they don't apply to this file.
    withdrawReports(call)
    await onFile(file).catch((error: unknown) => {
      noteFailedCall(error, call)
      showFailure(error)
    })
    setBusy(false)
  }
  return (
    <>
      <input
        ref={input}
        hidden
        type="file"
        accept=".json,application/json"
        aria-label={t('File with MCP servers')}
        onChange={({ target }) => {
          void take(target.files?.[0])
          // Lets the user choose the same file again.
          target.value = ''
        }}
      />
      <IconButton label={t('Import from a file')} isPending={isBusy} onPress={() => input.current?.click()}>
        <FileUp />
      </IconButton>
    </>
  )
}
