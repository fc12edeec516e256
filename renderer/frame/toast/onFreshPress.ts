import { isBrowserHost } from '../../runtime/clientRuntime.ts'
import { HostCallUnavailableError } from '../../runtime/hostCallUnavailable.ts'
import { t } from '../text/t.ts'
import { copyText } from '../util/copyText.ts'
import { showFailure } from './showFailure.ts'
import { toast } from './toast.ts'

/**
 * For what a browser allows only during a press, and a host had to be asked first. Safari has forgotten the press by then,
 * and others do so after some seconds. Then the same is offered for another one; the answer is the key of that toast.
 */
export async function onFreshPress(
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

/** A clipboard holds one thing: what was to be copied before is offered no longer. */
function replaceOffer(offered?: string): void {
  if (offeredCopy !== undefined) toast.close(offeredCopy)
  offeredCopy = offered
}

export async function copyOnFreshPress(copy: () => Promise<unknown>, title: string): Promise<void> {
  replaceOffer(await onFreshPress(copy, { title, label: t('Copy') }))
}

/**
 * For what is still on its way when the user presses: browsers take the promise of it at once, and Safari would take nothing
 * later. False where that can't be done, or nothing came.
 */
export async function copyPromised(type: string, content: Promise<BlobPart | undefined>): Promise<boolean> {
  const blob = content.then((part) => {
    if (part === undefined) throw new Error('Nothing to copy.')
    return new Blob([part], { type })
  })
  // Whoever waits for the content hears of its failure.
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

/** For a text that a host is asked for, or was before anybody pressed. */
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
  await copyOnFreshPress(async () => {
    await copyText(ready)
    confirm()
  }, t('The text is ready to copy.'))
}
