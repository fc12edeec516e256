/*
 * Renders the app's name, version, channel and links, and a control for updates where the client
 * has that capability. The control follows the phase in a progress store: a bar during the
 * download, then a button to install, otherwise a button to check. The buttons only call the host
 * and report a failure. What they show changes when the store does, not when the call returns.
 */
import { Download, RotateCw } from 'lucide-react'
import { productNameForChannel } from '../../../boot/productName.ts'
import { Button } from '../../../frame/controls/Button.tsx'
import { PixelLoader } from '../../../frame/controls/PixelLoader.tsx'
import { t } from '../../../frame/text/t.ts'
import { showFailure } from '../../../frame/toast/showFailure.ts'
import { callHost, readBridge } from '../../../runtime/bridge.ts'
import { hasClientCapability } from '../../../runtime/clientRuntime.ts'
import { ProductWordmark } from '../../../shell/ProductWordmark.tsx'
import { serviceUrls } from '../../../shell/serviceUrls.ts'
import { getAppVersion } from '../../../shell/news/useWhatsNewStore.ts'
import { updateProgressView } from '../../../shell/update/updateProgressView.ts'
import { useAppUpdateProgressStore } from '../../../shell/update/useAppUpdateProgressStore.ts'
import { settingsSectionLabel } from '../../sectionList.tsx'
import { SettingsPage, SettingsRow } from '../../../frame/controls/SettingsForm.tsx'
import { ExternalLinkButton } from '../../widgets/ExternalLinkButton.tsx'

export function AboutSettingsSection() {
  // Without a bridge, the empty object makes the channel `stable` and leaves the shell version
  // undefined, so that row shows no value.
  const { channel = 'stable', shellVersion } = readBridge() ?? {}
  const { website, repository, productProfile, authorProfile } = serviceUrls()
  // Without a repository there must be no link: a bare `/releases` would lead to a path on the
  // app's own origin. Each path starts with a slash, so a repository address that ended in one
  // would give a double slash.
  const inRepository = (path: string) => repository && repository + path
  // The container of the links is hidden if it is empty, so it takes up no space when none of them
  // renders anything.
  return (
    <SettingsPage title={settingsSectionLabel('about')}>
      <div className="flex items-center gap-3 pb-2">
        <img
          src="/app-icon.svg"
          alt={productNameForChannel(channel)}
          className={`size-12 rounded-panel ${channel === 'nightly' ? 'hue-rotate-90' : ''}`}
        />
        <div>
          <ProductWordmark className="text-2xl" />
          <p className="text-muted">{t('A workbench for your coding agents.')}</p>
        </div>
      </div>
      <SettingsRow title={t('Version')} description={getAppVersion()}>
        {hasClientCapability('nativeAppUpdates') && <AppUpdateControl />}
      </SettingsRow>
      <SettingsRow title={t('Channel')}>
        <span className="text-muted capitalize">{channel}</span>
      </SettingsRow>
      <SettingsRow title={t('Desktop shell')}>
        <span className="text-muted">{shellVersion}</span>
      </SettingsRow>
      <div className="-ms-2.5 flex flex-col items-start empty:hidden">
        <ExternalLinkButton href={website}>{t('Website')}</ExternalLinkButton>
        <ExternalLinkButton href={repository}>{t('Source code')}</ExternalLinkButton>
        <ExternalLinkButton href={productProfile}>{t('Follow Quorvane')}</ExternalLinkButton>
        <ExternalLinkButton href={authorProfile}>{t('Follow the author')}</ExternalLinkButton>
        <ExternalLinkButton href={inRepository('/releases')}>{t('Changelog')}</ExternalLinkButton>
        <ExternalLinkButton href={inRepository('/issues')}>{t('Report a problem')}</ExternalLinkButton>
        <ExternalLinkButton href={inRepository('/blob/master/LICENSE')}>{t('Licence')}</ExternalLinkButton>
      </div>
      <p className="text-xs text-muted">{t('© {currentYear} Quorvane', { currentYear: CURRENT_YEAR })}</p>
    </SettingsPage>
  )
}

/**
 * Computed once, when the module loads, so an app left open over New Year shows the old year until
 * it is loaded again. It can stand below the component that uses it, because that runs only after
 * the whole module has been evaluated.
 */
const CURRENT_YEAR = String(new Date().getFullYear())

function AppUpdateControl() {
  const { phase, version, downloadPercent, downloadTransferred, downloadTotal } = useAppUpdateProgressStore()
  if (phase === 'downloading')
    return <DownloadProgress {...updateProgressView(downloadPercent, downloadTransferred, downloadTotal)} />
  // The version may be missing even when the download is complete. The button then has a general
  // label and works the same.
  if (phase === 'downloaded') {
    return (
      <Button onPress={() => void callHost('installUpdate').catch(showFailure)}>
        <RotateCw aria-hidden />
        {version ? t('Install {version}', { version }) : t('Install update')}
      </Button>
    )
  }
  // Any phase other than the two above ends here. The button is disabled only during `checking`,
  // which prevents a second request from it, and in any other phase the user can check again.
  return (
    <Button
      variant="secondary"
      isDisabled={phase === 'checking'}
      onPress={() => void callHost('checkForUpdate').catch(showFailure)}
    >
      {phase === 'checking' && <PixelLoader size="sm" />}
      {phase === 'checking' ? t('Checking for updates…') : t('Check for updates')}
    </Button>
  )
}

/**
 * If `determinate` is true and `percent` is 42, the bar is 42% wide, the text says 42% and
 * assistive technology gets 42. Otherwise the bar stands at half its width and pulses, unless the
 * user prefers reduced motion. `aria-valuenow` is then left out, which is how ARIA marks progress
 * of unknown extent; a number there would be announced as real progress.
 */
function DownloadProgress({ determinate, percent, byteLine }: ReturnType<typeof updateProgressView>) {
  return (
    <div
      role="progressbar"
      aria-label={t('Downloading update')}
      aria-valuemin={0}
      aria-valuemax={100}
      aria-valuenow={determinate ? percent : undefined}
      className="flex items-center gap-2 text-xs text-muted tabular-nums"
    >
      <Download aria-hidden className="size-4 motion-safe:animate-pulse" />
      {byteLine}
      <div className="h-1 w-20 rounded-full bg-default">
        <div
          style={{ width: `${determinate ? percent : 50}%` }}
          className={`h-full rounded-full bg-accent transition-[width] duration-300 ${determinate ? '' : 'motion-safe:animate-pulse'}`}
        />
      </div>
      {determinate && `${percent}%`}
    </div>
  )
}
