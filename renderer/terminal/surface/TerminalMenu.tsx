import type { Terminal } from '@xterm/xterm'
import { ClipboardPaste, Copy, MessageSquareQuote } from 'lucide-react'
import { cloneElement, type ReactElement, useState } from 'react'
import { focusComposerInSight } from '../../composer/controls/focusPrompt.ts'
import { useComposerInputInboxStore } from '../../composer/inbox/useComposerInputInboxStore.ts'
import { ContextMenuTrigger } from '../../frame/controls/menu/ContextMenuTrigger.tsx'
import { t } from '../../frame/text/t.ts'
import { toast } from '../../frame/toast/toast.ts'
import { resolveCommandTarget } from '../../shell/commands/resolveCommandTarget.ts'
import { copySelection, pasteClipboard } from './terminalClipboard.ts'

type Props = {
  widget: Terminal | undefined
  readOnly: boolean
  children: ReactElement<{ onContextMenu?: () => void }>
}

export function TerminalMenu({ widget, readOnly, children }: Props) {
  // Store the selected text here, because the widget drops its selection when its size changes. On a phone,
  // that happens when the menu closes the keyboard.
  const [selection, setSelection] = useState('')

  function handleAction(id: string) {
    if (!widget) return
    if (id === 'paste-in-input') return moveToComposer(widget, selection)
    if (id === 'copy') copySelection(widget, selection)
    else void pasteClipboard(widget)
    widget.focus()
  }

  const items = [
    { id: 'copy', label: t('Copy'), icon: <Copy />, isDisabled: !selection },
    ...(readOnly ? [] : [{ id: 'paste', label: t('Paste'), icon: <ClipboardPaste /> }]),
    {
      id: 'paste-in-input',
      label: t('Paste into the message'),
      icon: <MessageSquareQuote />,
      isDisabled: !selection,
    },
  ]
  return (
    <ContextMenuTrigger items={items} sheetLabel={t('Terminal')} onAction={handleAction}>
      {cloneElement(children, { onContextMenu: () => setSelection(widget?.getSelection() ?? '') })}
    </ContextMenuTrigger>
  )
}

function moveToComposer(widget: Terminal, content: string): void {
  const { thread, project } = resolveCommandTarget()
  const composerKey = thread?.id ?? (project && `draft:${project.id}`)
  if (!composerKey) return
  useComposerInputInboxStore.getState().enqueue(composerKey, [{ kind: 'text', content }])
  widget.clearSelection()
  // Focus the composer, because what the user types next is meant for the agent. If the terminal kept the
  // focus, the shell would run it.
  if (!focusComposerInSight(composerKey)) toast.success(t('Added to the message'))
}
