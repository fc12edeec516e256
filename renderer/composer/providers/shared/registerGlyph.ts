import { createProviderIcon } from '../../../agents/icon/createProviderIcon.tsx'
import { registerProviderIconComponent } from '../../../agents/icon/providerIconRegistry.ts'

/**
 * Registers an agent's icon, a simple shape on a 24 by 24 grid. The shapes are our own, not the companies'
 * logos.
 */
export function registerGlyph(kind: string, path: string, secondaryPath?: string): void {
  const spec = { cssPrefix: `quorvane-${kind}-icon`, path, secondaryPath, fillRule: 'evenodd' } as const
  registerProviderIconComponent(kind, createProviderIcon(spec))
}
