import { Dropdown } from '@heroui/react/dropdown'
import { Bot, ChevronDown, Pencil, Plus } from 'lucide-react'
import { Button } from '../../frame/controls/Button.tsx'
import { DropdownRoot } from '../../frame/controls/menu/DropdownRoot.tsx'
import { t } from '../../frame/text/t.ts'

export type CreationProps = { hasAgents: boolean; onByHand: () => void; onWithAgent: () => void }

export function NewScheduleButton({ hasAgents, onByHand, onWithAgent }: CreationProps) {
  return (
    <div className="flex gap-px">
      <Button isDisabled={!hasAgents} className="rounded-e-none" onPress={onByHand}>
        <Plus />
        {t('New schedule')}
      </Button>
      <DropdownRoot>
        <Button
          isIconOnly
          isDisabled={!hasAgents}
          aria-label={t('Ways to create a schedule')}
          className="rounded-s-none"
        >
          <ChevronDown />
        </Button>
        <Dropdown.Popover placement="bottom end">
          <Dropdown.Menu>
            <Dropdown.Item textValue={t('Create manually')} onAction={onByHand}>
              <Pencil className="size-4 text-muted" />
              {t('Create manually')}
            </Dropdown.Item>
            <Dropdown.Item textValue={t('Create with an agent')} onAction={onWithAgent}>
              <Bot className="size-4 text-muted" />
              {t('Create with an agent')}
            </Dropdown.Item>
          </Dropdown.Menu>
        </Dropdown.Popover>
      </DropdownRoot>
    </div>
  )
}
