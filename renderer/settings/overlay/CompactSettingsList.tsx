/*
 * Builds the phone's lists of settings. `screen` chooses between the list for this device and the
 * one for the desktop, and both consist of `SettingsMoreRow` entries inside a `SettingsMoreList`.
 * Rows for sections begin to load their page when the press starts and open it through
 * `onOpenSection`. The other rows call a callback of their own or open an external page. Whether
 * the client uses a remote transport decides some hints and the place of the Git row.
 */
import { CalendarClock, ChevronRight, LifeBuoy, Monitor, Shield } from 'lucide-react'
import type { ReactNode } from 'react'
import { Button } from '../../frame/controls/Button.tsx'
import { t } from '../../frame/text/t.ts'
import { isRemoteHttpWebsocketTransport } from '../../runtime/clientRuntime.ts'
import { serviceUrls } from '../../shell/serviceUrls.ts'
import { openExternalWithToast } from '../../runtime/values/links.ts'
import { settingsSectionEntry, settingsSectionLabel } from '../sectionList.tsx'
import type { NamedSectionId, SettingsSectionId } from '../sections.ts'
import { SETTINGS_HEADING_CLASS } from '../../frame/controls/SettingsForm.tsx'
import { preloadSettingsPage } from './sectionPages.ts'

type Props = {
  screen: 'device' | 'desktop'
  /**
   * If false, the "Desktop" row is disabled and the row for archived threads is left out.
   */
  hasDesktop: boolean
  onOpenDesktop: () => void
  onOpenSchedules: () => void
  onOpenSection: (section: SettingsSectionId) => void
}

/** The two lists of sections on a phone: those of this device and those of the desktop. */
export function CompactSettingsList({
  screen,
  hasDesktop,
  onOpenDesktop,
  onOpenSchedules,
  onOpenSection,
}: Props) {
  const isRemote = isRemoteHttpWebsocketTransport()
  // Either address may be missing, in which case its row is left out.
  const { privacyPolicy, support } = serviceUrls()
  // Builds the row of a section with the icon from the section's entry. A caller can replace the
  // label: `agentsGeneral` appears under the label of `agents`, because a phone shows one row for
  // that group of pages. Passing `undefined` as the hint leaves only the label.
  function section(id: NamedSectionId, hint?: string, label = settingsSectionLabel(id)) {
    return (
      <SettingsMoreRow
        icon={settingsSectionEntry(id).icon}
        label={label}
        hint={hint}
        onPressStart={() => preloadSettingsPage(id)}
        onPress={() => onOpenSection(id)}
      />
    )
  }
  // Appears in exactly one of the two lists: under "This device" in a local client, and under "On
  // the desktop" in a remote one.
  const git = section('git', t('Reviews, pull requests and merging'))

  if (screen === 'device') {
    return (
      <SettingsMoreList heading={t('This device')}>
        {section('general', isRemote ? t('Language and sidebar') : t('Language, new threads and power'))}
        {section('appearance', t('Theme and text size'))}
        {section('audio', t('Microphone and voice input'))}
        {section('notifications', t('When threads finish or need input'))}
        {section('terminal', t('Font and scrolling'))}
        {section('shortcuts', t('Keys for commands'))}
        {!isRemote && git}
        <SettingsMoreRow
          icon={<Monitor />}
          label={t('Desktop')}
          hint={isRemote ? t('Settings of the paired machine') : t('Agents, threads and tools')}
          disabled={!hasDesktop}
          onPress={onOpenDesktop}
        />
        {privacyPolicy && (
          <SettingsMoreRow
            icon={<Shield />}
            label={t('Privacy policy')}
            hint={t('How your data is handled')}
            onPress={() => openExternalWithToast(privacyPolicy)}
          />
        )}
        {support && (
          <SettingsMoreRow
            icon={<LifeBuoy />}
            label={t('Support')}
            hint={t('Get help with Quorvane')}
            onPress={() => openExternalWithToast(support)}
          />
        )}
      </SettingsMoreList>
    )
  }
  // Schedules aren't a settings section, so their row can't use `section()`. It has its own
  // callback and loads no page in advance.
  return (
    <SettingsMoreList heading={t('On the desktop')}>
      {section('profile', t('Your activity'))}
      {section('usage', t('Limits of your plans'))}
      <SettingsMoreRow
        icon={<CalendarClock />}
        label={t('Schedules')}
        hint={t('Work that starts automatically')}
        onPress={onOpenSchedules}
      />
      {section('ai', t('Titles, commit messages and conflicts'))}
      {section('skills', t('Instructions that agents can load'))}
      {section('memory', t('What agents remember'))}
      {section('mcpServers', t('Tools for agents'))}
      {section('plugins', t('Bundles of skills and tools'))}
      {section('agentsGeneral', t('Order, models and updates'), settingsSectionLabel('agents'))}
      {section('acpRegistry', t('Find and install agents'))}
      {section('crews', t('Agents that work together'))}
      {section('import', undefined, t('Import sessions'))}
      {isRemote && git}
      {section('threads', t('Follow-ups and archiving'))}
      {section('search', t('What to exclude from searches'))}
      {hasDesktop && section('archived', t('Restore or delete threads'))}
    </SettingsMoreList>
  )
}

/**
 * Expects a parent that is a flex column of limited height. `flex-1` takes the height that is left
 * there, and `overflow-y-auto` scrolls the rows inside this element instead of the whole overlay.
 */
export function SettingsMoreList({ heading, children }: { heading: string; children: ReactNode }) {
  return (
    <div className="m-page min-h-0 flex-1 overflow-y-auto px-2 pt-2 pb-20">
      <section className="m-settings-group">
        <h1 className={`m-settings-group__head px-2 py-1 ${SETTINGS_HEADING_CLASS}`}>{heading}</h1>
        <div className="m-more-list flex flex-col">{children}</div>
      </section>
    </div>
  )
}

type RowProps = {
  icon: ReactNode
  label: string
  hint?: string | undefined
  disabled?: boolean
  onPress: () => void
  onPressStart?: () => void
}

/**
 * `press` collects the remaining props, so `onPress` and the optional `onPressStart` reach the
 * button unchanged. A prop added to `RowProps` goes there too unless it is destructured here.
 */
export function SettingsMoreRow({ icon, label, hint, disabled = false, ...press }: RowProps) {
  // `h-auto` lets the row grow with its text. `min-w-0` and the wrapping classes break a long
  // label or hint into lines, which would otherwise push the chevron out of the row.
  return (
    <Button
      variant="ghost"
      isDisabled={disabled}
      className="m-more-row h-auto min-h-row w-full justify-start gap-3 px-2 py-2 text-start"
      {...press}
    >
      <span className="m-more-row__icon text-muted *:size-4">{icon}</span>
      <span className="m-more-row__body flex min-w-0 flex-1 flex-col wrap-anywhere whitespace-normal">
        <span className="text-base font-medium">{label}</span>
        {hint && <span className="text-xs font-normal text-muted">{hint}</span>}
      </span>
      <ChevronRight aria-hidden className="text-muted" />
    </Button>
  )
}
