import { Input } from '@heroui/react/input'
import { Label } from '@heroui/react/label'
import { TextField as KitTextField } from '@heroui/react/textfield'
import type { ComponentProps } from 'react'
import { isComposing } from '../util/isComposing.ts'

export interface TextFieldProps extends Omit<ComponentProps<typeof KitTextField>, 'children'> {
  label: string
  placeholder?: string
  /** The id of a `datalist` with suggestions. */
  list?: string
  /** For paths and addresses: uses a monospaced font. */
  isCode?: boolean
  onEnter?: () => void
}

/** A labelled one-line field for names, paths and addresses, without autocorrection. */
export function TextField({ label, placeholder, list, isCode, onEnter, ...props }: TextFieldProps) {
  return (
    <KitTextField fullWidth autoComplete="off" autoCorrect="off" spellCheck="false" {...props}>
      <Label>{label}</Label>
      <Input
        placeholder={placeholder}
        list={list}
        className={isCode ? 'font-mono' : ''}
        autoCapitalize="off"
        onKeyDown={(event) => event.key === 'Enter' && !isComposing(event) && onEnter?.()}
      />
    </KitTextField>
  )
}
