/*
 * Maps agent kinds to icon components, which are registered at run time and looked up when an icon
 * renders.
 */
import type { ComponentType } from 'react'
import { lookupByProviderKind } from '../lookupByProviderKind.ts'
import type { ProviderIconTone } from './threadIconTone.ts'

export type ProviderIconProps = { tone?: ProviderIconTone; className?: string }

const icons = new Map<string, ComponentType<ProviderIconProps>>()

/**
 * Registering the same kind again replaces its icon. Components already rendered aren't notified.
 */
export function registerProviderIconComponent(kind: string, icon: ComponentType<ProviderIconProps>): void {
  icons.set(kind, icon)
}

export function getProviderIconComponent(kind: string): ComponentType<ProviderIconProps> | undefined {
  return lookupByProviderKind(icons, kind)
}
