/*
 * Tests the composer as a whole in a browser: labels that give way as the width shrinks, the
 * return of the focus to the prompt, Enter and Send, dropped files, the add menu and the pictures
 * of attachments. Most tests render through open, which supplies a common set of controls and lets
 * a test override any prop. Several change state outside the component, such as the viewport,
 * matchMedia or the state ports, and put it back so that later tests aren't affected.
 */
import { useState } from 'react'
import { expect, it, onTestFinished, vi } from 'vitest'
import { type Locator, page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import '../../theme/theme.css'
import { testCapabilities } from '../../agents/testAgent.ts'
import { enterFieldBesideMenu } from '../../frame/controls/enterFieldBesideMenu.ts'
import { attachToastQueue } from '../../frame/toast/toast.ts'
import { refreshViewportAttributes } from '../../runtime/values/viewport.ts'
import type { ClientDraftDatabase } from '../../state/drafts/clientDraftDatabase.ts'
import { usePanelStore } from '../../state/panels/usePanelStore.ts'
import { fillStatePorts } from '../../state/ports.ts'
import { AttachmentBar } from '../attachments/AttachmentBar.tsx'
import { COMPOSER_FILE_DRAG_TYPE, composerFileDrag } from '../composerFileDrag.ts'
import { ComposerAddMenu } from '../menus/ComposerAddMenu.tsx'
import { buildFullAccessToggle, buildModeToggle, buildPermissionMenu } from './builders.ts'
import { buildModelPickerControls } from './model/buildModelPickerControls.tsx'
import { withDefaultControlTiers } from './model/mergeProviderComposerControls.ts'
import { ThreadComposer, type ThreadComposerProps } from './ThreadComposer.tsx'

const ignore = () => undefined
const capabilities = testCapabilities(['steady'], { efforts: ['low', 'medium'] })
/**
 * The tiers decide which labels disappear first in the test of narrow widths. Controls without a
 * tier get 1 for permissions and 2 for the plan switch, which matches the order in which "Ask
 * first" and then "Plan" vanish there.
 */
const controls = [
  ...buildModelPickerControls({
    providers: [{ kind: 'agent', label: 'Agent', capabilities }],
    selectedAgentKind: 'agent',
    model: 'steady',
    effort: 'medium',
    capabilities,
    onProviderModelChange: ignore,
    onConfigPatch: ignore,
  }),
  buildModeToggle({ isPlanMode: true, onChange: ignore }),
  buildPermissionMenu({
    policies: [{ id: 'ask', label: 'Ask first' }],
    currentPolicy: 'ask',
    onChange: ignore,
  }),
].map(withDefaultControlTiers)

/**
 * The given props are spread last, so they replace the defaults. The container is returned for
 * tests that change the width, the shell for those that send drag events to it.
 */
async function open(props: Partial<ThreadComposerProps> = {}) {
  const { container } = await render(
    <ThreadComposer
      controls={controls}
      submitLabel="Send"
      submitDisabled={false}
      onSubmit={ignore}
      {...props}
    />,
  )
  return { container, shell: container.querySelector<HTMLElement>('.quorvane-composer-shell')! }
}

/**
 * Sends the events of a tap in the order a browser does: pointer down, pointer up, then click.
 */
async function pressByFinger(button: Locator): Promise<void> {
  const element = (await button.findElement()) as HTMLElement
  const finger = { bubbles: true, pointerType: 'touch' }
  element.dispatchEvent(new PointerEvent('pointerdown', finger))
  element.dispatchEvent(new PointerEvent('pointerup', finger))
  element.click()
}

it('hides the least important labels first when space is short, and shows them again later', async () => {
  const { container, shell } = await open()
  const row = shell.querySelector<HTMLElement>('.quorvane-composer-controls')!
  // A set keeps the order of insertion and drops repeats, so it ends up with each distinct stage
  // once, in the order in which it appeared.
  const seen = new Set<string>()
  // innerText leaves out text that CSS hides, so this yields just the visible labels, joined by
  // commas.
  const shown = () =>
    row.innerText
      .trim()
      .split(/\s*\n\s*/)
      .join(', ')
  for (let width = 600; width >= 180; width -= 15) {
    container.style.width = `${width}px`
    // Waits until the row no longer overflows. Reading earlier could record a label that is about
    // to be hidden, and add a stage that doesn't belong in the list.
    await expect.poll(() => row.scrollWidth - row.clientWidth).toBe(0)
    seen.add(shown())
  }
  expect([...seen]).toEqual([
    'STEADY, Medium, Plan, Ask first',
    'STEADY, Medium, Plan',
    'STEADY, Medium',
    'STEADY',
    '',
  ])
  // Widening the container again must bring back the first stage, so hiding labels can't be a
  // one-way step.
  container.style.width = '600px'
  await expect.poll(shown).toBe([...seen][0])
})

it('returns the focus to the prompt when a menu closes', async () => {
  await open()
  await page.getByRole('button', { name: 'Permissions' }).click()
  await page.getByRole('option', { name: 'Ask first' }).click()
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument()
  await expect.element(page.getByRole('textbox')).toHaveFocus()
})

it.each<[how: string, press: (button: Locator) => Promise<void>]>([
  ['a mouse', (button) => button.click()],
  ['a finger, on a tablet with a keyboard', pressByFinger],
])(
  'returns the focus to the prompt after the user has pressed a toolbar switch with %s',
  async (_how, press) => {
    const onChange = vi.fn()
    await open({ controls: [buildFullAccessToggle({ isFullAccess: true, onChange })] })
    await press(page.getByRole('button', { name: 'Full access' }))
    await expect.element(page.getByRole('textbox')).toHaveFocus()
    // The switch starts on, so one press must report false exactly once. A tap handled on both
    // pointer up and click would show as a second call.
    expect(onChange.mock.calls).toEqual([[false]])
  },
)

it('returns the focus to the prompt when a click outside closes the add menu', async () => {
  await open({
    leadingControls: <ComposerAddMenu machineKey="remote:attic" onPickFiles={ignore} showFileOption />,
  })
  await page.getByRole('button', { name: 'Add to the message' }).click()
  await expect.element(page.getByRole('menu')).toBeVisible()
  // The point near the corner of the page lies outside the menu, so this closes it without
  // choosing an item.
  await userEvent.click(document.body, { position: { x: 5, y: 5 } })
  await expect.element(page.getByRole('menu')).not.toBeInTheDocument()
  await expect.element(page.getByRole('textbox')).toHaveFocus()
})

it('returns the focus to the prompt when the add menu closes in a narrow window', async () => {
  // At this width the add menu opens as a dialog, while the previous test finds it by the role of
  // a menu. The reset is registered right away, so it runs even if a check fails.
  await page.viewport(600, 800)
  onTestFinished(() => page.viewport(1280, 800))
  await open({ leadingControls: <ComposerAddMenu machineKey="remote:attic" /> })
  await page.getByRole('button', { name: 'Add to the message' }).click()
  await expect.element(page.getByRole('dialog')).toBeVisible()
  await userEvent.keyboard('{Escape}')
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument()
  await expect.element(page.getByRole('textbox')).toHaveFocus()
})

it('moves the focus to another field that the user clicks while a menu is open', async () => {
  // The call returns its own cleanup, which is handed to onTestFinished, so the behaviour lasts
  // for this test only.
  onTestFinished(enterFieldBesideMenu())
  await render(<textarea aria-label="Commit message" className="block h-20 w-full" />)
  await open()
  const field = page.getByRole('textbox', { name: 'Commit message' })
  const { left, top } = field.element().getBoundingClientRect()
  await page.getByRole('button', { name: 'Permissions' }).click()
  await expect.element(page.getByRole('dialog')).toBeVisible()
  // Clicks by coordinates, 20 pixels inside the corner of the field, as a user would with the menu
  // still open. The force option skips the check that the target can receive the click.
  await userEvent.click(document.body, { position: { x: left + 20, y: top + 20 }, force: true })
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument()
  await expect.element(field).toHaveFocus()
})

it('returns the focus to the prompt when the user removes an attachment with the keyboard', async () => {
  // Keeps the paths in state so that removing the file really takes away the focused button. With
  // a fixed list the button would stay and could keep the focus.
  function Files() {
    const [paths, setPaths] = useState(['a.txt'])
    const attachments = paths.map((path) => ({ id: path, path, name: path, isImage: false }))
    return <AttachmentBar attachments={attachments} onRemove={() => setPaths([])} />
  }
  await open({ attachmentBar: <Files /> })
  ;(page.getByRole('button', { name: 'Remove a.txt' }).element() as HTMLElement).focus()
  await userEvent.keyboard('{Enter}')
  await expect.element(page.getByText('a.txt')).not.toBeInTheDocument()
  await expect.element(page.getByRole('textbox')).toHaveFocus()
})

it('Enter starts a new line on a phone, and sends the message elsewhere', async () => {
  const onSubmit = vi.fn()
  // Matches every media query, which makes the window look like a touch device. The viewport
  // attributes have to be refreshed after the mock is in place, and again once it is removed.
  const isTouched = { matches: true, addEventListener() {}, removeEventListener() {} }
  const media = vi.spyOn(window, 'matchMedia').mockReturnValue(isTouched as unknown as MediaQueryList)
  refreshViewportAttributes()
  await open({ onSubmit })
  ;(page.getByRole('textbox').element() as HTMLElement).focus()
  await userEvent.keyboard('{Enter}')
  media.mockRestore()
  refreshViewportAttributes()
  await userEvent.keyboard('{Enter}')
  // Enter was pressed once in each state with the same composer still mounted. A single call shows
  // that only the second press sent the message.
  expect(onSubmit).toHaveBeenCalledOnce()
})

it('says why Send is disabled', async () => {
  const add = vi.fn(() => '')
  // Collects toasts in a mock, so the test can check their content without rendering them.
  attachToastQueue({ add, close() {} })
  await open({ submitDisabled: true, submitDisabledReason: 'Choose a model first.' })
  const send = page.getByRole('button', { name: 'Send' })
  await expect.element(send).toBeDisabled()
  // Browsers send no click for a disabled button, so the reason has to be triggered by the pointer
  // event itself. A finger can't hover to open a tooltip, hence the toast.
  send.element().dispatchEvent(new PointerEvent('pointerup', { pointerType: 'touch', bubbles: true }))
  const content = expect.objectContaining({ title: 'Choose a model first.' })
  expect(add).toHaveBeenCalledWith(expect.objectContaining({ content }))
  // Pressing Send must not take the focus from the prompt, because a phone would then close its keyboard.
  const prompt = page.getByRole('textbox')
  await prompt.click()
  await send.click({ force: true })
  await expect.element(prompt).toHaveFocus()
  ;(page.getByRole('button', { name: 'Permissions' }).element() as HTMLElement).focus()
  // With the keyboard, moving on from the permission menu must reveal the same reason as a
  // tooltip.
  await userEvent.tab()
  await expect.element(page.getByRole('tooltip')).toHaveTextContent('Choose a model first.')
})

/**
 * Used for the draft's folder as well as for the origin of a dragged file. The server is the same
 * for both, so only the path tells them apart.
 */
const rootAt = (path: string) => ({
  projectLocation: { kind: 'posix' as const, path },
  remoteServerId: 'attic',
})
/**
 * This payload states which folder the file comes from, unlike the handwritten JSON in the table
 * below, which has only a type and a path.
 */
const dragFrom = (data: DataTransfer, path: string) =>
  data.setData(COMPOSER_FILE_DRAG_TYPE, composerFileDrag({ path: 'a.ts', type: 'file' }, rootAt(path)))

// Each row gives a name, a function that fills the drag data, the expected arguments of
// onAttachFiles and the number of imports. The draft's folder is /bakery, so a.ts from there stays
// relative, while a.ts from /mill becomes /mill/a.ts and comes with its server.
it.each([
  [
    'a file of the project',
    (data: DataTransfer) => data.setData(COMPOSER_FILE_DRAG_TYPE, '{"type":"file","path":"a.ts"}'),
    [['a.ts']],
    0,
  ],
  ["a file of the draft's own folder", (data: DataTransfer) => dragFrom(data, '/bakery'), [['a.ts']], 0],
  [
    'a file of another folder',
    (data: DataTransfer) => dragFrom(data, '/mill'),
    [['/mill/a.ts'], { remoteServerId: 'attic' }],
    0,
  ],
  [
    'a folder',
    (data: DataTransfer) => data.setData(COMPOSER_FILE_DRAG_TYPE, '{"type":"directory","path":"src"}'),
    [],
    0,
  ],
  ['a file from outside the app', (data: DataTransfer) => data.items.add(new File([''], 'a.txt')), [], 1],
])('attaches dropped files, but no folders: %s', async (_name, fill, attached, imports) => {
  const [onAttachFiles, onImportFiles] = [vi.fn(), vi.fn()]
  const { shell } = await open({ onAttachFiles, onImportFiles, draftRoot: rootAt('/bakery') })
  const dataTransfer = new DataTransfer()
  fill(dataTransfer)
  const send = (type: string) =>
    shell.dispatchEvent(new DragEvent(type, { dataTransfer, bubbles: true, cancelable: true }))
  // Moving onto a child element fires a second dragenter before the dragleave of the first
  // element. After two enters and one leave the pointer is still inside, so the hint must remain.
  for (const type of ['dragenter', 'dragenter', 'dragleave']) send(type)
  await expect.element(page.getByText('Drop files to attach')).toBeVisible()
  send('drop')
  await expect.element(page.getByText('Drop files to attach')).not.toBeInTheDocument()
  // Flattening turns the list of calls into a list of arguments: one call with ['a.ts'] gives
  // [['a.ts']], and no call gives an empty list.
  expect([onAttachFiles.mock.calls.flat(), onImportFiles.mock.calls.length]).toEqual([attached, imports])
})

it('attaches a picture dragged from a web page, although it has no path', async () => {
  // No onImportFiles is passed here, unlike in the table above, so the file has to arrive through
  // onPasteFiles, as a list with one file.
  const [onAttachFiles, onPasteFiles] = [vi.fn(), vi.fn()]
  const { shell } = await open({ onAttachFiles, onPasteFiles })
  const dataTransfer = new DataTransfer()
  dataTransfer.items.add(new File([''], 'bread.png'))
  shell.dispatchEvent(new DragEvent('drop', { dataTransfer, cancelable: true }))
  expect([onAttachFiles.mock.calls, onPasteFiles.mock.lastCall]).toEqual([[], [[expect.any(File)]]])
})

it('the add menu stays open when a server is toggled, and closes when the server settings open', async () => {
  const onToggle = vi.fn()
  const servers = [{ id: 'user:a', name: 'Tracker', enabled: true, onToggle }]
  await open({
    leadingControls: <ComposerAddMenu customMcpServers={servers} machineKey="remote:attic" />,
  })
  await page.getByRole('button', { name: 'Add to the message' }).click()
  await page.getByRole('menuitem', { name: /MCP servers/ }).click()
  await page.getByRole('menuitemcheckbox', { name: 'Tracker', checked: true }).click()
  expect(onToggle.mock.calls).toEqual([[false]])
  // Finding this item without opening the menu again shows that toggling the server left it open.
  await page.getByRole('menuitem', { name: 'Manage MCP servers' }).click()
  // The machine key given to the menu must reach the settings, so that they open for the same
  // machine.
  expect(usePanelStore.getState()).toMatchObject({
    settingsSection: 'mcpServers',
    settingsMachineId: 'remote:attic',
  })
  // An empty list covers the submenu as well as the menu that it belongs to.
  await expect.poll(() => page.getByRole('menu').elements()).toEqual([])
})

it('shrinks a large picture to the size of its chip', async () => {
  const canvas = new OffscreenCanvas(4000, 1000)
  canvas.getContext('2d')?.fillRect(0, 0, 4000, 1000)
  const previewUrl = URL.createObjectURL(await canvas.convertToBlob())
  await render(
    <AttachmentBar
      attachments={[{ id: '1', name: 'wide.png', path: '/wide.png', isImage: true, previewUrl }]}
    />,
  )
  const image = page.getByRole('img', { name: 'wide.png' }).element() as HTMLImageElement
  // The natural size is that of the image data, not of its box, so scaling with CSS alone would
  // still give 4000 by 1000. With a pixel ratio of 2 the expected result is 40 by 40.
  await expect
    .poll(() => [image.naturalWidth, image.naturalHeight])
    .toEqual([20 * devicePixelRatio, 20 * devicePixelRatio])
})

it('shows a photo that is still being uploaded to the host', async () => {
  const canvas = new OffscreenCanvas(30, 20)
  canvas.getContext('2d')?.fillRect(0, 0, 30, 20)
  const blob = await canvas.convertToBlob()
  // Returns the same picture whatever it is asked for, in place of the database of drafts.
  const readAsset = async () => ({ name: 'photo.png', mimeType: 'image/png', blob })
  fillStatePorts({ clientDrafts: { readAsset } as unknown as ClientDraftDatabase })
  const path = 'quorvane-draft-asset:1/photo.png'
  // The attachment has no previewUrl, so its picture has to come from the drafts port, which must
  // therefore be filled before rendering.
  await render(<AttachmentBar attachments={[{ id: '1', name: 'photo.png', path, isImage: true }]} />)
  const picture = () => page.getByRole('img', { name: 'photo.png' }).element() as HTMLImageElement
  // The width stays 0 until the image has loaded. The element is looked up afresh on each attempt,
  // because it may not exist at first.
  await expect.poll(() => picture().naturalWidth).toBeGreaterThan(0)
  // Empties the port again, because it is shared and would outlive this test.
  fillStatePorts({ clientDrafts: null })
})
