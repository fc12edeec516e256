import { createDeferredComponent } from '../../../shell/deferred/createDeferredComponent.tsx'

/** Lists the machines that a paired host connects to over SSH. */
export const ManagedEnvironmentsSection = createDeferredComponent(
  async () => (await import('./ManagedEnvironmentsSection.tsx')).ManagedEnvironmentsSection,
)

/** Lists the machines that this desktop's own host connects to over SSH. */
export const HostEnvironmentsSection = createDeferredComponent(
  async () => (await import('./HostEnvironmentsSection.tsx')).HostEnvironmentsSection,
)

export const SshConnectionForm = createDeferredComponent(
  async () => (await import('./SshConnectionForm.tsx')).SshConnectionForm,
)
