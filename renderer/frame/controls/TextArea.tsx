/*
 * Wraps the kit's text area and can let it grow with its text. The hook's ref holds the element,
 * and the caller's `ref` is pointed at the same one. With `autoSize`, the caller's style is merged
 * last, so it wins over the automatic one.
 */
import { TextArea as KitTextArea } from '@heroui/react/textarea'
import { type ComponentProps, type CSSProperties, useImperativeHandle } from 'react'
import { useGrownHeight } from './useGrownHeight.ts'

export type TextAreaProps = ComponentProps<typeof KitTextArea> & {
  /** Whether the field grows with its text, up to `maxRows` lines. */
  autoSize?: boolean
  maxRows?: number
}

export function TextArea({ ref, autoSize = false, maxRows, style, ...props }: TextAreaProps) {
  const field = useGrownHeight(autoSize)
  useImperativeHandle(ref, () => field.current!, [field])
  if (!autoSize) return <KitTextArea {...props} ref={field} style={style} />
  const automatic = textAreaAutoSizeStyle(maxRows)
  return (
    <KitTextArea
      {...props}
      ref={field}
      style={(state) => ({ ...automatic, ...(typeof style === 'function' ? style(state) : style) })}
    />
  )
}

function textAreaAutoSizeStyle(maxRows: number | undefined): CSSProperties {
  // With `maxRows` 8, the field stops at `8lh` and scrolls. Undefined or 0 sets no limit, so no
  // scrollbar is needed.
  const limit: CSSProperties = maxRows
    ? { maxHeight: `${maxRows}lh`, overflowY: 'auto' }
    : { overflowY: 'hidden' }
  return { fieldSizing: 'content', resize: 'none', ...limit }
}
