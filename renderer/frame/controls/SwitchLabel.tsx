import { Switch } from '@heroui/react/switch'
import type { ComponentProps, MouseEvent, ReactNode } from 'react'

export type SwitchLabelProps = Omit<ComponentProps<typeof Switch>, 'children'> & { children?: ReactNode }

/** A switch with its label, for use inside a menu or a row that would otherwise handle the press itself. */
export function SwitchLabel({ children, ...props }: SwitchLabelProps) {
  function handleTrackClick(event: MouseEvent<HTMLElement>): void {
    event.preventDefault()
    event.stopPropagation()
    if (props.isDisabled || props.isReadOnly) return
    event.currentTarget.closest('label')?.querySelector<HTMLElement>('input[role="switch"]')?.click()
  }
  return (
    <Switch {...props}>
      <Switch.Content>
        {/*
         * Stop the press here. Otherwise, the label around the switch would also handle it, and toggle the
         * switch back.
         */}
        <Switch.Control onPointerDown={(event) => event.stopPropagation()} onClick={handleTrackClick}>
          <Switch.Thumb />
        </Switch.Control>
        {children}
      </Switch.Content>
    </Switch>
  )
}
