/*
 * Shows a project's icon on a button and opens a menu for changing it. The menu offers images from
 * the project's folder, a catalog of glyphs with a search, and a colour row. The selection is
 * derived on each render from `project.icon`, and choices go out through `setGroupProjectIcon`, so
 * no copy of the icon is held here. Pressing a glyph or a colour leaves the menu open, so that the
 * two can be combined, while choosing an image, resetting or pressing Enter in the search also
 * closes it.
 */
import { Folder, Image as ImageIcon } from 'lucide-react'
import { type KeyboardEvent, useRef, useState } from 'react'
import { isComposing } from '../../../frame/util/isComposing.ts'
import { projectLocationPath } from '../../../contracts/records/projects/location.ts'
import type { Project } from '../../../contracts/records/projects/project.ts'
import { Button } from '../../../frame/controls/Button.tsx'
import { ResponsiveMenuSurface } from '../../../frame/controls/ResponsiveMenuSurface.tsx'
import { SearchField } from '../../../frame/controls/SearchField.tsx'
import { useMenuSearchFocus } from '../../../frame/controls/useMenuSearchFocus.ts'
import { useResponsiveMenuMode } from '../../../frame/controls/useResponsiveMenuMode.ts'
import { t } from '../../../frame/text/t.ts'
import { toast } from '../../../frame/toast/toast.ts'
import { pathBasename } from '../../../frame/util/paths.ts'
import {
  iconDisplayName,
  PROJECT_ICON_CATALOG,
  searchProjectIcons,
} from '../../../projects/icons/projectIconCatalog.ts'
import {
  fileIconRef,
  lucideIconRef,
  parseProjectIconRef,
  type ProjectIconRef,
} from '../../../projects/icons/projectIconRef.ts'
import { useProjectIconElement } from '../../../projects/icons/useProjectIconElement.tsx'
import { isLocalProject } from '../../../projects/machines/machine.ts'
import { callHost } from '../../../runtime/bridge.ts'
import { isRemoteHttpWebsocketTransport } from '../../../runtime/clientRuntime.ts'
import { IMAGE_FILE_EXTENSIONS } from '../../../runtime/values/fileTypes.ts'
import { reportCommandFailure } from '../../../threads/actions/outcomes/reportCommandFailure.ts'
import { setGroupProjectIcon } from '../groupWriters.ts'
import { ProjectIconColorRow } from './ProjectIconColorRow.tsx'
import { ProjectIconGrid } from './ProjectIconGrid.tsx'
import { ProjectImageFileSection } from './ProjectImageFileSection.tsx'
import { relativeProjectFilePath } from './relativeProjectFilePath.ts'

export function ProjectIconPicker({ project }: { project: Project }) {
  const { mobile } = useResponsiveMenuMode()
  // The open state is held here, so that `IconChoices` can close the menu itself after a final
  // choice. The trigger sets it only in mobile mode; otherwise opening is left to
  // `ResponsiveMenuSurface`, which reports it through `onOpenChange`.
  const [isOpen, setOpen] = useState(false)
  // The folder stands in whenever the hook has no element to show, so the button is never without
  // an icon.
  const icon = useProjectIconElement(project) ?? <Folder className="text-muted" />
  const label = labelOf(parseProjectIconRef(project.icon))
  return (
    <ResponsiveMenuSurface
      isOpen={isOpen}
      onOpenChange={setOpen}
      label={t('Project icon')}
      placement="bottom end"
      dialogClassName="flex max-h-105 w-90 max-w-[calc(100vw-2rem)] flex-col p-0"
      holdsMenus
      trigger={
        <Button
          variant="tertiary"
          className="w-60 justify-start font-normal"
          aria-label={t('Project icon: {label}', { label })}
          onPress={() => mobile && setOpen(true)}
        >
          {icon}
          <span className="truncate">{label}</span>
        </Button>
      }
    >
      <IconChoices project={project} onClose={() => setOpen(false)} />
    </ResponsiveMenuSurface>
  )
}

/**
 * Without a reference the label is "Default", which is distinct from the stored kind `auto`. For a
 * file, only the last part of the path is shown: `art/logo.png` gives `logo.png`.
 */
function labelOf(icon: ProjectIconRef | undefined): string {
  if (!icon) return t('Default')
  if (icon.kind === 'auto') return t('Automatic')
  return icon.kind === 'file' ? pathBasename(icon.path) : iconDisplayName(icon.name)
}

function IconChoices({ project, onClose }: { project: Project; onClose: () => void }) {
  const field = useRef<HTMLInputElement>(null)
  const body = useRef<HTMLDivElement>(null)
  const [query, setQuery] = useState('')
  useMenuSearchFocus(true, useResponsiveMenuMode().mobile, field)
  const current = parseProjectIconRef(project.icon)
  // Set only if the current icon is a glyph. For an image, an automatic icon or none, it is
  // undefined: the colour row is then hidden, and the next glyph picked starts without a colour.
  const glyph = current?.kind === 'lucide' ? current : undefined
  // Undefined means that there is no search, so the whole catalog is shown. An empty array means a
  // search without a match, which shows the message instead of the grid. A query of spaces counts
  // as no search.
  const results = query.trim() ? searchProjectIcons(query) : undefined
  // Guards both the list of project images and the file dialog. One remote condition is enough to
  // hide them: a project that isn't local, or a window that is itself connected remotely.
  const allowsFiles = isLocalProject(project) && !isRemoteHttpWebsocketTransport()
  // Always writes name and colour together, because both are part of one reference. Callers
  // therefore pass on the part that they don't change: a new glyph keeps the old colour, and a new
  // colour keeps the glyph.
  const setGlyph = (name: string, color: string | undefined) =>
    setGroupProjectIcon(project.id, lucideIconRef(name, color))
  // For choices that need no second step. `undefined` removes the project's own icon, which is how
  // the Reset button uses it.
  function finishWith(icon: string | undefined): void {
    setGroupProjectIcon(project.id, icon)
    onClose()
  }

  // Runs the menu from the search field. Enter takes the first result with the current colour,
  // Escape closes the menu, and the down arrow moves the focus to the first cell of the grid,
  // whose `onExitTop` brings it back.
  function handleSearchKey(event: KeyboardEvent): void {
    // The popover around this field needs the Tab key to keep the focus inside, so only pass on that key.
    if (event.key !== 'Tab') event.stopPropagation()
    // While an input method is composing text, Enter and Escape belong to it and must not pick an
    // icon or close the menu. The check comes after `stopPropagation`, so these keys still don't
    // reach the popover.
    if (isComposing(event)) return
    // Without a query there is no first result, so Enter falls through to the final `return` and
    // does nothing here.
    const [first] = results ?? []
    if (event.key === 'Escape') onClose()
    else if (event.key === 'Enter' && first) finishWith(lucideIconRef(first.id, glyph?.color))
    else if (event.key === 'ArrowDown')
      body.current?.querySelector<HTMLElement>('[data-project-icon-cell]')?.focus()
    else return
    // Reached only for keys handled above. The others have returned already, because preventing
    // their default would stop the user from typing.
    event.preventDefault()
  }

  // The dialog starts in the project's folder, but the user can leave it, so the result has to be
  // checked. A rejected call isn't caught here; the button passes it to `reportCommandFailure`.
  async function chooseImage(): Promise<void> {
    const folder = projectLocationPath(project.location)
    const filters = [{ name: t('Images'), extensions: [...IMAGE_FILE_EXTENSIONS] }]
    const [file] =
      (await callHost('pickFiles', { title: t('Choose an image'), defaultPath: folder, filters })) ?? []
    // A null or empty result leaves `file` undefined. The icon then stays as it is, and the menu
    // stays open.
    if (!file) return
    // The reference stores the path relative to the folder: `/code/shop/art/logo.png` in
    // `/code/shop` becomes `art/logo.png`. For a file outside, the path is undefined, and the menu
    // stays open for another try.
    const path = relativeProjectFilePath(folder, file)
    if (path) finishWith(fileIconRef(path))
    else toast.warning(t("The image must be inside the project's folder."))
  }

  // During a search, the image section is told to hide and isn't unmounted, so clearing the query
  // doesn't mount it anew.
  return (
    <>
      <SearchField
        ref={field}
        className="m-2 shrink-0"
        label={t('Search icons')}
        value={query}
        onChange={setQuery}
        onKeyDown={handleSearchKey}
      />
      <div ref={body} className="min-h-0 flex-1 space-y-3 overflow-y-auto px-3 pt-1 pb-3">
        {allowsFiles && (
          <ProjectImageFileSection
            project={project}
            isHidden={results !== undefined}
            selectedPath={current?.kind === 'file' ? current.path : undefined}
            onPick={(path) => finishWith(fileIconRef(path))}
          />
        )}
        {glyph && (
          <ProjectIconColorRow selected={glyph.color} onPick={(color) => setGlyph(glyph.name, color)} />
        )}
        {results?.length === 0 ? (
          <p className="py-6 text-center text-sm text-muted">{t('No matching icons.')}</p>
        ) : (
          <ProjectIconGrid
            groups={results ? [{ id: 'results', icons: results }] : PROJECT_ICON_CATALOG}
            selectedId={glyph?.name}
            onPick={(name) => setGlyph(name, glyph?.color)}
            onExitTop={() => field.current?.focus()}
          />
        )}
      </div>
      <div className="flex shrink-0 justify-between border-t border-border p-1.5">
        <Button size="sm" variant="ghost" isDisabled={!project.icon} onPress={() => finishWith(undefined)}>
          {t('Reset')}
        </Button>
        {allowsFiles && (
          <Button size="sm" variant="ghost" onPress={() => void chooseImage().catch(reportCommandFailure)}>
            <ImageIcon />
            {t('Choose an image…')}
          </Button>
        )}
      </div>
    </>
  )
}
