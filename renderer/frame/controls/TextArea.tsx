import { TextArea as KitTextArea } from '@heroui/react/textarea'
import type { ComponentProps, CSSProperties } from 'react'

export type TextAreaProps = ComponentProps<typeof KitTextArea> & {
  /** The field grows with its text, up to `maxRows` lines. */
  autoSize?: boolean
  maxRows?: number
}

export function TextArea({ autoSize, maxRows, style, ...props }: TextAreaProps) {
  if (!autoSize) return <KitTextArea {...props} style={style} />
  const automatic = textAreaAutoSizeStyle(maxRows)
  return (
    <KitTextArea
      {...props}
      style={(state) => ({ ...automatic, ...(typeof style === 'function' ? style(state) : style) })}
    />
  )
}

function textAreaAutoSizeStyle(maxRows: number | undefined): CSSProperties {
  const limit: CSSProperties = maxRows
    ? { maxHeight: `${maxRows}lh`, overflowY: 'auto' }
    : { overflowY: 'hidden' }
  return { fieldSizing: 'content', resize: 'none', ...limit }
}
