/*
 * Shows one catalog package and lets the user review, install, update or remove it. The controller
 * owns the catalogs, the installations, the current review and the busy state; this view only
 * picks out what belongs to its target and sends actions back. A review must come first, because
 * installing and updating send the digest of the inspected package along. The catalog entry and
 * the installation are looked up separately, so the page also works for a package that is
 * installed but no longer listed.
 */
import { ArrowLeft } from 'lucide-react'
import { type ReactNode, useState } from 'react'
import type {
  PluginCatalogSource,
  PluginInspection,
  PluginPackageSource,
} from '../../../contracts/records/extensions/plugin.ts'
import { isPluginAvailableOn } from '../../../contracts/settings/installedPlugins.ts'
import { Button } from '../../../frame/controls/Button.tsx'
import { FormError } from '../../../frame/controls/FormError.tsx'
import { msg, t } from '../../../frame/text/t.ts'
import { useCompactLayout } from '../../../runtime/values/viewport.ts'
import { describePluginIssue } from '../describePluginIssue.ts'
import type { LocalizedPlugin } from '../localizePlugin.ts'
import { PluginDetailRow, PluginDetailSection } from '../page/PluginDetailSection.tsx'
import { pluginCategoryLabel, pluginCategoryOf } from '../pluginCategories.ts'
import { PluginIcon } from '../PluginIcon.tsx'
import { RemovePackageDialog } from './RemovePackageDialog.tsx'
import {
  type MarketplaceTarget,
  pluginCatalogEntryKey,
  type PluginMarketplace,
} from './usePluginMarketplace.ts'

/**
 * The target names a catalog and an entry in it, which needn't exist any longer. The plugins are
 * the host's localized ones and serve to find the installed plugin and name conflicts.
 */
type Props = {
  target: MarketplaceTarget
  controller: PluginMarketplace
  plugins: readonly LocalizedPlugin[]
  hostPlatform: string
  onBack: () => void
  onOpenPlugin: (name: string) => void
}

/** A package in a catalog. The user reviews it first, and then installs exactly the reviewed version. */
export function MarketplaceEntryView({
  target,
  controller,
  plugins,
  hostPlatform,
  onBack,
  onOpenPlugin,
}: Props) {
  // The busy state covers all of the controller's actions, so it disables every button on this
  // page, not just the one that was pressed.
  const { result, busy, error, review, run, clearReview } = controller
  const isCompact = useCompactLayout()
  // Only says whether the dialog is open. The removal starts when the user confirms it.
  const [isRemoving, setRemoving] = useState(false)
  const { catalogId, entryName } = target
  const catalog = result.catalogs.find(({ id }) => id === catalogId)
  // Undefined if the catalog is gone or doesn't list the package. The page then warns and blocks
  // the review, but an installed package can still be removed.
  const entry = catalog?.entries.find(({ name }) => name === entryName)
  // Matched by catalog and entry, not by the plugin's name, since two catalogs can offer packages
  // with the same name.
  const installation = result.installations.find(
    (each) => each.catalogId === catalogId && each.entryName === entryName,
  )
  // The controller holds a single review, which may belong to another package. Without this
  // comparison, its contents would appear here and its digest would be sent for this target.
  const inspection =
    review && pluginCatalogEntryKey(review.target) === pluginCatalogEntryKey(target)
      ? review.inspection
      : undefined
  // Only the user's own plugins are considered, so a built-in plugin with the same name isn't
  // opened by mistake. Without an installation, the name is compared with undefined and nothing
  // matches.
  const installedPlugin = plugins.find(
    ({ plugin }) => plugin.source === 'user' && plugin.name === installation?.pluginName,
  )
  const name = entry?.name ?? installation?.entryName ?? entryName
  // The package's own installation and plugin don't count as conflicts. If 'notes' is installed
  // from this entry, an update that is still called 'notes' passes, but one that is now called
  // 'github' is blocked if another plugin has that name. The comparison is by identity, so both
  // exceptions must come from the same lists that are searched here.
  const isNameTaken =
    inspection !== undefined &&
    (result.installations.some(
      (other) => other !== installation && other.pluginName === inspection.plugin.name,
    ) ||
      plugins.some((other) => other !== installedPlugin && other.plugin.name === inspection.plugin.name))

  // Removes by the plugin's name, which can differ from the name of the catalog entry.
  async function remove(): Promise<void> {
    if (!installation) return
    const answer = await run({ action: 'remove-package', pluginName: installation.pluginName })
    // The dialog closes whatever the answer is, so that an error on the page behind it can be
    // seen.
    setRemoving(false)
    // Without an answer, the user stays on this page, where the controller's error is shown.
    if (answer) onBack()
  }

  return (
    <div className="mx-auto w-full max-w-180 space-y-4">
      {/* A phone's header has its own back button. */}
      {!isCompact && (
        <Button autoFocus variant="ghost" className="-ms-2.5" isDisabled={busy} onPress={onBack}>
          <ArrowLeft />
          {t('Plugins')}
        </Button>
      )}
      <header className="flex items-center gap-4">
        <PluginIcon pluginId={name} target={{ type: 'catalog', ...target }} className="size-14" />
        <div className="min-w-0 flex-1">
          <h1 className="truncate text-xl font-semibold">{name}</h1>
          <p className="text-sm text-muted">{entry?.description ?? installedPlugin?.description}</p>
        </div>
        {installedPlugin && (
          <Button
            variant="secondary"
            isDisabled={busy}
            onPress={() => onOpenPlugin(installedPlugin.plugin.name)}
          >
            {t('Open')}
          </Button>
        )}
      </header>

      <PluginDetailSection title={t('Package')}>
        <dl className="grid grid-cols-[auto_minmax(0,1fr)] gap-x-6 gap-y-1 py-1 text-sm">
          <Fact label={t('Source')}>{catalog?.name ?? installation?.catalogName}</Fact>
          <Fact label={t('Address')}>
            {describeCatalogSource(catalog?.source ?? installation?.catalogSource)}
          </Fact>
          <Fact label={t('Version')}>{entry?.version}</Fact>
          <Fact label={t(msg('Category', 'of a plugin'))}>{describeCategory(entry?.category)}</Fact>
          <PackageFacts source={entry?.source ?? installation?.packageSource} />
        </dl>
        <p className="text-xs text-muted">
          {t('Review a package before you install it: its servers are programs that agents start.')}
        </p>
        {entry && entry.unavailable.length > 0 && (
          <p className="text-sm text-warning">{t("This package can't be installed on this machine.")}</p>
        )}
        {!entry && <p className="text-sm text-warning">{t('The source no longer lists this package.')}</p>}
        <div className="pt-2">
          <Button
            aria-label={t('Review {name}', { name })}
            variant={installation || inspection ? 'secondary' : 'primary'}
            isPending={busy && !inspection}
            isDisabled={busy || !entry || entry.unavailable.length > 0}
            onPress={() => void run({ action: 'inspect', ...target })}
          >
            {installation
              ? t('Review update')
              : t(msg('Review', 'look over a package before its installation'))}
          </Button>
        </div>
      </PluginDetailSection>

      {inspection && (
        <ReviewSection
          inspection={inspection}
          isUpdate={installation !== undefined}
          isNameTaken={isNameTaken}
          isSupported={isPluginAvailableOn(inspection.plugin, hostPlatform)}
          isBusy={busy}
          onInstall={() =>
            void run({
              action: installation ? 'update' : 'install',
              ...target,
              reviewDigest: inspection.digest,
            })
          }
          onDiscard={clearReview}
        />
      )}

      {installation && (
        <PluginDetailSection title={t('Installed')}>
          <p className="truncate font-mono text-xs text-muted" title={installation.digest}>
            {`${installation.revision} · ${installation.digest}`}
          </p>
          <div className="pt-2">
            <Button variant="danger-soft" isDisabled={busy} onPress={() => setRemoving(true)}>
              {t('Remove')}
            </Button>
          </div>
        </PluginDetailSection>
      )}
      {busy && (
        <p role="status" className="appears-late text-xs text-muted">
          {t('Working…')}
        </p>
      )}
      <FormError text={error} />
      {isRemoving && (
        <RemovePackageDialog
          name={name}
          isPending={busy}
          onClose={() => !busy && setRemoving(false)}
          onConfirm={() => void remove()}
        />
      )}
    </div>
  )
}

/**
 * The parent decides what installing means and whether the name is free. This section only shows
 * the results and blocks the button accordingly.
 */
type ReviewProps = {
  inspection: PluginInspection
  /**
   * Changes only the label of the button here. The parent chooses the action itself.
   */
  isUpdate: boolean
  isNameTaken: boolean
  isSupported: boolean
  isBusy: boolean
  onInstall: () => void
  onDiscard: () => void
}

/**
 * Lists what the inspected package contains, and then everything that speaks against installing
 * it. The diagnostics are only shown, while a taken name, an unsupported system and an empty
 * package also disable the button. For stdio servers, the full command with its arguments is
 * listed, so the user sees what agents would start.
 */
function ReviewSection(props: ReviewProps) {
  const { inspection, isUpdate, isNameTaken, isSupported, isBusy, onInstall, onDiscard } = props
  const { plugin, revision, digest } = inspection
  const { skills, mcpServers, diagnostics } = plugin
  // Without skills and servers, there is nothing to install. A package with one skill and no
  // servers gives 1 + 0 and passes.
  const isEmpty = skills.length + mcpServers.length === 0
  return (
    <PluginDetailSection
      title={t("What's included")}
      description={t(
        "You install exactly this version. If the package changes first, you'll be asked to review it again.",
      )}
    >
      {skills.length > 0 && (
        <>
          <h3 className="pt-2 text-xs font-medium text-muted">
            {t('Skills')} {skills.length}
          </h3>
          <ul className="divide-y divide-separator">
            {skills.map(({ folder }) => (
              <PluginDetailRow key={folder} name={folder} />
            ))}
          </ul>
        </>
      )}
      {mcpServers.length > 0 && (
        <>
          <h3 className="pt-2 text-xs font-medium text-muted">
            {t('MCP servers')} {mcpServers.length}
          </h3>
          <ul className="divide-y divide-separator">
            {mcpServers.map(({ name, entry }) => (
              <PluginDetailRow
                key={name}
                name={name}
                description={entry.type === 'stdio' ? [entry.command, ...entry.args].join(' ') : entry.url}
              />
            ))}
          </ul>
        </>
      )}
      <p className="truncate font-mono text-xs text-muted" title={digest}>{`${revision} · ${digest}`}</p>
      {diagnostics.map((issue) => (
        <Warning key={`${issue.code}:${issue.target}`}>{describePluginIssue(issue)}</Warning>
      ))}
      {isNameTaken && (
        <Warning>{t('There is already another plugin called {name}.', { name: plugin.name })}</Warning>
      )}
      {!isSupported && <Warning>{t("This plugin doesn't run on this system.")}</Warning>}
      {isEmpty && <Warning>{t('The package contains no skills or servers.')}</Warning>}
      <div className="flex gap-2 pt-2">
        <Button
          isPending={isBusy}
          isDisabled={isBusy || isNameTaken || !isSupported || isEmpty}
          onPress={onInstall}
        >
          {isUpdate ? t('Update') : t('Install')}
        </Button>
        <Button variant="ghost" isDisabled={isBusy} onPress={onDiscard}>
          {t('Discard')}
        </Button>
      </div>
    </PluginDetailSection>
  )
}

/**
 * Keeps line breaks, because the description of an issue can have its details on a second line.
 * Long paths and names may wrap anywhere.
 */
const Warning = ({ children }: { children: ReactNode }) => (
  <p className="text-sm wrap-anywhere whitespace-pre-wrap text-warning">{children}</p>
)

/**
 * One row of the surrounding definition list. It returns a fragment, because the term and its
 * value must be direct children of the list to fall into its two columns.
 */
function Fact({ label, children }: { label: string; children: string | undefined }) {
  // A missing or empty value drops the label too, so callers can pass optional values without
  // checking them.
  if (!children) return null
  return (
    <>
      <dt className="text-muted">{label}</dt>
      <dd className="truncate" title={children}>
        {children}
      </dd>
    </>
  )
}

/**
 * A repository and a branch exist only for git sources, while the folder is shown for each type
 * that has a path. A git source with the ref 'main' and the sha 'abc123' shows 'main (abc123)';
 * with neither, it shows 'HEAD'.
 */
function PackageFacts({ source }: { source: PluginPackageSource | undefined }) {
  if (!source) return null
  return (
    <>
      {source.type === 'git' && (
        <>
          <Fact label={t('Repository')}>{source.url}</Fact>
          <Fact label={t('Branch')}>{`${source.ref ?? 'HEAD'}${source.sha ? ` (${source.sha})` : ''}`}</Fact>
        </>
      )}
      <Fact label={t('Folder')}>{source.path}</Fact>
    </>
  )
}

/**
 * Gives the address of a git catalog, with its ref in brackets if there is one, and the path of
 * any other catalog.
 */
function describeCatalogSource(source: PluginCatalogSource | undefined): string | undefined {
  // Also covers a missing source, for which the result is undefined and the row disappears.
  if (source?.type !== 'git') return source?.path
  return source.ref ? `${source.url} (${source.ref})` : source.url
}

/**
 * Unlike the pages of plugins, which put an unrecognized category under 'other', this shows the
 * catalog's own text unchanged. Without a text, the row is left out.
 */
function describeCategory(text: string | undefined): string | undefined {
  const category = pluginCategoryOf(text)
  return category ? pluginCategoryLabel(category) : text
}
