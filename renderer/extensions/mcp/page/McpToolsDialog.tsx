import { useState } from 'react'
import { withMembership } from '../../../contracts/settings/collections.ts'
import { Modal } from '../../../frame/controls/Modal.tsx'
import { SwitchLabel } from '../../../frame/controls/SwitchLabel.tsx'
import { t } from '../../../frame/text/t.ts'

export type McpToolsDialogProps = {
  label: string
  tools: readonly string[]
  disabledTools: readonly string[]
  onToolEnabledChange: (tool: string, isEnabled: boolean) => void
  onClose: () => void
}

/** Which tools of a server agents may use. */
export function McpToolsDialog({
  label,
  tools,
  onToolEnabledChange,
  onClose,
  ...props
}: McpToolsDialogProps) {
  const [disabledTools, setDisabledTools] = useState(props.disabledTools)
  function change(tool: string, isEnabled: boolean): void {
    setDisabledTools(withMembership(disabledTools, tool, !isEnabled))
    onToolEnabledChange(tool, isEnabled)
  }
  return (
    <Modal isOpen title={label} onOpenChange={onClose}>
      <p className="mb-2 text-xs text-muted">
        {t('{count, plural, one {# tool} other {# tools}}. Agents neither see nor use those that are off.', {
          count: tools.length,
        })}
      </p>
      <ul className="divide-y divide-separator">
        {tools.map((tool) => (
          <li key={tool} className="flex min-h-row items-center justify-between gap-3">
            <span className="min-w-0 font-mono text-xs wrap-anywhere">{tool}</span>
            <SwitchLabel
              aria-label={tool}
              isSelected={!disabledTools.includes(tool)}
              onChange={(isEnabled) => change(tool, isEnabled)}
            />
          </li>
        ))}
      </ul>
    </Modal>
  )
}
