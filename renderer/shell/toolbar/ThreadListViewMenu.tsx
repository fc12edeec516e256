/*
 * Offers a menu that sets how threads are sorted and laid out, with both choices kept in the panel
 * store. Two tables give each choice its icon and label, and one generic section renders either
 * table. A press calls the store's setter, and the new value comes back through the subscriptions
 * to move the check mark and change the button's icon.
 */
import { Menu } from '@heroui/react/menu'
import { MenuItem } from '@heroui/react/menu-item'
import { MenuSection } from '@heroui/react/menu-section'
import { Separator } from '@heroui/react/separator'
import { ArrowUpDown, CalendarPlus, Check, History, List, ListTree, type LucideIcon } from 'lucide-react'
import { MenuTrigger, Popover } from 'react-aria-components/Menu'
import { IconButton } from '../../frame/controls/IconButton.tsx'
import { type Message, msg, t } from '../../frame/text/t.ts'
import type { ThreadListLayout, ThreadSortMode } from '../../state/panels/panelState.ts'
import { usePanelStore } from '../../state/panels/usePanelStore.ts'

/**
 * Being a Record over the id type, a table fails to compile if a mode is added to the union
 * without an icon and label here.
 */
type Choices<Id extends string> = Record<Id, { icon: LucideIcon; label: Message }>

/**
 * The order of the entries is the order of the menu rows. Labels stay messages until the section
 * renders and passes them to t.
 */
export const THREAD_SORT_MODES: Choices<ThreadSortMode> = {
  updated: { icon: History, label: msg('Last updated') },
  created: { icon: CalendarPlus, label: msg('Date created') },
  manual: { icon: ArrowUpDown, label: msg('Manual order') },
}

export const THREAD_LIST_LAYOUTS: Choices<ThreadListLayout> = {
  flat: { icon: List, label: msg('One list') },
  grouped: { icon: ListTree, label: msg('Grouped by project') },
}

export function ThreadListViewMenu() {
  const sortMode = usePanelStore((panels) => panels.threadSortMode)
  const layout = usePanelStore((panels) => panels.threadListLayout)
  const { setThreadSortMode, setThreadListLayout } = usePanelStore.getState()
  // The flat layout shows its own icon whatever the sort mode; the grouped one shows the sort
  // mode's. With manual order, that is List when flat and ArrowUpDown when grouped.
  const { icon: Icon } = layout === 'flat' ? THREAD_LIST_LAYOUTS.flat : THREAD_SORT_MODES[sortMode]
  return (
    <MenuTrigger>
      <IconButton size="sm" tooltipDelay={150} label={t('Thread list view')}>
        <Icon />
      </IconButton>
      <Popover placement="bottom end" offset={4} className="menu-popover">
        <Menu className="outline-none">
          <Section
            label={t('Sort by')}
            choices={THREAD_SORT_MODES}
            chosen={sortMode}
            onChoose={setThreadSortMode}
          />
          <Separator />
          <Section
            label={t('Layout')}
            choices={THREAD_LIST_LAYOUTS}
            chosen={layout}
            onChoose={setThreadListLayout}
          />
        </Menu>
      </Popover>
    </MenuTrigger>
  )
}

type SectionProps<Id extends string> = {
  label: string
  choices: Choices<Id>
  chosen: Id
  onChoose: (id: Id) => void
}

/**
 * The selection is controlled: selectedKeys only mirrors the chosen id, and the change itself goes
 * through each item's onAction. The check mark of the other rows is made invisible instead of
 * being left out, so that it keeps its space.
 */
function Section<Id extends string>({ label, choices, chosen, onChoose }: SectionProps<Id>) {
  return (
    <MenuSection aria-label={label} selectionMode="single" selectedKeys={[chosen]}>
      {(Object.keys(choices) as Id[]).map((id) => {
        const Icon: LucideIcon = choices[id].icon
        const text = t(choices[id].label)
        return (
          <MenuItem key={id} id={id} textValue={text} onAction={() => onChoose(id)}>
            <Icon aria-hidden className="size-4 shrink-0 text-muted" />
            <span className="menu-row__label">{text}</span>
            <Check aria-hidden className={`ml-auto size-4 shrink-0 ${id === chosen ? '' : 'invisible'}`} />
          </MenuItem>
        )
      })}
    </MenuSection>
  )
}
