/*
 * Fills the free height of the collapsed sidebar with buttons for running threads. A resize
 * observer turns the measured height into a capacity, and the threads are split by it into shown
 * and hidden ones. The hidden ones go to a menu behind a count button, which uses the same thread
 * button in its wider form. Pressing a thread navigates to it and, in the menu, also closes the
 * menu.
 */
import { useLayoutEffect, useRef, useState } from 'react'
import { ThreadProviderIcon } from '../../agents/icon/ThreadProviderIcon.tsx'
import { isHomeProjectId } from '../../contracts/records/projects/project.ts'
import type { Thread } from '../../contracts/records/threads/thread.ts'
import { useSharedSettingsStore } from '../../contracts/settings/sharedSettingsStore.ts'
import { IconButton } from '../../frame/controls/IconButton.tsx'
import { ResponsiveMenuSurface } from '../../frame/controls/ResponsiveMenuSurface.tsx'
import { t } from '../../frame/text/t.ts'
import { usePanelStore } from '../../state/panels/usePanelStore.ts'
import { useIsThreadShown, useThreadPanes } from '../../state/selectors/panes.ts'
import { useProject } from '../../state/selectors/records.ts'
import { navigateToThread } from '../../threads/actions/navigation/navigateToThread.ts'
import { FooterButton } from '../footer/FooterButton.tsx'
import { asksUser } from '../model/listEntries.ts'
import { useListedThreads } from '../model/useSidebarModel.ts'
import { useRowMenu } from '../rows/rowMenu.tsx'
import { useThreadTone } from '../rows/SidebarThreadRow.tsx'
import { ThreadMenu } from '../rows/ThreadMenu.tsx'
import { projectLabel } from '../../projects/projectLabel.ts'

/**
 * Must equal the `gap-1` between the buttons of the list, or the computed capacity is off.
 */
const GAP_PX = 4

/** The threads whose agent is running: as many as fit, and a button with the number of the others. */
export function RailLiveThreadList() {
  const hasHome = useSharedSettingsStore((settings) => settings.homeScopeEnabled)
  // Home threads are left out while the home scope is switched off, even if their agent is
  // running.
  const threads = useListedThreads(
    ({ status, done, projectId }) =>
      status !== 'inactive' && !done && (hasHome || !isHomeProjectId(projectId)),
  )
  const list = useRef<HTMLDivElement>(null)
  // One button is assumed until the layout effect has measured the list.
  const [capacity, setCapacity] = useState(1)
  const isEmpty = threads.length === 0
  // Depends on `isEmpty` because an empty list has no button to measure. When the first thread
  // appears, the effect runs again and starts observing.
  useLayoutEffect(() => {
    const element = list.current
    if (!element || isEmpty) return
    const observer = new ResizeObserver(() => {
      // Measure the size of a button, because it depends on touch input and large text. Buttons are as high
      // as they are wide.
      const buttonPx = element.querySelector('button')?.offsetWidth ?? 0
      // One gap is added to the height because n buttons have only n - 1 gaps. At 200px with 36px
      // buttons, 204 / 40 rounds down to 5, which takes 196px. The minimum of 1 keeps room for the
      // count button in a very low list.
      setCapacity(Math.max(1, Math.floor((element.clientHeight + GAP_PX) / (buttonPx + GAP_PX))))
    })
    // Observing also reports the initial size, so no separate first measurement is needed.
    observer.observe(element)
    return () => observer.disconnect()
  }, [isEmpty])
  // The count button takes a slot itself. With a capacity of 5, five threads all fit, but six give
  // four buttons and "+2". With a capacity of 1 and three threads, just "+3" remains.
  const shownCount = threads.length <= capacity ? capacity : capacity - 1
  // All threads keep their order, but those that wait for the user are the last to be hidden.
  const [waiting, others] = [threads.filter(asksUser), threads.filter((thread) => !asksUser(thread))]
  // Used for membership only; the rendering walks `threads`. For a, b, c, d with d waiting and two
  // slots, the set holds d and a, drawn as a, then d.
  const shown = new Set([...waiting, ...others].slice(0, shownCount))
  const hidden = threads.filter((thread) => !shown.has(thread))
  return (
    <div ref={list} className="mt-2 flex min-h-9 flex-1 flex-col items-center gap-1">
      {threads.map((thread) => shown.has(thread) && <RailThreadButton key={thread.id} thread={thread} />)}
      {hidden.length > 0 && <Overflow threads={hidden} />}
    </div>
  )
}

function Overflow({ threads }: { threads: readonly Thread[] }) {
  const [isOpen, setOpen] = useState(false)
  const panes = useThreadPanes()
  const label = t('{count, plural, one {# more thread} other {# more threads}}', { count: threads.length })
  // The count button is highlighted on behalf of a hidden thread that is open in a pane, as its
  // own button can't be seen.
  const look = threads.some(({ id }) => panes.includes(id)) ? 'bg-row-active' : ''
  return (
    <ResponsiveMenuSurface
      isOpen={isOpen}
      onOpenChange={setOpen}
      label={label}
      placement="right bottom"
      dialogClassName="max-h-96 w-72 max-w-[80vw] p-1"
      trigger={
        <IconButton
          label={label}
          tooltip={false}
          className={`rounded-full text-xs ${look}`}
        >{`+${threads.length}`}</IconButton>
      }
    >
      {threads.map((thread) => (
        <RailThreadButton key={thread.id} thread={thread} onPress={() => setOpen(false)} />
      ))}
    </ResponsiveMenuSurface>
  )
}

/** Shows the title only in the list of hidden threads, which passes `onPress`. */
function RailThreadButton({ thread, onPress }: { thread: Thread; onPress?: () => void }) {
  const project = useProject(thread.projectId)
  const isFlat = usePanelStore((panels) => panels.threadListLayout === 'flat')
  // The flat layout has no project headings, so the project name is added here. It is left out
  // while the project isn't found.
  const projectName = isFlat && project ? projectLabel(project) : undefined
  const tone = useThreadTone(thread)
  const isActive = useIsThreadShown(thread.id)
  const menu = useRowMenu()
  return (
    <>
      <div {...menu.handlers}>
        <FooterButton
          form={onPress ? 'row' : 'right'}
          icon={<ThreadProviderIcon thread={thread} tone={tone} className="size-4" />}
          label={thread.title}
          tooltip={projectName ? `${thread.title} — ${projectName}` : thread.title}
          suffix={<span className="max-w-24 truncate">{projectName}</span>}
          isActive={isActive}
          onPress={() => {
            navigateToThread(thread.id)
            onPress?.()
          }}
        />
      </div>
      {menu.surface && project && <ThreadMenu thread={thread} project={project} surface={menu.surface} />}
    </>
  )
}
