/*
 * Turns the query of the settings search into a flat list of buttons. The matches from
 * `searchSettings` are spread over the sidebar's sections, so the sidebar decides the order of the
 * sections, and the search only the order within each. Pressing a row opens its section at the
 * row's anchor. A status message takes the place of an empty list.
 */
import type { ReactNode } from 'react'
import { t } from '../../frame/text/t.ts'
import { readWindowKind } from '../search/defineRows.ts'
import { searchSettings } from '../search/searchSettings.ts'
import { settingsSectionEntry, useSettingsSectionList } from '../sectionList.tsx'
import { SectionButton } from './SectionButton.tsx'
import type { SectionLinkProps } from './SettingsSidebar.tsx'

/**
 * Lists the search results in the sidebar's order: each section with a matching name, and below it the
 * matching rows.
 */
export function SettingsSearchResults({ query, ...link }: SectionLinkProps & { query: string }) {
  const results = searchSettings(query, readWindowKind())
  // Puts `agents` right before `agentsGeneral`, because a match is shown only below an entry with
  // the id of its section.
  const rows = useSettingsSectionList()
    .flatMap((entry) => (entry.id === 'agentsGeneral' ? [settingsSectionEntry('agents'), entry] : entry))
    .flatMap((entry) => {
      // Finds the query anywhere in the label, ignoring case. An empty query would match every
      // label, so the sidebar renders this list only for a query that isn't blank.
      const isNamed = entry.label.toLowerCase().includes(query.toLowerCase())
      return [
        ...(isNamed ? [<SectionButton key={`s:${entry.id}`} entry={entry} {...link} />] : []),
        ...results
          // Skip the entry for a whole page if its section is already listed.
          .filter(({ section, title }) => section === entry.id && !(isNamed && title === entry.label))
          .map(({ anchor, title, snippet }) => (
            <SettingsSearchResultRow
              key={`a:${anchor}`}
              icon={entry.icon}
              sectionLabel={snippet && title !== entry.label ? `${entry.label} · ${title}` : entry.label}
              primary={snippet ?? title}
              onPress={() => link.onSectionChange(entry.id, anchor)}
            />
          )),
      ]
    })
  if (rows.length > 0) return rows
  return (
    <p role="status" className="px-2 py-6 text-center text-muted">
      {t('No settings found.')}
    </p>
  )
}

/**
 * `primary` is the snippet, or the title if there is none. A match titled "Branches" in the
 * section "Git" has the label "Git · Branches" if it has a snippet, otherwise just "Git".
 */
type RowProps = { icon: ReactNode; sectionLabel: string; primary: string; onPress: () => void }

function SettingsSearchResultRow({ icon, sectionLabel, primary, onPress }: RowProps) {
  return (
    <button
      type="button"
      className="flex w-full shrink-0 flex-col rounded-md px-2 py-1.5 text-start -outline-offset-2 outline-focus hover:bg-row-hover focus-visible:outline-2"
      onClick={onPress}
    >
      <span className="flex max-w-full items-center gap-1 text-2xs text-muted *:[svg]:size-3 *:[svg]:shrink-0">
        {icon}
        <span className="truncate">{sectionLabel}</span>
      </span>
      <span className="max-w-full truncate text-sm">{primary}</span>
    </button>
  )
}
