import { useEffect, useState } from 'react'
import { useShallow } from 'zustand/react/shallow'
import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import type { BrowserPickerOutcome } from '../../contracts/records/hosts/browser.ts'
import { t } from '../../frame/text/t.ts'
import { showFailure } from '../../frame/toast/showFailure.ts'
import { toast } from '../../frame/toast/toast.ts'
import { callHost } from '../../runtime/bridge.ts'
import { useAppStore } from '../../state/app/store.ts'
import { inMainWindow, isBrowserWindow } from '../mainWindow.ts'
import { type BrowserPickCapture, useBrowserTabsStore } from '../tabs/useBrowserTabsStore.ts'
import {
  type BrowserPickRoute,
  type BrowserPickTarget,
  currentPickTargetIds,
  describePickTarget,
} from './pickTargets.ts'

export type ElementPicker = ReturnType<typeof useBrowserElementPicker>

const BROWSER_PICKER_THREAD_PREFIX = 'picker-'

const browser = useBrowserTabsStore.getState

/** Lets the user select an element on the page, and adds it to a visible thread or draft. */
export function useBrowserElementPicker() {
  const pickerActive = useBrowserTabsStore((state) => state.pickerActive)
  const pendingPickerAttachment = useBrowserTabsStore((state) => state.pendingPickerAttachment)
  const targetsHere = useAppStore(useShallow(currentPickTargetIds)).map(describePickTarget)
  const [targetsThere, setTargetsThere] = useState<BrowserPickTarget[]>([])
  useEffect(() => (pickerActive ? stopOnEscape() : undefined), [pickerActive])
  return {
    pickerActive,
    pendingPickerAttachment,
    threadTargets: isBrowserWindow() ? targetsThere : targetsHere,
    startPicker: () => startPicker(setTargetsThere),
    async chooseTargetForPendingPick(threadId: string, route: Exclude<BrowserPickRoute, 'ask'>) {
      const { pendingPickerAttachment: capture, setPendingPickerAttachment } = browser()
      if (!capture) return
      setPendingPickerAttachment(null)
      await deliver(capture, threadId, route)
    },
    cancelPendingPick: () => browser().setPendingPickerAttachment(null),
  }
}

function stopPicker(): void {
  ignoreFailure(callHost('browserCancelPicker'))
  browser().setPickerActive(false)
}

/**
 * Stops the picker even if the focus is outside of the web page, such as on the button that started it. In a menu
 * or dialog, Escape closes that first.
 */
function stopOnEscape(): () => void {
  const stop = (event: KeyboardEvent) => {
    const isInMenu = event.target instanceof Element && event.target.closest('[role=menu], [role$=dialog]')
    if (event.key !== 'Escape' || isInMenu) return
    // Otherwise, the key would also close the browser.
    event.preventDefault()
    event.stopPropagation()
    stopPicker()
  }
  addEventListener('keydown', stop, { capture: true })
  return () => removeEventListener('keydown', stop, { capture: true })
}

let lastPick = 0

async function startPicker(onTargets: (targets: BrowserPickTarget[]) => void): Promise<void> {
  const { pickerActive, activeTabId: tabId, setPickerActive, setPendingPickerAttachment } = browser()
  if (pickerActive) return stopPicker()
  if (!tabId) return void toast.danger(t('Open a page first.'))

  lastPick += 1
  const pick = lastPick
  setPendingPickerAttachment(null)
  setPickerActive(true)
  try {
    const targets = await inMainWindow('pickTargets')
    const [target, ...others] = targets
    if (!target) return void toast.danger(t('Open a thread or a draft first.'))
    onTargets(targets)
    const threadId = BROWSER_PICKER_THREAD_PREFIX + crypto.randomUUID()
    const outcome = await callHost('browserStartPicker', { threadId, tabId })
    if (!outcome.ok) return void toast.danger(outcome.error ?? t("The element couldn't be picked."))
    if (outcome.cancelled) return
    const capture = captureOf(outcome, tabId)
    if (!capture) return void toast.danger(t('The screenshot or address of the picked element is missing.'))
    if (others.length > 0 || target.route === 'ask') setPendingPickerAttachment(capture)
    else await deliver(capture, target.threadId, target.route)
  } catch (error) {
    showFailure(error)
  } finally {
    // Don't deactivate the picker if this pick was cancelled and the user has already started another one.
    if (pick === lastPick) setPickerActive(false)
  }
}

function captureOf(outcome: BrowserPickerOutcome, tabId: string): BrowserPickCapture | undefined {
  const { attachmentPath, attachmentName, mimeType = 'image/png', selector, sourceUrl, rect } = outcome
  if (!attachmentPath || !attachmentName || !selector || !sourceUrl) return undefined
  const anchor = rect && pickMenuAnchor(tabId, rect)
  return { attachmentPath, attachmentName, mimeType, selector, sourceUrl, ...anchor }
}

async function deliver(
  capture: BrowserPickCapture,
  threadId: string,
  route: Exclude<BrowserPickRoute, 'ask'>,
): Promise<void> {
  const { tone, text } = await inMainWindow('deliverPick', capture, threadId, route)
  toast[tone](text)
}

/** Returns the position of the menu, just below the visible part of the element. */
function pickMenuAnchor(tabId: string, rect: { x: number; y: number; height: number }) {
  const page = findBrowserPageRect(tabId)
  return (
    page && {
      anchorX: page.left + Math.max(0, rect.x),
      anchorY: Math.min(page.bottom, page.top + rect.y + rect.height),
    }
  )
}

/** Returns the position of the tab's page, or of any visible page if that tab isn't shown. */
export function findBrowserPageRect(tabId: string): DOMRect | undefined {
  const boxes = [...document.querySelectorAll<HTMLElement>('[data-tab-id]')]
    .toSorted((a, b) => Number(b.dataset.tabId === tabId) - Number(a.dataset.tabId === tabId))
    .map((element) => element.getBoundingClientRect())
  return boxes.find(({ width, height }) => width > 0 && height > 0)
}
