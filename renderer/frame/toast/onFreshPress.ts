import { isBrowserHost } from '../../runtime/clientRuntime.ts'
import { t } from '../text/t.ts'
import { copyText } from '../util/copyText.ts'
import { showFailure } from './showFailure.ts'
import { toast } from './toast.ts'

/**
 * For what a browser allows only during a press, and a host had to be asked first. Safari has forgotten the press by then,
 * and others do so after some seconds. Then the same is offered for another one.
 */
export async function onFreshPress(
  act: () => Promise<unknown>,
  offer: { title: string; label: string; act?: () => Promise<unknown> },
): Promise<void> {
  try {
    await act()
  } catch (error) {
    if (!isBrowserHost()) throw error
    const onPress = () => void (offer.act ?? act)().catch(showFailure)
    toast(offer.title, { timeout: 0, actionProps: { children: offer.label, onPress } })
  }
}

/** For a text that a host was asked for after the press. */
export const copyAwaitedText = (text: string, confirmation?: string): Promise<void> =>
  onFreshPress(
    async () => {
      await copyText(text)
      if (confirmation) toast.success(confirmation)
    },
    { title: t('The text is ready to copy.'), label: t('Copy') },
  )
