import { Bot, Pencil, Plus, Search } from 'lucide-react'
import { useState } from 'react'
import { ResponsiveContextMenuTrigger } from '../../frame/controls/menu/ResponsiveContextMenuTrigger.tsx'
import { SearchField } from '../../frame/controls/SearchField.tsx'
import { MobileSheet } from '../../frame/controls/sheet/MobileSheet.tsx'
import { t } from '../../frame/text/t.ts'
import { useWatchingReason } from '../../projects/machines/useHostRight.ts'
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
  const isWatching = useWatchingReason(machine.desktopId) !== undefined
  const searchLabel = t('Search schedules')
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
          !isWatching && (
            <ResponsiveContextMenuTrigger
              label={t('New schedule')}
              items={[
                { id: 'manual', label: t('Create manually'), icon: <Pencil />, isDisabled: !hasAgents },
                { id: 'agent', label: t('Create with an agent'), icon: <Bot /> },
              ]}
              onAction={(id) => (id === 'manual' ? onByHand() : onWithAgent())}
            >
              {/* A plain one: the kit's button keeps the start of a press from the menu around it. */}
              <button
                type="button"
                aria-label={t('New schedule')}
                className="button button--icon-only button--lg button--primary rounded-full"
                onClick={onWithAgent}
              >
                <Plus />
              </button>
            </ResponsiveContextMenuTrigger>
          )
        }
      />
      <MobileSheet isOpen={isSearching} label={searchLabel} onClose={() => setSearching(false)}>
        <SearchField
          autoFocus
          label={searchLabel}
          className="m-3"
          value={search}
          onChange={onSearch}
          onKeyDown={({ key }) => key === 'Enter' && setSearching(false)}
        />
      </MobileSheet>
    </>
  )
}
