/*
 * Tests how the page's settings and those of its host are kept in step. The fake host holds
 * `hostSettings`: `readSettings` returns them, while `updateSettings` merges a patch and returns
 * the result. `read` fetches from that host, and `change` writes to the store and then pushes the
 * same patch. The mirror remembers settings and unsent changes between calls, so it is reset
 * before each test as if the page had switched hosts.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { DEFAULT_SHARED_SETTINGS, type SharedSettings } from '../../contracts/settings/sharedSettings.ts'
import { readSharedSettings, useSharedSettingsStore } from '../../contracts/settings/sharedSettingsStore.ts'
import {
  followSettingsOfOtherTabs,
  pushDesktopSettings,
  refreshDesktopSettings,
  resetDesktopSettings,
} from './settingsMirror.ts'

/**
 * Vitest moves `vi.mock` above the imports, so the mock that its factory uses has to be created
 * through `vi.hoisted`.
 */
const danger = vi.hoisted(() => vi.fn())
vi.mock('../../frame/toast/toast.ts', () => ({ toast: { danger } }))

let hostSettings: SharedSettings
const updateSettings = vi.fn()
const readSettings = vi.fn()
const client = { settings: readSettings, updateSettings } as never
const read = () => refreshDesktopSettings(client)
const shown = () => readSharedSettings().prMergeMethod

/** Changes a setting like the settings views do, which show the change immediately. */
function change(patch: Partial<SharedSettings>) {
  useSharedSettingsStore.setState(patch)
  pushDesktopSettings(client, patch)
}
/**
 * Waits for one timer, by which time the promise callbacks that are already due have run.
 */
const settle = () => new Promise((resolve) => setTimeout(resolve))

beforeEach(() => {
  useSharedSettingsStore.setState(DEFAULT_SHARED_SETTINGS)
  resetDesktopSettings({ isOtherHost: true })
  hostSettings = { ...DEFAULT_SHARED_SETTINGS, prMergeMethod: 'merge', newsLineEnabled: false }
  readSettings.mockReset().mockImplementation(async () => hostSettings)
  danger.mockClear()
  updateSettings.mockReset().mockImplementation(async (patch: Partial<SharedSettings>) => {
    hostSettings = { ...hostSettings, ...patch }
    return hostSettings
  })
})

it('shows the settings of the host, and sends it only what the user changes', async () => {
  await read()
  expect(shown()).toBe('merge')
  // The host holds false, but this setting belongs to the page, so reading leaves it alone.
  expect(readSharedSettings().newsLineEnabled).toBe(true)
  change({ prMergeMethod: 'rebase', newsLineEnabled: true, gitReviewMode: 'page' })
  // `newsLineEnabled` isn't sent even though it differs from the host's value.
  expect(updateSettings).toHaveBeenCalledExactlyOnceWith({ prMergeMethod: 'rebase' })
})

it('does not send settings that an older host lacks', async () => {
  // A host shows that it doesn't know a setting by leaving it out of its answer.
  const { searchUseIgnoreFiles: _new, ...earlier } = hostSettings
  hostSettings = earlier as SharedSettings
  await read()
  change({ searchUseIgnoreFiles: false })
  expect(updateSettings).not.toHaveBeenCalled()
})

it("sends a change that was made before the host's settings arrived", async () => {
  // The host's values aren't known yet, so the change has to wait. The read must then send it and
  // not overwrite it with 'merge'.
  change({ prMergeMethod: 'rebase' })
  await read()
  expect(shown()).toBe('rebase')
  expect(updateSettings).toHaveBeenCalledExactlyOnceWith({ prMergeMethod: 'rebase' })
})

it('drops an unsent change when the page switches to another host', async () => {
  change({ prMergeMethod: 'rebase' })
  resetDesktopSettings({ isOtherHost: true })
  await read()
  expect(updateSettings).not.toHaveBeenCalled()
  expect(shown()).toBe('merge')
})

it('does not revert a change when an older answer arrives late', async () => {
  await read()
  let answer!: () => void
  const late = new Promise<void>((resolve) => (answer = resolve))
  // The fake host replaces its settings object on an update, so this keeps the state with 'merge'.
  const old = hostSettings
  const reading = refreshDesktopSettings({ settings: () => late.then(() => old) } as never)
  change({ prMergeMethod: 'rebase' })
  // Lets the update finish first, so that the read started earlier answers last.
  await settle()
  answer()
  await reading
  expect(shown()).toBe('rebase')
})

it("restores the host's value and shows an error when the host refuses a change", async () => {
  await read()
  updateSettings.mockRejectedValue(new Error('read-only'))
  change({ prMergeMethod: 'rebase' })
  // `change` doesn't wait for the request, so the failure shows up later.
  await vi.waitFor(() => expect(danger).toHaveBeenCalledOnce())
  expect(shown()).toBe('merge')
})

it('recovers after failed requests, and keeps what other clients changed on the host', async () => {
  await read()
  vi.useFakeTimers()
  const { usage } = hostSettings
  // The next update and the next read each fail once, so the host's value can't be read back right
  // away.
  for (const call of [updateSettings, readSettings]) call.mockRejectedValueOnce(new Error('offline'))
  change({ prMergeMethod: 'rebase' })
  await vi.advanceTimersByTimeAsync(10)
  expect(danger).toHaveBeenCalledOnce()
  hostSettings = { ...hostSettings, usage: { ...usage, showInSidebar: !usage.showInSidebar } }
  // This patch still carries the old `showInSidebar`, which another client has just flipped on the
  // host. Sending the object as it is would undo that, so only the member changed here may count,
  // and both flips are expected below.
  change({ usage: { ...usage, showEstimatedCost: !usage.showEstimatedCost } })
  // A minute of fake time leaves room for delayed retries.
  await vi.advanceTimersByTimeAsync(60_000)
  vi.useRealTimers()
  expect(shown()).toBe('merge')
  expect(hostSettings.usage).toEqual({
    ...usage,
    showInSidebar: !usage.showInSidebar,
    showEstimatedCost: !usage.showEstimatedCost,
  })
  expect(readSharedSettings().usage).toEqual(hostSettings.usage)
})

it("shows settings that another client has changed, and doesn't revert them", async () => {
  await read()
  hostSettings = { ...hostSettings, titleGenModel: 'theirs' }
  change({ prMergeMethod: 'rebase' })
  // The host answers an update with all its settings, which is how the page learns of the other
  // client's `titleGenModel`.
  await settle()
  expect(readSharedSettings().titleGenModel).toBe('theirs')
  change({ followUpBehavior: 'queue' })
  // Neither the confirmed `prMergeMethod` nor the other client's value may be sent along.
  expect(updateSettings).toHaveBeenLastCalledWith({ followUpBehavior: 'queue' })
})

it('sends changes made during a request once the host has answered', async () => {
  await read()
  updateSettings.mockRejectedValueOnce(new Error('busy'))
  change({ prMergeMethod: 'rebase' })
  change({ followUpBehavior: 'queue' })
  // The second change waits while the first request is pending. When that fails, 'rebase' is given
  // up but 'queue' is still sent.
  expect(updateSettings).toHaveBeenCalledOnce()
  await vi.waitFor(() => expect(updateSettings).toHaveBeenLastCalledWith({ followUpBehavior: 'queue' }))
  await settle()
  expect(readSharedSettings()).toMatchObject({ prMergeMethod: 'merge', followUpBehavior: 'queue' })
})

it('sends an unconfirmed change again after reconnecting to the same host', async () => {
  await read()
  // This request never settles, like one whose connection was lost. A reset without `isOtherHost`
  // keeps the change, and the next read sends it again.
  updateSettings.mockReturnValueOnce(new Promise(() => undefined))
  change({ prMergeMethod: 'rebase' })
  resetDesktopSettings()
  await read()
  expect(shown()).toBe('rebase')
  expect(hostSettings.prMergeMethod).toBe('rebase')
})

it('shows no error for a failed change after the page switched to another host', async () => {
  await read()
  updateSettings.mockRejectedValue(new Error('gone'))
  change({ prMergeMethod: 'rebase' })
  // Runs before the rejection is handled, so the error arrives when the page already belongs to
  // another host.
  resetDesktopSettings({ isOtherHost: true })
  await settle()
  expect(danger).not.toHaveBeenCalled()
})

it("adopts the page's settings from another tab, but not the settings of hosts", async () => {
  const copy = { themeMode: 'light', newsLineEnabled: false, prMergeMethod: 'squash' }
  vi.stubGlobal('localStorage', { getItem: () => JSON.stringify(copy) })
  const tab = new EventTarget()
  vi.stubGlobal('window', tab)
  // Has to come after `window` is replaced, since the event is dispatched on `tab`.
  followSettingsOfOtherTabs()
  await read()
  const mcpServers = [{ id: 'docs' }] as never
  useSharedSettingsStore.setState({ mcpServers })
  // Browsers fire `storage` only in the other tabs, so the test dispatches it itself.
  tab.dispatchEvent(Object.assign(new Event('storage'), { key: 'quorvane-shared-settings' }))
  const own = { themeMode: 'light', newsLineEnabled: false }
  // The stored copy says 'squash' and has no `mcpServers`. Both settings must keep the values they
  // have in this tab.
  expect(readSharedSettings()).toMatchObject({ ...own, prMergeMethod: 'merge', mcpServers })
  vi.unstubAllGlobals()
})
