import type { Page } from 'playwright-core'
import { DEFAULT_KEYBINDINGS } from '../../renderer/contracts/settings/keybindings.ts'
import type { AppWindow } from './appWindow.ts'
import { nextFrames } from './nextFrames.ts'
import { randomNumbers } from './randomNumbers.ts'
import { watchSigns } from './watchSigns.ts'

const PRESSABLE = `button, a[href], summary, input, textarea, [contenteditable=true], [role=button], [role^=menuitem],
  [role=option], [role=tab], [role=treeitem], [role=switch], [role=checkbox], [role=radio]`
/** Selects what covers the page until the user closes it, unlike toasts, which close by themselves. */
const FLOATING = '[role=dialog], [role=alertdialog]:not([data-slot=toast]), [role=menu]'
const BUTTON = 'button, [role=button]'
/** Matches controls that do nothing when pressed, because they are already selected or disabled. */
const WITHOUT_EFFECT =
  '[aria-selected=true], [aria-checked=true], [aria-current], [data-selected], [aria-disabled=true]'
/**
 * Names of buttons that may do nothing when pressed: what they open may already be visible, or they are meant
 * to be dragged.
 */
const MAY_DO_NOTHING = /^(Usage of |Move |(Side by side|Unified)$)/
/**
 * Names of buttons that close the window or disconnect its host, after which nothing would be left to press.
 */
const ENDS_THE_WALK = /^(Quit|Close window|Disconnect|Forget|Sign out)/
const WORDS = ['rye', '/', '@', 'ä 漢 🙂', '../..', '<b>', ' ']
const KEYS = ['Escape', 'Enter', 'Tab', 'ArrowDown', 'ArrowUp', 'ArrowLeft', 'ArrowRight', 'Backspace']
const CHORDS = DEFAULT_KEYBINDINGS.keybindings.flatMap(({ key, linux = key }) =>
  linux ? linux.replaceAll(/\b(Ctrl|Mod)\b/g, 'Control').replace(/\b(Up|Down|Left|Right)$/, 'Arrow$1') : [],
)

type Target = { name: string; x: number; y: number; isButton: boolean }
const BESIDE_ALL: Target = { name: 'the edge', x: 195, y: 2, isButton: false }

/**
 * Presses buttons, types and uses shortcuts at random. The same seed makes the same choices, as long as the
 * window offers the same controls.
 */
export function pressAtRandom(window: AppWindow, seed: number) {
  const { page, windowKind } = window
  const random = randomNumbers(seed)
  const anyOf = <T>(choices: readonly T[]) => choices[Math.floor(random() * choices.length)]
  const timesPressed = new Map<string, number>()
  const taken: string[] = []
  const signs = watchSigns(page)

  const pressAt = ({ x, y }: Target) =>
    windowKind === 'phone' ? page.touchscreen.tap(x, y) : page.mouse.click(x, y)

  /** Chooses one of the controls that were pressed least, so that a long list doesn't get most presses. */
  async function chooseTarget() {
    const targets = (await targetsInReach(page, PRESSABLE)).filter(({ name }) => !ENDS_THE_WALK.test(name))
    const times = ({ name }: Target) => timesPressed.get(name) ?? 0
    const fewest = Math.min(...targets.map(times))
    const target = anyOf(targets.filter((one) => times(one) === fewest))
    if (target) timesPressed.set(target.name, fewest + 1)
    return target
  }

  async function press() {
    const target = await chooseTarget()
    if (!target) await page.waitForTimeout(200) // A view is still opening.
    else if (!target.isButton || MAY_DO_NOTHING.test(target.name)) await pressAt(target)
    else if (!(await signs.hasEffect(() => pressAt(target))) && (await isDead(target)))
      throw new Error(`"${target.name}" does nothing.`)
    return `press ${target?.name}`
  }

  /**
   * Whether a second press has no effect either. At the first press, the button may have moved away, or the
   * host may have been slow.
   */
  async function isDead({ name }: Target) {
    const again = (await targetsInReach(page, PRESSABLE)).filter((one) => one.isButton && one.name === name)
    return again.length === 1 && !(await signs.hasEffect(() => pressAt(again[0]!), 20_000))
  }

  async function openMenu() {
    const target = anyOf(await targetsInReach(page, PRESSABLE))
    if (target) await page.mouse.click(target.x, target.y, { button: 'right' })
    return `menu of ${target?.name}`
  }

  async function runCommand() {
    await page.keyboard.press('Control+K')
    await nextFrames(page)
    const keys = [
      'Control+Tab',
      'Control+Tab',
      'Control+Tab',
      ...Array<string>(Math.floor(random() * 30)).fill('ArrowDown'),
    ]
    for (const key of keys) await page.keyboard.press(key)
    const [name] = await page.locator('[role=option][aria-selected=true]').allInnerTexts()
    await page.keyboard.press(ENDS_THE_WALK.test(name ?? '') ? 'Escape' : 'Enter')
    return `command ${name?.split('\n')[0]}`
  }

  const pressKeyOf = (keys: readonly string[]) => async () => {
    const key = anyOf(keys)!
    await page.keyboard.press(key)
    return `key ${key}`
  }

  async function write() {
    const word = anyOf(WORDS)!
    await page.keyboard.insertText(word)
    return `write ${word}`
  }

  const moves = [...Array<typeof press>(12).fill(press), write, pressKeyOf(KEYS), pressKeyOf(KEYS)]
  if (windowKind !== 'phone')
    moves.push(openMenu, openMenu, runCommand, pressKeyOf(CHORDS), pressKeyOf(CHORDS))

  async function wayOut(buttons: string) {
    const ways = await targetsInReach(page, buttons)
    return ways.findLast(({ name }) =>
      /^((Cancel|Close|Dismiss|Back|Not now|Skip)\b|(Done|Discard)$)/.test(name),
    )
  }

  /** Closes all dialogs and menus: with Escape, with a button, or by pressing beside them. */
  async function leaveDialogs() {
    const open = page.locator(FLOATING).filter({ visible: true })
    for (let attempt = 0; (await open.count()) > 0; attempt += 1) {
      if (attempt === 40) throw new Error(`There is no way out of: ${await open.last().innerText()}`)
      // Prefer buttons inside the dialog. Others, such as a tab's "Close", may only open the next dialog.
      const way = (await wayOut(`:is(${FLOATING}) :is(${BUTTON})`)) ?? (await wayOut(BUTTON))
      if (way && (windowKind === 'phone' || attempt % 3 === 2)) await pressAt(way)
      else if (windowKind === 'phone' || attempt % 3 === 2) await pressAt(BESIDE_ALL)
      else await page.keyboard.press('Escape')
      await page.waitForTimeout(25 * attempt)
      await nextFrames(page)
    }
  }

  return {
    /** The steps taken so far, for the report of a failure. */
    taken,
    async take(steps: number) {
      for (let step = 1; step <= steps; step += 1) {
        taken.push(await anyOf(moves)!())
        await nextFrames(page)
        if (await page.locator('[data-renderer-crash-screen]').count()) throw new Error('The window crashed.')
        if (step % 20 === 0) await leaveDialogs()
      }
    },
  }
}

/** Returns the elements whose centre isn't covered by another one. */
function targetsInReach(page: Page, selector: string): Promise<Target[]> {
  const ofButtons = `:is(${BUTTON}):not(${WITHOUT_EFFECT})`
  return page.locator(selector).evaluateAll(
    (elements, buttons) =>
      elements.flatMap((element) => {
        const { left, top, width, height } = element.getBoundingClientRect()
        const [x, y] = [left + width / 2, top + height / 2]
        if (width < 2 || element.matches(':disabled') || !element.contains(document.elementFromPoint(x, y)))
          return []
        const name = (element.getAttribute('aria-label') ?? element.textContent).trim().slice(0, 50)
        return { x, y, name, isButton: element.matches(buttons) }
      }),
    ofButtons,
  )
}
