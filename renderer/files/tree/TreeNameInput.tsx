import { type KeyboardEvent, useCallback, useRef } from 'react'
import { isRecord } from '../../contracts/helpers/isRecord.ts'
import { isComposing } from '../../frame/util/isComposing.ts'
import { whenUncovered } from '../../frame/controls/sheet/whenUncovered.ts'
import { t } from '../../frame/text/t.ts'
import { showFailure } from '../../frame/toast/showFailure.ts'

type Props = {
  initialName?: string
  /** If this rejects, the field stays with its text. */
  onCommit: (name: string) => Promise<void>
  onCancel: () => void
}

export function TreeNameInput({ initialName = '', onCommit, onCancel }: Props) {
  /**
   * The name that was submitted last. Enter also removes the focus from the field, and must not submit the
   * same name twice. If the host has refused the name and the user leaves the field, the name is dropped.
   */
  const last = useRef<{ name: string; state: 'running' | 'refused' } | 'cancelled'>(undefined)
  const takeFocus = useCallback((input: HTMLInputElement | null) => {
    const focus = () => {
      const dot = input?.value.lastIndexOf('.') ?? -1
      input?.focus()
      input?.setSelectionRange(0, dot > 0 ? dot : input.value.length)
    }
    // A menu that is closing returns the focus to its button. Wait for that before focusing this field.
    return whenUncovered(input, () => requestAnimationFrame(focus))
  }, [])

  function cancel() {
    last.current = 'cancelled'
    onCancel()
  }
  function commit(name: string, isLeaving: boolean) {
    const before = last.current
    if (before === 'cancelled' || before?.state === 'running') return
    if (name === initialName || name === '' || (isLeaving && name === before?.name)) return cancel()
    last.current = { name, state: 'running' }
    onCommit(name).catch((error: unknown) => {
      last.current = { name, state: 'refused' }
      // Identify the error by the tree's root folder and not by the name, so that it is removed once the user
      // succeeds with another name.
      showFailure(error, { identify: ([payload]) => isRecord(payload) && payload.projectLocation })
    })
  }
  function handleKeyDown(event: KeyboardEvent<HTMLInputElement>) {
    event.stopPropagation()
    if (isComposing(event)) return
    const name = event.currentTarget.value.trim()
    if (event.key === 'Escape') cancel()
    else if (event.key === 'Enter' && name) commit(name, false)
  }
  return (
    <input
      ref={takeFocus}
      aria-label={t('Name')}
      defaultValue={initialName}
      enterKeyHint="done"
      autoCapitalize="off"
      autoCorrect="off"
      spellCheck={false}
      className="h-[85%] w-full min-w-0 rounded-sm bg-field px-1 text-foreground ring-1 ring-focus outline-none"
      onKeyDown={handleKeyDown}
      onBlur={(event) => commit(event.currentTarget.value.trim(), true)}
      onClick={(event) => event.stopPropagation()}
    />
  )
}
