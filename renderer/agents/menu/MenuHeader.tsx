/*
 * Draws the heading above a group of menu rows, with an icon for crews and agents. A sub-header
 * can be joined to it on one line, separated by a dot.
 */
import { t } from '../../frame/text/t.ts'
import { AgentProviderIcon } from '../icon/AgentProviderIcon.tsx'
import { ProductMarkIcon } from '../icon/ProductMarkIcon.tsx'
import { HEADER_HEIGHT } from './menuListLayout.ts'
import type { MenuHeaderItem } from './modelMenuItem.ts'

type Props = { item: MenuHeaderItem; subHeader?: MenuHeaderItem; className?: string }

export function MenuHeader({ item, subHeader, className = '' }: Props) {
  // The heading has no role for screen readers, which is why menuRowLabel repeats the agent's name
  // in the rows. Its height must remain the shared constant used for the list layout.
  return (
    <div
      role="presentation"
      className={`quorvane-model-menu-header flex items-center gap-2 bg-overlay px-2 pt-1 text-xs text-muted ${className}`}
      style={{ height: HEADER_HEIGHT }}
    >
      {item.type === 'header-crews' && <ProductMarkIcon className="size-3.5 text-foreground" />}
      {item.type === 'header-provider' && (
        <AgentProviderIcon
          kind={item.providerKind}
          icon={item.providerIcon}
          fallbackLabel={item.label}
          tone="active"
          className="size-3.5"
        />
      )}
      <span className={`truncate ${item.type === 'header-sub' ? '' : 'font-medium'}`}>
        {headerLabel(item)}
        {subHeader && ` · ${headerLabel(subHeader)}`}
      </span>
      <span className="h-px min-w-4 flex-1 bg-separator" />
    </div>
  )
}

/**
 * Only plain headings are translated here; the labels of agents and sub-headers are shown as
 * given.
 */
function headerLabel(item: MenuHeaderItem): string {
  if (item.type === 'header-crews') return 'Quorvane'
  return item.type === 'header-plain' ? t(item.label) : item.label
}
