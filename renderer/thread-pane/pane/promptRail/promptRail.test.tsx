import { useRef, useState } from 'react'
import { expect, it } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import '../../../theme/theme.css'
import { PromptRail } from './PromptRail.tsx'

const prompts = Array.from({ length: 40 }, (_, index) => ({
  id: String(index),
  loadedIndex: index,
  text: `Prompt ${index}`,
}))

/** A pane at its last prompt. Like the real one, it gives the focus back to the composer after a jump. */
function Pane() {
  const [scroller, setScroller] = useState<HTMLElement | null>(null)
  const [shown, setShown] = useState(39)
  const composer = useRef<HTMLInputElement>(null)
  return (
    <div data-quorvane-thread-pane className="relative h-150 w-375">
      <div ref={setScroller} className="h-120" />
      <input ref={composer} />
      {scroller && (
        <PromptRail
          threadId=""
          entries={[]}
          prompts={prompts}
          range={{ first: shown, last: shown }}
          scroller={scroller}
          pendingPromptId={undefined}
          onJumpToPrompt={(id) => {
            setShown(Number(id))
            composer.current?.focus()
          }}
        />
      )}
    </div>
  )
}

it("a click on a mark in the prompt rail doesn't move the mark away from the pointer", async () => {
  await render(<Pane />)
  await page.getByRole('textbox').hover()
  const mark = page.getByRole('button', { name: 'Prompt 20' })
  await mark.click()
  const { top } = mark.element().getBoundingClientRect()
  await expect.element(mark).toHaveAttribute('aria-current')
  // Longer than the marks stay after the pointer has left them.
  await new Promise((resolve) => setTimeout(resolve, 400))
  expect(mark.element().getBoundingClientRect().top).toBe(top)
})
