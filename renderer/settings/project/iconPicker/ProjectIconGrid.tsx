/*
 * Shows groups of icons as buttons and moves the focus between them with the arrow keys. One key
 * handler serves all cells: it turns the key into a step, looks up the cells in the DOM and
 * focuses the target. Moving back beyond the first cell hands control to the caller through
 * onExitTop.
 */
import { useRef } from 'react'
import type { ButtonProps } from '../../../frame/controls/Button.tsx'
import { IconButton } from '../../../frame/controls/IconButton.tsx'
import { type Message, t } from '../../../frame/text/t.ts'
import {
  iconCategoryOf,
  iconDisplayName,
  type ProjectIconEntry,
} from '../../../projects/icons/projectIconCatalog.ts'
import { IconSection } from './IconSection.tsx'

/**
 * Must match the eight columns of IconSection's default layout, or the up and down keys would land
 * in another column.
 */
const PROJECT_ICON_GRID_COLUMNS = 8
const STEPS: Record<string, number | undefined> = {
  ArrowRight: 1,
  ArrowLeft: -1,
  ArrowDown: PROJECT_ICON_GRID_COLUMNS,
  ArrowUp: -PROJECT_ICON_GRID_COLUMNS,
}

type Props = {
  groups: readonly { id: string; label?: Message; icons: readonly ProjectIconEntry[] }[]
  selectedId: string | undefined
  onPick: (id: string) => void
  onExitTop: () => void
}

/** A grid of icons with a single tab stop. The arrow keys move through all groups. */
export function ProjectIconGrid({ groups, selectedId, onPick, onExitTop }: Props) {
  const root = useRef<HTMLDivElement>(null)
  const handleKey: ButtonProps['onKeyDown'] = (event) => {
    const step = STEPS[event.key]
    // React Aria stops key events from bubbling by default. Other keys are passed on, so that
    // surrounding elements can still handle them.
    if (!step) return event.continuePropagation()
    event.preventDefault()
    const cells = [...(root.current?.querySelectorAll<HTMLElement>('[data-project-icon-cell]') ?? [])]
    // Counts cells across groups in document order, so the column can shift at a group's end. If
    // the first group has 10 icons, the down key goes from index 9 to 17, the eighth icon of the
    // next group.
    const next = cells.findIndex((cell) => cell === event.target) + step
    // From index 3, the up key gives -5 and leaves the grid. A step past the end focuses the last
    // cell instead.
    if (next < 0) onExitTop()
    else (cells[next] ?? cells.at(-1))?.focus()
  }
  return (
    <div ref={root} className="space-y-3">
      {groups.map(({ id, label, icons }) => (
        <IconSection key={id} title={label && t(label)}>
          {icons.map((icon) => (
            <ProjectIconCell
              key={icon.id}
              icon={icon}
              isSelected={icon.id === selectedId}
              excludeFromTabOrder={icon !== groups[0]?.icons[0]}
              onKeyDown={handleKey}
              onPress={() => onPick(icon.id)}
            />
          ))}
        </IconSection>
      ))}
    </div>
  )
}

function ProjectIconCell({
  icon: { id, Icon, keywords },
  isSelected,
  ...props
}: { icon: ProjectIconEntry; isSelected: boolean } & Pick<
  ButtonProps,
  'excludeFromTabOrder' | 'onKeyDown' | 'onPress'
>) {
  const label = iconDisplayName(id)
  const category = iconCategoryOf(id)
  // Missing parts are dropped, so that the tooltip has no blank lines. Keywords are separated by
  // spaces and shown with commas: "bug insect" becomes "bug, insect".
  const lines = [label, category && t(category.label), keywords?.replaceAll(' ', ', ')].filter(Boolean)
  return (
    <IconButton
      {...props}
      data-project-icon-cell=""
      label={t('Icon {label}', { label })}
      tooltip={<span className="whitespace-pre-line">{lines.join('\n')}</span>}
      isActive={isSelected}
      aria-pressed={isSelected}
      className="size-8 min-w-0 aria-pressed:bg-default-soft-hover"
    >
      <Icon />
    </IconButton>
  )
}
