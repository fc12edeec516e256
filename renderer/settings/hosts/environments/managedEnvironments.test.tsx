import { expect, it, vi } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import '../../../theme/theme.css'
import { Modal } from '../../../frame/controls/Modal.tsx'
import { ManagedEnvironmentsSection } from './ManagedEnvironmentsSection.tsx'

vi.mock('./useManagedEnvironments.ts', async (load) => ({
  ...(await load<object>()),
  useManagedEnvironments: () => ({ environments: [], status: 'ready', canRead: true, canManage: true }),
}))

it('shows the form that was asked for at the end of a long dialog', async () => {
  await render(
    <Modal isOpen onOpenChange={() => {}} title="Host">
      <div style={{ height: 2000 }} />
      <ManagedEnvironmentsSection parent={{ kind: 'connection', connectionId: 'attic' }} parentScopes={[]} />
    </Modal>,
  )
  await page.getByRole('button', { name: 'Add environment' }).click()
  await expect.element(page.getByRole('button', { name: 'Create' })).toBeInViewport({ ratio: 0.9 })
})
