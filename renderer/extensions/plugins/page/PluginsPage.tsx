/*
 * Switches between the plugin list and one opened plugin or catalog entry, depending on a single
 * selection. The functions open and back change that selection, and both first clear the review in
 * the catalog controller that the views share. The list is only hidden while an item is open, so
 * its state survives. A ref remembers the row that was opened, and an effect focuses it once the
 * list is visible again. Escape and the back action both end in back.
 */
import { useEffect, useEffectEvent, useRef, useState } from 'react'
import { Button } from '../../../frame/controls/Button.tsx'
import { CenteredLoader } from '../../../frame/controls/CenteredLoader.tsx'
import { useClosedByBack } from '../../../frame/controls/closedByBack.ts'
import { FormError } from '../../../frame/controls/FormError.tsx'
import { t } from '../../../frame/text/t.ts'
import { useRetryOnceReached } from '../../../frame/util/useRetryOnceReached.ts'
import { PLUGINS_ROWS } from '../../../settings/search/rows/extensions.ts'
import { anchorProps } from '../../../frame/controls/SettingsForm.tsx'
import { isComposingKey } from '../../../frame/util/isComposing.ts'
import type { LocalizedPlugin } from '../localizePlugin.ts'
import { MarketplaceEntryView } from '../marketplace/MarketplaceEntryView.tsx'
import {
  type MarketplaceTarget,
  pluginCatalogEntryKey,
  type PluginMarketplace,
} from '../marketplace/usePluginMarketplace.ts'
import { pluginCategoryLabel, pluginCategoryOf } from '../pluginCategories.ts'
import { type CatalogPackage, PluginDetailView } from './PluginDetailView.tsx'
import { findInstallation } from './pluginRows.ts'
import { PluginsListView } from './PluginsListView.tsx'

type Props = {
  plugins: readonly LocalizedPlugin[]
  hostPlatform: string
  catalog: PluginMarketplace
  /**
   * Shows the loader only as long as there are no plugins. A later scan leaves the page in place.
   */
  loading: boolean
  loadError: boolean
  onRetry: () => void
}

/**
 * Holds names and not the objects themselves, so each render looks up the current version of an
 * opened plugin.
 */
type Selection = { plugin: string } | { entry: MarketplaceTarget }

/** Shows the list of plugins, or the plugin or package that was opened from it. */
export function PluginsPage({ plugins, hostPlatform, catalog, loading, loadError, onRetry }: Props) {
  useRetryOnceReached(Boolean(loadError), onRetry)
  const [chosen, setChosen] = useState<Selection>()
  const root = useRef<HTMLDivElement>(null)
  /** Identifies the row that the user opened. It gets the focus when they return to the list. */
  const opened = useRef<string>(undefined)
  // If a chosen plugin is no longer in the list, for example after a rescan, this is undefined and
  // the page falls back to the list by itself.
  const plugin = plugins.find((each) => chosen && 'plugin' in chosen && each.plugin.name === chosen.plugin)
  const entry = chosen && 'entry' in chosen ? chosen.entry : undefined
  const showsList = !plugin && !entry

  // Runs after the DOM was updated, which matters because an element inside a hidden container
  // can't take the focus. On the first render the ref is undefined, so opening the page doesn't
  // move the focus.
  useEffect(() => {
    if (!showsList || opened.current === undefined) return
    // The key contains names from plugins and catalogs, and a quote in one of them would break the
    // selector without the escaping. If the row isn't there, because it is filtered out or in the
    // collapsed part of a group, the first input gets the focus.
    const row = root.current?.querySelector<HTMLElement>(
      `[data-marketplace-id="${CSS.escape(opened.current)}"]`,
    )
    ;(row ?? root.current?.querySelector('input'))?.focus()
    opened.current = undefined
  }, [showsList])

  // The keys must equal those from listPluginRows, such as "plugin:notes" for a plugin named
  // notes. An item opened from another item replaces the key, so the focus returns to the row of
  // the last one.
  function open(selection: Selection): void {
    opened.current =
      'plugin' in selection ? `plugin:${selection.plugin}` : pluginCatalogEntryKey(selection.entry)
    catalog.clearReview()
    setChosen(selection)
  }
  function back(): void {
    catalog.clearReview()
    setChosen(undefined)
  }
  useClosedByBack(!showsList, back)
  // As an effect event, the handler sees the values of the latest render without being a
  // dependency of the effect that registers it.
  const handleKey = useEffectEvent((event: KeyboardEvent) => {
    // Skips an Escape that something else has already handled, and one that belongs to an input
    // method's composition.
    if (event.key !== 'Escape' || event.defaultPrevented || isComposingKey(event)) return
    const page = root.current
    const target = event.target as Element
    // After a click on plain text, nothing in the page has the focus, and key events come from an element
    // around the page. Accept these, too.
    if (!page || page.closest('[inert], [data-covered]') || !(page.contains(target) || target.contains(page)))
      return
    // Marks the key as handled for later listeners that check defaultPrevented, as this one does.
    event.preventDefault()
    back()
  })
  // Listens only while an item is open, so that Escape on the list still reaches the settings.
  useEffect(() => {
    if (showsList) return
    // Handle Escape on the document. The settings handle it later, on the window, and would close.
    document.addEventListener('keydown', handleKey)
    return () => document.removeEventListener('keydown', handleKey)
  }, [showsList])

  // Combines a plugin's installation record with its current catalog entry. It gives undefined for
  // a plugin without a record. The entry itself may be missing, if the catalog has dropped it or
  // is gone.
  function packageOf(shown: LocalizedPlugin): CatalogPackage | undefined {
    const receipt = findInstallation(shown, catalog.result)
    if (!receipt) return undefined
    const { catalogId, entryName, pluginName } = receipt
    const listed = catalog.result.catalogs
      .find(({ id }) => id === catalogId)
      ?.entries.find(({ name }) => name === entryName)
    // A known category is shown under its translated label, so "DevOps" becomes "Deployment".
    // Unknown text such as "Games" is shown as the catalog wrote it.
    const category = pluginCategoryOf(listed?.category)
    return {
      receipt,
      busy: catalog.busy,
      error: catalog.error,
      entryCategory: category ? pluginCategoryLabel(category) : listed?.category,
      onReview() {
        open({ entry: { catalogId, entryName } })
        // Reload the catalog, because a newer version of this package may have been published since it was
        // last loaded.
        if (listed) void catalog.run({ action: 'refresh', catalogId })
      },
      // Returns to the list only if the request gave an answer. Otherwise the plugin stays open,
      // where the error passed above belongs.
      onRemove: () =>
        void catalog
          .run({ action: 'remove-package', pluginName })
          .then((answer) => answer && setChosen(undefined)),
    }
  }

  // Must stay below the hooks, since React needs them to run in the same order in every render.
  if (loading && plugins.length === 0)
    return (
      <div className="h-60">
        <CenteredLoader />
      </div>
    )
  return (
    <div ref={root} {...anchorProps(PLUGINS_ROWS.marketplace.anchor)} className="space-y-4">
      {loadError && (
        <div className="mx-auto flex max-w-180 items-center gap-2">
          <FormError text={t("The plugins couldn't be loaded.")} />
          <Button size="sm" variant="secondary" onPress={onRetry}>
            {t('Try again')}
          </Button>
        </div>
      )}
      {/* Stays mounted to keep the search and the expanded rows. */}
      <div hidden={!showsList}>
        <PluginsListView
          plugins={plugins}
          hostPlatform={hostPlatform}
          catalog={catalog}
          loadError={loadError}
          onOpenPlugin={(name) => open({ plugin: name })}
          onOpenEntry={(target) => open({ entry: target })}
        />
      </div>
      {plugin && (
        <PluginDetailView
          key={plugin.plugin.root}
          plugin={plugin}
          hostPlatform={hostPlatform}
          catalogPackage={packageOf(plugin)}
          onBack={back}
        />
      )}
      {entry && (
        <MarketplaceEntryView
          key={pluginCatalogEntryKey(entry)}
          target={entry}
          controller={catalog}
          plugins={plugins}
          hostPlatform={hostPlatform}
          onBack={back}
          onOpenPlugin={(name) => open({ plugin: name })}
        />
      )}
    </div>
  )
}
