/*
 * Lets the user turn on HTTPS through Tailscale and enter the address of their own proxy. Both
 * rows send a change to the host and pass its answer to `take`, which comes from the page. The
 * Tailscale row combines the stored setting with the status that `useTailscaleStatus` polls while
 * the row is mounted. The address row keeps unsaved text apart from the stored address and saves
 * it on Enter or when the field loses focus.
 */
import { useCallback, useEffect, useRef, useState } from 'react'
import { ignoreFailure } from '../../../contracts/helpers/ignoreFailure.ts'
import { parseHttpUrl } from '../../../contracts/helpers/parseUrl.ts'
import type { TailscaleStatus } from '../../../contracts/records/hosts/remoteAccess.ts'
import {
  applyDesktopSettingsPatch,
  useSharedSettingsStore,
} from '../../../contracts/settings/sharedSettingsStore.ts'
import { Button } from '../../../frame/controls/Button.tsx'
import { SwitchLabel } from '../../../frame/controls/SwitchLabel.tsx'
import { translateErrorMessage } from '../../../frame/text/describeError.ts'
import { t } from '../../../frame/text/t.ts'
import { showFailure } from '../../../frame/toast/showFailure.ts'
import { toast } from '../../../frame/toast/toast.ts'
import { callHost } from '../../../runtime/bridge.ts'
import { SettingsGroup, SettingsRow } from '../../../frame/controls/SettingsForm.tsx'
import { PageTextField } from '../servers/PageTextField.tsx'
import { CopyRow } from './CopyRow.tsx'
import type { RemoteAccess } from './useRemoteAccess.ts'
import { openExternalWithToast } from '../../../runtime/values/links.ts'

const READ_EVERY_MS = 5000
const DOWNLOAD_PAGE = 'https://tailscale.com/download'

type Props = { take: RemoteAccess['take'] }

/** Other ways to reach this host: through Tailscale, or through the user's own proxy. */
export function ProxyRows({ take }: Props) {
  return (
    <SettingsGroup>
      <TailscaleRow take={take} />
      <PublicAddressRow take={take} />
    </SettingsGroup>
  )
}

function TailscaleRow({ take }: Props) {
  // What the user has asked for. `status` tells what the host has found, and the two can differ.
  const isOn = useSharedSettingsStore((settings) => settings.remoteAccessTailscaleHttps)
  const { status, read } = useTailscaleStatus()
  const [isSwitching, setSwitching] = useState(false)
  const [isStarting, setStarting] = useState(false)
  const isRunning = status?.daemon === 'running'

  async function change(enabled: boolean): Promise<void> {
    setSwitching(true)
    try {
      take(await callHost('setRemoteAccessTailscaleHttps', { enabled }))
      // Read at once instead of waiting for the next poll. The returned value is needed here,
      // because `status` in this closure is still the old one.
      const now = await read()
      // The call can succeed without HTTPS becoming active. Then the message in the status is
      // shown to the user.
      if (enabled && !now.serveActive && now.message) toast.danger(translateErrorMessage(now.message))
    } catch (failure) {
      showFailure(failure, { title: t("HTTPS through Tailscale couldn't be turned on or off.") })
      // The change may have taken effect in spite of the error, so the status is read again. A
      // failure of this read gets no second message.
      ignoreFailure(read())
    }
    setSwitching(false)
  }
  async function start(): Promise<void> {
    setStarting(true)
    const report = (text: string | undefined) => toast.danger(text || t("Tailscale couldn't be started."))
    try {
      const { ok, message } = await callHost('startTailscale')
      if (ok) await read()
      else report(message && translateErrorMessage(message))
    } catch (failure) {
      showFailure(failure, { title: t("Tailscale couldn't be started.") })
    }
    setStarting(false)
  }

  // Without a running Tailscale, the switch can be turned off but not on: `isOn` keeps it enabled,
  // so the user can still withdraw the setting.
  return (
    <>
      <SettingsRow
        title={t('HTTPS through Tailscale')}
        description={
          <>
            {t('Gives devices in your tailnet a secure address.')}{' '}
            <span role="status">{describeTailscale(status)}</span>
          </>
        }
      >
        {status?.daemon === 'not-installed' && (
          <Button variant="secondary" onPress={() => openExternalWithToast(DOWNLOAD_PAGE)}>
            {t('Get Tailscale')}
          </Button>
        )}
        {(status?.daemon === 'not-running' || status?.daemon === 'needs-login') && (
          <Button variant="secondary" isPending={isStarting} isDisabled={isStarting} onPress={start}>
            {status.daemon === 'not-running' ? t('Start Tailscale') : t('Sign in to Tailscale')}
          </Button>
        )}
        <SwitchLabel
          aria-label={t('HTTPS through Tailscale')}
          isSelected={isOn}
          isDisabled={isSwitching || (!isRunning && !isOn)}
          onChange={(enabled) => void change(enabled)}
        />
      </SettingsRow>
      {status?.serveActive && status.httpsUrl && (
        <CopyRow
          label={t('HTTPS address')}
          value={status.httpsUrl}
          copyLabel={t('Copy HTTPS address')}
          failureMessage={t("The HTTPS address couldn't be copied.")}
        />
      )}
    </>
  )
}

function describeTailscale(status: TailscaleStatus | undefined): string {
  if (!status) return t('Checking Tailscale…')
  if (status.daemon === 'not-installed') return t("Tailscale isn't installed.")
  if (status.daemon === 'not-running') return t("Tailscale isn't running.")
  if (status.daemon === 'needs-login') return t('Tailscale needs you to sign in.')
  // Show whether HTTPS really works: the tailnet may refuse it although the user has turned it on.
  return status.serveActive ? t('Tailscale is ready, with HTTPS.') : t('Tailscale is ready, without HTTPS.')
}

function useTailscaleStatus() {
  const [status, setStatus] = useState<TailscaleStatus>()
  // A ref and not state, because nothing that is rendered depends on it. Only the poll checks it,
  // so a direct `read` runs even during a poll.
  const isReading = useRef(false)
  const read = useCallback(async () => {
    isReading.current = true
    try {
      const next = await callHost('getRemoteAccessTailscaleStatus')
      setStatus(next)
      return next
    } finally {
      // Cleared after failures too. Otherwise one failed read would stop the polling for good.
      isReading.current = false
    }
  }, [])
  useEffect(() => {
    // If the status can't be read, the page keeps showing the last known one.
    const poll = () => isReading.current || ignoreFailure(read())
    // Without this call, the first status would come only after `READ_EVERY_MS`.
    poll()
    const timer = setInterval(poll, READ_EVERY_MS)
    return () => clearInterval(timer)
  }, [read])
  return { status, read }
}

function PublicAddressRow({ take }: Props) {
  const stored = useSharedSettingsStore((settings) => settings.remoteAccessAdvertisedUrl)
  const [edit, setEdit] = useState<{ of: string; text: string }>()
  const [isSaving, setSaving] = useState(false)
  // Identifies the last complaint, so that the next attempt can close it.
  const complaint = useRef('')
  // Ignore unsaved input if the stored address has changed since the user typed it.
  const text = edit?.of === stored ? edit.text : stored

  async function save(): Promise<void> {
    const typed = text.trim()
    const url = typed === '' || typed.includes('://') ? typed : `https://${typed}`
    // Enter and the loss of focus can both ask to save the same text, so a save under way blocks
    // another.
    if (isSaving) return
    toast.close(complaint.current)
    if (url === stored) return
    // Covers text that can't be parsed too, as the protocol is then `undefined`. The edit is kept,
    // so the user can correct it.
    if (url !== '' && parseHttpUrl(url)?.protocol !== 'https:') {
      complaint.current = toast.danger(t("This isn't a valid address. It must begin with https://."))
      return
    }
    setSaving(true)
    try {
      take(await callHost('setRemoteAccessAdvertisedUrl', { url }))
      const address = parseHttpUrl(url)?.origin ?? '' // The host's links contain only the origin.
      // Update the local copy now. The settings are reloaded only later, and until then anything that the
      // user types would count as an edit of the old address.
      applyDesktopSettingsPatch({ remoteAccessAdvertisedUrl: address })
      // Matters if the origin equals the stored address, because the edit still counts then: if
      // the user has only added `/app` to the stored address, this removes the path from the field
      // again. Otherwise `stored` changes and the edit lapses.
      setEdit({ of: stored, text: address })
      toast.success(t('Address saved'))
    } catch (failure) {
      showFailure(failure, { title: t("The address couldn't be saved.") })
    }
    setSaving(false)
  }
  // React's `onBlur` bubbles, so the wrapper notices when the field inside loses focus.
  return (
    <SettingsRow
      title={t('Public address')}
      description={t('The address of your own proxy for this host, if you have one.')}
    >
      <div className="w-72 max-w-full font-mono" onBlur={() => void save()}>
        <PageTextField
          ariaLabel={t('Public address')}
          placeholder="https://quorvane.example.com"
          inputMode="url"
          isDisabled={isSaving}
          value={text}
          onChange={(typed) => setEdit({ of: stored, text: typed })}
          onEnter={() => void save()}
        />
      </div>
    </SettingsRow>
  )
}
