/*
 * Shows the link to a sign-in page and a field for the address that the user brings back from it.
 * Submitting passes the trimmed address to `onComplete`; if that succeeds, the dialog asks its
 * owner to close it, and otherwise it stays open with the error and the typed address. While a
 * submission runs, the dialog is locked and its field and Cancel button are disabled.
 */
import { ExternalLink } from 'lucide-react'
import { useState } from 'react'
import { Button } from '../../../frame/controls/Button.tsx'
import { FormError } from '../../../frame/controls/FormError.tsx'
import { Modal } from '../../../frame/controls/Modal.tsx'
import { TextField } from '../../../frame/controls/TextField.tsx'
import { translateErrorMessage } from '../../../frame/text/describeError.ts'
import { t } from '../../../frame/text/t.ts'
import { isBrowserHost } from '../../../runtime/clientRuntime.ts'
import { openSystemBrowserUrl } from '../../../runtime/values/links.ts'

type Props = {
  serverName: string
  authorizationUrl: string
  /** Rejects with a message for the user. */
  onComplete: (callbackUrl: string) => Promise<void>
  /**
   * Called both when the user cancels and after a successful completion, so the owner can't take
   * it as a sign of either.
   */
  onClose: () => void
}

/**
 * Completes a sign-in to an MCP server of a paired host. The last page of the sign-in can only be opened on
 * that host, so the user copies the page's address from the browser into this dialog.
 */
export function McpOauthCallbackDialog({ serverName, authorizationUrl, onComplete, onClose }: Props) {
  const [address, setAddress] = useState('')
  const [error, setError] = useState<string>()
  const [isCompleting, setCompleting] = useState(false)
  // An address of nothing but spaces becomes empty, which disables the button and makes `complete`
  // return early.
  const callbackUrl = address.trim()
  async function complete(): Promise<void> {
    // The Enter key calls this directly, without the button's disabled state, so check again here.
    // Otherwise an empty address could be sent, or the same one twice.
    if (isCompleting || !callbackUrl) return
    setError(undefined)
    setCompleting(true)
    try {
      await onComplete(callbackUrl)
      // Close only after `onComplete` has resolved. If it rejects, this line is skipped, and the
      // user can correct the address and try again.
      onClose()
    } catch (failure) {
      setError(translateErrorMessage(failure))
    }
    // The catch block handles the failure, so this line runs in both cases and unlocks the dialog.
    setCompleting(false)
  }
  return (
    <Modal
      isOpen
      isLocked={isCompleting}
      title={t('Sign in to {name}', { name: serverName })}
      onOpenChange={onClose}
      footer={
        <>
          <Button variant="ghost" isDisabled={isCompleting} onPress={onClose}>
            {t('Cancel')}
          </Button>
          <Button isDisabled={!callbackUrl} isPending={isCompleting} onPress={complete}>
            {t('Complete sign-in')}
          </Button>
        </>
      }
    >
      <div className="space-y-4 text-sm">
        <p>
          {t(
            'Sign in on the page of the service. Then copy the address of the last page, even if it shows an error, and paste it here.',
          )}
        </p>
        {isBrowserHost() ? (
          <a
            href={authorizationUrl}
            target="_blank"
            rel="noopener noreferrer"
            className="inline-flex items-center gap-1 text-accent-soft-foreground underline underline-offset-2"
          >
            {t('Open the sign-in page')}
            <ExternalLink aria-hidden className="size-3.5" />
          </a>
        ) : (
          <Button
            variant="secondary"
            onPress={() =>
              void openSystemBrowserUrl(authorizationUrl).catch(() =>
                setError(t("The sign-in page couldn't be opened.")),
              )
            }
          >
            {t('Open the sign-in page')}
            <ExternalLink aria-hidden />
          </Button>
        )}
        <TextField
          type="url"
          label={t('Address of the last page')}
          placeholder="http://127.0.0.1/…"
          maxLength={8192}
          isDisabled={isCompleting}
          value={address}
          onChange={setAddress}
          onEnter={() => void complete()}
        />
        <FormError text={error} />
      </div>
    </Modal>
  )
}
