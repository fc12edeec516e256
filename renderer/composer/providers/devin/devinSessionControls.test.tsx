/*
 * Tests the Devin controls and their dialog in a real browser, with the host replaced by two
 * mocks: `list` reports the available actions and `invoke` answers them. The tests cover results
 * that outlive closing the dialog, unsaved input, late errors, invalid rules and the retry.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import '../../../theme/theme.css'
import { useComposerInputInboxStore } from '../../inbox/useComposerInputInboxStore.ts'
import type { Thread } from '../../../contracts/records/threads/thread.ts'
import { AskedConfirmation } from '../../../frame/controls/AskedConfirmation.tsx'
import { toast } from '../../../frame/toast/toast.ts'
import { RemoteRequestError } from '../../../runtime/client/errors.ts'
import { DevinSessionControls } from './DevinSessionControls.tsx'

/**
 * Vitest moves `vi.mock` above the imports, so the mocks that its factory uses must be hoisted as
 * well.
 */
const { list, invoke } = vi.hoisted(() => ({ list: vi.fn(), invoke: vi.fn() }))
vi.mock('../../../runtime/bridge.ts', async (load) => ({
  ...(await load<object>()),
  readBridge: () => ({ listThreadSessionActions: list }),
  // Drops the procedure name, so `invoke` records only the request.
  callHost: (_name: string, request: unknown) => invoke(request),
}))
/**
 * Records error toasts without showing them.
 */
const danger = vi.spyOn(toast, 'danger').mockImplementation(() => '')
const button = (name: string) => page.getByRole('button', { name, exact: true })

/**
 * Renders each action as a plain button. Another `providerSessionId` with the same thread id
 * stands for switching to another session.
 */
const controls = (providerSessionId = 's1') => (
  <DevinSessionControls
    thread={{ id: 't', sessionRef: { providerSessionId } } as Thread}
    presentationMode="gui"
    isDisabled={false}
  >
    {(actions) =>
      actions.map(({ id, label, onAction }) => (
        <button key={id} type="button" onClick={onAction}>
          {label}
        </button>
      ))
    }
  </DevinSessionControls>
)

/**
 * Submits with Enter, so the form's submit handler is tested and not only the button.
 */
async function revise(command: string) {
  await button('Revise a command').click()
  await page.getByRole('textbox', { name: 'Command' }).fill(command)
  await userEvent.keyboard('{Enter}')
}

// Clears the recorded calls, because some tests compare the complete list of calls or expect none.
beforeEach(() => {
  vi.clearAllMocks()
  // Lists the actions in a different order than the controls show them.
  list.mockResolvedValue({ actions: [{ id: 'devin.rules.list' }, { id: 'devin.command.revise' }] })
})

it('still offers a revised command for the composer after the user has closed and reopened the form', async () => {
  invoke.mockResolvedValue({ command: 'ls -l' })
  await render(controls())
  await revise(' ls ')
  await expect.element(page.getByText('ls -l')).toBeVisible()
  // The focused input is gone once the result appears, so the focus must have moved to Insert.
  await expect.element(button('Insert')).toHaveFocus()
  await userEvent.keyboard('{Escape}')
  await button('Revise a command').click()
  await button('Insert').click()
  // Exactly one call shows that reopening didn't ask the host again. The command was typed as " ls
  // " and arrives trimmed, without a note.
  expect(invoke.mock.calls).toEqual([
    [{ threadId: 't', actionId: 'devin.command.revise', payload: { command: 'ls' } }],
  ])
  // Draining also empties the shared inbox, so nothing is left for other tests.
  expect(useComposerInputInboxStore.getState().drain('t')).toEqual([[{ kind: 'text', content: 'ls -l' }]])
})

it('asks before it discards a half-written request', async () => {
  await render(
    <>
      {controls()}
      <AskedConfirmation />
    </>,
  )
  await button('Revise a command').click()
  await page.getByRole('textbox', { name: 'Note' }).fill('Only the newest')
  await userEvent.keyboard('{Escape}')
  await button('Discard').click()
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument()
})

// Keeps the request open until the other session is rendered, and only then rejects it.
it('ignores an error from a session that the user has left', async () => {
  let fail: (error: Error) => void = () => undefined
  invoke.mockReturnValue(new Promise((_resolve, reject) => (fail = reject)))
  const { rerender } = await render(controls())
  await revise('ls')
  await rerender(controls('s2'))
  fail(new Error('late'))
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument()
  expect(danger).not.toHaveBeenCalled()
})

// The second rule has no path, so the valid first one must not be shown either.
it('shows an error instead of the rules if one of them is invalid', async () => {
  invoke.mockResolvedValue({ rules: [{ name: 'Good', path: '/a' }, { name: 'Bad' }] })
  await render(controls())
  await button('Rules').click()
  await expect.element(page.getByRole('alert')).toHaveTextContent("The rules couldn't be read.")
})

// The first answer has no `actions`, which must lead to a retry. The second is a refusal by the
// host, after which no button may remain, not even Retry.
it("offers a retry after an error, and no actions if the host doesn't allow them", async () => {
  list
    .mockResolvedValueOnce({})
    .mockRejectedValueOnce(new RemoteRequestError('No', 403, 'git_procedure_not_allowed'))
  await render(controls())
  await button('Retry').click()
  // Waits for the second request to settle first. Otherwise, a moment without buttons during
  // loading could pass the next check.
  await expect.poll(() => list.mock.settledResults.map(({ type }) => type)).toEqual(['fulfilled', 'rejected'])
  await expect.poll(() => page.getByRole('button').elements()).toEqual([])
})
