/*
 * Renders ManagedEnvironmentsSection in a browser with useManagedEnvironments replaced, so the
 * section sees one connected machine and full permissions. The tests cover scrolling to the new
 * form and when pairing is offered.
 */
import { expect, it, vi } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import '../../../theme/theme.css'
import { Modal } from '../../../frame/controls/Modal.tsx'
import { ManagedEnvironmentsSection } from './ManagedEnvironmentsSection.tsx'

/**
 * Hoisted because vi.mock is moved above the imports, and its factory uses these values.
 */
const { attic, isPaired } = vi.hoisted(() => ({
  attic: { environmentId: 'e', label: 'Attic', target: 'attic', state: 'connected', trust: {} },
  isPaired: vi.fn(() => false),
}))
// Keeps the module's other exports, such as environmentStateLabel, and replaces only the hook.
vi.mock('./useManagedEnvironments.ts', async (load) => ({
  ...(await load<object>()),
  useManagedEnvironments: () => ({
    environments: [attic],
    status: 'ready',
    isPaired,
    canRead: true,
    canUse: true,
    canManage: true,
  }),
}))

it('scrolls to the form for a new environment in a long dialog', async () => {
  await render(
    <Modal isOpen onOpenChange={() => {}} title="Host">
      <div style={{ height: 2000 }} />
      <ManagedEnvironmentsSection parent={{ kind: 'connection', connectionId: 'attic' }} parentScopes={[]} />
    </Modal>,
  )
  await page.getByRole('button', { name: 'Add environment' }).click()
  await expect.element(page.getByRole('button', { name: 'Create' })).toBeInViewport({ ratio: 0.9 })
})

// Each row holds whether the device is paired and how many offers are expected.
it.each([
  [false, 1],
  [true, 0],
])(
  'offers to pair this device with a connected environment unless it is paired (paired: %s)',
  async (paired, offers) => {
    isPaired.mockReturnValue(paired)
    await render(
      <ManagedEnvironmentsSection
        compact
        parent={{ kind: 'connection', connectionId: 'attic' }}
        parentScopes={[]}
      />,
    )
    await page.getByRole('button', { name: 'Attic' }).click()
    // Waits for the actions to appear, since the count below doesn't retry and zero would also
    // match before they render.
    await expect.element(page.getByText('Disconnect')).toBeVisible()
    expect(page.getByText('Pair this device').elements()).toHaveLength(offers)
  },
)
