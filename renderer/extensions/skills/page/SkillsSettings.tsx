/*
 * Lists the skills of one target on a machine, and lets the user open, switch, delete, create,
 * import and install them. The selected id leads to a target and then to a place, which goes to
 * the scan and to the calls that switch or delete a skill. The rows come from the scan alone: a
 * change goes to the host, then the scan is reloaded, and the list is never edited here. An
 * unfinished edit of a skill file is read back once on mounting, and decides which target and
 * skill are open at first.
 */
import { BookOpen, ChevronDown, Import, Plus, RefreshCw, Store } from 'lucide-react'
import { type ComponentType, useEffect, useRef, useState } from 'react'
import { callHostByKey } from '../../../remote/clients/callHostByKey.ts'
import type { SkillEntry } from '../../../contracts/records/extensions/skill.ts'
import type { Project } from '../../../contracts/records/projects/project.ts'
import { Button } from '../../../frame/controls/Button.tsx'
import { CenteredLoader } from '../../../frame/controls/CenteredLoader.tsx'
import { ConfirmDialog } from '../../../frame/controls/ConfirmDialog.tsx'
import { EmptyState } from '../../../frame/controls/EmptyState.tsx'
import { FormError } from '../../../frame/controls/FormError.tsx'
import { IconButton } from '../../../frame/controls/IconButton.tsx'
import { SearchField } from '../../../frame/controls/SearchField.tsx'
import { SegmentedTabs } from '../../../frame/controls/SegmentedTabs.tsx'
import { createDeferredComponent } from '../../../shell/deferred/createDeferredComponent.tsx'
import { translateErrorMessage } from '../../../frame/text/describeError.ts'
import { t } from '../../../frame/text/t.ts'
import { showFailure } from '../../../frame/toast/showFailure.ts'
import { runKeyedAction, usePendingActionsStore } from '../../../remote/keyedActions.ts'
import { isRemoteHttpWebsocketTransport } from '../../../runtime/clientRuntime.ts'
import { currentPlatform } from '../../../runtime/values/platform.ts'
import { SETTINGS_HEADING_CLASS } from '../../../frame/controls/SettingsForm.tsx'
import { GLOBAL_SETTINGS_SCOPE_ID } from '../../../settings/widgets/scopeIds.ts'
import { SettingsScopePicker } from '../../../settings/widgets/SettingsScopePicker.tsx'
import { useLocalizedPlugins } from '../../plugins/useLocalizedPlugins.ts'
import { useReadOnlyReason } from '../../../projects/machines/useHostRight.ts'
import type { SkillImportDialogProps } from '../import/SkillImportDialog.tsx'
import type { SkillMarketplaceDialogProps } from '../marketplace/SkillMarketplaceDialog.tsx'
import { useSkillScan } from '../useSkillScan.ts'
import { createSkillDraft } from './createSkillDraft.ts'
import { SkillFileViewer } from './SkillFileViewer.tsx'
import { filterSkills, groupSkills, isImportable, type SkillFilter, toListedSkill } from './skillGroups.ts'
import { skillPlaceId, SkillRow } from './SkillRow.tsx'
import { SkillSuggestionsPanel } from './SkillSuggestionsPanel.tsx'
import { findSkillTarget, skillFolderLocation, skillTargetLocation } from './skillTarget.ts'
import { SkillTargetLabel } from './SkillTargetLabel.tsx'
import { globalSkillsLabel, sharedSkillsLabel } from './skillTexts.ts'
import { typedSkillFile } from './typedSkillFile.ts'
import { useWslDistros } from './useWslDistros.ts'

/**
 * The dynamic import keeps the dialog's code out of this page's own. Only its types are imported
 * above, because importing a value from that module would load it with the page.
 */
const SkillImportDialog: ComponentType<SkillImportDialogProps> = createDeferredComponent(() =>
  import('../import/SkillImportDialog.tsx').then((module) => module.SkillImportDialog),
)
const SkillMarketplaceDialog: ComponentType<SkillMarketplaceDialogProps> = createDeferredComponent(() =>
  import('../marketplace/SkillMarketplaceDialog.tsx').then((module) => module.SkillMarketplaceDialog),
)

/**
 * The key is the same for all targets, so a running creation blocks the button whichever target it
 * is for.
 */
const CREATE_DRAFT = 'skill:create-draft'
/**
 * In milliseconds.
 */
const READ_EVERY_MS = 5000

type Props = {
  /** The projects on the machine. */
  projects: readonly Project[]
  /** The paired host whose skills are shown. Undefined for this window's own host. */
  connectionKey?: string | undefined
  /**
   * Used for labels, WSL distributions and folder locations. The default comes from
   * `currentPlatform()`, which isn't given the connection key, so pass the platform when showing a
   * paired host.
   */
  hostPlatform?: string | undefined
  defaultDestinationId?: string
}

export function SkillsSettings({
  projects,
  connectionKey,
  hostPlatform = currentPlatform(),
  defaultDestinationId = GLOBAL_SETTINGS_SCOPE_ID,
}: Props) {
  // Names the place where an unfinished edit is kept. It contains the host and the default target,
  // so that pages for different hosts or targets don't restore each other's text.
  const formPlace = `${connectionKey ?? ''} ${defaultDestinationId}`
  // Read only once, by the state's initializer. The viewer stores later edits under the same
  // place, and those must not switch the target or open a skill here.
  const [typed] = useState(() => typedSkillFile.read(formPlace))
  // The target of a kept edit goes before the default, because the location of the opened file is
  // derived from the current place.
  const [targetId, setTargetId] = useState(typed?.targetId ?? defaultDestinationId)
  const [query, setQuery] = useState('')
  const [status, setStatus] = useState<SkillFilter>('all')
  // One state serves both dialogs, so they can't be open together.
  const [dialog, setDialog] = useState<'import' | 'marketplace'>()
  // Holds the skill as it was when opened, not its id, so a new scan neither changes nor closes
  // the viewer. A kept edit opens the viewer at once, without waiting for the scan.
  const [opened, setOpened] = useState(typed?.skill)
  // The skill whose deletion waits for the user's confirmation.
  const [doomed, setDoomed] = useState<SkillEntry>()
  // The skills with a running change. Each update makes a new set, because React compares state by
  // reference and would miss a change inside the old one.
  const [busyIds, setBusyIds] = useState<ReadonlySet<string>>(new Set())
  // This lives in a store outside the component, so a creation that is still running also shows as
  // pending after the page was closed and opened again.
  const isCreating = usePendingActionsStore(({ pending }) => pending[CREATE_DRAFT] === true)
  const distros = useWslDistros(projects, connectionKey, hostPlatform)
  // Derived on each render instead of being stored, so it follows changes to the projects and
  // distributions.
  const target = findSkillTarget(targetId, projects, distros)
  const place = skillTargetLocation(target, connectionKey)
  // Poll, because other devices and agents also change skills, and no event reports that.
  const {
    value: scan,
    isLoading,
    error,
    reload,
  } = useSkillScan(place, connectionKey, { pollMs: READ_EVERY_MS })
  // Set only by the refresh button, so a poll doesn't make that button look pending.
  const [isRefreshing, setRefreshing] = useState(false)
  const plugins = useLocalizedPlugins()
  const root = useRef<HTMLDivElement>(null)
  /**
   * The skill that the user has turned on or off. The next scan replaces its row, so the focus must move to
   * the new one.
   */
  const switched = useRef<string>(undefined)
  useEffect(() => {
    const id = switched.current
    // Forget the skill after one scan. Later scans aren't related to this change, so they must not move the
    // focus.
    switched.current = undefined
    // When a focused element is removed, the focus falls back to the body. If it is anywhere else,
    // the user has moved on, and it must stay there.
    if (id === undefined || document.activeElement !== document.body) return
    // The id contains a path, so it needs escaping. A quote or a backslash in it would otherwise
    // break the selector or keep it from matching.
    root.current?.querySelector<HTMLElement>(`[data-skill="${CSS.escape(id)}"] input`)?.focus()
  }, [scan])

  const readOnlyReason = useReadOnlyReason(connectionKey)
  const isReadOnly = readOnlyReason !== undefined
  // On a read-only host, treat each skill as not mutable. The rows then drop the switch and the
  // delete button, and a viewer opened from them drops its edit button.
  const listed = (scan?.skills ?? []).map((skill) =>
    toListedSkill(isReadOnly ? { ...skill, mutable: false } : skill, plugins),
  )
  // The target's skills before search and status are applied. Together with `groups`, this tells
  // an empty place from a search without matches: with 3 skills here and no groups, the page says
  // that nothing matches, and with 0 skills it shows the empty state.
  const inPlace = listed.filter(({ skill }) => skill.scope === target.scope)
  // Filtering comes before grouping, so the number beside a heading counts only the matching
  // skills.
  const groups = groupSkills(
    filterSkills(listed, { scope: target.scope, status, query }),
    sharedSkillsLabel(),
  )
  const globalLabel = globalSkillsLabel(hostPlatform)
  // Ignores the search and the status filter, so narrowing the list doesn't disable the import
  // button.
  const importable = inPlace.filter(({ skill }) => isImportable(skill)).length
  const isOwnHost = !connectionKey && !isRemoteHttpWebsocketTransport()
  // The suggestions panel calls the host without a connection key, so it would ask the wrong
  // machine for a paired host. Its request names at most a project, so it can't express a WSL
  // distribution either.
  const hasSuggestions =
    isOwnHost && !target.wslDistro && (!target.project || target.project.remoteServerId === undefined)
  // Shared by the picker for the skills to show and the one for where to create a skill. Both
  // start at the current target, but only the first one changes it.
  const picker = { projects, wslDistros: distros, globalLabel, value: target.id }

  // Runs one change to a skill and then reloads the list. The row stays busy until the reload has
  // ended, so the user can't act on it while it still shows the old state. An error from `work` is
  // shown here and not passed on, so the callers don't have to handle it.
  async function change(skill: SkillEntry, work: () => Promise<unknown>): Promise<void> {
    setBusyIds((ids) => new Set(ids).add(skill.id))
    try {
      await work()
    } catch (reason) {
      // Show the error, then reload the skills, because another window may have changed them first.
      showFailure(reason)
    }
    await reload()
    // Filters the current set, because changes to other skills may have started or ended in the
    // meantime.
    setBusyIds((ids) => new Set([...ids].filter((id) => id !== skill.id)))
  }
  const setEnabled = (skill: SkillEntry, enabled: boolean) =>
    change(skill, async () => {
      await callHostByKey(connectionKey, 'setSkillEnabled', {
        absolutePath: skill.absolutePath,
        enabled,
        ...place,
      })
      // Set only after the host has answered, so a poll that finishes earlier can't use it up, and
      // a failed call doesn't move the focus. `change` reloads next, and the effect then looks for
      // the new row.
      switched.current = skillPlaceId(skill)
    })
  // Unlike switching, this records nothing for the focus, because no row is left to receive it.
  const remove = (skill: SkillEntry) =>
    change(skill, () =>
      callHostByKey(connectionKey, 'deleteSkill', { absolutePath: skill.absolutePath, ...place }),
    )
  // Takes the picked id instead of the current target, so a skill can be created elsewhere without
  // changing which skills are shown.
  const create = (id: string) =>
    void runKeyedAction(CREATE_DRAFT, () =>
      createSkillDraft(findSkillTarget(id, projects, distros), projects, connectionKey),
    )

  return (
    <div ref={root} aria-busy={isRefreshing || (isLoading && !scan)} className="space-y-4">
      <div className="flex flex-wrap items-center gap-2">
        <SettingsScopePicker
          {...picker}
          ariaLabel={t('Skills to show')}
          placement="bottom start"
          onChange={setTargetId}
          trigger={
            <Button variant="secondary" className="max-w-60 min-w-0">
              <SkillTargetLabel target={target} globalLabel={globalLabel} purpose={t('Skills to show')} />
              <ChevronDown />
            </Button>
          }
        />
        <span className="flex-1" />
        <IconButton
          label={t('Browse marketplace')}
          isDisabled={isReadOnly}
          onPress={() => setDialog('marketplace')}
        >
          <Store />
        </IconButton>
        <IconButton
          label={t('Import from other agents')}
          isDisabled={isReadOnly || !scan || importable === 0}
          onPress={() => setDialog('import')}
        >
          <Import />
        </IconButton>
        <IconButton
          label={t('Refresh')}
          isDisabled={isRefreshing}
          isPending={isRefreshing}
          onPress={() => {
            setRefreshing(true)
            void reload().then(() => setRefreshing(false))
          }}
        >
          <RefreshCw />
        </IconButton>
        <SettingsScopePicker
          {...picker}
          ariaLabel={t('Where to create the skill')}
          onChange={create}
          trigger={
            <Button isPending={isCreating} isDisabled={isReadOnly || isCreating}>
              <Plus />
              {t('New skill')}
            </Button>
          }
        />
      </div>
      <div className="flex flex-wrap items-center gap-2">
        <SearchField
          className="min-w-40 flex-1"
          label={t('Search skills')}
          value={query}
          onChange={setQuery}
        />
        <SegmentedTabs
          ariaLabel={t('Show')}
          tabs={[
            { id: 'all', label: t('All') },
            { id: 'enabled', label: t('On') },
            { id: 'disabled', label: t('Off') },
          ]}
          active={status}
          onChange={setStatus}
        />
      </div>
      <div className="space-y-1 text-xs text-muted">
        {readOnlyReason && <p role="status">{readOnlyReason}</p>}
        <p>
          {t(
            'Type / in the composer to use a skill. Agents also find suitable skills themselves, but Claude only those in its own folder.',
          )}
        </p>
        <p>
          {target.project
            ? t(
                'Turning a skill off moves it to another folder. If it is in git, worktrees still have it, and committing the move turns it off for everyone.',
              )
            : t('Turning a skill off moves it to another folder, so that no agent sees it.')}
        </p>
      </div>
      {hasSuggestions && (
        <SkillSuggestionsPanel
          key={target.id}
          projectId={target.project?.id}
          onApproved={() => void reload()}
        />
      )}
      {error !== undefined && (
        <div className="flex items-center gap-2">
          <FormError text={translateErrorMessage(error)} />
          <Button size="sm" variant="secondary" onPress={() => void reload()}>
            {t('Try again')}
          </Button>
        </div>
      )}
      {scan && scan.issues.length > 0 && (
        <div role="status" className="text-xs text-warning">
          <p>{t("Some folders couldn't be read:")}</p>
          {scan.issues.map(({ providerId, path }) => (
            <p key={path} className="truncate">{`${providerId}: ${path}`}</p>
          ))}
        </div>
      )}
      {isLoading && !scan && (
        <div className="h-40">
          <CenteredLoader />
        </div>
      )}
      {groups.map(({ key, title, path, skills }) => (
        <section key={key} aria-label={title}>
          <div className="flex min-w-0 items-baseline gap-2">
            <h2 className={`shrink-0 ${SETTINGS_HEADING_CLASS}`}>{title}</h2>
            <span className="text-2xs text-muted tabular-nums">{skills.length}</span>
            {path && (
              <span className="truncate text-2xs text-muted" title={path}>
                {path}
              </span>
            )}
          </div>
          <ul className="divide-y divide-separator">
            {skills.map((each) => (
              <SkillRow
                key={each.skill.id}
                listed={each}
                isBusy={busyIds.has(each.skill.id)}
                onOpen={() => setOpened(each.skill)}
                onEnabledChange={(enabled) => void setEnabled(each.skill, enabled)}
                onDelete={() => setDoomed(each.skill)}
              />
            ))}
          </ul>
        </section>
      ))}
      {scan && inPlace.length === 0 && (
        <EmptyState
          icon={BookOpen}
          className="py-10"
          title={t('No skills here yet')}
          description={t(
            'A skill tells agents how you want a task done. Have an agent write one, or import one.',
          )}
        />
      )}
      {inPlace.length > 0 && groups.length === 0 && (
        <p className="py-6 text-center text-sm text-muted">{t('No matching skills.')}</p>
      )}

      {opened && (
        <SkillFileViewer
          key={opened.skillFilePath}
          formPlace={formPlace}
          targetId={targetId}
          skill={opened}
          name={toListedSkill(opened, plugins).name}
          location={skillFolderLocation(opened, place, hostPlatform)}
          connectionKey={connectionKey}
          onClose={() => {
            // Closing gives up the edit. If its text were kept, the page would open this skill
            // again the next time it mounts.
            typedSkillFile.forget(formPlace)
            setOpened(undefined)
          }}
          onSaved={() => void reload()}
        />
      )}
      {doomed && (
        <ConfirmDialog
          isOpen
          title={t('Delete this skill?')}
          body={deletionText(doomed)}
          confirmLabel={t('Delete')}
          onClose={() => setDoomed(undefined)}
          onConfirm={() => {
            // The dialog closes at once, and the row shows as busy during the deletion. Clearing
            // the state doesn't affect the next line, because `doomed` keeps its value within this
            // render.
            setDoomed(undefined)
            void remove(doomed)
          }}
        />
      )}
      {scan && dialog === 'import' && (
        <SkillImportDialog
          scan={scan}
          projects={projects}
          wslDistros={distros}
          sourceTarget={target}
          connectionKey={connectionKey}
          hostPlatform={hostPlatform}
          onClose={() => setDialog(undefined)}
          onImported={reload}
        />
      )}
      {scan && dialog === 'marketplace' && (
        <SkillMarketplaceDialog
          scan={scan}
          target={target}
          targetLabel={target.project?.name ?? target.wslDistro ?? globalLabel}
          connectionKey={connectionKey}
          onClose={() => setDialog(undefined)}
          onInstalled={reload}
        />
      )}
    </div>
  )
}

/**
 * Tells the user what a deletion really removes. The link is checked first, because removing it
 * leaves the skill in place whatever its origin: a linked external skill gets the text about the
 * link, not the one about the provider's folder.
 */
function deletionText({ linked, origin, name, providerLabel, absolutePath }: SkillEntry): string {
  if (linked) return t('The link to {name} will be removed. The skill itself stays where it is.', { name })
  if (origin === 'external')
    return t('{name} will be deleted from the folder of {providerLabel}, which can then no longer use it.', {
      name,
      providerLabel,
    })
  return t('{name} will be deleted with its folder {absolutePath}.', { name, absolutePath })
}
