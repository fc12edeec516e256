import { existsSync } from 'node:fs'
import { join } from 'node:path'
import type { Locator } from 'playwright-core'
import encodeQr from 'qr'
import { expect } from 'vitest'
import type { Project } from '../renderer/contracts/records/projects/project.ts'
import type { Thread } from '../renderer/contracts/records/threads/thread.ts'
import type { AppWindow } from './harness/appWindow.ts'
import { journey } from './harness/journey.ts'
import { chooseToAddProject, installFolderDialog } from './steps/projects.ts'
import { projectPath } from './world/repositories.ts'
import { offerAdapterOfClaude } from './world/agentRegistry.ts'
import { installSeveralAgents } from './world/standInAgent.ts'
import type { World } from './world/world.ts'

const projectsOf = async ({ client }: World) =>
  (await client.get<{ projects: Project[] }>('/api/snapshot')).projects
const projectNames = async (world: World) => (await projectsOf(world)).map(({ name }) => name)

const hasFocus = (field: Locator) => field.and(field.page().locator(':focus')).waitFor()

const seesThreads = ({ page }: AppWindow, { threads }: World) =>
  page.getByText(threads.finished.title).first().waitFor()

journey(
  'welcomes a new user once, lists the installed agents, and adds, creates and clones projects',
  {
    on: ['desktop'],
    fresh: true,
    async prepare(place) {
      installSeveralAgents(place)
      installFolderDialog(place, projectPath(place, 'bakery'))
      await offerAdapterOfClaude(place)
    },
  },
  async (app) => {
    const { page, press, world } = app
    await press(page.getByRole('button', { name: 'Add a project' }).last())
    await press(page.getByRole('menuitem', { name: 'New project' }))
    const name = page.getByRole('textbox', { name: 'Project name' })
    await hasFocus(name)
    await name.fill('../lighthouse')
    await page.getByRole('alert').getByText("A name can't contain").waitFor()
    await name.fill('lighthouse')
    await page.keyboard.press('Enter')

    const agents = page.getByRole('dialog', { name: 'Your agents' })
    await agents.getByText('Qwen').waitFor()
    const lighthouse = (await projectsOf(world)).find((project) => project.name === 'lighthouse')
    // This fails for a folder that may contain a stranger's files.
    await world.client.call('requireTrustedFolder', { projectLocation: lighthouse!.location })
    await press(agents.getByRole('button', { name: 'Install adapter for Claude' }))
    await agents.getByRole('listitem').filter({ hasText: 'Claude' }).getByText('Ready').waitFor()
    await page.keyboard.press('Escape')
    await hasFocus(page.getByRole('textbox', { name: 'Message', exact: true }))

    await chooseToAddProject(app, 'Add folder')
    await expect.poll(() => projectNames(world)).toContain('bakery')

    await chooseToAddProject(app, 'Clone a repository')
    await press(page.getByRole('tab', { name: 'Address' }))
    await page
      .getByRole('textbox', { name: 'Repository address' })
      .fill(join(world.folder, 'remotes', 'tides.git'))
    await page.keyboard.press('Enter')
    await page.getByRole('alert').getByText('already exists').waitFor()
    await hasFocus(page.getByRole('textbox', { name: 'Repository address' }))
    await page.getByRole('textbox', { name: 'Folder name' }).fill('ebb')
    await page.keyboard.press('Enter')
    await expect.poll(() => projectNames(world)).toContain('ebb')
    await hasFocus(page.getByRole('textbox', { name: 'Message', exact: true }))
    expect(existsSync(join(world.home, 'code', 'ebb', '.git'))).toBe(true)

    await app.reload()
    await page
      .getByRole('button', { name: /^New thread in/ })
      .first()
      .waitFor()
    expect(await page.getByRole('dialog').count()).toBe(0)
  },
)

journey(
  'a new user adds a project and gets an answer from Claude, whose adapter is installed meanwhile',
  {
    on: ['desktop', 'phone'],
    fresh: true,
    prepare: offerAdapterOfClaude,
    expectedErrors: [/409 \(Conflict/],
  },
  async (app) => {
    const { page, press, world } = app
    await press(page.getByRole('button', { name: 'Add a project' }).last())
    await press(page.getByText('Add folder'))
    const picker = page.getByRole('dialog', { name: /^Choose a folder/ })
    for (const name of projectPath(world, 'bakery').slice(world.home.length).split('/').filter(Boolean))
      await press(picker.getByRole('button', { name, exact: true }))
    await press(picker.getByRole('button', { name: 'Use this folder' }))
    if (app.windowKind === 'desktop') await press(page.getByRole('button', { name: /^Done/ }))
    await page
      .getByText(/agents? found$/)
      .last()
      .waitFor({ state: 'detached' })

    await page.getByText('Claude needs its adapter').waitFor()
    await app.send('files')
    const trust = page.getByRole('alertdialog').getByRole('button', { name: 'Trust', exact: true })
    await trust.waitFor()
    // Until the host has the thread, a reload returns its first message to the draft.
    await app.reload()
    await page.getByRole('textbox', { name: 'Message', exact: true }).getByText('files').waitFor()
    await press(page.getByRole('button', { name: 'Send', exact: true }))
    await press(trust)
    await expect
      .poll(async () => (await world.client.get<{ threads: Thread[] }>('/api/snapshot')).threads)
      .toMatchObject([{ agentKind: 'claude' }])
    await app.reload()
    await page.getByText(/There are \d+ entries here/).waitFor()
  },
)

journey(
  'leads a new user without agents to the agent registry',
  { on: ['desktop'], fresh: true },
  async ({ page, press }) => {
    await press(page.getByRole('button', { name: 'Start' }))
    await press(page.getByRole('button', { name: 'Install an agent' }))
    await page.getByRole('heading', { name: 'Agent registry' }).waitFor()
  },
)

journey(
  'pairs a browser with a typed link, and rejects an invalid one',
  { on: ['browser'], unpaired: true },
  async (app) => {
    const field = app.page.getByRole('textbox', { name: 'Pairing link' })
    await field.fill('bread')
    await field.press('Enter')
    await app.page.getByRole('alert').waitFor()
    await field.fill(await app.pairingLink())
    await field.press('Enter')
    await seesThreads(app, app.world)
  },
)

journey(
  'pairs a phone with a photo of the pairing code, and rejects a photo of any other code',
  { on: ['phone'], unpaired: true },
  async (app) => {
    const { page, press } = app
    async function choosePhotoOf(text: string) {
      await press(page.getByRole('button', { name: 'Scan pairing code' }))
      const [chooser] = await Promise.all([
        page.waitForEvent('filechooser'),
        press(page.getByRole('button', { name: 'Choose photo' })),
      ])
      const photo = encodeQr(text, 'gif', { scale: 6, border: 4 })
      await chooser.setFiles({ name: 'code.gif', mimeType: 'image/gif', buffer: Buffer.from(photo) })
    }
    await choosePhotoOf('bread')
    await page.getByText('There is no pairing code in this image.').waitFor()
    await choosePhotoOf(await app.pairingLink())
    await seesThreads(app, app.world)
  },
)
