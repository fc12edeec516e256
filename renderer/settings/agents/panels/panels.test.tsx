/*
 * Drives the agent panels in a real browser against a host made of stubs. `hostWith` builds the
 * host, `propsOf` the props of a panel, and `show` renders both together with the confirmation
 * dialog. The tests then act as the user through roles and labels, and check what appears or what
 * the host was asked to do. Profiles live in the shared settings store, so a write to that store
 * in the middle of a test plays the part of another window. Tests that use profiles set that store
 * before they render.
 */
import type { ReactNode } from 'react'
import { beforeEach, expect, it, vi } from 'vitest'
import { render } from 'vitest-browser-react'
import { page, userEvent } from 'vitest/browser'
import { procedureDescriptor } from '../../../contracts/procedures/catalogue.ts'
import { AgentStatusSchema } from '../../../contracts/records/agents/agentStatus.ts'
import { useSharedSettingsStore } from '../../../contracts/settings/sharedSettingsStore.ts'
import { AskedConfirmation } from '../../../frame/controls/AskedConfirmation.tsx'
import { leavePage } from '../../../frame/controls/leavePage.ts'
import { toast } from '../../../frame/toast/toast.ts'
import '../../../theme/theme.css'
import { AgentHostAdapterProvider } from '../host/agentHostContext.tsx'
import { testAdapter } from '../host/testAdapter.ts'
import type { AgentHostAdapter } from '../host/createAgentHostAdapter.ts'
import { ClaudeSettingsPanel } from './claude/ClaudeSettingsPanel.tsx'
import { CursorSettingsPanel } from './cursor/CursorSettingsPanel.tsx'
import { DeepseekSettingsPanel } from './deepseek/DeepseekSettingsPanel.tsx'
import { DevinSettingsPanel } from './devin/DevinSettingsPanel.tsx'
import { FxSettingsPanel } from './fx/FxSettingsPanel.tsx'
import { GeminiSettingsPanel } from './gemini/GeminiSettingsPanel.tsx'
import { OpencodeSettingsPanel } from './opencode/OpencodeSettingsPanel.tsx'

type Payload = { action?: string; provider?: object; create?: boolean; revision?: string; apiKey?: string }

/** Creates a host that offers these procedures, and validates their payloads and results. */
function hostWith(
  procedures: Record<string, (payload: Payload) => unknown>,
  more: Partial<AgentHostAdapter> = {},
) {
  async function callProcedure(name: string, payload: unknown) {
    // The payload is parsed before the stub runs and its answer afterwards, so a panel that sends
    // a wrong payload, or a stub that breaks the contract, makes the call fail. The stub sees the
    // parsed payload, not the raw one.
    const { payloadSchema, resultSchema } = procedureDescriptor(name)!
    const answer = procedures[name]
    // A procedure without a stub fails with the code `not_found`, so a test only has to supply
    // those it is about.
    if (!answer) throw Object.assign(new Error('Not offered'), { code: 'not_found' })
    return resultSchema!.parse(await answer(payloadSchema.parse(payload) as Payload))
  }
  const rediscoverAgents = () => Promise.resolve({ windows: [], wsl: [] })
  // `more` comes last, so a test can replace the default functions or add others such as
  // `updateProfile`.
  return testAdapter({
    callProcedure: callProcedure as AgentHostAdapter['callProcedure'],
    rediscoverAgents,
    ...more,
  })
}

const show = (host: AgentHostAdapter, panel: ReactNode) =>
  render(
    <AgentHostAdapterProvider host={host}>
      {panel}
      <AskedConfirmation />
    </AgentHostAdapterProvider>,
  )

function propsOf(kind: string, more: object = {}) {
  const status = AgentStatusSchema.parse({
    kind,
    label: kind,
    installed: true,
    authState: 'unknown',
    capabilities: {},
    ...more,
  })
  return { agentKind: kind, statuses: [status], wslDistros: [] }
}

/**
 * The exact match tells the `Remove` of the confirmation from `Remove notes` in the list.
 */
const button = (name: string) => page.getByRole('button', { name, exact: true })
const shows = (text: string | RegExp) => expect.element(page.getByText(text)).toBeVisible()

beforeEach(() => page.viewport(1000, 1000))

it('checks for updates, and updates, installs and removes plugins', async () => {
  const plugin = (target: string, more = {}) => ({
    target,
    version: '1.0.0',
    status: 'ok',
    server: true,
    terminal: false,
    outdated: false,
    ...more,
  })
  // One answer for each action. The update still reports version 1.0.0 with `updating` set, so the
  // panel has progress to show.
  const answers: Record<string, object[]> = {
    list: [plugin('lint')],
    check: [plugin('lint', { outdated: true, latestVersion: '2.0.0' })],
    update: [plugin('lint', { updating: true, latestVersion: '2.0.0' })],
    install: [plugin('notes', { version: 'a'.repeat(40) })],
    remove: [],
  }
  const manageAgentPlugins = vi.fn(({ action }: Payload) => ({ packages: answers[action!] }))
  await show(hostWith({ manageAgentPlugins }), <OpencodeSettingsPanel {...propsOf('opencode')} />)
  await button('Manage: Plugins').click()
  await button('Check for updates').click()
  await button('Update lint').click()
  await shows('Updating to v2.0.0…')
  await expect.element(button('Remove lint')).toBeEnabled()
  await shows('v1.0.0 → v2.0.0')

  await page.getByRole('tab', { name: 'Discover' }).click()
  // The spaces must be trimmed: the call below expects `notes`.
  await page.getByLabelText('Package').fill(' notes ')
  await userEvent.keyboard('{Enter}')
  // The version of 40 letters must be shortened to seven, and the `$` rejects a longer one.
  await shows(/notesa{7}$/)
  expect(manageAgentPlugins).toHaveBeenLastCalledWith(
    expect.objectContaining({ action: 'install', target: 'notes' }),
  )
  await button('Remove notes').click()
  await button('Remove').click()
  await shows('No plugins are installed.')
})

it('keeps what the user typed when the list of providers was changed elsewhere', async () => {
  const saved: Payload[] = []
  function manageModelProviders(asked: Payload) {
    // `push` returns the new length, so the first save is recorded and refused, and later ones
    // succeed.
    if (asked.action === 'save' && saved.push(asked) === 1) return { ok: false, reason: 'conflict' }
    const providers = asked.provider
      ? [{ ...asked.provider, credentialConfigured: true, removable: true, custom: true }]
      : []
    // The revision counts the saves so far: `r0` before the first attempt, `r2` after the second.
    return { ok: true, providers, catalog: [], revision: `r${saved.length}` }
  }
  await show(hostWith({ manageModelProviders }), <DeepseekSettingsPanel {...propsOf('deepseek')} />)
  await button('Manage: Model providers').click()
  await button('Add provider').click()
  await page.getByLabelText('Base URL').fill('https://models.example')
  await page.getByLabelText(/^Model IDs/).fill('a, ,b,a')
  await page.getByLabelText('API key').fill(' hush ')
  await page.getByLabelText(/^ID/).fill('my--own')
  await expect.element(button('Save')).toBeDisabled()
  await page.getByLabelText(/^ID/).fill('my-own')
  await button('Save').click()
  await shows(/changed elsewhere/)
  // Escape asks whether to discard the form. Cancelling returns to it, and the next save has to
  // work without typing again.
  await userEvent.keyboard('{Escape}')
  await page.getByRole('alertdialog').getByRole('button', { name: 'Cancel' }).click()
  await button('Save').click()
  await button('Edit my-own').click()
  await button('Save').click()
  await expect.poll(() => saved).toHaveLength(3)
  // Still `r0`, the revision of the list loaded before the refused save. `a, ,b,a` has lost its
  // blank and repeated entries, and the key its spaces.
  expect(saved[1]).toMatchObject({
    create: true,
    revision: 'r0',
    apiKey: 'hush',
    provider: { id: 'my-own', modelIds: ['a', 'b'] },
  })
  // The edit isn't a creation, uses the revision given after the second save and sends no key,
  // because the user typed none.
  expect([saved[2]!.create, saved[2]!.revision, saved[2]!.apiKey]).toEqual([false, 'r2', undefined])
})

it("offers only providers that aren't connected, and can sign out of a connected one", async () => {
  const manageAgentCredentials = vi.fn(() => ({}))
  // This id matches the `statusId` of the Vercel option and not its `id`.
  const providerMetadata = { connectedProviders: [{ id: 'vercel-ai-gateway', label: 'Vercel' }] }
  await show(
    hostWith({ manageAgentCredentials }),
    <FxSettingsPanel {...propsOf('fx', { loginCommand: 'fx login', providerMetadata })} />,
  )
  await button('Add provider').click()
  await expect
    .poll(() =>
      page
        .getByRole('menuitem')
        .elements()
        .map((item) => item.textContent),
    )
    .toEqual(['Codex', 'Grok'])
  await userEvent.keyboard('{Escape}')
  await page.getByRole('button', { name: /^Providers/ }).click()
  await button('Sign out of Vercel').click()
  await button('Sign out').click()
  await expect
    .poll(() => manageAgentCredentials)
    .toHaveBeenCalledWith(expect.objectContaining({ credentialId: 'vercel-ai-gateway' }))
})

// The pattern for `project` ends with `$`, so an arrow to a newer version after `v1.0.40` would
// fail the test.
it.each([
  ['global-pnpm', '@cursor/sdk · v1.0.40 → v1.0.45'],
  ['project', /@cursor\/sdk · v1.0.40$/],
])(
  "offers an update of Cursor's SDK only if it is installed globally: %s",
  async (installationSource, line) => {
    const sdk = {
      presentationMode: 'gui',
      installed: true,
      version: '1.0.40',
      installationSource,
      authState: 'missing',
      authUsesProviderLogin: false,
      capabilities: {},
    }
    const getLatestAgentVersion = vi.fn(() => ({ version: '1.0.45' }))
    await show(
      hostWith({ getLatestAgentVersion }),
      <CursorSettingsPanel {...propsOf('cursor', { runtimeVariants: { sdk } })} />,
    )
    // Waits for the question about the latest version. Otherwise the `project` case could pass
    // before it was even asked.
    await expect.poll(() => getLatestAgentVersion).toHaveBeenCalled()
    await expect.element(page.getByRole('radio', { name: 'Cursor SDK' })).toBeDisabled()
    await shows(line)
  },
)

it("doesn't report a Devin profile as saved when the host dropped part of it", async () => {
  const profile = {
    id: 'team',
    driver: 'devin',
    displayName: 'Team',
    config: { auth: { kind: 'native-default' } },
  }
  useSharedSettingsStore.setState({ agentInstances: { team: profile } })
  // The host answers with the old profile, which lacks the organisation that was just typed.
  const updateProfile = vi.fn(() => Promise.resolve(profile))
  const danger = vi.spyOn(toast, 'danger')
  await show(
    hostWith({}, { isRemote: true, updateProfile }),
    <DevinSettingsPanel {...propsOf('devin:team')} />,
  )
  await page.getByLabelText('Organisation').fill('acme')
  await button('Save').click()
  const reason = "The host didn't save this profile's settings."
  await expect.poll(() => danger).toHaveBeenCalledWith(reason)
  // The configuration is sent in format 2 with the stored `auth` kept, and the mismatch doesn't
  // lead to a second attempt.
  expect(updateProfile).toHaveBeenCalledExactlyOnceWith('team', {
    displayName: 'Team',
    config: { ...profile.config, format: 2, orgId: 'acme' },
  })
})

const WORK_PROFILE = {
  id: 'work',
  driver: 'claude',
  displayName: 'Work',
  config: { configDir: '~/.claude-work' },
  environment: { REGION: { value: 'north', sensitive: false } },
}

it('saves only the changed fields of a profile, and shows changes from another window', async () => {
  useSharedSettingsStore.setState({ agentInstances: { work: WORK_PROFILE } })
  const updateProfile = vi.fn().mockResolvedValue(WORK_PROFILE)
  const setProfileEnvironment = vi.fn()
  await show(
    hostWith({}, { updateProfile, setProfileEnvironment }),
    <ClaudeSettingsPanel {...propsOf('claude:work')} />,
  )
  await page.getByRole('textbox', { name: 'Configuration folder' }).fill('~/.claude-office')
  const name = page.getByRole('textbox', { name: 'Name', exact: true })
  // The name is changed and then restored, so it counts as unchanged and must follow the rename
  // from the other window.
  await name.fill('Workshop')
  await name.fill('Work')
  const renamed = { ...WORK_PROFILE, displayName: 'Office', environment: {} }
  useSharedSettingsStore.setState({ agentInstances: { work: renamed } })
  await expect.element(name).toHaveValue('Office')
  await shows('None yet.')

  await button('Save').click()
  // The call has only `config`: the name is left out, so that the save can't undo the rename to
  // `Office`.
  await expect
    .poll(() => updateProfile.mock.calls)
    .toEqual([['work', { config: { configDir: '~/.claude-office' } }]])
  expect(setProfileEnvironment).not.toHaveBeenCalled()
})

it('shows a change from another window after the user has saved the profile', async () => {
  const profile = { ...WORK_PROFILE, driver: 'gemini', config: {} }
  // Writes the profile to the store and returns it, which serves both as the host's save and as a
  // change from another window.
  const keep = (displayName: string) => {
    const kept = { ...profile, displayName }
    useSharedSettingsStore.setState({ agentInstances: { work: kept } })
    return kept
  }
  keep('Work')
  const updateProfile = vi.fn(async () => keep('Office'))
  await show(hostWith({}, { updateProfile }), <GeminiSettingsPanel {...propsOf('gemini:work')} />)
  const name = page.getByRole('textbox', { name: 'Name', exact: true })
  await name.fill('Office')
  await button('Save').click()
  await expect.poll(() => updateProfile).toHaveBeenCalled()
  // If the saved `Office` still counted as an edit, the field would hide this change.
  keep('Shop')
  await expect.element(name).toHaveValue('Shop')
})

it('asks before the user leaves a profile with unsaved changes, but not once they are undone', async () => {
  const left = vi.fn()
  // Tries to leave and tells whether the user was asked. Either `left` runs or the `Discard`
  // button appears, so the poll waits for whichever comes first. The mock is cleared because calls
  // from an earlier attempt would end the poll too soon.
  const isAsked = async () => {
    left.mockClear()
    leavePage(left)
    await expect.poll(() => left.mock.calls.length || button('Discard').query()).toBeTruthy()
    if (left.mock.calls.length > 0) return false
    await button('Cancel').click()
    // The next attempt could otherwise find the `Discard` button of this closing dialog.
    await expect.element(page.getByRole('alertdialog')).not.toBeInTheDocument()
    return true
  }
  useSharedSettingsStore.setState({ agentInstances: { work: WORK_PROFILE } })
  await show(hostWith({}), <ClaudeSettingsPanel {...propsOf('claude:work')} />)

  const name = page.getByRole('textbox', { name: 'Name', exact: true })
  await name.fill('Office')
  expect(await isAsked()).toBe(true)
  await name.fill('Work')
  expect(await isAsked()).toBe(false)

  await button('Effort levels: All levels').click()
  await page.getByRole('option', { name: 'Low' }).click()
  await userEvent.keyboard('{Escape}')
  expect(await isAsked()).toBe(true)
  // The button's name contains the selection, so it is found by its start this time. Choosing
  // `Low` again takes it out, which restores the profile.
  await page.getByRole('button', { name: /^Effort levels/ }).click()
  await page.getByRole('option', { name: 'Low' }).click()
  await userEvent.keyboard('{Escape}')
  expect(await isAsked()).toBe(false)

  await button('Remove REGION').click()
  expect(await isAsked()).toBe(true)
})
