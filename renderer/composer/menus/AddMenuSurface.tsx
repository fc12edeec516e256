/*
 * Shows one set of rows and pages in two forms: a popover with submenus, or on mobile a sheet that
 * shows one page at a time. Both forms share the open state and the first page, while the current
 * page matters only to the sheet. Rows learn from the context which form they are in and how to
 * close it.
 */
import { MenuItem } from '@heroui/react/menu-item'
import { Separator } from '@heroui/react/separator'
import { ChevronLeft, ChevronRight, Plus } from 'lucide-react'
import { type ReactNode, use, useState } from 'react'
import { MenuTrigger, Popover, SubmenuTrigger } from 'react-aria-components/Menu'
import { IconButton } from '../../frame/controls/IconButton.tsx'
import { MobileSheet } from '../../frame/controls/sheet/MobileSheet.tsx'
import { useResponsiveMenuMode } from '../../frame/controls/useResponsiveMenuMode.ts'
import { t } from '../../frame/text/t.ts'
import { ReturnFocusContext } from '../controls/focusPrompt.ts'
import { MenuPage, MenuSurfaceContext, RowContent } from './menuRows.tsx'

/** A submenu, or a page of the phone's sheet. Its content is only mounted while it is open. */
export type AddMenuPage = { id: string; icon: ReactNode; label: string; value?: string; content: ReactNode }

/**
 * `hasRows` is separate because `rows` is a node that can be present and still render nothing. It
 * decides whether a separator follows.
 */
type Props = { rows: ReactNode; hasRows: boolean; pages: readonly AddMenuPage[] }

export function AddMenuSurface({ rows, hasRows, pages }: Props) {
  const { mobile } = useResponsiveMenuMode()
  const [isOpen, setIsOpen] = useState(false)
  const [pageId, setPageId] = useState<string>()
  const label = t('Add to the message')
  const returnFocus = use(ReturnFocusContext)
  // Closes the menu without moving the focus, unlike `followMenu`. Rows get this one through the
  // context.
  const close = () => setIsOpen(false)
  /**
   * Returns the focus to the prompt when the user dismisses the menu. If the user selects an action, what it
   * opens takes the focus instead.
   */
  function followMenu(opens: boolean): void {
    setIsOpen(opens)
    if (!opens) returnFocus()
  }
  function openSheet(): void {
    // Closing leaves the page id as it is, so it is reset here. Otherwise the sheet would open
    // again on the page that was last visited.
    setPageId(undefined)
    setIsOpen(true)
  }

  // On mobile the button opens the sheet itself. Otherwise it has no press handler of its own,
  // because the surrounding `MenuTrigger` opens the menu.
  const trigger = (
    <IconButton
      label={label}
      tooltip={!mobile && label}
      tooltipPlacement="top"
      onPress={mobile ? openSheet : undefined}
    >
      <Plus />
    </IconButton>
  )
  const firstPage = (
    <MenuPage label={label}>
      {rows}
      {hasRows && <Separator />}
      {pages.map((page) =>
        mobile ? (
          <PageRow key={page.id} page={page} onOpen={setPageId} />
        ) : (
          <Submenu key={page.id} page={page} />
        ),
      )}
    </MenuPage>
  )
  // Only the id is stored, so an open page shows the current content after each render. If its
  // page is no longer in the list, the sheet falls back to the first page.
  const openPage = pages.find(({ id }) => id === pageId)

  return (
    <MenuSurfaceContext value={{ isSheet: mobile, close }}>
      {mobile ? (
        <>
          {trigger}
          <MobileSheet isOpen={isOpen} onClose={() => followMenu(false)} label={label}>
            {openPage && <BackRow title={openPage.label} onBack={() => setPageId(undefined)} />}
            {openPage?.content ?? firstPage}
          </MobileSheet>
        </>
      ) : (
        <MenuTrigger isOpen={isOpen} onOpenChange={followMenu}>
          {trigger}
          <Popover placement="top start" className="menu-popover min-w-56">
            {firstPage}
          </Popover>
        </MenuTrigger>
      )}
    </MenuSurfaceContext>
  )
}

function Submenu({ page }: { page: AddMenuPage }) {
  return (
    <SubmenuTrigger>
      <MenuItem id={page.id} textValue={page.label}>
        <PageRowContent page={page} />
      </MenuItem>
      <Popover className="menu-popover min-w-56" offset={2} crossOffset={-5}>
        {page.content}
      </Popover>
    </SubmenuTrigger>
  )
}

function PageRow({ page, onOpen }: { page: AddMenuPage; onOpen: (id: string) => void }) {
  return (
    <button type="button" className="m-sheet-action" onClick={() => onOpen(page.id)}>
      <PageRowContent page={page} />
    </button>
  )
}

/**
 * The same content serves the submenu item and the button in the sheet. An empty `value` adds no
 * element, so a count of nothing leaves no gap.
 */
function PageRowContent({ page: { icon, label, value } }: { page: AddMenuPage }) {
  return (
    <RowContent icon={icon} label={label}>
      {value && <span className="text-xs text-muted">{value}</span>}
      <ChevronRight aria-hidden className="size-3.5 shrink-0 text-muted" />
    </RowContent>
  )
}

/**
 * The arrow has a label of its own, because the visible text is the title of the open page and
 * doesn't say that the button leads back.
 */
function BackRow({ title, onBack }: { title: string; onBack: () => void }) {
  return (
    <div className="px-2">
      <button type="button" className="m-sheet-action font-medium" onClick={onBack}>
        <RowContent icon={<ChevronLeft role="img" aria-label={t('Back')} />} label={title} />
      </button>
    </div>
  )
}
