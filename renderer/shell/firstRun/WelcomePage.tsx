import { FolderPlus, House } from 'lucide-react'
import { useEffect, useState } from 'react'
import { HOME_PROJECT_ID, isHomeProject } from '../../contracts/records/projects/project.ts'
import {
  useSharedSettingsStore,
  waitForSharedSettingsHydration,
} from '../../contracts/settings/sharedSettingsStore.ts'
import { readStoredFlag, writeStoredFlag } from '../../contracts/settings/storedValues.ts'
import { Button } from '../../frame/controls/Button.tsx'
import { isTelemetryHardDisabled } from '../../frame/telemetry/consent.ts'
import { t } from '../../frame/text/t.ts'
import { showFailure } from '../../frame/toast/showFailure.ts'
import { useBackgroundWorkStore, WELCOME_SEEN_KEY } from './useBackgroundWorkStore.ts'
import { callHost } from '../../runtime/bridge.ts'
import { hasClientCapability, isBrowserHost } from '../../runtime/clientRuntime.ts'
import { useRemoteServersStore } from '../../remote/servers/store.ts'
import { useAppStore } from '../../state/app/store.ts'
import { usePanelStore } from '../../state/panels/usePanelStore.ts'
import { FirstProjectActions } from './FirstProjectActions.tsx'
import { FirstRunLayer } from './FirstRunLayer.tsx'
import { type ConsentChoices, NO_CONSENT, PrivacyConsentSwitches } from './PrivacyConsentSwitches.tsx'
import { WelcomeHero } from './WelcomeHero.tsx'
import { HOME_LABEL } from '../../projects/projectLabel.ts'

/**
 * The page that a desktop window shows at the first start. The window loads the list of agents only after the
 * user has left this page.
 */
export function WelcomePage() {
  const [isSeen, setSeen] = useState(() => isBrowserHost() || readStoredFlag(WELCOME_SEEN_KEY, false))
  const [choices, setChoices] = useState(NO_CONSENT)
  const isLocal = hasClientCapability('localBackend')
  // Whether this window has a host: its own one, or a paired one. A window that was opened for a running host
  // is already paired with it.
  const hasHost = useRemoteServersStore(({ servers }) => servers.length > 0) || isLocal
  const asksConsent = isLocal && !isTelemetryHardDisabled()
  useEffect(() => {
    if (isSeen) useBackgroundWorkStore.getState().releaseBackgroundWork()
  }, [isSeen])

  function finishWelcome() {
    if (asksConsent) recordConsent(choices).catch(showFailure)
    writeStoredFlag(WELCOME_SEEN_KEY, true)
    setSeen(true)
  }
  function start() {
    finishWelcome()
    if (isLocal) startInHomeProject().catch(showFailure)
    else if (!hasHost) usePanelStore.getState().openSettingsSection('remoteServers')
  }

  return (
    <FirstRunLayer isOpen={!isSeen} label={t('Welcome')}>
      <WelcomeHero>{t('Run coding agents on your projects, side by side.')}</WelcomeHero>
      <div className="grid w-full max-w-96 gap-2 sm:auto-cols-fr sm:grid-flow-col">
        {/*
         * The button for adding a project comes first, because agents work in a project's folder. Most users
         * who started in the home folder wanted a different one.
         */}
        {isLocal && (
          <FirstProjectActions
            onSelect={finishWelcome}
            trigger={
              <Button autoFocus fullWidth size="lg">
                <FolderPlus />
                {t('Add a project')}
              </Button>
            }
          />
        )}
        <Button
          autoFocus={!isLocal}
          fullWidth
          size="lg"
          variant={isLocal ? 'secondary' : 'primary'}
          onPress={start}
        >
          {t(hasHost ? 'Start' : 'Connect to a host')}
          {isLocal && (
            // Show a house icon next to the label "Home", which could otherwise be taken for the Home key.
            <span className="flex items-center gap-1 rounded-sm bg-default-soft px-1.5 text-2xs">
              <House className="size-3" />
              {t(HOME_LABEL)}
            </span>
          )}
        </Button>
      </div>
      {asksConsent && (
        <section className="mt-4 flex w-full max-w-96 flex-col gap-3">
          <p className="text-xs text-muted">
            {t('Help make Quorvane better. You can change this at any time.')}
          </p>
          <PrivacyConsentSwitches choices={choices} onChange={setChoices} />
        </section>
      )}
    </FirstRunLayer>
  )
}

/**
 * Stores which data the user agrees to send. Does nothing if the user has already decided, perhaps in another
 * window.
 */
async function recordConsent(choices: ConsentChoices): Promise<void> {
  await waitForSharedSettingsHydration()
  const { privacy, decidePrivacyConsent } = useSharedSettingsStore.getState()
  if (!privacy.consentDecided) decidePrivacyConsent(choices)
}

async function startInHomeProject(): Promise<void> {
  useSharedSettingsStore.getState().setHomeScopeEnabled(true)
  const { projects, ensureHomeProject, openDraft } = useAppStore.getState()
  const known = projects.find(({ id }) => id === HOME_PROJECT_ID) ?? projects.find(isHomeProject)
  openDraft((known ?? ensureHomeProject(await callHost('getHomeScopeLocation'))).id)
}
