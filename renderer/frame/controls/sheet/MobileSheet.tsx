import {
  type CSSProperties,
  type PointerEvent,
  type ReactNode,
  useEffect,
  useId,
  useLayoutEffect,
  useRef,
  useState,
} from 'react'
import { Dialog } from 'react-aria-components/Dialog'
import { ModalOverlay, Modal } from 'react-aria-components/Modal'
import { HoldChildrenWhileHidden } from '../../../shell/chrome/PanelActivity.tsx'
import { isTextField, useKeyboardOffset } from '../../../shell/phone/useKeyboardOffset.ts'
import { t } from '../../text/t.ts'
import { askToDiscard } from '../askToDiscard.ts'
import { useClosedByBack } from '../closedByBack.ts'
import { EditedFormsContext } from '../leavePage.ts'
import { useClosingPress } from '../useClosingPress.ts'
import { dragOffset, endOfDrag, type SheetDrag } from './sheetDrag.ts'
import { openSheetLevel, useSheetLevel } from './sheetStack.ts'
import { useSheetFocus } from './useSheetFocus.ts'
import { useSheetPresence } from './useSheetPresence.ts'

export interface MobileSheetProps {
  /** Controls the sheet. Without it, the sheet is open until the user closes it. */
  isOpen?: boolean
  onClose: () => void
  /**
   * Whether the sheet is closing. Set by callers that run the closing animation and then remove the sheet
   * themselves.
   */
  closing?: boolean
  fullScreen?: boolean
  /** Each change to true returns the sheet to its collapsed height. */
  resetOnOpen?: boolean
  /**
   * Set it if the user picks an option in this sheet. Other sheets freeze their content while they close, but
   * here the check mark must still move to the new option.
   */
  isPicker?: boolean | undefined
  label: string
  closeLabel?: string
  sheetClassName?: string
  children?: ReactNode | ((state: { expanded: boolean }) => ReactNode)
}

const mark = (isSet: boolean) => (isSet ? '' : undefined)

/**
 * A panel that slides up from the bottom of a phone's screen. The user can drag it up to expand it, or down
 * to close it.
 */
export function MobileSheet({
  isOpen,
  onClose,
  closing,
  fullScreen = false,
  resetOnOpen = isOpen,
  isPicker = false,
  label,
  closeLabel,
  sheetClassName = '',
  children,
}: MobileSheetProps) {
  const id = useId()
  const sheet = useRef<HTMLDivElement>(null)
  const { isShown, isClosing, requestClose } = useSheetPresence({ isOpen, closing, onClose })
  const { isCovered, isNested } = useSheetLevel(id)
  const [editedForms, setEditedForms] = useState(0)
  const closesAtPress = useClosingPress(isShown)
  const drag = useGrabber({ isClosing, fullScreen, onClose: close })
  const [takesText, setTakesText] = useState(false)
  // The sheet moves above the keyboard only if the user writes in the sheet. A keyboard that was open for the
  // page closes when the sheet opens.
  const { liftOffset } = useKeyboardOffset(isShown && takesText)

  function close() {
    if (editedForms === 0) return requestClose()
    void askToDiscard().then((isConfirmed) => (isConfirmed ? requestClose() : drag.settle()))
  }

  /**
   * While the keyboard is open, a press beside the sheet closes only the keyboard, so that typed text isn't
   * lost.
   */
  function dismiss() {
    if (liftOffset > 0) sheet.current?.focus({ preventScroll: true })
    else close()
  }

  useLayoutEffect(() => (isShown ? openSheetLevel(id) : undefined), [isShown, id])
  useClosedByBack(isShown && !isClosing, close)
  useSheetFocus(isShown, sheet)
  const { reset } = drag
  useEffect(() => {
    if (resetOnOpen) reset()
  }, [resetOnOpen, reset])

  if (!isShown) return null
  return (
    <ModalOverlay
      isOpen
      isDismissable
      shouldCloseOnInteractOutside={closesAtPress}
      onOpenChange={(open) => !open && dismiss()}
      className="m-sheet-backdrop"
      data-entered=""
      data-closing={mark(isClosing)}
      data-covered={mark(isCovered)}
      data-nested={mark(isNested)}
    >
      <Modal className="contents">
        <Dialog aria-label={label} className="contents">
          <div
            ref={sheet}
            tabIndex={-1}
            className={`m-sheet ${sheetClassName}`}
            data-expanded={mark(drag.isExpanded)}
            data-full-screen={mark(fullScreen)}
            data-dragging={mark(drag.isDragging)}
            data-keep-clear-of-toasts={mark(!fullScreen && !drag.isExpanded)}
            style={{ ...drag.style, '--m-sheet-lift': `${liftOffset}px` } as CSSProperties}
            onFocus={({ target }) => isTextField(target) && setTakesText(true)}
          >
            <button type="button" className="sr-only" onClick={close}>
              {closeLabel ?? t('Close')}
            </button>
            <div className="m-sheet-grabber" aria-hidden {...drag.handlers}>
              <div />
            </div>
            <EditedFormsContext value={setEditedForms}>
              {/* Freezes the content while the sheet closes, because sending a form clears it at once. */}
              <HoldChildrenWhileHidden visible={!isClosing || isPicker}>
                {typeof children === 'function' ? children({ expanded: drag.isExpanded }) : children}
              </HoldChildrenWhileHidden>
            </EditedFormsContext>
          </div>
        </Dialog>
      </Modal>
    </ModalOverlay>
  )
}

interface GrabberOptions {
  isClosing: boolean
  fullScreen: boolean
  /**
   * Called when the user has dragged the sheet down to close it. The sheet stays where the user released it
   * until it is closed, or until `settle` moves it back.
   */
  onClose: () => void
}

function useGrabber({ isClosing, fullScreen, onClose }: GrabberOptions) {
  const [isExpanded, setExpanded] = useState(false)
  const [isDragging, setDragging] = useState(false)
  const [offset, setOffset] = useState<number>()
  const drag = useRef<SheetDrag>(undefined)
  const [reset] = useState(() => () => {
    drag.current = undefined
    setExpanded(false)
    setDragging(false)
    setOffset(undefined)
  })

  const release = (event: PointerEvent) => {
    const ended = drag.current
    if (ended?.pointerId !== event.pointerId) return
    drag.current = undefined
    setDragging(false)
    const end = endOfDrag(ended, fullScreen)
    setOffset(end === 'close' ? Math.max(0, ended.lastY - ended.startY) : undefined)
    if (end === 'close') onClose()
    if (end === 'expand') setExpanded(true)
    if (end === 'collapse') setExpanded(false)
  }

  const handlers = {
    onPointerDown(event: PointerEvent) {
      if (isClosing || drag.current) return
      const { pointerId, clientY } = event
      drag.current = { pointerId, startY: clientY, lastY: clientY, wasExpanded: isExpanded }
      setDragging(true)
      event.currentTarget.setPointerCapture(pointerId)
    },
    onPointerMove(event: PointerEvent) {
      if (drag.current?.pointerId !== event.pointerId) return
      drag.current.lastY = event.clientY
      setOffset(dragOffset(event.clientY - drag.current.startY))
    },
    onPointerUp: release,
    onPointerCancel: release,
  }
  const style = offset === undefined ? undefined : ({ '--m-sheet-drag-y': `${offset}px` } as CSSProperties)
  return { isExpanded, isDragging, style, handlers, reset, settle: () => setOffset(undefined) }
}
