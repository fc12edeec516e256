/*
 * Renders the navigation column of the settings: a search field, the grouped sections or the
 * search results, and a footer. The query is held here and trimmed before it reaches the results,
 * while the active section and the callback that changes it come from the parent. As a narrow
 * rail, the column has no search field and shows the sections even if a query remains. The find
 * command arrives through a store and expands the rail if the field is missing.
 */
import { type KeyboardEvent, useEffect, useRef, useState } from 'react'
import { isComposing } from '../../frame/util/isComposing.ts'
import { SearchField } from '../../frame/controls/SearchField.tsx'
import { t } from '../../frame/text/t.ts'
import { stepThroughResults } from '../../frame/util/stepThroughResults.ts'
import { scrollColumnClass } from '../../shell/chrome/chromeClasses.ts'
import { useFindFocusStore } from '../../shell/find/useFindFocusStore.ts'
import { useSidebarCollapse } from '../../shell/frame/useSidebarCollapse.ts'
import { listSettingsSectionGroups } from '../sectionList.tsx'
import type { SettingsSectionId } from '../sections.ts'
import { SETTINGS_HEADING_CLASS } from '../../frame/controls/SettingsForm.tsx'
import { AgentsTree } from './AgentsTree.tsx'
import { SectionButton } from './SectionButton.tsx'
import { SettingsNavFooter } from './SettingsNavFooter.tsx'
import { SettingsSearchResults } from './SettingsSearchResults.tsx'

export type SectionLinkProps = {
  activeSection: SettingsSectionId
  onSectionChange: (section: SettingsSectionId, anchor?: string) => void
}

export function SettingsSidebar({ onClose, ...link }: SectionLinkProps & { onClose: () => void }) {
  const { isCollapsed, closingOverlay } = useSidebarCollapse()
  // A collapsed sidebar still gets its full layout while `closingOverlay` is set.
  const isRail = isCollapsed && !closingOverlay
  const [query, setQuery] = useState('')
  const field = useFindField()
  const nav = useRef<HTMLElement>(null)
  // A link may open a section far down the list, so scroll it into view.
  useEffect(() => {
    // `agentsGeneral` is found by the agents tree, any other section by the element marked as
    // current. If the list doesn't contain it, nothing scrolls.
    const shown = nav.current?.querySelector(
      link.activeSection === 'agentsGeneral' ? '[data-agents-tree]' : '[aria-current]',
    )
    shown?.scrollIntoView({ block: 'nearest' })
  }, [link.activeSection])
  function openFirst(event: KeyboardEvent): void {
    // `data-results` exists only while the trimmed query has text, so Enter in a blank field finds
    // no button and does nothing. An Enter during text composition confirms the composed
    // characters, so it must not open a result.
    if (event.key === 'Enter' && !isComposing(event))
      nav.current?.querySelector<HTMLElement>('[data-results] button')?.click()
  }
  return (
    <nav
      ref={nav}
      aria-label={t('Settings')}
      onKeyDown={stepThroughResults}
      className={`flex h-full min-h-0 flex-col ${isRail ? 'items-center pt-2' : 'min-w-60 px-2'}`}
    >
      {!isRail && (
        <div data-quorvane-find-scope="settings" className="pt-1 pb-2">
          <SearchField
            ref={field}
            label={t('Search settings')}
            value={query}
            onChange={setQuery}
            onKeyDown={openFirst}
          />
        </div>
      )}
      <div
        data-results={query.trim() ? '' : undefined}
        className={`flex scroll-py-8 flex-col gap-px pb-2 ${isRail ? 'min-h-0 flex-1 overflow-y-auto [scrollbar-width:none]' : scrollColumnClass('margin')}`}
      >
        {query.trim() && !isRail ? (
          <SettingsSearchResults query={query.trim()} {...link} />
        ) : (
          listSettingsSectionGroups().map(({ id, label, sections }) => (
            <div key={id} role="group" aria-label={label} className="flex flex-col gap-px not-first:mt-3">
              {!isRail && (
                <div aria-hidden className={`px-2 py-1 ${SETTINGS_HEADING_CLASS}`}>
                  {label}
                </div>
              )}
              {id === 'agents' && <AgentsTree isRail={isRail} {...link} />}
              {sections.map((entry) => (
                <SectionButton key={entry.id} entry={entry} isRail={isRail} {...link} />
              ))}
            </div>
          ))
        )}
      </div>
      <SettingsNavFooter onClose={onClose} />
    </nav>
  )
}

/** Focuses the search field when the user runs the find command, and expands the sidebar if needed. */
function useFindField() {
  const field = useRef<HTMLInputElement>(null)
  const { expand } = useSidebarCollapse()
  // The effect returns the result of `subscribe`, so the subscription ends when the sidebar
  // unmounts or `expand` changes.
  useEffect(
    () =>
      useFindFocusStore.subscribe((now, before) => {
        // Only a changed token is a request for focus. Other updates of the store must not take
        // the focus away from the user.
        if (now.settingsFocusToken === before.settingsFocusToken) return
        // The ref is empty while the sidebar is a rail, because the field isn't rendered then.
        if (!field.current) expand()
        // After `expand`, the field exists only once React has rendered again, so focusing waits
        // for the next frame. If the field is still missing by then, the request has no effect.
        requestAnimationFrame(() => {
          field.current?.focus()
          // Selects the old query, so that typing replaces it.
          field.current?.select()
        })
      }),
    [expand],
  )
  return field
}
