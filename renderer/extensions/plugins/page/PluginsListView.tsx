/*
 * Renders the plugin list with its search field, filters and shortcut icons. The search text,
 * filters and expanded groups are state of the view, and each render derives the rows from them
 * through listPluginRows and sorts them into sections with groupPluginRows. A row's kind then
 * picks LoadedPluginRow or OfferedPluginRow, and both use PluginListRow for their layout. The view
 * doesn't show an opened item itself: it passes a plugin name or a catalog target to its
 * callbacks, and the parent decides what to show. Catalog requests go through the controller that
 * the parent hands in, which the sources dialog shares.
 */
import { Blocks, FolderOpen, Store, TriangleAlert } from 'lucide-react'
import { type ReactNode, useState } from 'react'
import { isPluginAvailableOn } from '../../../contracts/settings/installedPlugins.ts'
import { Button } from '../../../frame/controls/Button.tsx'
import { EmptyState } from '../../../frame/controls/EmptyState.tsx'
import { FormError } from '../../../frame/controls/FormError.tsx'
import { IconButton } from '../../../frame/controls/IconButton.tsx'
import { SearchField } from '../../../frame/controls/SearchField.tsx'
import { SegmentedTabs } from '../../../frame/controls/SegmentedTabs.tsx'
import { Select } from '../../../frame/controls/select/Select.tsx'
import { Tooltip } from '../../../frame/controls/Tooltip.tsx'
import { t } from '../../../frame/text/t.ts'
import { showFailure } from '../../../frame/toast/showFailure.ts'
import { SETTINGS_HEADING_CLASS, SettingsPage } from '../../../frame/controls/SettingsForm.tsx'
import { useInstalledPlugins, usePluginHost } from '../host/pluginHost.tsx'
import type { LocalizedPlugin } from '../localizePlugin.ts'
import { PluginCatalogSourcesDialog } from '../marketplace/PluginCatalogSourcesDialog.tsx'
import type { MarketplaceTarget, PluginMarketplace } from '../marketplace/usePluginMarketplace.ts'
import { groupPluginRows } from '../pluginCategories.ts'
import { describePluginIssue } from '../describePluginIssue.ts'
import { PluginIcon } from '../PluginIcon.tsx'
import { ALL_CATALOGS, type CatalogEntryRow, listPluginRows, type PluginRow } from './pluginRows.ts'

/**
 * The number of rows that a collapsed group shows. A group of 8 appears whole, while a group of 9
 * shows 8 rows and a button for the rest.
 */
const ROWS_AT_ONCE = 8

type Props = {
  plugins: readonly LocalizedPlugin[]
  hostPlatform: string
  catalog: PluginMarketplace
  /** Whether the host's plugins couldn't be loaded. */
  loadError: boolean
  /**
   * Receives the name from the plugin's own record, not the localized name that the row displays.
   */
  onOpenPlugin: (name: string) => void
  /**
   * Receives the catalog id together with the entry name, because two catalogs can offer entries
   * of the same name.
   */
  onOpenEntry: (target: MarketplaceTarget) => void
}

/** Lists the host's plugins together with those in its catalogs. */
export function PluginsListView(props: Props) {
  const { plugins, hostPlatform, catalog, loadError, onOpenPlugin, onOpenEntry } = props
  const host = usePluginHost()
  const installed = useInstalledPlugins()
  const { result, busy, error, run } = catalog
  const [query, setQuery] = useState('')
  const [installedOnly, setInstalledOnly] = useState(false)
  // Holds the user's choice as it was made. Use the filter derived below for display and for
  // filtering, because the chosen catalog may no longer exist.
  const [chosenCatalog, setCatalog] = useState(ALL_CATALOGS)
  const [showsSources, setShowsSources] = useState(false)
  // Holds group keys, not row keys. The set is replaced rather than changed in place, because
  // React compares state by identity and would skip the render otherwise.
  const [expanded, setExpanded] = useState<ReadonlySet<string>>(new Set())

  // A chosen catalog can disappear from the result, for example when its source is removed. The
  // list then falls back to all catalogs instead of staying empty under a filter that the select
  // can't show. The choice itself is kept, so it applies again if the catalog returns.
  const filter = result.catalogs.some(({ id }) => id === chosenCatalog) ? chosenCatalog : ALL_CATALOGS
  // The query goes in untrimmed, since listPluginRows trims and lowercases it. The rows keep the
  // order loaded, offered, orphaned until they are grouped.
  const rows = listPluginRows({ plugins, installed, result, filter, installedOnly, query })
  // A query of spaces counts as no query, just as it does in listPluginRows, so typing a space
  // doesn't make the shortcuts vanish.
  const isPlain = !query.trim() && filter === ALL_CATALOGS && !installedOnly
  // In the plain state nothing has been filtered out, so these are all the installed plugins that
  // the host has loaded. Catalog rows are left out even if they are installed, because a shortcut
  // needs a loaded plugin for its icon and for onOpenPlugin.
  const shortcuts = isPlain ? rows.filter((row) => row.kind === 'loaded' && row.isInstalled) : []

  // Applies a change of the search or a filter and collapses the groups again. Group keys such as
  // "category:security" stay the same across filters, so without the reset a group expanded for
  // one search would still be expanded for the next. In an event handler React batches both
  // updates into one render.
  function narrow(change: () => void): void {
    change()
    setExpanded(new Set())
  }

  return (
    <SettingsPage
      title={t('Plugins')}
      description={t('Skills and tools that belong together, turned on in one step.')}
      actions={
        <>
          {host.openPluginsFolder && (
            <IconButton
              label={t('Open the plugins folder')}
              onPress={() => void host.openPluginsFolder?.().catch(showFailure)}
            >
              <FolderOpen />
            </IconButton>
          )}
          <Button variant="secondary" onPress={() => setShowsSources(true)}>
            <Store />
            {t('Sources')}
          </Button>
        </>
      }
    >
      <SearchField
        label={t('Search plugins')}
        value={query}
        onChange={(value) => narrow(() => setQuery(value))}
      />
      {shortcuts.length > 0 && (
        <section aria-label={t('Installed')}>
          <h2 className={`mb-2 ${SETTINGS_HEADING_CLASS}`}>
            {t('Installed')} <span className="tabular-nums">{shortcuts.length}</span>
          </h2>
          <div className="flex flex-wrap gap-2">
            {shortcuts.map(
              (row) =>
                row.kind === 'loaded' && (
                  <Tooltip key={row.key} content={row.plugin.name}>
                    <Button
                      isIconOnly
                      variant="ghost"
                      className="size-10"
                      aria-label={t('Open {name}', { name: row.plugin.name })}
                      data-plugin-shortcut-id={row.plugin.plugin.name}
                      onPress={() => onOpenPlugin(row.plugin.plugin.name)}
                    >
                      <PluginIcon
                        pluginId={row.plugin.plugin.name}
                        pluginRoot={row.plugin.plugin.root}
                        className="size-8"
                      />
                    </Button>
                  </Tooltip>
                ),
            )}
          </div>
        </section>
      )}
      <div className="flex flex-wrap items-center gap-2">
        <SegmentedTabs
          ariaLabel={t('Show')}
          tabs={[
            { id: 'all', label: t('All') },
            { id: 'installed', label: t('Installed') },
          ]}
          active={installedOnly ? 'installed' : 'all'}
          onChange={(id) => narrow(() => setInstalledOnly(id === 'installed'))}
        />
        {result.catalogs.length > 0 && (
          <Select
            aria-label={t('Source')}
            className="w-48"
            options={[
              { id: ALL_CATALOGS, label: t('All sources') },
              ...result.catalogs.map(({ id, name }) => ({ id, label: name })),
            ]}
            value={filter}
            onChange={(id) => narrow(() => setCatalog(id))}
          />
        )}
        {busy && (
          <span role="status" className="appears-late text-xs text-muted">
            {t('Loading sources…')}
          </span>
        )}
      </div>
      {error && !showsSources && (
        <div className="flex items-center gap-2">
          <FormError text={error} />
          <Button
            size="sm"
            variant="secondary"
            isDisabled={busy}
            onPress={() => void run({ action: 'list' })}
          >
            {t('Try again')}
          </Button>
        </div>
      )}
      {rows.length === 0 &&
        !busy &&
        (query.trim() ? (
          <EmptyState className="py-10" title={t('No matching plugins.')}>
            <Button variant="secondary" onPress={() => narrow(() => setQuery(''))}>
              {t('Clear search')}
            </Button>
          </EmptyState>
        ) : (
          !error &&
          !loadError && (
            <EmptyState
              icon={Blocks}
              className="py-10"
              title={installedOnly ? t('No plugins are installed') : t('No plugins yet')}
              description={t('Add a source to see what it offers.')}
            >
              <Button variant="secondary" onPress={() => setShowsSources(true)}>
                {t('Add a source')}
              </Button>
            </EmptyState>
          )
        ))}
      {groupPluginRows(rows, result.catalogs).map(({ key, label, rows: members }) => {
        // A short group counts as expanded, which also hides its button. With 8 members the group
        // is shown whole; with 9 and no key in the set, the first 8 appear with the button below.
        const isExpanded = expanded.has(key) || members.length <= ROWS_AT_ONCE
        // The heading counts the members of the whole group, so a collapsed group of 12 says 12
        // above its 8 rows.
        return (
          <section key={key} aria-label={label}>
            <h2 className={SETTINGS_HEADING_CLASS}>
              {label} <span className="tabular-nums">{members.length}</span>
            </h2>
            <ul className={`grid gap-x-6 ${members.length > 1 ? 'lg:grid-cols-2' : ''}`}>
              {(isExpanded ? members : members.slice(0, ROWS_AT_ONCE)).map((row) =>
                row.kind === 'loaded' ? (
                  <LoadedPluginRow
                    key={row.key}
                    row={row}
                    hostPlatform={hostPlatform}
                    onOpen={() => onOpenPlugin(row.plugin.plugin.name)}
                  />
                ) : (
                  <OfferedPluginRow key={row.key} row={row} onOpen={() => onOpenEntry(row.target)} />
                ),
              )}
            </ul>
            {!isExpanded && (
              <Button
                size="sm"
                variant="ghost"
                aria-label={t('Show all: {label}', { label })}
                onPress={() => setExpanded(new Set(expanded).add(key))}
              >
                {t('Show all')}
              </Button>
            )}
          </section>
        )
      })}
      {showsSources && (
        <PluginCatalogSourcesDialog controller={catalog} onClose={() => setShowsSources(false)} />
      )}
    </SettingsPage>
  )
}

/**
 * The platform is that of the plugins' host, which can differ from the machine that shows this
 * window.
 */
type LoadedProps = { row: PluginRow; hostPlatform: string; onOpen: () => void }

/**
 * Draws a plugin that the host has loaded. Its title opens the plugin without changing anything,
 * while its button first installs the plugin if that hasn't been done.
 */
function LoadedPluginRow({ row, hostPlatform, onOpen }: LoadedProps) {
  const host = usePluginHost()
  // The name and description taken here are the localized texts for display. Element ids, the icon
  // and the host call use the record in plugin instead.
  const { plugin, name, description, skills, mcpServers } = row.plugin
  // Affects only the button. The title of an unsupported plugin still opens its page.
  const isSupported = isPluginAvailableOn(plugin, hostPlatform)
  // A catalog recorded at installation comes first. Otherwise the plugin's source decides:
  // "project" and "user" have their own texts, and a source that the lookup doesn't contain gives
  // undefined and so ends as "Built-in".
  const source =
    row.sourceName ?? { project: t('From this project'), user: t('Your own') }[plugin.source] ?? t('Built-in')
  // The button is labelled by the title and by itself, so a screen reader announces the plugin's
  // name followed by "Add". With its own text alone, the buttons of different rows would sound the
  // same.
  const titleId = `plugin-${plugin.name}-title`
  const actionId = `plugin-${plugin.name}-action`

  // Installs the plugin if needed, then opens it. Waiting for the host first means that the page
  // opens once the installation has settled. The catch turns a rejection into a normal result, so
  // the opening below is reached after a failure too.
  async function act(): Promise<void> {
    // If the host refuses, the user sees the reason, and the plugin's page shows that it isn't installed.
    if (!row.isInstalled) await host.installPlugin(plugin).catch(showFailure)
    onOpen()
  }

  // The row key goes in as the id, because PluginsPage finds the row by it to restore the focus.
  // Only the first diagnostic is described, and an empty list gives undefined, which leaves the
  // warning out. The details read like "Built-in · 2 skills · 1 server".
  return (
    <PluginListRow
      icon={<PluginIcon pluginId={plugin.name} pluginRoot={plugin.root} className="size-8" />}
      id={row.key}
      titleId={titleId}
      pluginId={plugin.name}
      name={name}
      description={description}
      problem={plugin.diagnostics[0] && describePluginIssue(plugin.diagnostics[0])}
      details={[
        source,
        t('{count, plural, one {# skill} other {# skills}}', { count: skills.length }),
        t('{serverCount, plural, one {# server} other {# servers}}', { serverCount: mcpServers.length }),
      ].join(' · ')}
      onOpen={onOpen}
    >
      <Button
        size="sm"
        variant={row.isInstalled ? 'ghost' : 'secondary'}
        id={actionId}
        aria-labelledby={`${titleId} ${actionId}`}
        isDisabled={!isSupported}
        onPress={() => void act()}
      >
        {!isSupported ? t('Not on this system') : row.isInstalled ? t('Open') : t('Add')}
      </Button>
    </PluginListRow>
  )
}

/**
 * Draws a catalog entry that has no loaded plugin in the list. Nothing is installed from here: the
 * title and the button both open the entry, even when the button says "Install".
 */
function OfferedPluginRow({ row, onOpen }: { row: CatalogEntryRow; onOpen: () => void }) {
  // The source name also goes into the button's label, which tells apart entries of the same name
  // from different catalogs.
  const { key, name, description, sourceName, target, isInstalled } = row
  return (
    <PluginListRow
      icon={<PluginIcon pluginId={name} target={{ type: 'catalog', ...target }} className="size-8" />}
      id={key}
      name={name}
      description={description}
      details={sourceName}
      onOpen={onOpen}
    >
      <Button
        size="sm"
        variant={isInstalled ? 'ghost' : 'secondary'}
        aria-label={
          isInstalled
            ? t('Open {name} from {sourceName}', { name, sourceName })
            : t('Install {name} from {sourceName}', { name, sourceName })
        }
        onPress={onOpen}
      >
        {isInstalled ? t('Open') : t('Install')}
      </Button>
    </PluginListRow>
  )
}

type RowProps = {
  icon: ReactNode
  /**
   * The row's key, written to data-marketplace-id on the title button. PluginsPage builds the same
   * key to find the button, so the two must stay in step.
   */
  id: string
  /**
   * Needed only where another element refers to the title, as the button of a loaded row does.
   */
  titleId?: string
  /**
   * Left out for catalog rows, in which case React omits the data-plugin-id attribute.
   */
  pluginId?: string
  name: string
  description: string | undefined
  details: string
  /**
   * The warning line is left out when this is undefined or empty. The full text is also the
   * tooltip, because the line is cut off when it is too long.
   */
  problem?: string | undefined
  onOpen: () => void
  /**
   * The action at the end of the row. It is placed beside the title button and not inside it,
   * because HTML doesn't allow a button within a button.
   */
  children: ReactNode
}

/**
 * Lays out both kinds of row. The title is the button that opens the item, not the whole row, and
 * it carries the row's id, so that the focus can return to it.
 */
function PluginListRow({
  icon,
  id,
  titleId,
  pluginId,
  name,
  description,
  details,
  problem,
  onOpen,
  children,
}: RowProps) {
  // The min-w-0 classes let the text column shrink below the width of its content. A flex item
  // doesn't do so by default, and long texts would then push the action out instead of being
  // truncated.
  return (
    <li data-plugin-row className="flex min-w-0 items-center gap-3 py-2">
      {icon}
      <div className="min-w-0 flex-1 text-xs text-muted">
        <button
          type="button"
          id={titleId}
          data-plugin-id={pluginId}
          data-marketplace-id={id}
          className="max-w-full truncate rounded-sm text-sm font-medium text-foreground outline-focus hover:underline focus-visible:outline-2"
          onClick={onOpen}
        >
          {name}
        </button>
        <p className="truncate" title={description}>
          {description}
        </p>
        <p className="truncate text-2xs">{details}</p>
        {problem && (
          <p className="flex items-center gap-1 text-warning" title={problem}>
            <TriangleAlert aria-hidden className="size-3.5 shrink-0" />
            <span className="truncate">{problem}</span>
          </p>
        )}
      </div>
      {children}
    </li>
  )
}
