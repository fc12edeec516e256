/*
 * Searches a skill marketplace through the host and installs single results into one target. The
 * trimmed query goes to `useListing`, whose result is then filtered and sorted in the window, so
 * changing the source, the order or the official filter starts no new search. Installed skills are
 * recognized by comparing the results with `scan`. The dialog doesn't update that scan itself:
 * after an installation it calls `onInstalled` and depends on its parent to pass a newer one.
 */
import { Download, Star, TrendingUp } from 'lucide-react'
import { useState } from 'react'
import { callHostByKey } from '../../../remote/clients/callHostByKey.ts'
import type {
  MarketplaceSkill,
  SkillAvailability,
  SkillScan,
} from '../../../contracts/records/extensions/skill.ts'
import { Button } from '../../../frame/controls/Button.tsx'
import { CenteredLoader } from '../../../frame/controls/CenteredLoader.tsx'
import { EmptyState } from '../../../frame/controls/EmptyState.tsx'
import { Modal } from '../../../frame/controls/Modal.tsx'
import { PixelLoader } from '../../../frame/controls/PixelLoader.tsx'
import { SearchField } from '../../../frame/controls/SearchField.tsx'
import { Select } from '../../../frame/controls/select/Select.tsx'
import { SwitchLabel } from '../../../frame/controls/SwitchLabel.tsx'
import { translateErrorMessage } from '../../../frame/text/describeError.ts'
import { t } from '../../../frame/text/t.ts'
import { useLoaded } from '../../../frame/util/useLoaded.ts'
import { useActiveLocale } from '../../../frame/text/useActiveLocale.ts'
import { showFailure } from '../../../frame/toast/showFailure.ts'
import { toast } from '../../../frame/toast/toast.ts'
import { SettingsBadge } from '../../../frame/controls/SettingsForm.tsx'
import { type SkillTarget, skillTargetLocation } from '../page/skillTarget.ts'
import { onlyHereLabel, sharedSkillsLabel } from '../page/skillTexts.ts'
import {
  ALL_SOURCES,
  listMarketplaceSkills,
  type MarketplaceSort,
  popularity,
  trend,
} from './listMarketplaceSkills.ts'

/**
 * The target is fixed while the dialog is open. Only the availability can be chosen here.
 */
export type SkillMarketplaceDialogProps = {
  /**
   * Used only to tell which results are already installed, so it should describe the same place as
   * `target`.
   */
  scan: SkillScan
  target: SkillTarget
  targetLabel: string
  connectionKey: string | undefined
  onClose: () => void
  /**
   * Awaited before the install buttons are released.
   */
  onInstalled: () => Promise<void>
}

/** How long the user must pause typing before the search starts. */
const STILL_MS = 250

/**
 * Finds skills that were published on skills.sh. The host searches and installs them. There is no list
 * without a search.
 */
export function SkillMarketplaceDialog(props: SkillMarketplaceDialogProps) {
  const { scan, target, targetLabel, connectionKey, onClose, onInstalled } = props
  // Affects both where the next skill goes and which results count as installed.
  const [availability, setAvailability] = useState<SkillAvailability>('shared')
  const [query, setQuery] = useState('')
  // Narrows the current results only, and is not part of the search request.
  const [source, setSource] = useState(ALL_SOURCES)
  const [sort, setSort] = useState<MarketplaceSort>('rank')
  const [officialOnly, setOfficialOnly] = useState(false)
  // The id of the skill being installed, or undefined if there is none. One value is enough,
  // because all install buttons are disabled while it is set.
  const [installingId, setInstallingId] = useState<string>()
  const locale = useActiveLocale()
  // Groups digits as the active language does: 12345 becomes "12,345" in American English.
  const number = (value: number) => value.toLocaleString(locale)
  // Trimmed, so that a space at the end starts no new search, and a query of nothing but spaces
  // counts as empty.
  const { listing, isLoading, error } = useListing(query.trim(), connectionKey)

  // Empty until the first result arrives, so that the values derived from it need no checks of
  // their own.
  const skills = listing?.skills ?? []
  // Only the list and its count use the filtered skills. The tiles and the filter options use all
  // results, so that choosing one source doesn't remove the others from the menu.
  const shown = listMarketplaceSkills(skills, { source, officialOnly, sort })
  // The set removes duplicates: results from b, a and b give the options a and b.
  const sources = [...new Set(skills.map((skill) => skill.source))].toSorted()
  // Lower-case folder names of the managed skills in this scope and with the chosen availability.
  // A skill without an availability counts as shared. For example, a shared folder "PDF" is stored
  // as "pdf", so a result with the skill id "Pdf" appears as installed. After switching to the
  // other availability, the same result can be installed, unless that has the name as well.
  const installed = new Set(
    scan.skills
      .filter(
        (skill) =>
          skill.origin === 'managed' &&
          skill.scope === target.scope &&
          (skill.availability ?? 'shared') === availability,
      )
      .map(({ folderName }) => folderName.toLowerCase()),
  )

  // Installs one result. The `marketplace` is taken from the skill itself, not from the search
  // request. Failures end in a toast and leave the dialog open, so the caller needn't handle them.
  async function install({ id, name, marketplace: from }: MarketplaceSkill): Promise<void> {
    setInstallingId(id)
    try {
      // `replace` is always false, since this dialog has no way for the user to agree to an
      // overwrite. The location of the target adds the fields that tell the host where to install.
      await callHostByKey(connectionKey, 'installMarketplaceSkill', {
        marketplace: from,
        marketplaceSkillId: id,
        destinationScope: target.scope,
        availability,
        replace: false,
        ...skillTargetLocation(target, connectionKey),
      })
      toast.success(t('{name} was installed.', { name }))
      // Awaited while the id is still set, so the button remains pending until the parent is done.
      // If the parent has passed a newer scan by then, the button goes straight to "Installed" and
      // doesn't offer the installation again in between.
      await onInstalled()
    } catch (reason) {
      showFailure(reason, { title: t("{name} wasn't installed.", { name }) })
    }
    // Reached after success and after failure. Without it, all install buttons would stay
    // disabled.
    setInstallingId(undefined)
  }

  return (
    <Modal
      isOpen
      size="lg"
      onOpenChange={(isOpen) => !isOpen && onClose()}
      title={
        <span className="flex flex-col">
          {t('Skill marketplace')}
          <span className="text-xs font-normal text-muted">
            {t('Installs to: {targetLabel}', { targetLabel })}
          </span>
        </span>
      }
    >
      <div className="space-y-3">
        <div className="flex flex-wrap gap-2">
          <SearchField
            autoFocus
            className="min-w-40 flex-1"
            label={t('Search skills')}
            value={query}
            onChange={(words) => {
              setQuery(words)
              // The next results may have nothing from the chosen source. The filter would then
              // hide them all, and its value would be missing from the options. The order and the
              // official filter are kept.
              setSource(ALL_SOURCES)
            }}
          />
          <Select
            aria-label={t('Who can use them')}
            className="min-w-44 max-w-full"
            options={[
              { id: 'shared', label: sharedSkillsLabel() },
              { id: 'quorvane', label: onlyHereLabel() },
            ]}
            value={availability}
            onChange={(id) => setAvailability(id === 'quorvane' ? id : 'shared')}
          />
        </div>
        <p className="text-xs text-muted">
          {t('Skills that people have published on skills.sh. Read a skill before you let agents follow it.')}
        </p>
        {error !== undefined && (
          <EmptyState
            className="min-h-48"
            title={translateErrorMessage(error)}
            description={t('You can also import skills from other agents, or have an agent write one.')}
          />
        )}
        {!listing && error === undefined && (
          <div className="h-48">
            {isLoading ? (
              <CenteredLoader />
            ) : (
              <EmptyState
                title={t('Search for what agents should learn, such as a framework or a format.')}
              />
            )}
          </div>
        )}
        {listing && error === undefined && (
          <>
            <dl className="flex gap-6">
              <MarketplaceStatTile label={t('Skills')} value={number(listing.total)} />
              <MarketplaceStatTile label={t('Sources')} value={number(sources.length)} />
              <MarketplaceStatTile
                label={t('Installs')}
                value={number(skills.reduce((sum, skill) => sum + popularity(skill), 0))}
              />
            </dl>
            <div className="flex flex-wrap items-center gap-2">
              <Select
                aria-label={t('Source')}
                className="min-w-40 max-w-full"
                options={[
                  { id: ALL_SOURCES, label: t('All sources') },
                  ...sources.map((id) => ({ id, label: id })),
                ]}
                value={source}
                onChange={setSource}
              />
              <Select
                aria-label={t('Sort by')}
                className="min-w-32"
                options={[
                  { id: 'rank', label: t('Rank') },
                  { id: 'installs', label: t('Installs') },
                  ...(skills.some((skill) => trend(skill) > 0)
                    ? [{ id: 'trending', label: t('Trending') }]
                    : []),
                  { id: 'name', label: t('Name') },
                ]}
                value={sort}
                onChange={(id) => setSort(id as MarketplaceSort)}
              />
              {skills.some(({ official }) => official) && (
                <SwitchLabel isSelected={officialOnly} onChange={setOfficialOnly}>
                  {t('Official only')}
                </SwitchLabel>
              )}
              <span className="flex items-center gap-1 text-xs text-muted tabular-nums">
                {isLoading && <PixelLoader size="sm" />}
                {t('{count, plural, one {# skill} other {# skills}}', { count: shown.length })}
              </span>
            </div>
            {shown.length === 0 && (
              <p className="py-6 text-center text-sm text-muted">{t('No matching skills.')}</p>
            )}
            <ul className="divide-y divide-separator">
              {shown.map((skill) => {
                // `skillId` is compared with folder names, while `id` identifies the result in the
                // list and in the install request. The two aren't interchangeable. Case is ignored
                // on both sides, as in `installed`.
                const isInstalled = installed.has(skill.skillId.toLowerCase())
                // Without an install count, the figure is presented as stars. The tooltip below
                // tests the same condition, so icon and tooltip must change together.
                const Figure = skill.installs === undefined ? Star : Download
                return (
                  <li
                    key={skill.id}
                    className="flex flex-wrap items-center justify-end gap-x-3 py-2 text-xs text-muted"
                  >
                    <span className="w-8 shrink-0 tabular-nums">#{skill.rank}</span>
                    <div className="min-w-0 flex-1 basis-24">
                      <p className="flex flex-wrap items-center gap-x-2 *:max-w-full">
                        <span className="truncate text-sm font-medium text-foreground">{skill.name}</span>
                        {skill.official && <SettingsBadge>{t('Official')}</SettingsBadge>}
                        {skill.securityGrade && <SettingsBadge>{skill.securityGrade}</SettingsBadge>}
                        <span className="truncate">{skill.source}</span>
                      </p>
                      <p className="line-clamp-2">{skill.description}</p>
                    </div>
                    <span
                      className="flex items-center gap-1 tabular-nums"
                      title={skill.installs === undefined ? t('Stars') : t('Installs')}
                    >
                      <Figure aria-hidden className="size-3" />
                      {number(popularity(skill))}
                    </span>
                    {trend(skill) > 0 && (
                      <span className="flex items-center gap-1 tabular-nums" title={t('Installs this week')}>
                        <TrendingUp aria-hidden className="size-3" />
                        {number(trend(skill))}
                      </span>
                    )}
                    <Button
                      size="sm"
                      variant={isInstalled ? 'ghost' : 'secondary'}
                      isPending={installingId === skill.id}
                      isDisabled={isInstalled || installingId !== undefined}
                      onPress={() => void install(skill)}
                    >
                      {isInstalled ? t('Installed') : t('Install')}
                    </Button>
                  </li>
                )
              })}
            </ul>
          </>
        )}
      </div>
    </Modal>
  )
}

/**
 * Shows one figure with its label. The value arrives as text, already formatted for the language.
 */
function MarketplaceStatTile({ label, value }: { label: string; value: string }) {
  // The term must come before its value in a `dl`. The reversed column shows the value on top
  // without changing that order for screen readers.
  return (
    <div className="flex flex-col-reverse">
      <dt className="text-xs text-muted">{label}</dt>
      <dd className="text-lg font-medium tabular-nums">{value}</dd>
    </div>
  )
}

/** Searches the marketplace for skills. The last result stays visible while the next search runs. */
function useListing(query: string, connectionKey: string | undefined) {
  // The order requested from the host is fixed. The user's choice of order is applied later to the
  // results received. `as const` keeps the literal types that the request needs.
  const request = { marketplace: 'skills-sh', sort: 'rank', query } as const
  // An empty query gives `false` instead of a key, so nothing is requested. Otherwise the key has
  // the two values that vary between requests, and a change to either starts another search.
  // Anything variable that is added to the request belongs in the key as well.
  const { value, isLoading, error } = useLoaded(
    query !== '' && [connectionKey, query],
    () => callHostByKey(connectionKey, 'listSkillMarketplace', request),
    { delayMs: STILL_MS, keepsFormer: true },
  )
  // An error is held back while a search runs, because it belongs to the previous one. The dialog
  // then shows the former results with a small loader, or the large loader if there are none yet.
  // If the new search fails as well, its own error appears once loading ends.
  return { listing: value, isLoading, error: isLoading ? undefined : error }
}
