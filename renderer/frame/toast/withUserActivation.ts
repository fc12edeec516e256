import { isBrowserHost } from '../../runtime/clientRuntime.ts'
import { HostCallUnavailableError } from '../../runtime/hostCallUnavailable.ts'
import { t } from '../text/t.ts'
import { copyText } from '../util/copyText.ts'
import { showFailure } from './showFailure.ts'
import { toast } from './toast.ts'

/**
 * Runs an action that browsers only allow right after a press, such as copying. If the app first waits for
 * the host, the press is too long ago: Safari then refuses the action, and so do other browsers after some
 * seconds. A toast then lets the user press again. Returns the key of that toast.
 */
export async function withUserActivation(
  act: () => Promise<unknown>,
  offer: { title: string; label: string; act?: () => Promise<unknown> },
): Promise<string | undefined> {
  try {
    await act()
    return undefined
  } catch (error) {
    if (!isBrowserHost() || error instanceof HostCallUnavailableError) throw error
    const onPress = () => void (offer.act ?? act)().catch(showFailure)
    return toast(offer.title, { timeout: 0, actionProps: { children: offer.label, onPress } })
  }
}

let offeredCopy: string | undefined

/** Closes the previous toast that offers to copy something, because the clipboard only holds one thing. */
function replaceOffer(offered?: string): void {
  if (offeredCopy !== undefined) toast.close(offeredCopy)
  offeredCopy = offered
}

export async function copyWithUserActivation(copy: () => Promise<unknown>, title: string): Promise<void> {
  replaceOffer(await withUserActivation(copy, { title, label: t('Copy') }))
}

/**
 * Copies content that is still loading. The browser gets a promise of the content during the press, because
 * Safari refuses to copy later. Returns false if the browser can't do this, or if there was nothing to copy.
 */
export async function copyPromised(type: string, content: Promise<BlobPart | undefined>): Promise<boolean> {
  const blob = content.then((part) => {
    if (part === undefined) throw new Error('Nothing to copy.')
    return new Blob([part], { type })
  })
  // Avoids an unhandled rejection. The caller handles the failure to load the content.
  blob.catch(() => undefined)
  if (!isBrowserHost() || typeof ClipboardItem === 'undefined' || !navigator.clipboard?.write) return false
  try {
    await navigator.clipboard.write([new ClipboardItem({ [type]: blob })])
  } catch {
    return false
  }
  replaceOffer()
  return true
}

/**
 * Copies a text that is still being loaded, or that arrived without a press of the user. If the browser
 * refuses to copy it, a toast offers to do so.
 */
export async function copyAwaitedText(
  text: string | Promise<string | undefined>,
  confirmation?: string,
): Promise<void> {
  const confirm = () => {
    if (confirmation) toast.success(confirmation)
  }
  if (typeof text !== 'string' && (await copyPromised('text/plain', text))) return confirm()
  const ready = await text
  if (ready === undefined) return
  await copyWithUserActivation(async () => {
    await copyText(ready)
    confirm()
  }, t('The text is ready to copy.'))
}
