import { ArrowRight } from 'lucide-react'
import { type KeyboardEvent, type ReactNode, useLayoutEffect, useRef, useState } from 'react'
import { Button } from '../../../frame/controls/Button.tsx'
import { Tooltip } from '../../../frame/controls/Tooltip.tsx'
import { t } from '../../../frame/text/t.ts'
import { focusAtCaret } from '../../../frame/util/focusAtCaret.ts'
import { isComposing } from '../../../frame/util/isComposing.ts'
import { hasOnScreenKeyboard, useEnterSends } from '../../../runtime/values/hardwareKeyboard.ts'
import { lastFieldInSight, textOf } from '../../../shell/effects/returnLostFocus.ts'
import { typesText } from '../../../shell/keys/keyChords.ts'
import { isTextField } from '../../../shell/phone/useKeyboardOffset.ts'
import { handleOptionKeys, hasModifier, QUESTION_OPTION, stopKey } from './handleOptionKeys.ts'

type Props = {
  formId: string
  activeStepId: string
  isLastStep: boolean
  canAdvance?: boolean
  isDisabled: boolean
  onAdvance?: () => void
  onSubmit: () => void
  header?: ReactNode
  footer?: ReactNode
  children: ReactNode
}

const FIRST_CONTROL = '[data-question-step] :is(button, input, textarea):enabled:not([tabindex="-1"])'

/** A form with one step at a time. Digits choose an option, and Enter moves on or submits. */
export function QuestionFormShell(props: Props) {
  const { formId, activeStepId, isLastStep, canAdvance, isDisabled } = props
  const enterSends = useEnterSends()
  const form = useRef<HTMLFormElement>(null)
  const shownStepId = useRef(activeStepId)
  useLayoutEffect(() => {
    if (shownStepId.current === activeStepId) return
    shownStepId.current = activeStepId
    const tab = document.activeElement?.closest('[role=tablist] *')
    // Keep the focus on the tabs while the user moves along them with the arrow keys. After a click on a tab,
    // move it to the answers, except where that may open an on-screen keyboard.
    if (!tab || !(tab.matches(':focus-visible') || hasOnScreenKeyboard()))
      form.current?.querySelector<HTMLElement>(FIRST_CONTROL)?.focus()
  }, [activeStepId])

  function advanceOrSubmit() {
    if (isDisabled) return
    if (isLastStep) props.onSubmit()
    else if (canAdvance) props.onAdvance?.()
  }

  function handleKeyDown(event: KeyboardEvent<HTMLFormElement>) {
    const target = event.target as Element
    const isForTabs = target.closest('[role=tablist]') && (event.key === 'Home' || event.key === 'End')
    if (!isDisabled && !isForTabs && handleOptionKeys(event, event.currentTarget, QUESTION_OPTION)) return
    if (typesText(event)) return writeOn(event)
    if (event.key !== 'Enter' || isComposing(event) || target.closest('[data-question-enter-local]')) return
    const isText = target.matches('textarea')
    // Where Enter doesn't send, it starts a new line, as in the composer.
    if (isText && !enterSends) return event.stopPropagation()
    if (hasModifier(event)) {
      if (event.shiftKey && isText) event.stopPropagation()
      else stopKey(event)
    } else if (!target.closest('a, button:not([type=submit])')) {
      stopKey(event)
      advanceOrSubmit()
    }
  }

  return (
    <form
      ref={form}
      id={formId}
      noValidate
      className="flex flex-col gap-2"
      onKeyDownCapture={handleKeyDown}
      onSubmit={(event) => {
        event.preventDefault()
        advanceOrSubmit()
      }}
    >
      {props.header}
      {props.children}
      {props.footer}
    </form>
  )
}

/**
 * If the user starts to type after clicking an option, moves the focus to the last used text field, which is
 * usually the composer. A click leaves the focus in the form only so that Enter submits the answer.
 */
function writeOn({ key, target }: KeyboardEvent): void {
  const pressed = target as Element
  const isByKeys = document.documentElement.hasAttribute('data-keyboard-navigation')
  const field = isByKeys || isTextField(pressed) ? undefined : lastFieldInSight(pressed)
  // A space doesn't move the focus to an empty text field, because no message starts with a space.
  if (field && (key !== ' ' || textOf(field).trim())) focusAtCaret(field)
}

export function QuestionFormFooter(props: {
  formId: string
  isLastStep: boolean
  canSubmit: boolean
  isDisabled: boolean
  isPending?: boolean
  /** Set once the remaining steps need no answer. */
  onSubmitEarly?: (() => void) | undefined
  onDecline?: (() => void) | undefined
}) {
  const { formId, isLastStep, canSubmit, isDisabled, isPending, onSubmitEarly, onDecline } = props
  const [isReasonShown, showReason] = useState(false)
  const submitsEarly = !isLastStep && onSubmitEarly !== undefined
  const reason = isLastStep ? t('Answer all required questions first') : t('Answer this step first')
  return (
    <div className="flex items-center justify-end gap-1.5">
      {onDecline && (
        <Button variant="ghost" className="text-muted" isDisabled={isDisabled} onPress={onDecline}>
          {t('Decline')}
        </Button>
      )}
      {submitsEarly && (
        <Button variant="secondary" isDisabled={isDisabled} isPending={isPending} onPress={onSubmitEarly}>
          {t('Submit')}
        </Button>
      )}
      {/* Don't disable the button while the form can't be submitted, so that it can show the reason on hover
          or when it is pressed. */}
      <Tooltip
        content={reason}
        delay={0}
        isDisabled={canSubmit}
        isOpen={isReasonShown && !canSubmit}
        onOpenChange={showReason}
        shouldCloseOnPress={false}
      >
        <Button
          type="submit"
          form={formId}
          className="pointer-events-auto"
          onPress={() => showReason(!canSubmit)}
          isDisabled={isDisabled}
          isPending={isPending && !submitsEarly}
          render={(button) => <button {...button} aria-disabled={!canSubmit || button['aria-disabled']} />}
        >
          {isLastStep ? t('Submit') : t('Next')}
          {!isLastStep && <ArrowRight />}
        </Button>
      </Tooltip>
    </div>
  )
}
