import { type ComponentType, createElement, type ReactNode } from 'react'
import type { Thread } from '../../contracts/records/threads/thread.ts'
import type { PresentationMode } from '../../contracts/records/threads/threadConfig.ts'
import { lookupByProviderKind } from '../lookupByProviderKind.ts'

/** An action that only some agents offer, listed in the composer's menu. */
export type SessionAction = {
  id: string
  label: string
  icon: ReactNode
  detail?: string
  isDisabled: boolean
  onAction: () => void
}

export type ProviderSessionControlsProps = {
  thread: Thread
  presentationMode: PresentationMode
  isDisabled: boolean
  children?: (actions: readonly SessionAction[]) => ReactNode
}

const controls = new Map<string, ComponentType<ProviderSessionControlsProps>>()
const noActions: readonly SessionAction[] = []

export function registerProviderSessionControls(
  kind: string,
  component: ComponentType<ProviderSessionControlsProps>,
): void {
  controls.set(kind, component)
}

/** Calls `children` with the additional actions that the thread's agent offers. Most agents offer none. */
export function ProviderSessionControls(props: ProviderSessionControlsProps): ReactNode {
  const registered =
    props.presentationMode === 'gui' && lookupByProviderKind(controls, props.thread.agentKind)
  return registered ? createElement(registered, props) : props.children?.(noActions)
}
