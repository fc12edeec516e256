/*
 * Shows one enabled provider of the own host, with its usage and its controls. The row takes the
 * snapshot from the store and condenses it into a single summary, from which it decides between
 * the short line, the expandable details and the warning about a failed refresh. Sign-in state
 * comes from a separate hook and is shared by the buttons in the row and the form below it.
 */
import { ChevronDown, RefreshCw } from 'lucide-react'
import { useState } from 'react'
import type { ProviderUsageSnapshot } from '../../contracts/records/usage/usageSnapshot.ts'
import { withMembership } from '../../contracts/settings/collections.ts'
import { useSharedSettingsStore } from '../../contracts/settings/sharedSettingsStore.ts'
import { formatFullTime } from '../../frame/controls/formatRelativeTime.ts'
import { IconButton } from '../../frame/controls/IconButton.tsx'
import { SwitchLabel } from '../../frame/controls/SwitchLabel.tsx'
import { t } from '../../frame/text/t.ts'
import { ContentSurface } from '../../shell/frame/ContentSurface.tsx'
import { ProviderUsageCircle } from '../meters/ProviderUsageCircle.tsx'
import { UsageCostLine, UsageCreditsRow } from '../meters/UsageCostLine.tsx'
import { UsageWindowBars } from '../meters/UsageWindowBars.tsx'
import { summarizeUsageSnapshot, type UsageSummary } from '../panel/summarizeUsageSnapshot.ts'
import { UsageInlineSummary, UsageRefreshWarning } from '../panel/UsageRowParts.tsx'
import { useProviderUsageRefresh } from '../reads/localUsage.ts'
import { useUsageClock } from '../reads/useUsageClock.ts'
import {
  UsageApiKeyForm,
  UsageBrowserSignInButton,
  UsageSignInActions,
} from '../signIn/UsageSignInControls.tsx'
import { type UsageProviderLogin, useUsageProviderLogin } from '../signIn/useUsageProviderLogin.ts'
import { useProviderUsageSnapshot } from '../snapshots/useProviderUsageStore.ts'
import { sharedResetText, usageStatusText } from '../usageFormat.ts'
import { usesBrowserSessionForDetails } from '../usageProviders.ts'
import { ProviderRefreshIntervalField } from './ProviderRefreshIntervalField.tsx'
import { changeUsageSetting } from './UsageDisplaySettings.tsx'

/**
 * For a coarse pointer such as a finger, the button grows from size 6 to size 10, while the icon
 * inside keeps its size.
 */
const ICON_BUTTON = 'size-6 min-w-6 pointer-coarse:size-10 pointer-coarse:min-w-10 [&_svg]:size-3.5'

/** A provider whose usage this host reads, with all actions for it. */
export function UsageProviderSettingsRow({ id, label }: { id: string; label: string }) {
  // Undefined until there is usage for this provider, so everything below has to cope with a
  // missing snapshot.
  const snapshot = useProviderUsageSnapshot(id)
  const showEstimatedCost = useSharedSettingsStore(({ usage }) => usage.showEstimatedCost)
  const { refreshing, refresh } = useProviderUsageRefresh(id)
  const login = useUsageProviderLogin(id)
  // Kept in the component and not in the settings, so each row starts collapsed when the page is
  // opened.
  const [isExpanded, setExpanded] = useState(false)
  // Computed once and passed on, so that the short line, the details and the warning can't
  // disagree about what there is to show.
  const summary = summarizeUsageSnapshot(snapshot, showEstimatedCost)
  // If the usage disappears while the row is expanded, the details give way to the short line, and
  // they return together with the usage. The check for undefined also lets TypeScript accept the
  // snapshot for `ProviderDetails`.
  const hasDetails = isExpanded && summary.hasUsage && snapshot !== undefined
  // Passed to both places that offer a sign-in. For such a provider the credential row leaves out
  // its browser button.
  const hasOptionalSignIn = usesBrowserSessionForDetails(id)

  function turnOff() {
    // Takes the list from the store at the time of the click, because another row may have changed
    // it since this one was rendered. Once the id is added, the page no longer lists this row
    // among the enabled providers.
    const { disabledProviders } = useSharedSettingsStore.getState().usage
    changeUsageSetting('disabledProviders', withMembership(disabledProviders, id, true))
  }
  return (
    <ContentSurface className="@container px-3 py-2">
      <div className="flex flex-wrap items-center gap-x-3 gap-y-1">
        <div className="flex min-w-0 flex-1 basis-48 items-center gap-2.5">
          <ProviderUsageCircle kind={id} windows={snapshot?.windows ?? []} size={26} />
          <div className="min-w-0">
            <ProviderName label={label} snapshot={snapshot} />
            {!hasDetails && <ProviderSummary id={id} label={label} snapshot={snapshot} summary={summary} />}
          </div>
        </div>
        <div className="ml-auto flex shrink-0 items-center gap-1">
          {snapshot && summary.refreshFailed && (
            <UsageRefreshWarning id={id} label={label} snapshot={snapshot} hasUsage={summary.hasUsage} />
          )}
          <UsageSignInActions
            label={label}
            login={login}
            hasOptionalSignIn={hasOptionalSignIn}
            buttonClassName={ICON_BUTTON}
          />
          <IconButton
            label={t('Refresh the usage of {label}', { label })}
            tooltip={t('Refresh')}
            isDisabled={refreshing}
            className={ICON_BUTTON}
            onPress={() => void refresh()}
          >
            <RefreshCw className={refreshing ? 'animate-spin' : ''} />
          </IconButton>
          <ProviderRefreshIntervalField id={id} label={label} />
          {summary.hasUsage && (
            <IconButton
              label={
                isExpanded
                  ? t('Collapse the usage of {label}', { label })
                  : t('Show the usage of {label}', { label })
              }
              tooltip={false}
              aria-expanded={isExpanded}
              className={ICON_BUTTON}
              onPress={() => setExpanded(!isExpanded)}
            >
              <ChevronDown className={`transition-transform ${isExpanded ? '' : '-rotate-90'}`} />
            </IconButton>
          )}
          <SwitchLabel
            isSelected
            aria-label={t('Read the usage of {label}', { label })}
            className="ml-1"
            onChange={turnOff}
          />
        </div>
      </div>
      {hasDetails && <ProviderDetails snapshot={snapshot} summary={summary} />}
      <UsageCredentialRow label={label} login={login} hasOptionalSignIn={hasOptionalSignIn} />
    </ContentSurface>
  )
}

function ProviderName(props: { label: string; snapshot: ProviderUsageSnapshot | undefined }) {
  // The empty object allows a missing snapshot, in which case only the label is shown. If the
  // account has the same text as the plan, it appears once, and in a narrow row the account is
  // hidden.
  const { plan, authenticatedAs: account } = props.snapshot ?? {}
  return (
    <p className="flex min-w-0 items-baseline gap-1.5 text-sm">
      <span className="truncate font-medium">{props.label}</span>
      {plan && <span className="shrink-0 text-xs text-muted">{plan}</span>}
      {account && account !== plan && (
        <span className="hidden truncate text-xs text-muted @md:inline">{`· ${account}`}</span>
      )}
    </p>
  )
}

type SummaryProps = {
  id: string
  label: string
  snapshot: ProviderUsageSnapshot | undefined
  summary: UsageSummary
}

/**
 * Chooses one line for the collapsed row. Limits come before costs, and a status text is the last
 * resort.
 */
function ProviderSummary({ id, label, snapshot, summary }: SummaryProps) {
  // A snapshot with both windows and costs shows only the windows and credits here. Its costs
  // appear when the row is expanded.
  if (snapshot && summary.hasWindows) {
    return <UsageInlineSummary windows={snapshot.windows} credits={summary.credits} />
  }
  if (snapshot && summary.showCost) return <UsageCostLine snapshot={snapshot} />
  // Also covers a provider without a snapshot, so `usageStatusText` has to accept undefined.
  return <p className="text-xs text-muted">{usageStatusText(snapshot, { appName: label, providerId: id })}</p>
}

/**
 * The expanded part of the row. Unlike the short line, it can show windows, credits and costs
 * together, each only if the summary contains it.
 */
function ProviderDetails({ snapshot, summary }: { snapshot: ProviderUsageSnapshot; summary: UsageSummary }) {
  // The clock is used here and not in the row, so the timer runs only while details are open. If
  // all windows reset at the same time, the footer says so once and the bars leave out their own
  // reset times.
  const sharedReset = sharedResetText(snapshot, useUsageClock())
  return (
    <div className="mt-2 border-t border-separator pt-3">
      {summary.hasWindows && <UsageWindowBars windows={snapshot.windows} showReset={!sharedReset} />}
      {summary.credits && <UsageCreditsRow credits={summary.credits} showSeparator={summary.hasWindows} />}
      {summary.showCost && (
        <UsageCostLine snapshot={snapshot} className="mt-2 text-xs text-muted first:mt-0" />
      )}
      <p className="mt-2 text-2xs text-muted">
        {[
          sharedReset && t('All reset in {time}', { time: sharedReset }),
          t('As of {fetchedAt}', { fetchedAt: formatFullTime(new Date(snapshot.fetchedAt).toISOString()) }),
        ]
          .filter(Boolean)
          .join(' · ')}
      </p>
    </div>
  )
}

type CredentialProps = { label: string; login: UsageProviderLogin; hasOptionalSignIn: boolean }

function UsageCredentialRow({ label, login, hasOptionalSignIn }: CredentialProps) {
  // A provider with an optional browser sign-in gets no browser button here, because
  // `UsageSignInActions` is told about that option in the row above.
  const hasBrowserButton = login.canBrowserSignIn && !hasOptionalSignIn
  // Avoids an empty strip with a border. For example, if the browser sign-in is possible but
  // optional and no API key is accepted, both conditions are false and nothing is rendered.
  if (!login.canApiKeySignIn && !hasBrowserButton) return null
  return (
    <div className="mt-2 flex flex-wrap gap-2 border-t border-separator pt-2">
      {hasBrowserButton && <UsageBrowserSignInButton login={login} />}
      {login.canApiKeySignIn && <UsageApiKeyForm label={label} login={login} />}
    </div>
  )
}
