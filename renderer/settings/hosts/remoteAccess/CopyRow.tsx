/*
 * Shows a label and its value, cut off with an ellipsis when too long, beside a copy button that
 * gets the same props.
 */
import { CopyValueButton, type CopyValueButtonProps } from '../../../frame/controls/CopyValueButton.tsx'

export function CopyRow(props: CopyValueButtonProps) {
  const { label, value } = props
  return (
    <div className="flex items-center gap-2">
      <div className="min-w-0 flex-1">
        <p className="text-xs text-muted">{label}</p>
        <p className="truncate font-mono text-xs select-text">{value}</p>
      </div>
      <CopyValueButton {...props} />
    </div>
  )
}
