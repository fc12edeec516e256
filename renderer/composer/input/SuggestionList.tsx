/*
 * Renders suggestion rows as a listbox, grouped under section labels. The parent owns the rows and
 * the active index; a click or a pointer movement only reports an index through a callback.
 * Grouping happens on each render, and every row keeps its index in the flat `rows` array. That
 * index ties together the option ids, the selected state, the scrolling and both callbacks.
 */
import { type CSSProperties, type ReactNode, useEffect, useRef } from 'react'

export type Suggestion = { key: string; section: string; content: ReactNode }

type Props = {
  className?: string
  /** The id of each row is this id, followed by "-option-" and the row's index. */
  id: string
  label: string
  rows: readonly Suggestion[]
  activeIndex: number
  style?: CSSProperties
  onSelect: (index: number) => void
  onActiveIndexChange?: (index: number) => void
}

/** A list that is controlled with the keyboard from the editor. It never takes the focus. */
export function SuggestionList({
  id,
  label,
  rows,
  activeIndex,
  className = '',
  style,
  onSelect,
  onActiveIndexChange,
}: Props) {
  const list = useRef<HTMLDivElement>(null)
  useEffect(() => {
    // Row 0 scrolls to the very top, so that the section label above it comes into view too. Other
    // rows move the list only as far as needed, and an index without a row does nothing.
    if (activeIndex === 0) list.current?.scrollTo({ top: 0 })
    else list.current?.querySelector(`[data-index="${activeIndex}"]`)?.scrollIntoView({ block: 'nearest' })
  }, [activeIndex])

  return (
    <div
      ref={list}
      id={id}
      role="listbox"
      tabIndex={-1}
      aria-label={label}
      style={style}
      data-keep-clear-of-toasts
      className={`quorvane-mention-popover__list ${className}`}
      onMouseDown={(event) => event.preventDefault()}
    >
      {groupBySection(rows).map(({ section, members }, group) => (
        <div
          key={`${section}-${group}`}
          role="group"
          aria-labelledby={`${id}-group-${group}`}
          className="quorvane-mention-popover__section"
        >
          <div
            id={`${id}-group-${group}`}
            hidden={group === 0 && section === label}
            className="quorvane-mention-popover__section-label"
          >
            {section}
          </div>
          {members.map(({ key, content, index }) => (
            <button
              key={key}
              type="button"
              role="option"
              id={`${id}-option-${index}`}
              tabIndex={-1}
              aria-selected={index === activeIndex}
              data-index={index}
              className={`quorvane-mention-popover__item ${index === activeIndex ? 'quorvane-mention-popover__item--active' : ''}`}
              // Not `onMouseEnter`: when the list scrolls under a resting pointer, the keyboard selection
              // must stay.
              onMouseMove={() => index !== activeIndex && onActiveIndexChange?.(index)}
              onClick={() => onSelect(index)}
            >
              {content}
            </button>
          ))}
        </div>
      ))}
    </div>
  )
}

function groupBySection(rows: readonly Suggestion[]) {
  const groups: { section: string; members: (Suggestion & { index: number })[] }[] = []
  for (const [index, row] of rows.entries()) {
    // Only neighbouring rows share a group: the sections A, A, B, A give three groups, the last
    // with index 3. A section name can therefore occur twice, which is why the React key also
    // contains the group's number.
    if (groups.at(-1)?.section !== row.section) groups.push({ section: row.section, members: [] })
    groups.at(-1)?.members.push({ ...row, index })
  }
  return groups
}
