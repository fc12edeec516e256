/*
 * Shows a sheet with the actions for the message in a shared store's request, and nothing while
 * there is no request. Reverting is offered only if the request brings a callback for it. Choosing
 * an entry closes the sheet first and then runs the action that belongs to its id.
 */
import { Copy, Undo2 } from 'lucide-react'
import { SheetMenuList } from '../../frame/controls/menu/SheetMenuList.tsx'
import { MobileSheet } from '../../frame/controls/sheet/MobileSheet.tsx'
import { t } from '../../frame/text/t.ts'
import { showFailure } from '../../frame/toast/showFailure.ts'
import { toast } from '../../frame/toast/toast.ts'
import { copyText } from '../../frame/util/copyText.ts'
import { useMessageActionStore } from './useMessageActionStore.ts'

/** The actions for a message after a long press, on devices without hover. */
export function MessageActionSheet() {
  const { request, isOpen, close } = useMessageActionStore()
  if (!request) return null
  const { text, requestRevert } = request
  function choose(id: string) {
    // The text and the callback were taken from the request during rendering, so both remain
    // usable after the sheet has closed.
    close()
    if (id === 'revert') return requestRevert?.()
    copyText(text).then(() => toast.success(t('Copied')), showFailure)
  }
  const entries = [
    // A message may consist of pictures only, without any text to copy.
    ...(text ? [{ id: 'copy', label: t('Copy'), icon: <Copy /> }] : []),
    ...(requestRevert ? [{ id: 'revert', label: t('Revert to this message'), icon: <Undo2 /> }] : []),
  ]
  return (
    <MobileSheet isOpen={isOpen} label={t('Message actions')} onClose={close}>
      <p className="m-sheet-head">{text.split('\n', 1)[0]?.trim() || t('Message')}</p>
      <SheetMenuList entries={entries} onChoose={choose} />
    </MobileSheet>
  )
}
