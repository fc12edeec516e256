/*
 * Checks in a real layout which window determines a terminal's size. Each test opens a widget in a
 * small pane, reports sizes as the host would, and compares the widget's size with the sizes that
 * the fitter sent.
 */
import { Terminal } from '@xterm/xterm'
import '@xterm/xterm/css/xterm.css'
import { afterEach, expect, it, vi } from 'vitest'
import type { TerminalSize } from '../../contracts/wire/terminalWatch.ts'
import { TerminalFitter } from './TerminalFitter.ts'

const BIG = { cols: 160, rows: 50 }

afterEach(() => {
  vi.useRealTimers()
  document.body.replaceChildren()
})

function open({ mayDecide = true } = {}) {
  const pane = document.createElement('div')
  pane.style.cssText = 'width: 390px; height: 300px'
  // The pane must be in the document. Otherwise its width and height are 0, and the fitter skips
  // it.
  document.body.append(pane)
  const widget = new Terminal({ allowProposedApi: true })
  widget.open(pane)
  const sent: TerminalSize[] = []
  const fitter = new TerminalFitter(widget, {
    readPane: () => ({ width: pane.clientWidth, height: pane.clientHeight, baseFontSize: 12 }),
    isBusy: () => false,
    mayDecide: () => mayDecide,
    onSettled: () => undefined,
    send: async (size) => sent.push(size),
  })
  fitter.schedule()
  return { pane, widget, fitter, sent, size: () => ({ cols: widget.cols, rows: widget.rows }) }
}

it('shows the terminal in the size that another window gave it, until this window is used', async () => {
  // Only the date is faked, so animation frames and timeouts still run.
  vi.useFakeTimers({ toFake: ['Date'] })
  const { pane, widget, fitter, sent, size } = open()
  await expect.poll(() => sent).toHaveLength(1)
  const [own] = sent
  // The host's reports may be older than the size that this window has just sent, so they aren't applied yet.
  fitter.follow(BIG)
  fitter.follow(own!)
  fitter.follow(BIG)
  await new Promise(requestAnimationFrame)
  expect(size()).toEqual(own)
  // The fitter's retry compares dates. With the clock standing still, it would postpone `BIG`
  // again each time.
  vi.setSystemTime(Date.now() + 1000)
  await expect.poll(size).toEqual(BIG)
  await expect
    .poll(() => widget.element!.querySelector('.xterm-screen')!.getBoundingClientRect().width)
    .toBeLessThanOrEqual(pane.clientWidth)
  expect(sent).toHaveLength(1)

  // Use drops the foreign size and the memory of the sent one, so the same size is sent again.
  fitter.noteUse()
  await expect.poll(size).toEqual(own)
  expect(sent).toEqual([own, own])
})

it('always shows the size that others chose if this window may only watch', async () => {
  const { fitter, sent, size } = open({ mayDecide: false })
  fitter.follow(BIG)
  await expect.poll(size).toEqual(BIG)
  fitter.noteUse()
  fitter.refit()
  // This frame callback is queued after the fitter's, so the refit has run by then.
  await new Promise(requestAnimationFrame)
  expect([size(), sent]).toEqual([BIG, []])
})
