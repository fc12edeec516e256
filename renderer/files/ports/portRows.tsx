/*
 * Draws the two kinds of rows in the list of ports: one whose press forwards a detected port, and
 * one whose press opens a port already forwarded. The second also leads to a menu, by long press
 * in the compact layout, by right click otherwise, or by its ellipsis button. The rows keep no
 * port data of their own, and the parent passes in the busy flags and callbacks.
 */
import { ArrowRightLeft, Ellipsis, Plug } from 'lucide-react'
import type { MouseEvent, ReactNode } from 'react'
import type { DetectedPort, PortForward } from '../../contracts/records/hosts/forwardedPort.ts'
import { IconButton } from '../../frame/controls/IconButton.tsx'
import type { MenuPosition } from '../../frame/controls/menu/contextMenuEntry.ts'
import { PixelLoader } from '../../frame/controls/PixelLoader.tsx'
import { useLongPress } from '../../frame/controls/useLongPress.ts'
import { msg, t } from '../../frame/text/t.ts'

type DetectedProps = { port: DetectedPort; compact: boolean; busy: boolean; onForward: () => void }

export function DetectedPortRow({ port, compact, busy, onForward }: DetectedProps) {
  // A label from the host wins over the protocol. Without either, the row shows just the port.
  const label = port.label ?? (port.protocol === 'http' ? t('HTTP') : undefined)
  return (
    <button
      type="button"
      disabled={busy}
      className={compact ? 'm-sheet-action' : WIDE_ROW}
      onClick={onForward}
    >
      <RowIcon isBusy={busy} icon={<Plug />} />
      <span className="sr-only">{t(msg('Forward', 'a port'))}</span>
      <span className="tabular-nums">localhost:{port.port}</span>
      {label && <span className="min-w-0 truncate text-muted">{label}</span>}
    </button>
  )
}

type ForwardProps = {
  forward: PortForward
  title: string
  compact: boolean
  meta: string
  opening: boolean
  onOpen: () => void
  /**
   * Opens the menu with the port's actions at this position. Phones pass no position, because they show the
   * actions as a sheet.
   */
  onActions: (position?: MenuPosition) => void
}

export function PortForwardRow({ forward, title, compact, meta, opening, onOpen, onActions }: ForwardProps) {
  const longPress = useLongPress(() => onActions())
  const handleContextMenu = (event: MouseEvent) => {
    // Keeps the browser's own context menu from opening on top of this one.
    event.preventDefault()
    onActions({ x: event.clientX, y: event.clientY })
  }
  // Only one set of handlers is attached, so a long press in the compact layout doesn't also run
  // handleContextMenu.
  return (
    <div
      className="flex items-center rounded-md pr-1 hover:bg-row-hover"
      {...(compact ? longPress : { onContextMenu: handleContextMenu })}
    >
      <button type="button" className={compact ? 'm-sheet-action' : `${WIDE_ROW} flex-1`} onClick={onOpen}>
        <RowIcon isBusy={opening} icon={<ArrowRightLeft />} />
        <span className={`flex min-w-0 flex-1 ${compact ? 'flex-col' : 'items-baseline gap-2'}`}>
          <span className="shrink-0 tabular-nums">{title}</span>
          <span className="truncate text-xs text-muted tabular-nums">{meta}</span>
        </span>
      </button>
      <IconButton
        size={compact ? 'lg' : 'sm'}
        label={t('Actions for port {port}', { port: String(forward.targetPort) })}
        tooltip={false}
        onPress={({ target }) => {
          // Anchors the menu to the button's bottom right corner rather than to the pointer, which
          // also works when the button is pressed from the keyboard.
          const { right, bottom } = target.getBoundingClientRect()
          onActions(compact ? undefined : { x: right, y: bottom })
        }}
      >
        <Ellipsis />
      </IconButton>
    </div>
  )
}

/**
 * Declared below the rows that use it, which works because they read it only when they render,
 * after the module has been evaluated.
 */
const WIDE_ROW =
  'flex h-row min-w-0 shrink-0 items-center gap-2 rounded-md px-2 text-start text-sm ring-focus outline-none ring-inset hover:bg-row-hover focus-visible:ring-2'

/**
 * The icon and the loader fill the same fixed box, so the text doesn't shift when work starts. The
 * box is hidden from screen readers.
 */
function RowIcon({ isBusy, icon }: { isBusy: boolean; icon: ReactNode }) {
  return (
    <span aria-hidden className="grid size-4 shrink-0 place-items-center text-muted *:size-4">
      {isBusy ? <PixelLoader size="sm" /> : icon}
    </span>
  )
}
