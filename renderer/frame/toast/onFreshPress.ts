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
export async function copyOnFreshPress(copy: () => Promise<unknown>, title: string): Promise<void> {
  const offered = await onFreshPress(copy, { title, label: t('Copy') })
  if (offeredCopy !== undefined) toast.close(offeredCopy)
  offeredCopy = offered
}

/** For a text that a host was asked for after the press. */
export const copyAwaitedText = (text: string, confirmation?: string): Promise<void> =>
  copyOnFreshPress(async () => {
    await copyText(text)
    if (confirmation) toast.success(confirmation)
  }, t('The text is ready to copy.'))
