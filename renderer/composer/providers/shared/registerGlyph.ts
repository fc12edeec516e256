import { createProviderIcon } from '../../../agents/icon/createProviderIcon.tsx'
import { registerProviderIconComponent } from '../../../agents/icon/providerIconRegistry.ts'

/** The marks are our own, not their makers' logos: plain shapes on a grid of 24 that tell agents apart at a glance. */
export function registerGlyph(kind: string, path: string, secondaryPath?: string): void {
  const spec = { cssPrefix: `quorvane-${kind}-icon`, path, secondaryPath, fillRule: 'evenodd' } as const
  registerProviderIconComponent(kind, createProviderIcon(spec))
}
