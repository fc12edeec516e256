import { useState } from 'react'
import { withMembership } from '../../../contracts/settings/collections.ts'
import { Modal } from '../../../frame/controls/Modal.tsx'
import { SwitchLabel } from '../../../frame/controls/SwitchLabel.tsx'
import { t } from '../../../frame/text/t.ts'
import { showFailure } from '../../../frame/toast/showFailure.ts'

export type McpToolsDialogProps = {
  label: string
  tools: readonly string[]
  disabledTools: readonly string[]
  /** Rejects if the change couldn't be saved. */
  onToolEnabledChange: (tool: string, isEnabled: boolean) => Promise<void> | void
  onClose: () => void
}

/** Lets the user select which tools of a server the agents may use. */
export function McpToolsDialog({
  label,
  tools,
  onToolEnabledChange,
  onClose,
  ...props
}: McpToolsDialogProps) {
  const [disabledTools, setDisabledTools] = useState(props.disabledTools)
  async function change(tool: string, isEnabled: boolean): Promise<void> {
    const show = (isOn: boolean) => setDisabledTools((disabled) => withMembership(disabled, tool, !isOn))
    show(isEnabled)
    try {
      await onToolEnabledChange(tool, isEnabled)
    } catch (error) {
      show(!isEnabled)
      showFailure(error)
    }
  }
  return (
    <Modal isOpen title={label} onOpenChange={onClose}>
      <p className="mb-2 text-xs text-muted">
        {t("{count, plural, one {# tool} other {# tools}}. Agents can't see or use tools that are off.", {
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
              onChange={(isEnabled) => void change(tool, isEnabled)}
            />
          </li>
        ))}
      </ul>
    </Modal>
  )
}
