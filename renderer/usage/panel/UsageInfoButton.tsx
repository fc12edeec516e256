import { Info } from 'lucide-react'
import { useState } from 'react'
import { Button } from '../../frame/controls/Button.tsx'
import { Tooltip } from '../../frame/controls/Tooltip.tsx'
import { t } from '../../frame/text/t.ts'

/** Tells what the meters mean: on hover, or pressed where nothing hovers. */
export function UsageInfoButton({ className = 'size-7 min-w-7' }: { className?: string }) {
  const [isOpen, setOpen] = useState(false)
  return (
    <Tooltip
      isOpen={isOpen}
      onOpenChange={setOpen}
      shouldCloseOnPress={false}
      delay={300}
      placement="bottom"
      className="max-w-64 text-xs"
      content={t(
        'Usage is what this machine knows of its agents: the limits of their plans where they tell them, and what was used up here.',
      )}
    >
      <Button
        isIconOnly
        variant="ghost"
        aria-label={t('About usage')}
        aria-expanded={isOpen}
        className={`icon-button shrink-0 ${className}`}
        onPress={() => setOpen(!isOpen)}
      >
        <Info />
      </Button>
    </Tooltip>
  )
}
