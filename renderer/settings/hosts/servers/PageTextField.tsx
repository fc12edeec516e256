/*
 * Wraps the text input so that Enter and Escape run the caller's actions, while a key without an
 * action keeps its normal effect.
 */
import { Input } from '@heroui/react/input'
import { isComposing } from '../../../frame/util/isComposing.ts'
import type { KeyboardEvent, Ref } from 'react'

type Props = {
  value: string
  onChange: (text: string) => void
  ariaLabel: string
  placeholder?: string
  type?: 'text' | 'password'
  inputMode?: 'text' | 'url'
  isDisabled?: boolean
  onEnter?: () => void
  onEscape?: () => void
  inputRef?: Ref<HTMLInputElement>
}

/** A single-line field for names and addresses, with autocorrection disabled and without a visible label. */
export function PageTextField(props: Props) {
  const { value, onChange, ariaLabel, placeholder, type = 'text', inputMode = 'text', inputRef } = props
  function handleKeyDown(event: KeyboardEvent): void {
    const act = event.key === 'Enter' ? props.onEnter : event.key === 'Escape' ? props.onEscape : undefined
    // While an input method is composing text, these keys belong to it, for example to accept a
    // suggestion, so they must not submit or cancel.
    if (!act || isComposing(event)) return
    event.preventDefault()
    // Keeps a handled key from also reaching handlers further out, such as those of a dialog that
    // closes on Escape.
    event.stopPropagation()
    act()
  }
  return (
    <Input
      ref={inputRef}
      fullWidth
      type={type}
      value={value}
      disabled={props.isDisabled}
      aria-label={ariaLabel}
      placeholder={placeholder}
      inputMode={inputMode}
      autoCapitalize="off"
      autoComplete="off"
      autoCorrect="off"
      spellCheck={false}
      className="min-w-0"
      onChange={(event) => onChange(event.target.value)}
      onKeyDown={handleKeyDown}
    />
  )
}
