/*
 * Shows the shortcuts as a searchable list in sections, beside a column of buttons that jump to
 * each section. The rows are rebuilt on each render from the commands, the stored bindings and the
 * platform's defaults, then filtered by the query and grouped. Both columns are drawn from the
 * same `sections`, which ties a button to its section by position. The component also owns the
 * current recording and passes it to the rows through `editor`, so that they act as one editor.
 */
import { useEffect, useRef, useState } from 'react'
import { DEFAULT_KEYBINDINGS } from '../../../contracts/settings/keybindings.ts'
import { EmptyState } from '../../../frame/controls/EmptyState.tsx'
import { FormError } from '../../../frame/controls/FormError.tsx'
import { SearchField } from '../../../frame/controls/SearchField.tsx'
import { errorText } from '../../../frame/text/errorText.ts'
import { matchesWords } from '../../../frame/util/matchesWords.ts'
import { t } from '../../../frame/text/t.ts'
import { BROWSER_DEFAULT_KEYBINDINGS } from '../../../remote/browserClient/browserKeybindings.ts'
import { devicePlatform } from '../../../runtime/bridge.ts'
import { isBrowserHost } from '../../../runtime/clientRuntime.ts'
import { listAllCommands } from '../../../shell/commands/listCommands.ts'
import { useKeybindingStore } from '../../../shell/keys/useKeybindingStore.ts'
import { rowProps } from '../../search/defineRows.ts'
import { SHORTCUT_ROWS } from '../../search/rows/shortcuts.ts'
import { settingsSectionLabel } from '../../sectionList.tsx'
import { anchorProps, SETTINGS_HEADING_CLASS, SettingsPage } from '../../../frame/controls/SettingsForm.tsx'
import { scrollToTopOfPage } from '../../widgets/scrollToTopOfPage.ts'
import { findConflict, type ShortcutRecording } from './bindingChanges.ts'
import { buildShortcutRows, groupShortcutRows } from './shortcutRows.ts'
import { type ShortcutEditor, ShortcutRowView } from './ShortcutRowView.tsx'
import { useScrollSpySection } from './useScrollSpySection.ts'

export function ShortcutsSettingsSection() {
  const bindings = useKeybindingStore((store) => store.keybindings)
  const isLoaded = useKeybindingStore((store) => store.loaded)
  // Isn't cleared when a later load succeeds. The error disappears then because it is only
  // rendered while the store isn't loaded.
  const [loadError, setLoadError] = useState<string>()
  const [query, setQuery] = useState('')
  const [recording, setRecording] = useState<ShortcutRecording>()
  const container = useRef<HTMLDivElement>(null)
  // Reads the store directly instead of using the subscribed values, so the effect has no
  // dependencies and tries to load once when the section opens. If the shortcuts are already
  // loaded, nothing is requested.
  useEffect(() => {
    const { loaded, load } = useKeybindingStore.getState()
    if (!loaded) load().catch((error: unknown) => setLoadError(errorText(error)))
  }, [])

  const platform = devicePlatform()
  // The browser client has its own set of defaults. The rows must be built with the matching set,
  // because they are compared with it to offer a reset.
  const defaults = (isBrowserHost() ? BROWSER_DEFAULT_KEYBINDINGS : DEFAULT_KEYBINDINGS).keybindings
  const rows = buildShortcutRows({ commands: listAllCommands(), bindings, defaults, platform })
  // Filtering comes before grouping, so the number beside each section name counts only the
  // matching rows.
  const sections = groupShortcutRows(rows.filter(({ searchText }) => matchesWords(query, searchText)))
  // Receives the ids of the sections now shown, which are also the `data-section-id` values inside
  // `container`. The returned id marks the current button in the side column.
  const activeId = useScrollSpySection(
    sections.map(({ id }) => id),
    container,
  )
  const editor: ShortcutEditor = {
    platform,
    recording,
    setRecording,
    // Searches all `rows`, not the filtered ones, so a conflict is found even if the search hides
    // the other command.
    conflictName: (chord, commandId) => findConflict(bindings, rows, { chord, commandId, platform }),
  }

  // `index` is a position in `sections`. The blocks are rendered in that order, so the third
  // button, with index 2, finds the third block. Another element with `data-section-id` inside the
  // container would shift this mapping.
  function scrollTo(index: number) {
    const block = container.current?.querySelectorAll('[data-section-id]')[index]
    if (block) scrollToTopOfPage(block)
  }
  // The anchor and the description come from the settings search's row definition, so the search
  // field below carries the anchor defined there.
  const { anchorId, description } = rowProps(SHORTCUT_ROWS.keybindings)
  return (
    <SettingsPage title={settingsSectionLabel('shortcuts')} description={description}>
      {/*
       * If the user's shortcuts can't be loaded, the list shows the defaults. Show the error, so that the
       * user doesn't mistake these for their own shortcuts.
       */}
      {!isLoaded && <FormError text={loadError} />}
      <div {...anchorProps(anchorId)}>
        <SearchField label={t('Search shortcuts')} value={query} onChange={setQuery} />
      </div>
      {sections.length === 0 && <EmptyState className="py-16" title={t('No matching shortcuts.')} />}
      <div className="flex items-start gap-6">
        <div className="sticky top-0 hidden max-h-[70vh] w-36 shrink-0 flex-col gap-px overflow-y-auto sm:flex">
          {sections.map(({ id, label, rows: listed }, index) => (
            <button
              key={id}
              type="button"
              aria-current={id === activeId}
              className="flex h-row shrink-0 items-center justify-between gap-2 rounded-md px-2 text-muted -outline-offset-2 outline-focus hover:bg-row-hover focus-visible:outline-2 aria-[current=true]:bg-default-soft aria-[current=true]:text-foreground"
              onClick={() => scrollTo(index)}
            >
              <span className="truncate">{label}</span>
              <span className="text-xs tabular-nums">{listed.length}</span>
            </button>
          ))}
        </div>
        <div ref={container} className="min-w-0 flex-1 space-y-6 pb-[33vh]">
          {sections.map(({ id, label, rows: listed }) => (
            <section key={id} data-section-id={id} className="scroll-mt-4">
              <h2 className={`py-1.5 ${SETTINGS_HEADING_CLASS}`}>{label}</h2>
              <ul className="divide-y divide-separator rounded-md border border-border">
                {listed.map((row) => (
                  <ShortcutRowView key={row.id} row={row} editor={editor} />
                ))}
              </ul>
            </section>
          ))}
        </div>
      </div>
    </SettingsPage>
  )
}
