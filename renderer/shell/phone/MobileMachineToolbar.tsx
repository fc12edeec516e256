import type { ReactNode } from 'react'
import { RemoteServerPicker } from '../../projects/machines/RemoteServerPicker.tsx'

type Props = {
  leading?: ReactNode
  trailing?: ReactNode
  /** The machine picker is only shown if both `desktopId` and `onDesktopChange` are given. */
  desktopId?: string | undefined
  onDesktopChange?: ((desktopId: string) => void) | undefined
}

/** A toolbar that floats over the bottom of a page, on a phone or in a narrow window. */
export function MobileMachineToolbar({ leading, trailing, desktopId, onDesktopChange }: Props) {
  return (
    <div
      data-keep-clear-of-toasts
      className="pointer-events-none absolute inset-x-3 bottom-[max(0.75rem,env(safe-area-inset-bottom))] z-10 grid grid-cols-[1fr_minmax(0,auto)_1fr] items-center gap-2 *:*:pointer-events-auto"
    >
      <div className="flex gap-2">{leading}</div>
      <div className="flex min-w-0">
        {desktopId !== undefined && onDesktopChange && (
          <RemoteServerPicker
            opensUpward
            value={desktopId}
            buttonClassName="quorvane-floating-chrome w-full rounded-full"
            onChange={(chosen) => chosen && onDesktopChange(chosen)}
          />
        )}
      </div>
      <div className="flex justify-end gap-2">{trailing}</div>
    </div>
  )
}
