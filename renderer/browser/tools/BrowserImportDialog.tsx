import { Switch } from '@heroui/react/switch'
import { Cookie, KeyRound } from 'lucide-react'
import { type ReactNode, useState } from 'react'
import type { BrowserImportSource } from '../../contracts/records/hosts/browser.ts'
import { Button } from '../../frame/controls/Button.tsx'
import { CenteredLoader } from '../../frame/controls/CenteredLoader.tsx'
import { Modal } from '../../frame/controls/Modal.tsx'
import { Select } from '../../frame/controls/select/Select.tsx'
import { t } from '../../frame/text/t.ts'
import { toast } from '../../frame/toast/toast.ts'
import { useLoaded } from '../../frame/util/useLoaded.ts'
import { callHost } from '../../runtime/bridge.ts'
import { useBrowserImportDialogStore } from '../stores/useBrowserImportDialogStore.ts'

export function BrowserImportDialogGate() {
  return useBrowserImportDialogStore((state) => state.open) && <BrowserImportDialog />
}

const close = () => useBrowserImportDialogStore.getState().setOpen(false)

function BrowserImportDialog() {
  const { value: sources, error } = useLoaded('sources', () => callHost('browserListImportSources'), {
    onFailure: () => toast.danger(t("The browsers on this computer couldn't be listed.")),
  })
  /**
   * The user's selection. Undefined until the user changes it; until then, everything from the first browser
   * is selected.
   */
  const [chosen, setChoice] = useState<Choice>()
  const choice = chosen ?? allOf(sources?.[0])
  const [isImporting, setImporting] = useState(false)
  const source = sources?.find(({ id }) => id === choice.sourceId)

  const passwords = choice.passwords && source?.supportsPasswords === true
  const cookies = choice.cookies && source?.supportsCookies === true
  const needsWord = source?.hasAppBoundData === true && (passwords || cookies)
  const canImport = (passwords || cookies) && (!needsWord || choice.acknowledged)

  const importData = async () => {
    setImporting(true)
    const { sourceId, acknowledged: acknowledgeProtectedData } = choice
    const isDone = await runImport({ sourceId, passwords, cookies, acknowledgeProtectedData })
    setImporting(false)
    if (isDone) close()
  }
  return (
    <Modal
      isOpen
      isLocked={isImporting}
      onOpenChange={(isOpen) => !isOpen && close()}
      title={t('Import browser data')}
      footer={
        <>
          <Button variant="ghost" isDisabled={isImporting} onPress={close}>
            {t('Cancel')}
          </Button>
          <Button isDisabled={!canImport} isPending={isImporting} onPress={() => void importData()}>
            {t('Import')}
          </Button>
        </>
      }
    >
      <div className="flex flex-col gap-3">
        <p className="text-muted">
          {t('Copies passwords and cookies from another browser on this computer.')}
        </p>
        {!sources && error === undefined && <CenteredLoader />}
        {(sources?.length === 0 || error !== undefined) && <p>{t('No browser to import from was found.')}</p>}
        {source && (
          <>
            <Select
              label={t('Import from')}
              value={source.id}
              options={sources!.map(({ id, browserLabel, profileLabel }) => ({
                id,
                label: `${browserLabel} — ${profileLabel}`,
              }))}
              onChange={(id) => setChoice(allOf(sources!.find((each) => each.id === id)))}
            />
            <DataSwitch
              icon={<KeyRound aria-hidden className="size-4" />}
              label={t('Passwords')}
              isSelected={passwords}
              isDisabled={!source.supportsPasswords}
              onChange={(on) => setChoice({ ...choice, passwords: on })}
            />
            <DataSwitch
              icon={<Cookie aria-hidden className="size-4" />}
              label={t('Cookies')}
              isSelected={cookies}
              isDisabled={!source.supportsCookies}
              onChange={(on) => setChoice({ ...choice, cookies: on })}
            />
            {needsWord && (
              <label className="flex gap-2 rounded-lg border border-warning p-3">
                <input
                  type="checkbox"
                  checked={choice.acknowledged}
                  onChange={(event) => setChoice({ ...choice, acknowledged: event.currentTarget.checked })}
                />
                {t('Some of this data is protected by the browser and will be left out. Import the rest.')}
              </label>
            )}
          </>
        )}
      </div>
    </Modal>
  )
}

type Choice = { sourceId: string; passwords: boolean; cookies: boolean; acknowledged: boolean }

const allOf = (source: BrowserImportSource | undefined): Choice => ({
  sourceId: source?.id ?? '',
  passwords: source?.supportsPasswords ?? false,
  cookies: source?.supportsCookies ?? false,
  acknowledged: false,
})

type ImportRequest = {
  sourceId: string
  passwords: boolean
  cookies: boolean
  acknowledgeProtectedData: boolean
}

/** Imports the data and shows the result. Returns whether anything was imported. */
async function runImport(request: ImportRequest): Promise<boolean> {
  const result = await callHost('browserImportData', request).catch(() => undefined)
  if (!result) {
    toast.danger(t('Nothing could be imported.'))
    return false
  }
  const { passwordsImported, cookiesImported, protectedItemsSkipped, errors } = result
  const hasImported = passwordsImported + cookiesImported > 0
  const hasSkipped = result.passwordsSkipped + result.cookiesSkipped > 0
  if (hasImported) {
    toast.success(
      t(
        'Imported {passwords, plural, one {# password} other {# passwords}} and {cookies, plural, one {# cookie} other {# cookies}}.',
        {
          passwords: passwordsImported,
          cookies: cookiesImported,
        },
      ),
    )
  }
  if (protectedItemsSkipped > 0) {
    toast.warning(
      t('{count, plural, one {# protected item was left out.} other {# protected items were left out.}}', {
        count: protectedItemsSkipped,
      }),
    )
  }
  if (hasImported) {
    if (errors.length > 0)
      toast.warning(t("Some data couldn't be read. Close the browser, then import again."))
  } else if (protectedItemsSkipped === 0) {
    // Nothing was imported. If entries were skipped without an error, this browser already has them.
    if (hasSkipped && errors.length === 0) toast.info(t('There is nothing new to import.'))
    else toast.danger(t('Nothing could be imported.'))
  }
  return hasImported
}

function DataSwitch(props: {
  icon: ReactNode
  label: string
  isSelected: boolean
  isDisabled: boolean
  onChange: (isSelected: boolean) => void
}) {
  const { icon, label, ...state } = props
  return (
    <Switch {...state} className="w-full">
      <Switch.Content className="flex min-h-row w-full items-center justify-between gap-4 font-normal">
        <span className="flex items-center gap-2">
          {icon}
          {label}
        </span>
        <Switch.Control>
          <Switch.Thumb />
        </Switch.Control>
      </Switch.Content>
    </Switch>
  )
}
