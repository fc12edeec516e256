import { PanelRight } from 'lucide-react'
import { useState } from 'react'
import { ResponsiveMenuSurface } from '../../../frame/controls/ResponsiveMenuSurface.tsx'
import { t } from '../../../frame/text/t.ts'
import { useOnScreenKeyboard } from '../../../runtime/values/hardwareKeyboard.ts'
import { useCompactLayout } from '../../../runtime/values/viewport.ts'
import { useAppStore } from '../../../state/app/store.ts'
import { selectFocusedPaneId } from '../../../state/selectors/panes.ts'
import { Menu, MenuItem } from 'react-aria-components/Menu'
import { HeaderIconButton } from '../status/HeaderIconButton.tsx'
import type { ThreadTool } from './useThreadTools.ts'

type Props = {
  threadId: string
  tools: readonly ThreadTool[]
  /**
   * Set if the side panel shows one of the tools. The button then closes the panel instead of
   * opening the menu.
   */
  hidesPanel: boolean
  onHidePanel: () => void
}

export function ThreadToolMenu({ threadId, tools, hidesPanel, onHidePanel }: Props) {
  const isCompact = useCompactLayout()
  const hasOnScreenKeyboard = useOnScreenKeyboard()
  const [isOpen, setIsOpen] = useState(false)
  // Whether the button was pressed in a pane that didn't have the focus. The press also focuses that pane,
  // and the side panel may then show one of its tools. The press must still open the menu, not close the
  // panel.
  const [isEntering, setIsEntering] = useState(false)
  const closesPanel = hidesPanel && !isEntering
  if (closesPanel && isOpen) setIsOpen(false)
  const noteWhereFrom = () =>
    setIsEntering(!hidesPanel && selectFocusedPaneId(useAppStore.getState()) !== threadId)
  function changeOpen(open: boolean) {
    setIsOpen(open && !closesPanel)
    if (!open) setIsEntering(false)
  }
  const label = t('Thread tools')
  return (
    <ResponsiveMenuSurface
      isOpen={isOpen}
      onOpenChange={changeOpen}
      label={label}
      placement="bottom end"
      dialogClassName="p-1"
      trigger={
        <HeaderIconButton
          id={`thread-tools-${threadId}`}
          label={label}
          aria-expanded={closesPanel || isOpen}
          // Leave the focus in the composer. Otherwise, the next space that the user types would press this
          // button and close the panel. On a touch device, the button does take the focus, which closes the
          // on-screen keyboard.
          preventFocusOnPress={!isCompact && !hasOnScreenKeyboard}
          onPressStart={noteWhereFrom}
          onPress={closesPanel ? onHidePanel : () => changeOpen(true)}
        >
          <PanelRight className={closesPanel ? 'text-foreground' : ''} />
        </HeaderIconButton>
      }
    >
      <Menu
        aria-label={label}
        autoFocus
        className="min-w-44 outline-none in-[.m-sheet]:overflow-y-auto in-[.m-sheet]:px-2"
        onClose={() => changeOpen(false)}
      >
        {tools.map(({ id, label: name, icon: Icon, active, activate }) => (
          <MenuItem
            key={id}
            textValue={name}
            className="flex h-row items-center gap-2 rounded-md px-2 text-sm outline-none data-focused:bg-default-soft"
            // Ignore a tool that is already open for this pane, because selecting some tools again would
            // close their view.
            onAction={isEntering && active && id !== 'terminal' ? undefined : activate}
          >
            <Icon aria-hidden className="size-4 text-muted" />
            <span className="flex-1">{name}</span>
            {active && (
              <span data-tool-active className="size-1.5 rounded-full bg-accent">
                <span className="sr-only">{t('Open now')}</span>
              </span>
            )}
          </MenuItem>
        ))}
      </Menu>
    </ResponsiveMenuSurface>
  )
}
