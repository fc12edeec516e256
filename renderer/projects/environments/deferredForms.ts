/*
 * Wraps the SSH connection form so that its module is imported dynamically.
 */
import { createDeferredComponent } from '../../frame/deferred/createDeferredComponent.tsx'

export const SshConnectionForm = createDeferredComponent(
  async () => (await import('./SshConnectionForm.tsx')).SshConnectionForm,
)
