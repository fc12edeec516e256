/*
 * Shows one machine's agents in three groups: built-in ones, those installed from the registry and
 * those available there. The machine's host supplies the statuses and the registry listing, and
 * the search text narrows both the catalog and the listing before the cards are drawn. The cards
 * share one set of pending actions, whose failures end up in this page's error box, or in a toast
 * once the page is closed. Starting an action clears the machine's previous error.
 */
import { RefreshCw } from 'lucide-react'
import { type ReactNode, useEffect, useRef, useState } from 'react'
import { useAgentRuntimeUpdates } from '../../../agents/updates/useAgentRuntimeUpdates.ts'
import { ignoreFailure } from '../../../contracts/helpers/ignoreFailure.ts'
import { useSharedSettingsStore } from '../../../contracts/settings/sharedSettingsStore.ts'
import { FormError } from '../../../frame/controls/FormError.tsx'
import { IconButton } from '../../../frame/controls/IconButton.tsx'
import { SearchField } from '../../../frame/controls/SearchField.tsx'
import { translateErrorMessage } from '../../../frame/text/describeError.ts'
import { t } from '../../../frame/text/t.ts'
import { createSharedAnswers } from '../../../frame/util/sharedAnswers.ts'
import { toast } from '../../../frame/toast/toast.ts'
import { callHost } from '../../../runtime/bridge.ts'
import { rowProps } from '../../search/defineRows.ts'
import { PAGE_ROWS } from '../../search/rows/pages.ts'
import { SETTINGS_HEADING_CLASS, SettingsPage } from '../../../frame/controls/SettingsForm.tsx'
import { PendingNote } from '../actions/AgentActionButtonGroup.tsx'
import { type PendingActions, usePendingActions } from '../actions/usePendingActions.ts'
import { AGENT_CATALOG, catalogLabel } from '../catalog/agentCatalog.ts'
import { useMachineHost, useMachineStatuses } from '../host/useMachineHost.ts'
import { OfflineMachineNotice } from '../machines/machineNotices.tsx'
import { NativeAgentCard } from './NativeAgentCard.tsx'
import { matchesQuery, type PlacedAgent, placeRegistryAgents } from './placeRegistryAgents.ts'
import { RegistryAgentCard } from './RegistryAgentCard.tsx'
import { useRegistryListing } from './useRegistryListing.ts'

export function AcpRegistrySettingsSection({
  onOpenAgentSettings,
}: {
  onOpenAgentSettings: (kind: string) => void
}) {
  const host = useMachineHost()
  const { machine, client, isOnline, wslDistros } = host
  const statuses = useMachineStatuses(machine)
  const installed = statuses.filter((status) => status.installed)
  const records = useSharedSettingsStore((settings) => settings.acpRegistryInstalledAgents)
  const updates = useAgentRuntimeUpdates(installed, {
    hostId: client.connectionKey,
    resolveProject: () => host.project,
  })
  const { listing, reload } = useRegistryListing(host)
  const [query, setQuery] = useState('')
  // The initialiser runs once per mount, so all renders and cards share one cache. With an
  // infinite freshMs, its answers don't expire while the page is open.
  const [latestVersions] = useState(() => createSharedAnswers<string | undefined>({ freshMs: Infinity }))
  // Keyed by machine id, so that the error of one machine isn't shown for another after the user
  // switches between them.
  const [errors, setErrors] = useState<Readonly<Record<string, string | undefined>>>({})

  // Builds on the latest state rather than on the rendered one, so that errors of other machines
  // aren't lost. Passing undefined clears the machine's error.
  const setError = (text: string | undefined) => setErrors((known) => ({ ...known, [machine.id]: text }))
  const isOpen = useIsMounted()
  // An install takes minutes, so show its failure as a toast if the user has left the page meanwhile.
  const pending = usePendingActions(host, (error) =>
    (isOpen() ? setError : toast.danger)(translateErrorMessage(error)),
  )
  // Wraps run to clear the old error before an action starts. The spread has to come first,
  // because otherwise it would overwrite this run with the original.
  const actions: PendingActions = {
    ...pending,
    run(...action) {
      setError(undefined)
      pending.run(...action)
    },
  }

  useEffect(() => {
    // Loads the statuses of WSL distributions that haven't been checked yet.
    if (!client.isRemote) ignoreFailure(callHost('getAgentStatuses', wslDistros))
  }, [client, wslDistros])

  // Waits for the registry but not for the rediscovery of agents, so the action ends as soon as
  // the listing has been reloaded. A failed rediscovery goes unreported. If the reload rejects,
  // the rediscovery isn't started at all.
  async function refresh() {
    await reload()
    ignoreFailure(client.rediscoverAgents(wslDistros))
  }

  // The description is translated before the comparison, so that the search finds the words that
  // the user sees.
  const native = AGENT_CATALOG.filter((entry) =>
    matchesQuery(query, entry.id, catalogLabel(entry), t(entry.description)),
  )
  // Until a listing arrives, the empty array keeps both registry groups empty, and CardList then
  // hides their headings. The records come from the shared settings and are left out for a remote
  // client, whose agents are placed without them.
  const placed = placeRegistryAgents(listing?.agents ?? [], query, {
    statuses: installed,
    records: client.isRemote ? undefined : records,
    environment: machine.ref.env,
  })
  const registryCard = (each: PlacedAgent) => (
    <RegistryAgentCard
      key={each.agent.id}
      host={host}
      actions={actions}
      placed={each}
      onOpenAgentSettings={onOpenAgentSettings}
    />
  )
  // An offline machine doesn't count as loading, because a listing may not come. Any listing ends
  // the loading state, even one that carries an error.
  const isLoading = isOnline && !listing
  // The failure of an action hides the listing's own error, which shows again once the next action
  // has cleared the first.
  const error = errors[machine.id] ?? listing?.error
  return (
    <SettingsPage
      {...rowProps(PAGE_ROWS.agentRegistry)}
      actions={
        <IconButton
          label={t('Refresh the registry')}
          isDisabled={!isOnline || isLoading}
          isPending={actions.noteOf('listing') !== undefined}
          onPress={() => actions.run('listing', 'listing', refresh)}
        >
          <RefreshCw />
        </IconButton>
      }
    >
      <OfflineMachineNotice machine={machine} />
      <SearchField label={t('Search agents')} value={query} onChange={setQuery} />
      {error && (
        // Keep the errors in sight while the user scrolls, because the card whose action failed may be far
        // down the page.
        <div className="sticky top-0 z-10 max-h-40 overflow-y-auto rounded-md border border-separator bg-overlay p-2">
          <FormError text={error} />
        </div>
      )}
      <CardList title={t('Supported agents')}>
        {native.map((entry) => (
          <NativeAgentCard
            key={entry.id}
            host={host}
            actions={actions}
            entry={entry}
            status={statuses.find(({ kind }) => kind === entry.id)}
            isHostKnown={statuses.length > 0}
            updates={updates}
            latestVersions={latestVersions}
          />
        ))}
      </CardList>
      <CardList title={t('Installed from the registry')}>{placed.installed.map(registryCard)}</CardList>
      <CardList title={t('Available in the registry')}>{placed.available.map(registryCard)}</CardList>
      {isLoading && <PendingNote text={t('Loading the registry…')} />}
      {!isLoading && native.length + placed.installed.length + placed.available.length === 0 && (
        <p className="py-6 text-center text-sm text-muted">{t('No matching agents.')}</p>
      )}
    </SettingsPage>
  )
}

/**
 * Takes an array instead of any node, so that it can recognise an empty group and leave out the
 * heading as well.
 */
function CardList({ title, children }: { title: string; children: ReactNode[] }) {
  if (children.length === 0) return null
  return (
    <section aria-label={title} className="pt-2">
      <h2 className={SETTINGS_HEADING_CLASS}>{title}</h2>
      <ul className="divide-y divide-separator">{children}</ul>
    </section>
  )
}

/**
 * Returns a function that reads the ref at the time of the call, because a failure can arrive long
 * after the render that created the callback.
 */
function useIsMounted(): () => boolean {
  const isMounted = useRef(false)
  useEffect(() => {
    // Set in the effect and not just as the initial value, because React's Strict Mode runs the
    // cleanup and then the effect again in development. Otherwise the ref would stay false there.
    isMounted.current = true
    return () => void (isMounted.current = false)
  }, [])
  return () => isMounted.current
}
