/*
 * Renders the gallery of shared controls, or the crash screen, straight into the page's root
 * element. The theme is applied from the query while the module loads, before React renders
 * anything. Each section is a component with its own local state, and constant sample data feeds
 * the menus and selects. Nothing here calls a host: choices only change what the page itself
 * shows, and dialogs just close.
 */
import { Alert } from '@heroui/react/alert'
import { Checkbox } from '@heroui/react/checkbox'
import { Chip } from '@heroui/react/chip'
import { Dropdown } from '@heroui/react/dropdown'
import { Input } from '@heroui/react/input'
import { Kbd } from '@heroui/react/kbd'
import { Label } from '@heroui/react/label'
import { Radio } from '@heroui/react/radio'
import { RadioGroup } from '@heroui/react/radio-group'
import { SearchField } from '@heroui/react/search-field'
import { Switch } from '@heroui/react/switch'
import { Tabs } from '@heroui/react/tabs'
import { TextArea } from '@heroui/react/textarea'
import { TextField } from '@heroui/react/textfield'
import Archive from 'lucide-react/icons/archive'
import Copy from 'lucide-react/icons/copy'
import FolderOpen from 'lucide-react/icons/folder-open'
import GitBranch from 'lucide-react/icons/git-branch'
import MoreHorizontal from 'lucide-react/icons/ellipsis'
import Pencil from 'lucide-react/icons/pencil'
import Play from 'lucide-react/icons/play'
import Plus from 'lucide-react/icons/plus'
import Settings from 'lucide-react/icons/settings'
import Square from 'lucide-react/icons/square'
import Trash from 'lucide-react/icons/trash-2'
import { type ReactNode, useState } from 'react'
import { createRoot } from 'react-dom/client'
import { AnimatedCounter, AnimatedNumber } from '../frame/controls/AnimatedNumber.tsx'
import { Button } from '../frame/controls/Button.tsx'
import { ConfirmDialog } from '../frame/controls/ConfirmDialog.tsx'
import { CopyValueButton } from '../frame/controls/CopyValueButton.tsx'
import type { ContextMenuEntry } from '../frame/controls/menu/contextMenuEntry.ts'
import { DropdownRoot } from '../frame/controls/menu/DropdownRoot.tsx'
import { ResponsiveContextMenuTrigger } from '../frame/controls/menu/ResponsiveContextMenuTrigger.tsx'
import { Modal } from '../frame/controls/Modal.tsx'
import { PixelLoader } from '../frame/controls/PixelLoader.tsx'
import { PIXEL_PATTERN_NAMES } from '../frame/controls/pixelPatterns.ts'
import { RelativeTime } from '../frame/controls/RelativeTime.tsx'
import { ResponsiveMenuSurface } from '../frame/controls/ResponsiveMenuSurface.tsx'
import { Select } from '../frame/controls/select/Select.tsx'
import { Tooltip } from '../frame/controls/Tooltip.tsx'
import { toast } from '../frame/toast/toast.ts'
import { ToastRegion } from '../frame/toast/ToastRegion.tsx'
import '../theme/theme.css'
import { markTheme } from '../theme/applyAppTheme.ts'
import { buildCrashReport } from './crashReport.ts'
import { CrashScreen } from './CrashScreen.tsx'

/*
 * Shows every shared control in all its states on one page, for development: /controls.html. The query
 * selects the theme, so that screenshots can be compared: ?theme=light&preset=nord. With ?crash, it shows the
 * crash screen.
 */

const query = new URLSearchParams(location.search)
/**
 * Any value other than `light`, including a missing one, gives the dark theme.
 */
const appearance = query.get('theme') === 'light' ? 'light' : 'dark'
// Runs before the first render, so the controls never appear in another theme first.
markTheme(document.documentElement, appearance, query.get('preset') ?? 'default', [])

/**
 * Covers the kinds of entry that a context menu can mix: plain ones with a shortcut, a submenu, an
 * entry with a second action at its end, a separator, a disabled entry with its reason, and a
 * dangerous one. The end action has its own id, so `stop` can be told from `run` when the menu
 * reports a choice.
 */
const MENU: ContextMenuEntry[] = [
  { id: 'rename', label: 'Rename', icon: <Pencil />, shortcut: 'F2' },
  { id: 'copy', label: 'Copy path', icon: <Copy />, shortcut: '⌘C' },
  {
    type: 'submenu',
    id: 'open',
    label: 'Open in',
    icon: <FolderOpen />,
    items: [
      { id: 'editor', label: 'Editor' },
      { id: 'terminal', label: 'Terminal' },
    ],
  },
  {
    id: 'run',
    label: 'Run tests',
    icon: <Play />,
    endAction: { id: 'stop', label: 'Stop', icon: <Square /> },
  },
  { type: 'separator' },
  {
    id: 'archive',
    label: 'Archive',
    icon: <Archive />,
    isDisabled: true,
    disabledReason: 'Agents are still working',
  },
  { id: 'delete', label: 'Delete thread', icon: <Trash />, variant: 'danger', shortcut: '⌫' },
]

/**
 * The last option is both disabled and too long, to show how a label is cut off and how an option
 * looks that can't be chosen.
 */
const MODELS = [
  { id: 'sonnet', label: 'Sonnet 4', detail: 'claude-sonnet-4' },
  { id: 'opus', label: 'Opus 4', detail: 'claude-opus-4' },
  {
    id: 'codex',
    label: 'Codex with a name that is far too long for its field',
    detail: 'gpt-codex',
    isDisabled: true,
  },
]
/**
 * A thousand options show how a select copes with a list far longer than the screen, both in
 * scrolling and in speed.
 */
const BRANCHES = Array.from({ length: 1000 }, (_, index) => ({
  id: `branch-${index}`,
  label: `feature/branch-${index}`,
  icon: <GitBranch />,
}))

/**
 * Counts back from the moment of the call, so sample times keep their age whenever the page is
 * opened. A fixed date would grow older and change the screenshots.
 */
const minutesAgo = (minutes: number) => new Date(Date.now() - minutes * 60_000).toISOString()

/**
 * Gives the groups of the page the same heading and spacing, so that a new group only needs a
 * title and its controls.
 */
const Section = ({ title, children }: { title: string; children: ReactNode }) => (
  <section className="flex flex-col gap-3 border-t border-border py-4">
    <h2 className="text-xs font-medium text-muted">{title}</h2>
    {children}
  </section>
)

/**
 * Lets its controls wrap, so that long rows stay visible on a narrow screen.
 */
const Row = ({ children }: { children: ReactNode }) => (
  <div className="flex flex-wrap items-center gap-2">{children}</div>
)

/**
 * Shows the variants in three sizes, each row ending with an icon button and a button that has
 * both icon and text. The last row adds the disabled and pending states, which don't depend on the
 * size and so aren't repeated for each one.
 */
function Buttons() {
  // `as const` keeps the literal types. As plain strings, the names wouldn't fit the button's
  // `variant` property.
  const variants = ['primary', 'secondary', 'tertiary', 'outline', 'ghost', 'danger', 'danger-soft'] as const
  // Labels are made from the variant's name, so `danger-soft` reads "Danger-soft". Only the
  // primary button has a realistic label.
  return (
    <Section title="Buttons">
      {(['sm', 'md', 'lg'] as const).map((size) => (
        <Row key={size}>
          {variants.map((variant) => (
            <Button key={variant} size={size} variant={variant}>
              {variant === 'primary' ? 'Commit' : variant[0]!.toUpperCase() + variant.slice(1)}
            </Button>
          ))}
          <Tooltip content="New thread">
            <Button size={size} variant="ghost" isIconOnly aria-label="New thread">
              <Plus />
            </Button>
          </Tooltip>
          <Button size={size} variant="secondary">
            <GitBranch /> main
          </Button>
        </Row>
      ))}
      <Row>
        <Button isDisabled>Disabled</Button>
        <Button variant="secondary" isDisabled>
          Disabled
        </Button>
        <Button isPending>Commit</Button>
        <Button variant="secondary" isPending>
          Push
        </Button>
        <Button variant="ghost" isPending>
          Pull
        </Button>
      </Row>
    </Section>
  )
}

/**
 * Puts text fields, selects, switches, checkboxes and radio buttons side by side, with invalid,
 * disabled and mixed states among them. Apart from the two selects with state, the controls manage
 * their own values, so they can be tried out without any handler.
 */
function Fields() {
  // Must be the id of an entry in `MODELS`, so that the select starts with a choice.
  const [model, setModel] = useState('sonnet')
  // Null means that nothing is chosen yet, which lets the select show its placeholder.
  const [branch, setBranch] = useState<string | null>(null)
  // The three selects differ on purpose: one has a value, one starts empty with a long list, and
  // one has no options at all. The last never changes, so its handler does nothing. A checkbox is
  // checked, empty or mixed depending on the name in the list, so the mixed one isn't selected as
  // well.
  return (
    <Section title="Fields">
      <div className="grid gap-3 sm:grid-cols-3">
        <TextField>
          <Label>Project name</Label>
          <Input placeholder="my-project" />
        </TextField>
        <TextField isInvalid defaultValue="a/b">
          <Label>Branch</Label>
          <Input />
        </TextField>
        <TextField isDisabled defaultValue="~/code/quorvane">
          <Label>Folder</Label>
          <Input />
        </TextField>
        <Select label="Model" options={MODELS} value={model} onChange={setModel} fullWidth />
        <Select
          label="Branch"
          placeholder="Choose a branch"
          options={BRANCHES}
          value={branch}
          onChange={setBranch}
          fullWidth
        />
        <Select label="Agent" options={[]} value={null} onChange={() => {}} fullWidth />
        <SearchField aria-label="Search threads">
          <SearchField.Group>
            <SearchField.SearchIcon />
            <SearchField.Input placeholder="Search threads" />
            <SearchField.ClearButton />
          </SearchField.Group>
        </SearchField>
        <TextField className="sm:col-span-2" aria-label="Prompt">
          <TextArea rows={2} placeholder="Ask the agent to do something" />
        </TextField>
      </div>
      <div className="flex flex-wrap items-start gap-6">
        <Switch defaultSelected>
          <Switch.Content>
            <Switch.Control>
              <Switch.Thumb />
            </Switch.Control>
            Keep awake
          </Switch.Content>
        </Switch>
        <Switch>
          <Switch.Content>
            <Switch.Control>
              <Switch.Thumb />
            </Switch.Control>
            Sounds
          </Switch.Content>
        </Switch>
        <Switch isDisabled>
          <Switch.Content>
            <Switch.Control>
              <Switch.Thumb />
            </Switch.Control>
            Disabled
          </Switch.Content>
        </Switch>
        {(['selected', 'empty', 'mixed'] as const).map((state) => (
          <Checkbox key={state} defaultSelected={state === 'selected'} isIndeterminate={state === 'mixed'}>
            <Checkbox.Content>
              <Checkbox.Control>
                <Checkbox.Indicator />
              </Checkbox.Control>
              Stage {state}
            </Checkbox.Content>
          </Checkbox>
        ))}
        <RadioGroup defaultValue="ask" aria-label="Approvals" orientation="horizontal">
          {['ask', 'auto'].map((value) => (
            <Radio key={value} value={value}>
              <Radio.Content>
                <Radio.Control>
                  <Radio.Indicator />
                </Radio.Control>
                {value === 'ask' ? 'Ask first' : 'Approve'}
              </Radio.Content>
            </Radio>
          ))}
        </RadioGroup>
      </div>
    </Section>
  )
}

/**
 * Shows a context menu, a dropdown with a single selection, and a surface with free content. The
 * first two write the id of the chosen entry to the same state, and the text at the end of the row
 * displays it, which proves that an action has arrived.
 */
function Menus() {
  // Belongs to the surface with free content, which is controlled from here. The other two menus
  // keep track of being open themselves.
  const [isOpen, setOpen] = useState(false)
  // A text for display that is later replaced by an entry's id, such as `rename` or `b`.
  const [chosen, setChosen] = useState('nothing yet')
  // The dropdown's keys may be numbers as well as strings, so they are converted before they are
  // stored. The context menu passes its id on directly. The trigger of the last surface only opens
  // it; closing goes through `onOpenChange`.
  return (
    <Section title="Menus">
      <Row>
        <ResponsiveContextMenuTrigger items={MENU} label="Fix the login" onAction={setChosen}>
          <button type="button" className="h-row rounded-md bg-row-active px-2">
            Right click this thread
          </button>
        </ResponsiveContextMenuTrigger>
        <DropdownRoot>
          <Button variant="ghost" isIconOnly aria-label="More">
            <MoreHorizontal />
          </Button>
          <Dropdown.Popover placement="bottom start">
            <Dropdown.Menu
              onAction={(key) => setChosen(String(key))}
              selectionMode="single"
              defaultSelectedKeys={['b']}
            >
              <Dropdown.Item id="a" textValue="By project">
                <Dropdown.ItemIndicator />
                By project
              </Dropdown.Item>
              <Dropdown.Item id="b" textValue="By date">
                <Dropdown.ItemIndicator />
                By date
              </Dropdown.Item>
            </Dropdown.Menu>
          </Dropdown.Popover>
        </DropdownRoot>
        <ResponsiveMenuSurface
          isOpen={isOpen}
          onOpenChange={setOpen}
          label="Effort"
          placement="bottom start"
          trigger={
            <Button variant="secondary" onPress={() => setOpen(true)}>
              <Settings /> Effort
            </Button>
          }
        >
          <div className="w-60 max-w-full px-4 pb-2 sm:p-0">Longer thinking costs more and takes longer.</div>
        </ResponsiveMenuSurface>
        <span className="text-muted">Chosen: {chosen}</span>
      </Row>
    </Section>
  )
}

/**
 * Opens a dialog with a form, a confirmation, and toasts of each severity. The toasts include one
 * that is loading, one with an action, and one with a long message whose action copies it.
 */
function Dialogs() {
  // One value for both dialogs, so they can't be open at the same time.
  const [open, setOpen] = useState<'modal' | 'confirm' | 'none'>('none')
  // Takes no argument, so it closes the dialog whatever value `onOpenChange` passes. It also
  // serves as the handler of the buttons, since confirming has no other effect on this page.
  const close = () => setOpen('none')
  // The long message repeats one sentence five times, to show how a toast handles text that
  // doesn't fit. Both dialogs stay mounted and are shown through `isOpen`.
  return (
    <Section title="Dialogs and toasts">
      <Row>
        <Button variant="secondary" onPress={() => setOpen('modal')}>
          Open dialog
        </Button>
        <Button variant="secondary" onPress={() => setOpen('confirm')}>
          Delete thread
        </Button>
        <Button
          variant="tertiary"
          onPress={() => toast.info('Pushing to origin/main', { isLoading: true, timeout: 0 })}
        >
          Info
        </Button>
        <Button variant="tertiary" onPress={() => toast.success('Pull request merged')}>
          Success
        </Button>
        <Button variant="tertiary" onPress={() => toast.warning('The agent waits for your answer')}>
          Warning
        </Button>
        <Button
          variant="tertiary"
          onPress={() => toast.danger('The host can’t be reached.', { actionProps: { children: 'Retry' } })}
        >
          Danger
        </Button>
        <Button
          variant="tertiary"
          onPress={() =>
            toast.danger(
              `Push failed: ${'remote: error: hook declined to update refs/heads/main. '.repeat(5)}`,
              {
                actionProps: { children: 'Copy details', isCopy: true },
              },
            )
          }
        >
          Long danger
        </Button>
      </Row>
      <Modal
        isOpen={open === 'modal'}
        onOpenChange={close}
        title="New project"
        footer={
          <>
            <Button variant="ghost" onPress={close}>
              Cancel
            </Button>
            <Button onPress={close}>Create</Button>
          </>
        }
      >
        <TextField autoFocus>
          <Label>Name</Label>
          <Input placeholder="my-project" />
        </TextField>
      </Modal>
      <ConfirmDialog
        isOpen={open === 'confirm'}
        title="Delete this thread?"
        body="Its conversation and its worktree are removed. This can’t be undone."
        confirmLabel="Delete"
        onConfirm={close}
        onClose={close}
      />
    </Section>
  )
}

/**
 * Collects the small parts that show a state: loaders in each size and pattern, numbers that
 * animate, relative times, chips, a key, tabs and an alert.
 */
function Indicators() {
  // Drives both animated numbers, so that they can be compared on the same change.
  const [count, setCount] = useState(3)
  // Each press adds 7, so the number goes from 3 to 10 and gains a digit, which is a case worth
  // watching in the animation. Nothing stops the count at the total of 120: after 17 presses it is
  // 122. The ages in minutes range from now through 3 hours (180) and 50 hours (3000) to more than
  // 41 days (60,000), so that different units of relative time appear.
  return (
    <Section title="Indicators">
      <Row>
        {(['xxs', 'xs', 'sm', 'md', 'lg'] as const).map((size) => (
          <PixelLoader key={size} size={size} pattern="orbit" />
        ))}
        <span className="w-4" />
        {PIXEL_PATTERN_NAMES.map((pattern) => (
          <PixelLoader key={pattern} pattern={pattern} color="var(--accent)" />
        ))}
      </Row>
      <Row>
        <Button size="sm" variant="tertiary" onPress={() => setCount(count + 7)}>
          Count
        </Button>
        <AnimatedNumber value={count} suffix=" changes" />
        <AnimatedCounter value={count} total={120} />
        {[0, 5, 180, 3000, 60_000].map((minutes) => (
          <RelativeTime key={minutes} iso={minutesAgo(minutes)} className="text-muted" />
        ))}
        <Chip size="sm">Draft</Chip>
        <Chip size="sm" color="success" variant="soft">
          Merged
        </Chip>
        <Chip size="sm" color="danger" variant="soft">
          Failed
        </Chip>
        <Kbd>⌘K</Kbd>
        <CopyValueButton value="main" label="branch" failureMessage="The branch could not be copied" />
      </Row>
      <Tabs>
        <Tabs.ListContainer className="w-fit">
          <Tabs.List aria-label="Panel">
            {['Changes', 'Files', 'Notes'].map((name) => (
              <Tabs.Tab key={name} id={name}>
                {name}
                <Tabs.Indicator />
              </Tabs.Tab>
            ))}
          </Tabs.List>
        </Tabs.ListContainer>
      </Tabs>
      <Alert status="warning">
        <Alert.Indicator />
        <Alert.Content>
          <Alert.Title>2 files conflict</Alert.Title>
          <Alert.Description>Resolve them, then commit.</Alert.Description>
        </Alert.Content>
      </Alert>
    </Section>
  )
}

/**
 * Imitates the rows of the sidebar at a fixed width, to check the height, the colours and how
 * titles are cut off. It is plain markup, not the sidebar's own component, so a change there has
 * to be repeated here.
 */
function ThreadRows() {
  // The times are minutes before now. The second title contains a very long German word, which
  // can't wrap and has to be truncated. Titles serve as keys and must therefore differ.
  const rows = [
    { title: 'Fix the login after the session has expired', time: 1, isActive: true, isWorking: true },
    { title: 'Beschleunigungsmessgerätekalibrierungsprotokoll überarbeiten', time: 42 },
    { title: 'Update the dependencies', time: 2000 },
  ]
  // A working row shows a loader in place of its time, so the first row's time is never visible.
  // Rows without `isActive` get the hover colour instead of the active one.
  return (
    <Section title="Rows">
      <div className="w-72 max-w-full rounded-panel bg-sidebar p-1.5">
        {rows.map(({ title, time, isActive, isWorking }) => (
          <div
            key={title}
            className={`flex h-row items-center gap-2 rounded-md px-2 ${isActive ? 'bg-row-active' : 'hover:bg-row-hover'}`}
          >
            <span className="min-w-0 flex-1 truncate">{title}</span>
            {isWorking ? (
              <PixelLoader size="xxs" />
            ) : (
              <RelativeTime iso={minutesAgo(time)} className="text-xs text-muted" />
            )}
          </div>
        ))}
      </div>
    </Section>
  )
}

/**
 * The toast region is placed next to the scrolling area, not inside it. Without it, the buttons
 * that create toasts would have nowhere to show them.
 */
function Controls() {
  return (
    <>
      <ToastRegion />
      <main className="h-full overflow-y-auto bg-content">
        <div className="mx-auto max-w-conversation px-6 py-6 max-sm:px-4">
          <h1 className="pb-4 text-lg font-semibold">Controls</h1>
          <Buttons />
          <Fields />
          <Menus />
          <Dialogs />
          <Indicators />
          <ThreadRows />
        </div>
      </main>
    </>
  )
}

/**
 * An invented error in the same kind of report that a failed render produces, so the screen can be
 * seen without breaking anything. It is built on every load, even if it isn't shown.
 */
const crash = buildCrashReport('render', new TypeError('Cannot read properties of undefined'))

// Only the presence of `crash` counts, so `?crash` needs no value. The crash screen replaces the
// gallery completely, as it would replace the interface.
createRoot(document.getElementById('root')!).render(
  query.has('crash') ? <CrashScreen report={crash} /> : <Controls />,
)
