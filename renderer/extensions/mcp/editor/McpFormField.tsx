/*
 * Lays out a text field with its label, an optional hint, the given input and the error text.
 */
import { Description } from '@heroui/react/description'
import { Label } from '@heroui/react/label'
import { TextField } from '@heroui/react/textfield'
import type { ComponentProps, ReactNode } from 'react'
import { FormError } from '../../../frame/controls/FormError.tsx'

type Props = Omit<ComponentProps<typeof TextField>, 'children'> & {
  label: string
  /** Shown at the end of the label's line. */
  hint?: string | undefined
  error?: string | undefined
  /** An input or a text area. */
  children: ReactNode
}

export function McpFormField({ label, hint, error, children, ...props }: Props) {
  // The caller's props come last, so they can override the defaults above them. An `error` other
  // than undefined marks the field as invalid, even an empty string.
  return (
    <TextField
      fullWidth
      autoComplete="off"
      autoCorrect="off"
      spellCheck="false"
      isInvalid={error !== undefined}
      {...props}
    >
      <div className="flex flex-wrap items-baseline justify-between gap-x-3">
        <Label>{label}</Label>
        {hint && <Description>{hint}</Description>}
      </div>
      {children}
      <FormError text={error} />
    </TextField>
  )
}
