/*
 * Connects the crew button in the composer to a menu surface that holds the roster panel. The open
 * state comes from usePickerOpenState and is shared by the trigger, the surface and the panel's
 * close callback. Opening the settings closes the roster.
 */
import { Users } from 'lucide-react'
import { useEffect, useEffectEvent } from 'react'
import { type CollapsibleLabelProps, PickerTrigger } from '../../../agents/controls/PickerTrigger.tsx'
import { usePickerOpenState } from '../../../agents/controls/usePickerOpenState.ts'
import { ResponsiveMenuSurface } from '../../../frame/controls/ResponsiveMenuSurface.tsx'
import { useResponsiveMenuMode } from '../../../frame/controls/useResponsiveMenuMode.ts'
import { t } from '../../../frame/text/t.ts'
import { usePanelStore } from '../../../state/panels/usePanelStore.ts'
import type { CrewRosterModel } from '../../types.ts'
import { CrewRosterPanel } from './CrewRosterPanel.tsx'

/**
 * `openSignal` and `onOpenChange` aren't read here. They reach `usePickerOpenState` with the
 * spread, and the label props go to the trigger as `collapse`.
 */
type Props = CollapsibleLabelProps & {
  model: CrewRosterModel
  isDisabled?: boolean
  openSignal?: number
  onOpenChange?: (isOpen: boolean) => void
}

/** The composer's button for the crew, which opens the list of its members. */
export function CrewControl({ model, isDisabled = model.isDisabled, ...props }: Props) {
  const { mobile } = useResponsiveMenuMode()
  // `isDisabled` was taken out of `props` to apply the model's default, so it must be passed on
  // separately.
  const { isOpen, setOpen } = usePickerOpenState({ ...props, isDisabled })
  const close = () => setOpen(false)
  // `close` is new on each render. The effect event keeps it out of the dependencies, so that the
  // effect runs on mount and when `isInSettings` changes, not after every render.
  const closeForSettings = useEffectEvent(close)
  const isInSettings = usePanelStore((panels) => panels.settingsOpen)
  useEffect(() => {
    if (isInSettings) closeForSettings()
  }, [isInSettings])

  const count = model.binding.roles.length
  return (
    <ResponsiveMenuSurface
      isOpen={isOpen}
      onOpenChange={setOpen}
      label={model.binding.name ?? t('Crew')}
      hideSheetHeader
      holdsMenus
      contentClassName="w-90 max-w-[calc(100vw-2rem)]"
      dialogClassName="flex max-h-168 flex-col p-0"
      sheetClassName="m-sheet--crew-roster"
      trigger={
        <PickerTrigger
          appearance="composer"
          label={t('Crew')}
          text={mobile ? t('{count, plural, one {# role} other {# roles}}', { count }) : model.summary}
          icon={<Users />}
          collapse={props}
          isDisabled={isDisabled}
          onOpen={() => setOpen(true)}
        />
      }
    >
      <CrewRosterPanel model={model} onClose={close} />
    </ResponsiveMenuSurface>
  )
}
