import { Bot, Pencil, Plus, Search } from 'lucide-react'
import { useState } from 'react'
import { SheetMenuList } from '../../frame/controls/menu/SheetMenuList.tsx'
import { SearchField } from '../../frame/controls/SearchField.tsx'
import { MobileSheet } from '../../frame/controls/sheet/MobileSheet.tsx'
import { t } from '../../frame/text/t.ts'
import { isComposing } from '../../frame/util/isComposing.ts'
import { useReadOnlyReason } from '../../projects/machines/useHostRight.ts'
import { MobileMachineToolbar } from '../../shell/phone/MobileMachineToolbar.tsx'
import { MobileCircleButton } from '../../shell/phone/pageSlots.tsx'
import type { CreationProps } from './NewScheduleButton.tsx'

type Props = CreationProps & {
  desktopId: string | undefined
  onDesktopChange: ((desktopId: string) => void) | undefined
  search: string
  onSearch: (text: string) => void
}

export function PhoneScheduleToolbar({
  hasAgents,
  onByHand,
  onWithAgent,
  search,
  onSearch,
  ...machine
}: Props) {
  const [isSearching, setSearching] = useState(false)
  const isReadOnly = useReadOnlyReason(machine.desktopId) !== undefined
  const [isCreating, setCreating] = useState(false)
  const searchLabel = t('Search schedules')
  const createLabel = t('New schedule')
  return (
    <>
      <MobileMachineToolbar
        {...machine}
        leading={
          <MobileCircleButton
            className="quorvane-floating-chrome"
            aria-label={searchLabel}
            onPress={() => setSearching(true)}
          >
            <Search className={search.trim() ? 'text-accent' : ''} />
          </MobileCircleButton>
        }
        trailing={
          !isReadOnly && (
            <MobileCircleButton variant="primary" aria-label={createLabel} onPress={() => setCreating(true)}>
              <Plus />
            </MobileCircleButton>
          )
        }
      />
      <MobileSheet isOpen={isCreating} label={createLabel} onClose={() => setCreating(false)}>
        <div className="m-sheet-head">{createLabel}</div>
        <SheetMenuList
          entries={[
            { id: 'manual', label: t('Create manually'), icon: <Pencil />, isDisabled: !hasAgents },
            { id: 'agent', label: t('Create with an agent'), icon: <Bot /> },
          ]}
          onChoose={(id) => {
            setCreating(false)
            if (id === 'manual') onByHand()
            else onWithAgent()
          }}
        />
      </MobileSheet>
      <MobileSheet isOpen={isSearching} label={searchLabel} onClose={() => setSearching(false)}>
        <SearchField
          autoFocus
          label={searchLabel}
          className="m-3"
          value={search}
          onChange={onSearch}
          onKeyDown={(event) => event.key === 'Enter' && !isComposing(event) && setSearching(false)}
        />
      </MobileSheet>
    </>
  )
}
