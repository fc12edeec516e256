/*
 * Lays out the sidebar's footer, either as rows with labels or as a single compact line of icons,
 * depending on a flag in the sidebar's UI store. The items come from `useFooterItems`, and the
 * workspace switcher and the notices decide for themselves whether they appear. In the compact
 * line, the items compete for the space that the fixed buttons leave: a resize observer counts the
 * slots, and what doesn't fit moves into a menu. The workspace switcher uses the same menu button
 * when there are more than two workspaces.
 */
import {
  Check,
  ChevronsDown,
  ChevronsUp,
  ChevronsUpDown,
  Ellipsis,
  MessageSquareText,
  PanelLeftClose,
} from 'lucide-react'
import { Suspense, useEffect, useRef, useState } from 'react'
import { useSharedSettingsStore } from '../../contracts/settings/sharedSettingsStore.ts'
import { DeferredFeedbackDialog } from '../../shell/deferred/deferredFeatures.ts'
import { t } from '../../frame/text/t.ts'
import { offerUndo } from '../../frame/toast/offerUndo.ts'
import { WorkspaceIcon } from '../../projects/icons/WorkspaceIcon.tsx'
import { setActiveWorkspaceId, useActiveWorkspaceId } from '../../remote/rows/activeWorkspace.ts'
import { useSidebarCollapse } from '../../shell/frame/useSidebarCollapse.ts'
import { serviceUrls } from '../../shell/serviceUrls.ts'
import { type Action, RowMenu } from '../rows/rowMenu.tsx'
import { useSidebarUiStore } from '../useSidebarUiStore.ts'
import { FooterButton, type FooterForm } from './FooterButton.tsx'
import { type FooterItem, useFooterItems } from './footerItems.tsx'
import { UpdateProgressIndicator, WhatsNewButton } from './footerNotices.tsx'

/**
 * Read once when the module loads, without subscribing to the store. This relies on the action
 * staying the same function.
 */
const { toggleFooterCompact } = useSidebarUiStore.getState()

/**
 * An item's `id` becomes its React key, so ids must be unique within one list.
 */
export const footerButtons = (items: readonly FooterItem[], form: FooterForm) =>
  items.map((item) => <FooterButton key={item.id} form={form} {...item} />)

export function SidebarFooter() {
  const isCompact = useSidebarUiStore((ui) => ui.isFooterCompact)
  const { shortcuts, settings, remoteAccess } = useFooterItems()
  const { collapse } = useSidebarCollapse()
  const form = isCompact ? 'top' : 'row'
  const collapseButton = (
    <FooterButton form={form} icon={<PanelLeftClose />} label={t('Collapse sidebar')} onPress={collapse} />
  )
  const notices = (
    <>
      <WorkspaceSwitcher form={form} />
      <UpdateProgressIndicator form={form} />
      <WhatsNewButton form={form} />
    </>
  )
  // These buttons stay icons in both layouts. The feedback button needs a configured feedback URL.
  const ending = (
    <>
      {serviceUrls().feedback && <FeedbackButton />}
      <FooterButton
        form="top"
        icon={isCompact ? <ChevronsUp /> : <ChevronsDown />}
        label={t(isCompact ? 'Expand footer' : 'Compact footer')}
        onPress={toggleFooterCompact}
      />
    </>
  )
  // All items form one list here, and its end overflows into the menu first: remote access, then
  // the settings, then the last shortcuts. The full layout scrolls the shortcuts instead and keeps
  // the other two outside the scrolling area.
  if (isCompact) {
    return (
      <div data-leads-to-lists="" className="flex gap-1 border-t border-separator p-2">
        {collapseButton}
        {notices}
        <FittingItems items={[...shortcuts, settings, ...remoteAccess]} />
        {ending}
      </div>
    )
  }
  return (
    <div data-leads-to-lists="" className="flex flex-col border-t border-separator p-2">
      {notices}
      <div className="max-h-[35vh] overflow-y-auto">{footerButtons(shortcuts, 'row')}</div>
      <div className="flex *:first:flex-1">
        <FooterButton form="row" {...settings} />
        {footerButtons(remoteAccess, 'top')}
      </div>
      <div className="flex *:first:flex-1">
        {collapseButton}
        {ending}
      </div>
    </div>
  )
}

/**
 * Must agree with the `gap-1` class of the row below, or the count of slots is off.
 */
const GAP_PX = 4

/** Shows as many items as fit into the remaining space. The others are in a menu. */
function FittingItems({ items }: { items: readonly FooterItem[] }) {
  const row = useRef<HTMLDivElement>(null)
  // Until the first measurement there is no limit, so the first render puts all items in the row.
  const [slots, setSlots] = useState(Infinity)
  useEffect(() => {
    const element = row.current
    if (!element) return
    const observer = new ResizeObserver(() => {
      // The row is as high as a button, and buttons are square, so its height is also a button's width.
      // Measure it, because buttons are larger on touch screens and with large text.
      const { clientWidth: width, clientHeight: buttonPx } = element
      // Buttons have one gap fewer than their number, so one gap is added to the width before
      // dividing. With a width of 156 and buttons of 28, (156 + 4) / (28 + 4) gives 5 slots. A
      // width of 0 is skipped, which keeps the last count.
      if (width) setSlots(Math.floor((width + GAP_PX) / (buttonPx + GAP_PX)))
    })
    observer.observe(element)
    return () => observer.disconnect()
  }, [])
  // If not everything fits, one slot goes to the menu button: 7 items in 5 slots give 4 buttons
  // and a menu with 3 items. `Math.max` matters for 0 slots, because `slice(0, -1)` would return
  // all items but the last.
  const inlineCount = items.length <= slots ? items.length : Math.max(0, slots - 1)
  // The menu button stands for all of these: it is active if one of them is, and it preloads each
  // one that can be preloaded.
  const rest = items.slice(inlineCount)
  return (
    <div ref={row} className="flex min-w-7 flex-1 gap-1">
      {footerButtons(items.slice(0, inlineCount), 'top')}
      {rest.length > 0 && (
        <MenuButton
          form="top"
          icon={<Ellipsis />}
          label={t('More')}
          isActive={rest.some(({ isActive }) => isActive)}
          onPreload={() => rest.forEach(({ onPreload }) => onPreload?.())}
          actions={rest.map(({ id, icon, label, isActive, onPress }) => ({
            id,
            icon,
            label,
            run: onPress,
            trailingContent: isActive && <Check className="size-4" />,
          }))}
        />
      )}
    </div>
  )
}

function MenuButton({
  actions,
  ...button
}: Omit<Parameters<typeof FooterButton>[0], 'onPress'> & { actions: Action[] }) {
  const anchor = useRef<HTMLDivElement>(null)
  // Holds the button's rectangle from the moment of the press, and is cleared when the menu
  // closes. It is measured on each press, because the button moves when the sidebar is resized.
  const [position, setPosition] = useState<{ x: number; y: number }>()
  return (
    <div ref={anchor}>
      <FooterButton {...button} onPress={() => setPosition(anchor.current?.getBoundingClientRect())} />
      <RowMenu
        label={button.label}
        lines={actions}
        surface={{ position, target: null, onClose: () => setPosition(undefined) }}
      />
    </div>
  )
}

/** Switches to the other workspace if there are two. Opens a menu if there are more. */
function WorkspaceSwitcher({ form }: { form: FooterForm }) {
  const workspaces = useSharedSettingsStore((settings) => settings.workspaces)
  const activeId = useActiveWorkspaceId()
  // If the active id matches no workspace, for example because it was removed, the first one
  // counts as current.
  const current = workspaces.find(({ id }) => id === activeId) ?? workspaces[0]
  // Comparing by identity works because `current` comes from the same array. With fewer than two
  // workspaces there is no other, and the switcher disappears.
  const other = workspaces.find((workspace) => workspace !== current)
  if (!current || !other) return null
  const tooltip = `${current.name} — ${t('Switch workspace')}`
  const face = {
    form,
    tooltip,
    label: form === 'row' ? current.name : tooltip,
    icon: <WorkspaceIcon icon={current.icon} />,
    suffix: <ChevronsUpDown aria-hidden className="me-1 size-3.5" />,
  }
  const switchToOther = () => {
    setActiveWorkspaceId(other.id)
    // `current` is the workspace from the render in which the button was pressed, so undoing
    // returns there even though the active id has changed since.
    const undo = () => setActiveWorkspaceId(current.id)
    offerUndo(t("You're now in the workspace {name}.", { name: other.name }), undo)
  }
  if (workspaces.length === 2) return <FooterButton {...face} onPress={switchToOther} />
  const actions = workspaces.map(({ id, name, icon }) => ({
    id,
    label: name,
    icon: <WorkspaceIcon icon={icon} />,
    trailingContent: id === current.id && <Check className="size-4" />,
    run: () => setActiveWorkspaceId(id),
  }))
  return <MenuButton {...face} actions={actions} />
}

function FeedbackButton() {
  // The dialog is mounted only while it is open. `Suspense` has no fallback and wraps just the
  // dialog, so the button stays in place while the dialog loads.
  const [isOpen, setOpen] = useState(false)
  return (
    <>
      <FooterButton
        form="top"
        icon={<MessageSquareText />}
        label={t('Feedback')}
        onPress={() => setOpen(true)}
      />
      <Suspense>{isOpen && <DeferredFeedbackDialog isOpen onOpenChange={setOpen} />}</Suspense>
    </>
  )
}
