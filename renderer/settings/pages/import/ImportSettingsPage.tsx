/*
 * Lists agent sessions found on a host and imports the ticked ones as threads. useSessionListing
 * supplies the sessions, the filter and the outcome of the listing, while the panel keeps the
 * ticks and the chosen project. On each render it derives from them which sessions are shown, can
 * be ticked, and will be imported. importSessions does the import and returns counts, which become
 * a toast. Sessions that already have a thread stay visible but can't be ticked.
 */
import { Checkbox } from '@heroui/react/checkbox'
import { type ComponentProps, type ReactNode, useState } from 'react'
import { useShallow } from 'zustand/react/shallow'
import { useHostAgentStatusLists } from '../../../agents/statuses/hostAgentStatuses.ts'
import { matchesSessionFilter } from '../../../contracts/helpers/matchesSessionFilter.ts'
import type { ImportableSession } from '../../../contracts/procedures/groups/sessionImport.ts'
import { projectLocationPath } from '../../../contracts/records/projects/location.ts'
import { isHomeProject } from '../../../contracts/records/projects/project.ts'
import { Button } from '../../../frame/controls/Button.tsx'
import { CenteredLoader } from '../../../frame/controls/CenteredLoader.tsx'
import { RelativeTime } from '../../../frame/controls/RelativeTime.tsx'
import { SearchField } from '../../../frame/controls/SearchField.tsx'
import { Select } from '../../../frame/controls/select/Select.tsx'
import { t } from '../../../frame/text/t.ts'
import { toast } from '../../../frame/toast/toast.ts'
import { pathBasename } from '../../../frame/util/paths.ts'
import { useAppStore } from '../../../state/app/store.ts'
import { reportCommandFailure } from '../../../threads/actions/outcomes/reportCommandFailure.ts'
import { rowProps } from '../../search/defineRows.ts'
import { PAGE_ROWS } from '../../search/rows/pages.ts'
import { SettingsBadge, SettingsPage, SettingsRow } from '../../../frame/controls/SettingsForm.tsx'
import { useSettingsHostKey } from '../../widgets/usePairedHostSettingsView.ts'
import { importedPaths, importSessions, sessionTitle } from './importSessions.ts'
import { useSessionListing } from './useSessionListing.ts'

export function ImportSettingsPage({ connectionKey }: { connectionKey?: string | undefined }) {
  const hostKey = useSettingsHostKey(connectionKey)
  // The key creates a new panel when the host changes. Ticks and the chosen project belong to one
  // host, so they must not carry over to another.
  return (
    <SettingsPage {...rowProps(PAGE_ROWS.import)}>
      <ImportSessionsPanel key={hostKey} hostKey={hostKey} />
    </SettingsPage>
  )
}

/** The filter option that matches everything. No agent kind or folder has this name. */
const ALL = 'all'

function ImportSessionsPanel({ hostKey }: { hostKey: string | undefined }) {
  const {
    sessions,
    facets,
    truncated,
    unlisted = [],
    filter,
    setFilter,
    outcome,
    isStale,
    retry,
  } = useSessionListing(hostKey)
  // An undefined host key matches the projects without a remote server. The filter builds a new
  // array each time, so the shallow comparison is needed to avoid rendering when the projects are
  // the same.
  const projects = useAppStore(
    useShallow((state) =>
      state.projects.filter((project) => project.remoteServerId === hostKey && !isHomeProject(project)),
    ),
  )
  // Sessions are recognized as imported by their path, not by their ID. The set makes the lookups
  // for each row cheap.
  const imported = new Set(useAppStore(useShallow(({ threads }) => importedPaths(threads, hostKey))))
  const agents = useHostAgentStatusLists(hostKey).windows
  const [chosenProjectId, chooseProject] = useState<string>()
  // Holds IDs, not session objects, so ticks still apply after the listing returns new objects.
  const [ticked, setTicked] = useState<readonly string[]>([])
  const [isImporting, setImporting] = useState(false)
  // The early returns must stay below all hooks, because React needs the same hooks in the same
  // order on each render.
  if (!outcome)
    return (
      <div className="h-40">
        <CenteredLoader />
      </div>
    )
  if (outcome === 'unsupported')
    return <p className="text-sm text-muted">{t("This machine can't import sessions.")}</p>

  // Until the user picks a project, the first one is used. It is undefined if the host has no
  // projects, and then the row for choosing one isn't shown either.
  const fallbackProjectId = chosenProjectId ?? projects[0]?.id
  // An agent without a known status is shown by its kind.
  const agentLabel = (kind: string) => agents.find((agent) => agent.kind === kind)?.label ?? kind
  // Only a status that reports missing sign-in counts. An agent without a status isn't treated as
  // signed out, so whyUnlisted gives the general reason for it.
  const isSignedOut = (kind: string) =>
    agents.some((agent) => agent.kind === kind && agent.authState === 'missing')
  const whyUnlisted = (kind: string) =>
    isSignedOut(kind)
      ? t('Sign in to {label} first.', { label: agentLabel(kind) })
      : `${agentLabel(kind)} · ${t("The sessions couldn't be listed.")}`
  // The current filter is applied here to the loaded sessions, so a row that no longer matches
  // disappears even while the listing still contains it.
  const shown = sessions.filter((session) => matchesSessionFilter(session, filter))
  const selectable = shown.filter(({ path }) => !imported.has(path))
  // This starts from all loaded sessions, not from the shown ones. A ticked session that the
  // filter hides is therefore still counted and imported, as long as the listing contains it. A
  // session that has been imported in the meantime drops out, even if its ID is still ticked.
  const selected = sessions.filter(({ id, path }) => ticked.includes(id) && !imported.has(path))
  // Objects can be compared directly, because both lists are filtered from the same array. With 5
  // selectable sessions, 2 ticked ones make "Select all" indeterminate, 5 make it selected, and 0
  // leave it empty.
  const tickedHere = selectable.filter((session) => selected.includes(session)).length
  // An empty search text counts as no filter.
  const isFiltered = Boolean(filter.agentKind ?? filter.cwd ?? filter.query)
  const emptyText = isFiltered ? t('No matching sessions.') : t('There are no sessions to import.')
  // Decides what an empty list may claim. If an agent couldn't be listed and no filter is set, the
  // page can't say that there are no sessions, so it says that they couldn't be listed. With a
  // filter set, it says that nothing matches, unless the whole listing failed.
  const isUnknown = outcome === 'failed' || (!isFiltered && unlisted.length > 0)

  async function importSelected(): Promise<void> {
    // Locks the checkboxes and the import button, so the selection can't change during the import.
    setImporting(true)
    const counts = await importSessions({ sessions: selected, fallbackProjectId, hostKey })
    // One imported session is enough for the success message, which gives the number imported. The
    // failure message appears only if none was imported and at least one failed.
    if (counts.imported > 0)
      toast.success(
        t('{imported, plural, one {# session was} other {# sessions were}} imported.', {
          imported: counts.imported,
        }),
      )
    else if (counts.failed > 0) toast.danger(t('Nothing was imported.'))
    // Clears all ticks, including those of sessions that failed, so the user must tick these again
    // to retry.
    setTicked([])
    setImporting(false)
  }

  // Both filter menus translate the "all" option to undefined, which is how the filter stores no
  // restriction. "Select all" replaces the ticks with the shown sessions that can be imported, so
  // it also drops ticks that the filter hides; clearing it removes every tick. While the listing
  // is stale, the rows stay but are dimmed, and neither retrying nor importing is possible. If the
  // whole listing failed, the retry button sits in the empty list; if only some agents failed, it
  // sits beside their reasons.
  return (
    <>
      <p className="text-xs text-muted">
        {t("Each session becomes a thread in its folder's project, which is added if you don't have it yet.")}
      </p>
      <div className="flex flex-wrap gap-2">
        <Select
          aria-label={t('Agent')}
          className="min-w-36 flex-1"
          options={[
            { id: ALL, label: t('All agents') },
            ...facets.agentKinds.map((id) => ({ id, label: agentLabel(id) })),
          ]}
          value={filter.agentKind ?? ALL}
          onChange={(id) => setFilter({ ...filter, agentKind: id === ALL ? undefined : id })}
        />
        <Select
          aria-label={t('Folder')}
          className="min-w-36 flex-1"
          options={[
            { id: ALL, label: t('All folders') },
            ...facets.folders.map((id) => ({ id, label: pathBasename(id) || id, detail: id })),
          ]}
          value={filter.cwd ?? ALL}
          onChange={(id) => setFilter({ ...filter, cwd: id === ALL ? undefined : id })}
        />
        <SearchField
          className="flex-2 basis-56"
          label={t('Search sessions')}
          value={filter.query}
          onChange={(query) => setFilter({ ...filter, query })}
        />
      </div>
      {projects.length > 0 && (
        <SettingsRow
          title={t('Project for sessions without a folder')}
          description={t('Also used for sessions whose folder no longer exists.')}
        >
          <Select
            aria-label={t('Project for sessions without a folder')}
            className="w-60"
            options={projects.map(({ id, name, location }) => ({
              id,
              label: name,
              detail: projectLocationPath(location),
            }))}
            value={fallbackProjectId}
            onChange={chooseProject}
          />
        </SettingsRow>
      )}
      <div>
        <div className="flex min-h-row flex-wrap items-center justify-between gap-x-3 px-2 pb-1">
          <Tick
            isSelected={tickedHere > 0 && tickedHere === selectable.length}
            isIndeterminate={tickedHere > 0 && tickedHere < selectable.length}
            isDisabled={selectable.length === 0 || isImporting}
            onChange={(isAll) => setTicked(isAll ? selectable.map(({ id }) => id) : [])}
          >
            {t('Select all')}
          </Tick>
          {truncated && (
            <span className="text-xs text-muted">{t('Not all sessions are listed. Search for others.')}</span>
          )}
        </div>
        {outcome !== 'failed' && unlisted.length > 0 && (
          <div role="status" className="flex items-center gap-3 px-2 pb-2 text-xs text-muted">
            <ul className="flex min-w-0 flex-1 flex-wrap gap-x-4">
              {unlisted.map((kind) => (
                <li key={kind}>{whyUnlisted(kind)}</li>
              ))}
            </ul>
            <Button size="sm" variant="secondary" isDisabled={isStale} onPress={retry}>
              {t('Try again')}
            </Button>
          </div>
        )}
        <ul
          aria-label={t('Sessions')}
          aria-busy={isStale}
          className={`relative max-h-96 divide-y divide-border overflow-y-auto border-y border-border ${isStale ? 'opacity-60' : ''}`}
        >
          {shown.length === 0 && (
            <li className="p-6 text-center text-sm text-muted">
              {isUnknown ? t("The sessions couldn't be listed.") : emptyText}
              {outcome === 'failed' && (
                <Button
                  size="sm"
                  variant="secondary"
                  className="mx-auto mt-2"
                  isDisabled={isStale}
                  onPress={retry}
                >
                  {t('Try again')}
                </Button>
              )}
            </li>
          )}
          {shown.map((session) => (
            <li key={session.id} className="flex items-center gap-2 p-2">
              <Tick
                className="min-w-0 flex-1"
                aria-label={sessionTitle(session)}
                isSelected={selected.includes(session)}
                isDisabled={imported.has(session.path) || isImporting}
                onChange={(isOn) =>
                  setTicked(isOn ? [...ticked, session.id] : ticked.filter((id) => id !== session.id))
                }
              >
                <SessionLines session={session} agent={agentLabel(session.agentKind)} />
              </Tick>
              {imported.has(session.path) && <SettingsBadge>{t('Imported')}</SettingsBadge>}
            </li>
          ))}
        </ul>
      </div>
      <div className="flex justify-end">
        <Button
          isPending={isImporting}
          isDisabled={selected.length === 0 || isImporting || isStale}
          onPress={() => void importSelected().catch(reportCommandFailure)}
        >
          {t('{count, plural, =0 {Import sessions} one {Import # session} other {Import # sessions}}', {
            count: selected.length,
          })}
        </Button>
      </div>
    </>
  )
}

function Tick({
  children,
  ...props
}: Omit<ComponentProps<typeof Checkbox>, 'children'> & { children: ReactNode }) {
  // The children go inside the checkbox's content, so a click on the text also toggles it. All
  // other props go to the checkbox itself.
  return (
    <Checkbox {...props}>
      <Checkbox.Content className="w-full min-w-0">
        <Checkbox.Control>
          <Checkbox.Indicator />
        </Checkbox.Control>
        {children}
      </Checkbox.Content>
    </Checkbox>
  )
}

function SessionLines({ session, agent }: { session: ImportableSession; agent: string }) {
  const { title, preview, cwd, cwdExists, updatedAt } = session
  // The preview gets its own line only beside a title. The time is left out if it is unknown. The
  // warning needs a folder that is recorded but no longer exists; a session without one shows "No
  // folder" and no warning.
  return (
    <span className="min-w-0 flex-1 text-xs font-normal text-muted *:block *:truncate">
      <span className="text-sm text-foreground">{sessionTitle(session)}</span>
      {title && preview && <span>{preview}</span>}
      <span className="font-mono">
        {updatedAt && (
          <>
            <RelativeTime iso={updatedAt} /> ·{' '}
          </>
        )}
        {agent} · {cwd ?? t('No folder')}
      </span>
      {cwd && !cwdExists && <span className="text-warning">{t('This folder no longer exists.')}</span>}
    </span>
  )
}
