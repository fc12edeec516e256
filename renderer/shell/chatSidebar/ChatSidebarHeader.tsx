import { ChevronDown, SquarePen } from 'lucide-react'
import { useState } from 'react'
import { isComposing } from '../../frame/util/isComposing.ts'
import type { Thread } from '../../contracts/records/threads/thread.ts'
import { Button } from '../../frame/controls/Button.tsx'
import { IconButton } from '../../frame/controls/IconButton.tsx'
import { RelativeTime } from '../../frame/controls/RelativeTime.tsx'
import { ResponsiveMenuSurface } from '../../frame/controls/ResponsiveMenuSurface.tsx'
import { SearchField } from '../../frame/controls/SearchField.tsx'
import { t } from '../../frame/text/t.ts'
import { navigateToThread } from '../../threads/actions/navigation/navigateToThread.ts'

type Props = {
  chats: readonly Thread[]
  selected: Thread | undefined
  isDisabled: boolean
  onNewChat: () => void
}

const titleOf = ({ title }: Thread) => title || t('Untitled')

export function ChatSidebarHeader({ chats, selected, isDisabled, onNewChat }: Props) {
  const [isOpen, setOpen] = useState(false)
  const [search, setSearch] = useState('')
  const wanted = search.trim().toLocaleLowerCase()
  const found = chats.filter((chat) => titleOf(chat).toLocaleLowerCase().includes(wanted))
  const shownTitle = selected ? titleOf(selected) : t('New chat')

  function handleOpenChange(opens: boolean) {
    setOpen(opens)
    if (opens) setSearch('')
  }
  function choose(chat: Thread | undefined) {
    setOpen(false)
    if (chat) navigateToThread(chat.id, { standalone: true })
    else onNewChat()
  }
  const row =
    'flex w-full items-center gap-2 rounded-md px-2 py-1.5 text-start text-sm outline-focus hover:bg-row-hover focus-visible:outline-2'
  return (
    <header className="grid grid-cols-[2rem_minmax(0,1fr)_2rem] items-center px-1 py-1">
      <span />
      <ResponsiveMenuSurface
        isOpen={isOpen}
        onOpenChange={handleOpenChange}
        label={t('Chats')}
        placement="bottom"
        triggerClassName="flex min-w-0 justify-center"
        trigger={
          <Button
            size="sm"
            variant="ghost"
            isDisabled={isDisabled}
            aria-label={`${t('Chats')}: ${shownTitle}`}
            className="max-w-full"
            onPress={() => handleOpenChange(!isOpen)}
          >
            <span className="truncate">{shownTitle}</span>
            <ChevronDown />
          </Button>
        }
      >
        <div className="flex max-h-[min(20rem,60dvh)] w-72 max-w-full flex-col gap-1">
          <SearchField
            autoFocus
            label={t('Search chats')}
            value={search}
            onChange={setSearch}
            onKeyDown={(event) => {
              if (event.key === 'Enter' && !isComposing(event)) choose(wanted ? found[0] : undefined)
            }}
          />
          <div role="menu" aria-label={t('Chats')} className="min-h-0 overflow-y-auto">
            <button type="button" role="menuitem" className={row} onClick={() => choose(undefined)}>
              <SquarePen aria-hidden className="size-4 shrink-0 text-muted" />
              {t('New chat')}
            </button>
            {found.map((chat) => (
              <button
                key={chat.id}
                type="button"
                role="menuitem"
                className={row}
                onClick={() => choose(chat)}
              >
                <span className="min-w-0 flex-1 truncate">{titleOf(chat)}</span>
                <RelativeTime iso={chat.updatedAt} className="shrink-0 text-xs text-muted" />
              </button>
            ))}
          </div>
          {wanted && found.length === 0 && (
            <p role="status" className="px-2 py-1 text-sm text-muted">
              {t('Nothing found')}
            </p>
          )}
        </div>
      </ResponsiveMenuSurface>
      <IconButton size="sm" label={t('New chat')} isDisabled={isDisabled} onPress={onNewChat}>
        <SquarePen />
      </IconButton>
    </header>
  )
}
