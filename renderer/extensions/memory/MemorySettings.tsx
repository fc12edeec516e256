/*
 * Shows and edits the memory settings of one machine, and gives a project's settings a smaller
 * view of the memories that apply there. Both views load the memory status through a shared hook,
 * which first checks whether this window may manage memory on that machine. They pass the hook's
 * `refresh` on to the entries dialog, and the machine's page also gives it to the rows that share
 * or tidy up. Progress and results of that work come from the memory sync store, so the rows that
 * start it and the notice that reports on it need no props for this. An undefined connection key
 * stands for this window's own machine throughout.
 */
import { ArrowRight } from 'lucide-react'
import { type ComponentType, useState } from 'react'
import { ModelRoleCard } from '../../agents/roles/ModelRoleCard.tsx'
import { useHostAgentStatusLists } from '../../agents/statuses/hostAgentStatuses.ts'
import { type MemoryStatus, MemoryStatusSchema } from '../../contracts/records/extensions/memory.ts'
import type { Project } from '../../contracts/records/projects/project.ts'
import {
  type MemorySettings as MemoryGroup,
  MemorySettingsSchema,
} from '../../contracts/settings/settingsGroups.ts'
import { Button } from '../../frame/controls/Button.tsx'
import { createDeferredComponent } from '../../shell/deferred/createDeferredComponent.tsx'
import { t } from '../../frame/text/t.ts'
import { useLoaded } from '../../frame/util/useLoaded.ts'
import { findServer, projectEnvironmentKey } from '../../projects/machines/machine.ts'
import { remoteServers } from '../../remote/servers/state.ts'
import { parseRemoteEntityId } from '../../runtime/values/remoteIds.ts'
import { openSettingsOf } from '../../settings/openSettingsOf.ts'
import { rowProps } from '../../settings/search/defineRows.ts'
import { MEMORY_ROWS } from '../../settings/search/rows/memory.ts'
import { SettingsPage, SettingsRow } from '../../frame/controls/SettingsForm.tsx'
import {
  type HostScopeProps,
  HostSettingsStatus,
  useHostSettingsScope,
} from '../../settings/widgets/useHostSettingsScope.tsx'
import { SwitchRow } from '../../settings/widgets/settingRows.tsx'
import { useSettingsHostKey } from '../../settings/widgets/usePairedHostSettingsView.ts'
import { usePanelStore } from '../../state/panels/usePanelStore.ts'
import { listTitleProviders, resolveTitleModel } from '../../threads/actions/titles/runTitleGeneration.ts'
import { runMemoryDream, syncMemoryNow, undoMemoryDream } from './memoryWork.ts'
import { memoryFormPlace, typedMemory } from './entries/typedMemory.ts'
import { runMemoryCommand } from './runMemoryCommand.ts'
import { useMemorySyncStore } from './sync/useMemorySyncStore.ts'

/**
 * `projectId` is undefined when the dialog is opened from a machine's page and set when it is
 * opened from a project. Both keys must be passed even if undefined, so a caller can't leave out
 * the scope unnoticed.
 */
type DialogProps = {
  connectionKey: string | undefined
  projectId: string | undefined
  onChanged: () => Promise<unknown>
  onClose: () => void
}
/**
 * Created once at module level. Inside a component, each render would produce a new component
 * type, and React would remount the dialog and drop its input.
 */
const MemoryEntriesDialog: ComponentType<DialogProps> = createDeferredComponent(() =>
  import('./entries/MemoryEntriesDialog.tsx').then((module) => module.MemoryEntriesDialog),
)

/** The memory settings of this window's own machine or a paired one. */
export function MemorySettings({ connectionKey, unavailable }: HostScopeProps) {
  const hostKey = useSettingsHostKey(connectionKey)
  // A missing key would otherwise pass for the own machine and be allowed to load its status.
  // `unavailable` prevents that, but it only counts while there is no host key.
  const host = { connectionKey: hostKey, unavailable: unavailable && !hostKey }
  const scope = useHostSettingsScope(host)
  // This also runs before the settings have arrived, so the schema must accept an empty object. If
  // it didn't, the page would throw before it could show the host's status.
  const memory = MemorySettingsSchema.parse(scope.settings?.memory ?? {})
  // Sends the whole group, with the patch on top. If `enabled` and `learning` are both true,
  // `update({ learning: false })` sends `enabled: true`, `learning: false` and the other fields as
  // they were.
  const update = (patch: Partial<MemoryGroup>) => scope.update({ memory: { ...memory, ...patch } })
  const { status, refresh } = useMemoryStatus(host)
  const statuses = useHostAgentStatusLists(hostKey).windows
  // Sharing and tidying up take no connection key, so they can't be pointed at a paired host.
  // Their rows and the notice are therefore left out there.
  const isOwn = !scope.remote
  const [showsEntries, setShowsEntries] = useShowsEntries(hostKey, undefined)
  return (
    <SettingsPage {...rowProps(MEMORY_ROWS.memory)}>
      {scope.status === 'ready' ? (
        <>
          <SwitchRow
            row={MEMORY_ROWS.enabled}
            value={memory.enabled}
            onChange={(enabled) => update({ enabled })}
          />
          <SwitchRow
            row={MEMORY_ROWS.learning}
            value={memory.learning}
            isDisabled={!memory.enabled}
            onChange={(learning) => update({ learning })}
          />
          <MemoryEntriesRow
            connectionKey={hostKey}
            count={status?.entryCount}
            onOpen={() => setShowsEntries(true)}
          />
          <SwitchRow
            row={MEMORY_ROWS.sync}
            value={memory.syncEnabled}
            isDisabled={!memory.enabled}
            onChange={(syncEnabled) => update({ syncEnabled })}
          />
          {isOwn && <SyncNow isShared={memory.enabled && memory.syncEnabled} refresh={refresh} />}
          {isOwn && <TidyUpRow status={status} refresh={refresh} />}
          <ModelRoleCard
            heading={t(MEMORY_ROWS.model.title)}
            description={t(MEMORY_ROWS.model.description!)}
            anchorId={MEMORY_ROWS.model.anchor}
            requireOneShot
            agentStatuses={statuses}
            values={{
              provider: memory.dreamProvider,
              model: memory.dreamModel,
              effort: memory.dreamEffort,
              fast: memory.dreamFast,
            }}
            resolve={resolveTitleModel}
            getCandidates={listTitleProviders}
            onConfigChange={({ provider, model, effort, fast }) =>
              update({
                dreamProvider: provider,
                dreamModel: model,
                dreamEffort: effort,
                dreamFast: fast,
              })
            }
          />
          {isOwn && <MemoryWorkNotice />}
        </>
      ) : (
        <HostSettingsStatus scope={scope} />
      )}
      {/* Render the dialog outside the rows, so that unsaved input in it survives when the connection is
          lost. */}
      {showsEntries && (
        <MemoryEntriesDialog
          connectionKey={hostKey}
          projectId={undefined}
          onChanged={refresh}
          onClose={() => setShowsEntries(false)}
        />
      )}
    </SettingsPage>
  )
}

/** Shows which memories agents receive when they work in this project. */
export function ProjectMemorySection({ project }: { project: Project }) {
  const connectionKey = project.remoteServerId
  // The dialog talks to the project's host, which needs its own id for the project. An id that
  // doesn't parse as a remote one is passed on unchanged.
  const projectId = parseRemoteEntityId(project.id, 'project')?.remoteId ?? project.id
  const { status, refresh } = useMemoryStatus({ connectionKey })
  const [showsEntries, setShowsEntries] = useShowsEntries(connectionKey, projectId)
  function openGlobalSettings(): void {
    usePanelStore.getState().closeProjectSettings()
    openSettingsOf(projectEnvironmentKey(project), 'memory')
  }
  // The warning compares with `false` on purpose: while the status is undefined, it isn't known
  // whether memory is off.
  return (
    <SettingsPage
      title={t('Memory')}
      description={t('What agents should know when they work in this project.')}
    >
      <MemoryEntriesRow connectionKey={connectionKey} onOpen={() => setShowsEntries(true)} />
      {showsEntries && (
        <MemoryEntriesDialog
          connectionKey={connectionKey}
          projectId={projectId}
          onChanged={refresh}
          onClose={() => setShowsEntries(false)}
        />
      )}
      {status?.enabled === false && (
        <p className="text-sm text-warning">{t("Memory is off, so agents don't see this.")}</p>
      )}
      <Button variant="ghost" onPress={openGlobalSettings}>
        {t('Memory settings')}
        <ArrowRight />
      </Button>
    </SettingsPage>
  )
}

/**
 * Whether the dialog with the memories is open. After a reload it opens again if it contained unsaved input.
 */
const useShowsEntries = (connectionKey: string | undefined, projectId: string | undefined) =>
  useState(() => typedMemory.read(memoryFormPlace(connectionKey, projectId)) !== undefined)

type Refresh = { refresh: () => Promise<unknown> }

/**
 * Without permission, the loader gets `false` in place of its key list, and callers must cope with
 * an undefined status. The reply is parsed, so a malformed one fails the load and doesn't reach
 * the rows.
 */
function useMemoryStatus({ connectionKey, unavailable }: HostScopeProps) {
  const canManage = useCanManageMemory(connectionKey) && !unavailable
  const { value: status, reload: refresh } = useLoaded(canManage && [connectionKey], async () =>
    MemoryStatusSchema.parse(await runMemoryCommand(connectionKey, { action: 'status' })),
  )
  return { status, refresh }
}

/**
 * The own machine can always be managed. A paired one needs both the memory catalog and the
 * `session:operate` scope, so a server with the catalog but only `projects:manage` gives false, as
 * does a key that matches no server. The store is read even without a key, because hooks must run
 * in each render.
 */
function useCanManageMemory(connectionKey: string | undefined): boolean {
  const server = remoteServers(({ servers }) => findServer(servers, connectionKey))
  return (
    !connectionKey || (server?.memoryCatalogAvailable === true && server.scopes.includes('session:operate'))
  )
}

type EntriesProps = { connectionKey: string | undefined; count?: number | undefined; onOpen: () => void }

/**
 * An undefined count hides the number, while 0 is shown as "0 memories". Without permission, the
 * row stays visible, but its button is disabled and the description says why.
 */
function MemoryEntriesRow({ connectionKey, count, onOpen }: EntriesProps) {
  const canManage = useCanManageMemory(connectionKey)
  const texts = rowProps(MEMORY_ROWS.entries)
  return (
    <SettingsRow
      {...texts}
      description={canManage ? texts.description : t('These can only be changed on that machine.')}
    >
      <span className="flex items-center gap-4 text-xs text-muted tabular-nums">
        {count !== undefined && t('{count, plural, one {# memory} other {# memories}}', { count })}
        <Button variant="secondary" isDisabled={!canManage} onPress={onOpen}>
          {t('Open')}
        </Button>
      </span>
    </SettingsRow>
  )
}

/**
 * `isShared` requires memory and its sync to be switched on. The button is also disabled during a
 * run, so a second one can't be started from here.
 */
function SyncNow({ isShared, refresh }: Refresh & { isShared: boolean }) {
  const { syncing, syncProgress } = useMemorySyncStore()
  const { hostLabel } = syncProgress ?? {}
  return (
    <div className="flex items-center gap-3">
      <Button
        size="sm"
        variant="secondary"
        isPending={syncing}
        isDisabled={!isShared || syncing}
        onPress={() => void syncMemoryNow(refresh)}
      >
        {t('Share now')}
      </Button>
      {hostLabel && (
        <span role="status" className="text-xs text-muted">
          {t('Sharing with {hostLabel}…', { hostLabel })}
        </span>
      )}
    </div>
  )
}

/**
 * Tidying up and undoing exclude each other: while either runs, both buttons are disabled, but
 * only the running one shows as pending. Undo appears only if the status names a last run.
 */
function TidyUpRow({ status, refresh }: Refresh & { status: MemoryStatus | undefined }) {
  const { dreaming, undoing } = useMemorySyncStore()
  return (
    <SettingsRow {...rowProps(MEMORY_ROWS.dream)}>
      <div className="flex gap-2">
        {status?.lastDreamRunId && (
          <Button
            variant="ghost"
            isPending={undoing}
            isDisabled={dreaming || undoing}
            onPress={() => void undoMemoryDream(refresh)}
          >
            {t('Undo last tidy-up')}
          </Button>
        )}
        <Button
          variant="secondary"
          isPending={dreaming}
          isDisabled={dreaming || undoing}
          onPress={() => void runMemoryDream(refresh)}
        >
          {t('Tidy up')}
        </Button>
      </div>
    </SettingsRow>
  )
}

/**
 * Keep the class names whole. Tailwind finds classes by scanning the source text, so names joined
 * from parts would get no styles.
 */
const NOTICE_TONES = {
  info: 'text-muted',
  success: 'text-success',
  warning: 'text-warning',
  error: 'text-danger',
}

/**
 * An error gets the role `alert`, which screen readers announce at once. The other kinds use
 * `status`, which waits until the user is idle.
 */
function MemoryWorkNotice() {
  const notice = useMemorySyncStore((state) => state.notice)
  if (!notice) return null
  return (
    <p role={notice.kind === 'error' ? 'alert' : 'status'} className={`text-sm ${NOTICE_TONES[notice.kind]}`}>
      {notice.text}
    </p>
  )
}
