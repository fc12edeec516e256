import { createDeferredComponent } from '../../../shell/deferred/createDeferredComponent.tsx'

/** The environments of a paired host. */
export const ManagedEnvironmentsSection = createDeferredComponent(
  async () => (await import('./ManagedEnvironmentsSection.tsx')).ManagedEnvironmentsSection,
)

/** The environments of this desktop. */
export const HostEnvironmentsSection = createDeferredComponent(
  async () => (await import('./HostEnvironmentsSection.tsx')).HostEnvironmentsSection,
)

export const SshConnectionForm = createDeferredComponent(
  async () => (await import('./SshConnectionForm.tsx')).SshConnectionForm,
)
