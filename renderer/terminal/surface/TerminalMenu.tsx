import type { Terminal } from '@xterm/xterm'
import { ClipboardPaste, Copy, MessageSquareQuote } from 'lucide-react'
import { type ReactElement, useEffect, useState } from 'react'
import { useComposerInputInboxStore } from '../../composer/inbox/useComposerInputInboxStore.ts'
import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import { ContextMenuTrigger } from '../../frame/controls/menu/ContextMenuTrigger.tsx'
import { t } from '../../frame/text/t.ts'
import { toast } from '../../frame/toast/toast.ts'
import { isCompactLayout } from '../../runtime/values/viewport.ts'
import { resolveCommandTarget } from '../../shell/commands/resolveCommandTarget.ts'
import { copySelection, pasteClipboard } from './terminalClipboard.ts'

type Props = { widget: Terminal | undefined; readOnly: boolean; children: ReactElement }

export function TerminalMenu({ widget, readOnly, children }: Props) {
  const [hasSelection, setHasSelection] = useState(false)
  useEffect(() => {
    const subscription = widget?.onSelectionChange(() => setHasSelection(widget.hasSelection()))
    return () => subscription?.dispose()
  }, [widget])

  function handleAction(id: string) {
    if (!widget) return
    if (id === 'paste-in-input') return moveSelectionToComposer(widget)
    if (id === 'copy') copySelection(widget)
    else ignoreFailure(pasteClipboard(widget))
    widget.focus()
  }

  const items = [
    { id: 'copy', label: t('Copy'), icon: <Copy />, isDisabled: !hasSelection },
    ...(readOnly ? [] : [{ id: 'paste', label: t('Paste'), icon: <ClipboardPaste /> }]),
    {
      id: 'paste-in-input',
      label: t('Paste into the message'),
      icon: <MessageSquareQuote />,
      isDisabled: !hasSelection,
    },
  ]
  return (
    <ContextMenuTrigger items={items} sheetLabel={t('Terminal')} onAction={handleAction}>
      {children}
    </ContextMenuTrigger>
  )
}

function moveSelectionToComposer(widget: Terminal): void {
  const { thread, project } = resolveCommandTarget()
  const composerKey = thread?.id ?? (project && `draft:${project.id}`)
  if (!composerKey) return
  useComposerInputInboxStore
    .getState()
    .enqueue(composerKey, [{ kind: 'text', content: widget.getSelection() }])
  if (isCompactLayout()) toast.success(t('Added to the message'))
  widget.clearSelection()
}
